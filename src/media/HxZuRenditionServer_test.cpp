/*
 * Checks how a photo's thumbnails and previews reach the screen: downloaded from a fake service,
 * taken from the data cache, or rendered from an original on the device. The tests write photo
 * documents, ask the server for pictures, and let simulated time pass with `world.runFor`. They
 * judge the result by the size of the picture, the number of `requests` and the `_localOnly`
 * fields of the document. Sizes tell the sources apart, because each file is made with its own.
 * Nothing arrives until the world runs, so a check made right after a call sees the state before
 * any work.
 */
#include "media/HxZuRenditionServer.h"

#include "catalog/ZuCatCopying.h"
#include "media/MediaFixture.h"
#include "runtime/cache/LkDataCache.h"
#include "util/LkData.h"
#include "util/LkSystemNotifications.h"

namespace talvo {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::UnorderedElementsAre;
using Picture = HxZuRenditionServer::Picture;

// Holds the two kinds of photo that the tests start from, one known from the service and one
// imported here, and turns a picture into text that can be compared.
struct HxZuRenditionServerTest : MediaFixture {
  // Calls `library()` each time instead of keeping a reference, because some tests close `catalog`
  // and make another one halfway.
  HxZuRenditionServer& server() { return HxZuRenditionServer::of(library()); }
  /// Adds a photo as it comes from the service: none of its files are on this device.
  std::string addRemotePhoto() {
    std::string photo = LkIdGenerator::uuidInLowercaseHex();
    write("asset", photo, {{"captureDate", "2012-05-02T08:07:06"}});
    // Both parts of this path come back in the document: after a download of the preview, its
    // `revId` is the 32 letters 'a' and its `renditionId` the 32 digits '3'.
    const std::string revision = "/revisions/" + std::string(32, 'a') + "/renditions/";
    // The three sizes differ, so "picture 432 × 288" proves that the larger thumbnail was used and
    // neither the small one nor a reduced preview.
    link(photo, "/rels/rendition_type/144h", revision + std::string(32, '1'), jpeg(216, 144));
    link(photo, "/rels/rendition_type/thumbnail2x", revision + std::string(32, '2'),
         jpeg(432, 288));
    link(photo, "/rels/rendition_type/1024", revision + std::string(32, '3'), jpeg(1024, 683));
    return photo;
  }
  /// Adds a photo that was imported on this device, and that the service doesn't have yet.
  std::string addOwnPhoto() {
    // The original is 2000 × 1500, a ratio of 4:3, while the files of a remote photo are 3:2. A
    // picture made from this original can therefore be recognized by its shape.
    const std::string path = library().originalsFolderDocuments() + "/own.jpg";
    EXPECT_TRUE(LkFileUtils::replaceFile(path, jpeg(2000, 1500)).isData());
    std::string photo =
        addPhoto("2012-05-02T08:07:06", {{"importSource", Table{{"contentType", "image/jpeg"}}},
                                         {"_localOnly", Table{{"originalFilePath", path}}}});
    // No data is stored under these MD5s, so the document names renditions that the cache can't
    // supply. The revision "pending" marks them as made here and still to be sent.
    for (const char* name : {"thumbnail", "thumbnail2x", "preview"})
      write("asset", photo,
            {{"_localOnly",
              Table{{name, Table{{"revId", "pending"}, {"md5", std::string("lost ") + name}}}}}});
    return photo;
  }
  // Tells what the picture holds at this moment, without letting time pass: "nil" as long as there
  // is no value, or the error with its message.
  static std::string shown(const Picture& picture) {
    if (picture->isErrorNow()) return "error: " + picture->errorNow();
    return picture->valueNow().toText();
  }
  std::string shownAfter(const Picture& picture, double seconds) {
    world.runFor(seconds);
    return shown(picture);
  }
};

// Two cells and a preview show one photo. That needs a request for each of its three links, not
// one for each screen.
TEST_F(HxZuRenditionServerTest, WhatSeveralScreensShowIsDownloadedOnce) {
  const std::string photo = addRemotePhoto();
  const Picture cell = server().thumbnailB(photo), other = server().thumbnailB(photo);
  const Picture preview = server().previewB(photo);
  EXPECT_EQ(shown(cell), "nil") << "nothing as yet";
  EXPECT_EQ(shownAfter(preview, 20), "picture 1024 × 683");
  EXPECT_EQ(shown(cell), "picture 432 × 288");
  EXPECT_EQ(cell->valueNow(), other->valueNow()) << "the same pixels";
  // The second value names the rendition on the screen, here the larger of the two thumbnails.
  EXPECT_EQ(cell->valuesNow()[1], "thumbnail2x");
  EXPECT_EQ(requests.size(), 3);
  EXPECT_EQ(fieldOf(photo, "_localOnly", "preview", "revId"), std::string(32, 'a'));
  EXPECT_EQ(fieldOf(photo, "_localOnly", "preview", "renditionId"), std::string(32, '3'));
  EXPECT_EQ(fieldOf(photo, "_localOnly", "preview", "epoch"), "1");
  EXPECT_EQ(fieldOf(photo, "_localOnly", "preview", "referenceWidth"), "1024");

  const std::string report = dataOf(HxDiagnosticLog::generateHtmlReportP("Talvo").page).toText();
  EXPECT_NE(report.find("finishDownload"), std::string::npos) << "how long they took";

  // The app goes to the background, and its screens close.
  LkSystemNotifications::broadcast(device.process(), "didEnterBackground");
  world.runFor(15);
  EXPECT_EQ(shown(cell), "picture 432 × 288") << "on the screen";
  // Once all three are closed, no open picture is left to share. The next preview has to come from
  // what the device has kept, as the unchanged number of requests shows.
  for (const Picture* each : {&cell, &other, &preview}) (*each)->close();
  const Picture again = server().previewB(photo, {.size = HxZuRenditionServer::PreviewSize::small});
  // The small preview is reduced from the one downloaded before: 1024 × 683 scaled by 720/1024
  // gives 720 × 480.
  EXPECT_EQ(shownAfter(again, 20), "picture 720 × 480");
  EXPECT_EQ(requests.size(), 3);
  again->close();
}

TEST_F(HxZuRenditionServerTest, WhatTheCacheHasLostComesBack) {
  // A lost rendition is downloaded from the service, or made again from the original. The photo
  // always stays in the grid.
  const std::string remote = addRemotePhoto(), own = addOwnPhoto();
  // The document names an MD5 that isn't in the cache, so the server has to notice the loss and
  // use the link instead.
  write("asset", remote, {{"_localOnly", Table{{"preview", Table{{"md5", "lost"}}}}}});
  const Picture theirs = server().previewB(remote), mine = server().previewB(own);
  const Picture cell = server().thumbnailB(own);
  EXPECT_EQ(shownAfter(theirs, 30), "picture 1024 × 683");
  // Made from the original of 2000 × 1500: with a width of 1024, the height is 1024 · 1500 / 2000
  // = 768. The thumbnail below has a height of 288, hence a width of 384.
  EXPECT_EQ(shown(mine), "picture 1024 × 768");
  EXPECT_EQ(shown(cell), "picture 384 × 288");
  EXPECT_EQ(fieldOf(own, "_localOnly", "preview", "revId"), "pending") << "to be sent";
  // The reference width is that of the original from which the preview was made, not the 1024 of
  // the preview itself.
  EXPECT_EQ(fieldOf(own, "_localOnly", "preview", "referenceWidth"), "2000");
  for (const Picture* each : {&theirs, &mine, &cell}) (*each)->close();
}

// The service still offers a preview from before the edit. Downloading it would be easy, but would
// show the photo unturned, so the server has to render the original again with the edit.
TEST_F(HxZuRenditionServerTest, AnEditThatWasntSentKeepsItsLook) {
  const std::string photo = addOwnPhoto();
  link(photo, "/rels/rendition_type/1024",
       "/revisions/" + std::string(32, 'a') + "/renditions/" + std::string(32, '3'),
       jpeg(1024, 768));
  // The user has turned the photo, and the data cache has lost the new preview.
  write("asset", photo,
        {{"develop", Table{{"userOrientation", 6}}},
         {"_localOnly", Table{{"devSettingsLastSetAtRev", "pending"}}}});
  const Picture preview = server().previewB(photo, {.isSingle = true});
  // The sides are swapped compared with the 1024 × 768 file of the service, so this can only be
  // the original with its new orientation.
  EXPECT_EQ(shownAfter(preview, 20), "picture 768 × 1024");
  EXPECT_EQ(fieldOf(photo, "_localOnly", "preview", "revId"), "pending") << "to be sent";
  preview->close();
}

// Remaking lost renditions takes time, and the user may edit the photo meanwhile. The result of
// the older work must not overwrite the renditions that came with the edit.
TEST_F(HxZuRenditionServerTest, AnEditIsKeptWhileRenditionsAreMadeAgain) {
  // Stored under the MD5 that the edit will name, so that the edited renditions count as present
  // and needn't be made again.
  dataOf(library().docStore().dataCache()->putP("edited", LkData::make(jpeg(768, 1024))));
  const Table edited{{"md5", "edited"}};
  // The edit comes 0.4 to 0.9 milliseconds after the request, to meet the work at different
  // stages. Each round takes a new photo, since the renditions of the last one are no longer lost.
  for (const double seconds : {0.0004, 0.0005, 0.0007, 0.0009}) {  // until the edit
    const std::string photo = addOwnPhoto();  // the data cache has lost its renditions
    const Picture preview = server().previewB(photo);
    world.runFor(seconds);
    write("asset", photo,
          {{"develop", Table{{"userOrientation", 6}}},
           {"_localOnly",
            Table{{"thumbnail", edited}, {"thumbnail2x", edited}, {"preview", edited}}}});
    world.runFor(5);
    EXPECT_EQ(fieldOf(photo, "_localOnly", "preview", "md5"), "edited") << seconds;
    preview->close();
  }
}

// A cell has two conditions: `readiness` holds back every request, and `scrollingReadiness` holds
// back just the larger thumbnail. The steps below switch them on one by one and count the
// requests.
TEST_F(HxZuRenditionServerTest, TheBetterThumbnailWaitsUntilScrollingStops) {
  const std::string photo = addRemotePhoto();
  const Variable<bool> isReady(false), hasStopped(false);
  const Picture cell =
      server().thumbnailB(photo, {.readiness = isReady, .scrollingReadiness = hasStopped});
  EXPECT_EQ(shownAfter(cell, 20), "nil");
  EXPECT_THAT(requests, IsEmpty());
  isReady.set(true);
  EXPECT_EQ(shownAfter(cell, 20), "picture 216 × 144");
  EXPECT_EQ(requests.size(), 1);
  hasStopped.set(true);
  EXPECT_EQ(shownAfter(cell, 20), "picture 432 × 288");
  isReady.set(false);
  EXPECT_EQ(shownAfter(cell, 20), "picture 432 × 288") << "as long as the cell shows it";

  // A screen that knows the MD5 needn't wait for anything.
  const std::string md5 = fieldOf(photo, "_localOnly", "thumbnail", "md5");
  // This readiness stays false and no time passes before the check. The picture can be there at
  // once because the MD5 leads straight to the thumbnail that the first cell has stored.
  const Picture next = server().thumbnailB(
      photo, {.want2x = false, .md5Hint = md5, .readiness = Variable<bool>(false)});
  EXPECT_EQ(shown(next), "picture 216 × 144");
  cell->close();
  next->close();
}

TEST_F(HxZuRenditionServerTest, WhatCouldntBeFetchedIsFetchedLater) {
  const std::string photo = addRemotePhoto();
  // Takes all files away from the service and keeps them for later. A download that fails now
  // leaves the picture at "nil" and doesn't turn it into an error.
  const auto there = std::exchange(files, {});
  Picture cell = server().thumbnailB(photo);
  EXPECT_EQ(shownAfter(cell, 20), "nil");
  // The photo is shown again.
  files = there;
  cell->close();
  world.runFor(1);
  cell = server().thumbnailB(photo);
  EXPECT_EQ(shownAfter(cell, 20), "picture 432 × 288");

  // Another photo stays on the screen while the phone is in a tunnel.
  files.clear();
  requests.clear();
  const Picture preview = server().previewB(photo, {.isSingle = true});
  EXPECT_EQ(shownAfter(preview, 600), "nil");
  // At most 25 requests in 600 seconds means a pause of 24 seconds or more on average, so the
  // server can't simply repeat at a short, fixed interval.
  EXPECT_LE(requests.size(), 25) << "ever more seldom";
  files = there;
  // The pauses may not grow without limit either: once the files are back, a picture that stayed
  // open has to appear within 31 seconds, without being asked for again.
  EXPECT_EQ(shownAfter(preview, 31), "picture 1024 × 683");
  cell->close();
  preview->close();
}

// A download can succeed and still bring something that isn't a whole picture. Such bytes must
// reach neither the caller nor the document, or they would be taken for the preview from then on.
TEST_F(HxZuRenditionServerTest, WhatIsNoPictureIsNeverKept) {
  const std::string photo = addRemotePhoto();
  // A reference into `files`, so each assignment below changes what the service sends for the
  // preview.
  auto& preview =
      files["/revisions/" + std::string(32, 'a') + "/renditions/" + std::string(32, '3')];
  const std::string good = preview;
  // One answer is a web page, as a hotel network sends it, and one is a JPEG that lacks its last
  // 100 bytes. Both lead to the same error.
  for (const std::string& bad :
       {std::string("<html>Sign in to this network</html>"), good.substr(0, good.size() - 100)}) {
    preview = bad;
    EXPECT_EQ(outcomeOf(server().encodedPreviewP(photo)), "error, The image data is incomplete");
    EXPECT_EQ(fieldOf(photo, "_localOnly", "preview"), "nil");
  }

  preview = good;
  auto bytesOf = [&](bool asStored) {
    return dataOf(server().encodedPreviewP(photo, asStored)).toText();
  };
  EXPECT_EQ(bytesOf(true), good);
  EXPECT_EQ(bytesOf(false), good);
  // The two bad answers and the good one make three requests.
  EXPECT_EQ(requests.size(), 3) << "the second comes from the cache";
  EXPECT_EQ(outcomeOf(server().encodedPreviewP(LkIdGenerator::uuidInLowercaseHex())),
            "error, encodedRenditionP: no document data available");
}

// The service may send more pixels than the name of a rendition suggests. The server limits the
// longer side to 2048, and 2048 · 2000 / 3000 gives a height of 1365.
TEST_F(HxZuRenditionServerTest, AHugePictureInPlaceOfAThumbnailIsShownSmaller) {
  const std::string photo = addRemotePhoto();
  for (auto& [path, file] : files) file = jpeg(3000, 2000);
  const Picture cell = server().thumbnailB(photo), preview = server().previewB(photo);
  EXPECT_EQ(shownAfter(cell, 20), "picture 2048 × 1365");
  EXPECT_EQ(shown(preview), "picture 2048 × 1365");
  cell->close();
  preview->close();
}

TEST_F(HxZuRenditionServerTest, AnEditedRenditionIsFetchedOnceTheOwnEditsAreSent) {
  const std::string photo = LkIdGenerator::uuidInLowercaseHex();
  // Plays a new state of the document on the service: its preview gets a path with the given
  // revision, and the caption tells whether the service knows this device's edit.
  auto sayService = [&](char revision, const std::string& bytes, const Value& caption = {}) {
    const std::string path =
        "/revisions/" + std::string(32, revision) + "/renditions/" + std::string(32, '3');
    files[path] = bytes;
    const Table links{
        {"/rels/rendition_type/1024", Table{{"href", "https://photos.example" + path}}}};
    dataOf(library().docStore().setServerValueP(
        "asset", photo,
        {{"caption", caption}, {"_serverProvidedMetadata", Table{{"links", links}}}}));
  };
  sayService('a', jpeg(1024, 683));
  const Picture preview = server().previewB(photo);
  EXPECT_EQ(shownAfter(preview, 20), "picture 1024 × 683");
  // Somebody crops the photo, while this device has an edit to send.
  write("asset", photo, {{"caption", "Mine"}});
  sayService('b', jpeg(1000, 1000));
  EXPECT_EQ(shownAfter(preview, 20), "picture 1024 × 683");
  // The service now has the same caption as this device, so nothing is left to send, and the new
  // revision may replace the preview.
  sayService('b', jpeg(1000, 1000), "Mine");
  EXPECT_EQ(shownAfter(preview, 20), "picture 1000 × 1000");
  preview->close();
}

// The local renditions belong to revision b while the links still lead to revision a. Preparing a
// copy must not fetch the older files again and put them in place of the newer ones.
TEST_F(HxZuRenditionServerTest, ACopyLooksLikeTheLatestEdit) {
  const std::string photo = addRemotePhoto();
  dataOf(server().prepareForCopyP(photo));
  // The service has the new edits, but not yet the new renditions.
  const std::string revision(32, 'b');
  Table edit{{"devSettingsLastSetAtRev", revision}};
  for (const char* name : {"thumbnail", "thumbnail2x", "preview"})
    edit.set(name, Table{{"revId", revision}, {"md5", std::string("edited ") + name}});
  write("asset", photo, {{"_localOnly", edit}});
  const Table links = document(photo)["_serverProvidedMetadata"].table();
  // Repeats the links that the document has already, so what the service offers is still the look
  // before the edit.
  dataOf(library().docStore().setServerValueP(
      "asset", photo,
      {{"captureDate", "2012-05-02T08:07:06"}, {"_serverProvidedMetadata", links}}));
  (void)outcomeOf(server().prepareForCopyP(photo));
  // The outcome of the second preparation is ignored, because the edited MD5s stand for data that
  // doesn't exist here. What counts is that the document still names them.
  EXPECT_EQ(fieldOf(photo, "_localOnly", "preview", "md5"), "edited preview");
  EXPECT_EQ(fieldOf(photo, "_localOnly", "thumbnail", "md5"), "edited thumbnail");
  // All three requests belong to the first preparation.
  EXPECT_EQ(requests.size(), 3);
}

// The device has the earlier preview, and the new one can't be downloaded. The copy must then be
// rendered from the original and not take over the outdated preview.
TEST_F(HxZuRenditionServerTest, ACopyNeverHasAnEarlierLook) {
  const std::string photo = addRemotePhoto();
  dataOf(server().prepareForCopyP(photo));
  const std::string path = library().originalsFolderDocuments() + "/own.jpg";
  EXPECT_TRUE(LkFileUtils::replaceFile(path, jpeg(2000, 1500)).isData());
  write("asset", photo, {{"_localOnly", Table{{"originalFilePath", path}}}});

  // Somebody turns the photo. Of its new renditions, only the thumbnails can be downloaded.
  Table links;
  for (auto [relation, name] : {std::pair("/rels/rendition_type/144h", '1'),
                                {"/rels/rendition_type/thumbnail2x", '2'},
                                {"/rels/rendition_type/1024", '3'}}) {
    const std::string file =
        "/revisions/" + std::string(32, 'b') + "/renditions/" + std::string(32, name);
    // The third link leads to a file that the service doesn't have, so its download fails while
    // both turned thumbnails arrive.
    if (name != '3') files[file] = jpeg(108, 144);
    links.set(relation, Table{{"href", "https://photos.example" + file}});
  }
  dataOf(
      library().docStore().setServerValueP("asset", photo,
                                           {{"captureDate", "2012-05-02T08:07:06"},
                                            {"importSource", Table{{"contentType", "image/jpeg"}}},
                                            {"develop", Table{{"userOrientation", 6}}},
                                            {"_serverProvidedMetadata", Table{{"links", links}}}}));
  dataOf(server().prepareForCopyP(photo));
  const std::string copy = dataOf(ZuCatCopying::copyPhotoP(library(), photo)).toText();
  const Picture preview = server().previewB(copy, {.isSingle = true});
  // The earlier preview would be 1024 × 683. The original of 2000 × 1500, turned and reduced to
  // 1024 on its longer side, gives 768 × 1024.
  EXPECT_EQ(shownAfter(preview, 20), "picture 768 × 1024");
  preview->close();
}

TEST_F(HxZuRenditionServerTest, ALibraryMayBeLeftAndEnteredAgainWhileAPictureComes) {
  // Thirty rounds leave the library 0 to 0.29 seconds after the picture was asked for, so the
  // catalog closes at many different stages of the download.
  for (int steps = 0; steps < 60; steps += 2) {
    const std::string photo = addRemotePhoto();
    const Picture before = server().previewB(photo, {.isSingle = true});
    world.runFor(steps * 0.005);
    before->close();
    catalog->close();
    // The same id and user open the same catalog again, so the photo is still there. Whatever the
    // interrupted download left behind must not keep the new one from finishing within 5 seconds.
    catalog = make<ZuCatalogService>(catalogId, user);
    const Picture preview = server().previewB(photo, {.isSingle = true});
    EXPECT_EQ(shownAfter(preview, 5), "picture 1024 × 683") << steps;
    preview->close();
  }
}

// Here the picture is still open when its catalog closes, unlike in the test before. The work that
// this interrupts has to end quietly.
TEST_F(HxZuRenditionServerTest, CatalogsMayCloseWhileAPictureIsStored) {
  for (int steps = 0; steps < 60; steps++) {
    // Without this, the requests of the round before would end the wait below at once, and the
    // catalog might close before the download has begun.
    requests.clear();
    const Picture preview = server().previewB(addRemotePhoto(), {.isSingle = true});
    ASSERT_TRUE(world.runUntil([&] { return !requests.empty(); }));
    // Closes the catalog 0 to 0.118 seconds after the request, in steps of 2 milliseconds.
    world.runFor(steps * 0.002);
    catalog->close();
    catalog = make<ZuCatalogService>(catalogId, user);
    world.runFor(1);
  }
  for (const std::string& line : device.printed())
    EXPECT_EQ(line.find("Error in"), std::string::npos) << line;
}

// A connection that returns is a reason to try again, but not if the service itself has said that
// the file is missing. Otherwise each of the 300 reconnections below could cause a request.
TEST_F(HxZuRenditionServerTest, WhatTheServiceHasLostIsAskedForEverMoreSeldom) {
  HttpResponse response{.status = 404, .headers = {{"X-Result-Code", "1000"}}};
  int times = 0;
  // The handler refers to `response`, so the assignment near the end of the test changes what the
  // service answers from then on.
  host.serve("https://lost.example", [&](const HttpRequest&, auto answer) {
    times++;
    answer(response);
  });
  const std::string photo = addRemotePhoto();
  write("asset", photo,
        {{"_serverProvidedMetadata",
          Table{{"links", Table{{"/rels/rendition_type/1024",
                                 Table{{"href", "https://lost.example/preview"}}}}}}}});
  const Picture preview = server().previewB(photo, {.isSingle = true});
  // The network connection comes and goes, as in a train.
  for (int i = 0; i < 600; i++) {
    // Odd seconds have a connection. The last one, 599, is odd, so the network is there for the
    // rest of the test.
    device.reachability().set(i % 2 == 0 ? "unreachable" : "wwan");
    world.runFor(1);
  }
  // At least one repetition shows that the server doesn't give up, and the upper limit shows that
  // its pauses grow in spite of the changing network.
  EXPECT_GE(times, 2);
  EXPECT_LE(times, 8);
  response = {.status = 200, .body = jpeg(1024, 683)};
  EXPECT_EQ(shownAfter(preview, 600), "picture 1024 × 683");
  preview->close();
}

}  // namespace
}  // namespace talvo
