/*
 * Runs downloads of originals against a simulated service, disk and clock, and checks both the
 * returned paths and the files left in the folders. The fixture's link gives a photo a URL and
 * puts the contents behind it, so a test can change what the service has between two requests.
 * Several tests count the files afterwards, because an original that was stored but isn't named by
 * its document would stay on the disk unnoticed.
 */
#include "media/ZuCatOriginals.h"

#include "media/MediaFixture.h"
#include "util/LkDate.h"
#include "util/LkPrefs.h"

namespace talvo {
namespace {

using namespace ZuCatOriginals;
using testing::ElementsAre;
using testing::IsEmpty;

constexpr const char* kMaster = "/rels/master";
constexpr const char* kFirstMaster = "/rels/first_master";

struct ZuCatOriginalsTest : MediaFixture {
  std::string pathOf(const std::string& photo, Where where = Where::anywhere) {
    return dataOf(originalDataPathP(library(), photo, where).pathP).toText();
  }
  std::string basePathOf(const std::string& photo) {
    return dataOf(baseOriginalDataPathP(library(), photo).pathP).toText();
  }
};

TEST_F(ZuCatOriginalsTest, AreDownloadedIntoTheFolderOfTheirDay) {
  const std::string photo = addPhoto("2012-05-02T08:07:06");
  EXPECT_FALSE(originalAvailable(document(photo)));
  // Without a link there is no URL to ask, so the request fails before it reaches the network.
  EXPECT_EQ(outcomeOf(originalDataPathP(library(), photo).pathP),
            "error, Original can not be found");
  link(photo, kMaster, "/master", "original");
  EXPECT_TRUE(originalAvailable(document(photo)));
  EXPECT_FALSE(originalAvailable(document(photo), Where::onDevice));
  // A search limited to the device gives an absent value, not an error, and sends no request.
  EXPECT_EQ(pathOf(photo, Where::onDevice), "nil");
  EXPECT_THAT(requests, IsEmpty());

  // A screen and an export request the original at the same time.
  auto wanted = originalDataPathP(library(), photo), other = originalDataPathP(library(), photo);
  other.pathP->runUntilDone();
  const std::string path = dataOf(wanted.pathP).toText();
  EXPECT_EQ(path, library().originalsFolderCaches() + "/2012/2012-05/2012-05-02/photo.jpg");
  EXPECT_EQ(dataOf(other.pathP), path);
  // The progress counts bytes, and "original" has 8 of them.
  EXPECT_EQ(wanted.progressB->valueNow(), 8);
  EXPECT_EQ(other.progressB->valueNow(), 8);
  EXPECT_EQ(contentsOf(path), "original");
  EXPECT_EQ(pathOf(photo, Where::onDevice), path);
  EXPECT_EQ(fieldOf(photo, "_localOnly", "original", "isInCacheFolder"), "true");
  // However the two requests overlap, one file remains, as storeOriginalP deletes a file whose
  // path didn't get into the document.
  EXPECT_EQ(filesIn(library().originalsFolderCaches()).size(), 1);
  // The file carries the date of the photo, not that of the download.
  const auto created = LkFileUtils::fileAttributesAtPath(path)->fileCreationDate;
  EXPECT_EQ(LkDate::formatDateTimeAsLocal(*created), "2012-05-02T08:07:06");

  // Originals that the user wants to keep are in the documents folder. Two photos with the same
  // name get different files.
  LkPrefs::set("DownloadOriginals", true);
  // Both photos have the same date and file name, so they want the same path. The second one has
  // to move aside to photo-2.jpg.
  for (const char* name : {"photo.jpg", "photo-2.jpg"}) {
    const std::string next = addPhoto("2012-05-02T08:07:06");
    link(next, kMaster, std::string("/") + name, name);
    EXPECT_EQ(dataOf(originalDataP(library(), next)).toText(), name);
    EXPECT_EQ(pathOf(next),
              library().originalsFolderDocuments() + "/2012/2012-05/2012-05-02/" + name);
  }
}

TEST_F(ZuCatOriginalsTest, APhotoMayHaveANewerOneBesideTheFirst) {
  const std::string photo = addPhoto("2012-05-02T08:07:06");
  link(photo, kMaster, "/first", "first");
  const std::string first = pathOf(photo);
  // Another device uploads an edited original, and later one more.
  link(photo, kFirstMaster, "/first", "first");
  link(photo, kMaster, "/second", "second");
  // The file that was fetched while it was the only original now serves as the base original, at
  // the same path.
  EXPECT_EQ(basePathOf(photo), first);
  const std::string second = pathOf(photo);
  EXPECT_EQ(contentsOf(second), "second");
  link(photo, kMaster, "/third", "third");
  EXPECT_EQ(dataOf(originalDataP(library(), photo)).toText(), "third");
  EXPECT_EQ(dataOf(baseOriginalDataP(library(), photo)).toText(), "first");
  // Storing the third original moved the second to the trash. The base original and the third one
  // remain, which makes two files.
  EXPECT_EQ(contentsOf(second), "no file");
  EXPECT_EQ(filesIn(library().originalsFolderCaches()).size(), 2);
}

TEST_F(ZuCatOriginalsTest, OneThatIsJustBeingMovedIsReadAfterwards) {
  const std::string before = device.disk().root() + "/before", after = before + "2";
  EXPECT_TRUE(LkFileUtils::replaceFile(before, "original").isData());
  const std::string photo =
      addPhoto("2012-05-02T08:07:06", {{"_localOnly", Table{{"originalFilePath", before}}}});
  purgeAll();  // starts the worker
  // While this claim lasts, the reader has to wait. The file moves and the document gets the new
  // path in the meantime, so a reader that had settled on the old path would find nothing.
  auto claim = fileLocks->claim(before);
  const auto bytes = originalDataP(library(), photo)->runUntilDoneP();
  world.runFor(1);
  EXPECT_TRUE(LkFileUtils::move(before, after).isData());
  write("asset", photo, {{"_localOnly", Table{{"originalFilePath", after}}}});
  claim = nullptr;
  EXPECT_EQ(dataOf(bytes).toText(), "original");
}

TEST_F(ZuCatOriginalsTest, OneThatTheServiceHasNotIsRememberedUntilItComes) {
  // The photo's name and date come from an attacker.
  const std::string photo = addPhoto("../../../x", {{"importSource", Table{{"fileName", ".."}}}});
  link(photo, kMaster, "/late", "late");
  // The photo keeps its link, but the service no longer has the file behind it.
  files.clear();
  EXPECT_TRUE(outcomeOf(originalDataPathP(library(), photo).pathP).starts_with("error, "));
  EXPECT_EQ(fieldOf(photo, "_localOnly", "original", "missingInZu"), "true");
  files["/late"] = "late";
  EXPECT_EQ(contentsOf(pathOf(photo)), "late");
  EXPECT_EQ(fieldOf(photo, "_localOnly", "original", "missingInZu"), "nil");
  // Neither the date nor the name is usable, so the path is built from zeros and a default name,
  // and stays inside the folder for originals.
  EXPECT_THAT(filesIn(library().originalsFolderCaches()),
              ElementsAre("0000/0000-00/0000-00-00/photo"));
}

TEST_F(ZuCatOriginalsTest, ThePageOfANetworkIsNoOriginal) {
  const std::string photo = addPhoto("2012-05-02T08:07:06");
  link(photo, kMaster, "/master", "original");
  // The first page can be told by its content type. The second has none, and is recognised by its
  // beginning although a line break comes first.
  const HttpResponse pages[] = {{.headers = {{"Content-Type", "text/html; charset=utf-8"}},
                                 .body = std::string("Sign in to our network")},
                                {.body = std::string("\n<!DOCTYPE html>")}};
  for (const HttpResponse& page : pages) {
    host.serve("https://photos.example", [&](const HttpRequest&) { return page; });
    EXPECT_TRUE(outcomeOf(originalDataPathP(library(), photo).pathP).starts_with("error, "));
    EXPECT_THAT(filesIn(library().originalsFolderCaches()), IsEmpty());
    EXPECT_EQ(pathOf(photo, Where::onDevice), "nil");
  }
}

TEST_F(ZuCatOriginalsTest, OneThatWasCutOffOnItsWayIsNotKept) {
  const std::string original = "original";
  std::deque<size_t> lengths;  // of the next responses
  host.serve("https://photos.example", [&](const HttpRequest&) {
    const size_t length = lengths.front();
    if (lengths.size() > 1) lengths.pop_front();
    return HttpResponse{.body = original.substr(0, length)};
  });
  for (const bool isReplaced : {false, true}) {  // by a newer master
    // The first request gets 3 and then 5 of 8 bytes. Both are short and differ, so it fails. The
    // second request gets 4 and then all 8. The last length stays in the queue for later requests.
    lengths = {3, 5, 4, 8};
    const std::string photo = addPhoto(
        "2012-05-02T08:07:06",
        {{"importSource", Table{{"fileName", "photo.jpg"}, {"fileSize", original.size()}}}});
    // With a first master besides the master, the download is one of the latest original instead
    // of the base original.
    if (isReplaced) link(photo, kFirstMaster, "/first", original);
    link(photo, kMaster, "/master", original);
    EXPECT_TRUE(outcomeOf(originalDataPathP(library(), photo).pathP).starts_with("error, "));
    EXPECT_EQ(contentsOf(pathOf(photo)), original);
  }

  // A file that has become shorter since its import.
  const std::string changed = addPhoto(
      "2012-05-02T08:07:06", {{"importSource", Table{{"fileName", "photo.jpg"}, {"fileSize", 9}}}});
  // The document expects 9 bytes, but the service sends 8 both times. The equal lengths show that
  // the file is whole, so it is accepted.
  link(changed, kMaster, "/changed", original);
  EXPECT_EQ(contentsOf(pathOf(changed)), original);
}

TEST_F(ZuCatOriginalsTest, AFullDiskLeavesNothingBehind) {
  const std::string photo = addPhoto("2012-05-02T08:07:06");
  link(photo, kMaster, "/master", std::string(1 << 20, 'x'));
  EXPECT_TRUE(originalAvailable(document(photo)));
  // There is room for half of the file: 524288 of 1048576 bytes.
  device.disk().faults = {.room = 1 << 19};
  EXPECT_TRUE(outcomeOf(originalDataPathP(library(), photo).pathP).starts_with("error, "));
  device.disk().faults = {};
  EXPECT_THAT(filesIn(library().originalsFolderCaches()), IsEmpty());
  EXPECT_EQ(contentsOf(pathOf(photo)).size(), 1 << 20);
}

TEST_F(ZuCatOriginalsTest, LibrariesMayCloseWhileAnOriginalIsStored) {
  size_t stored = 0;
  // Each round closes the catalog one step later than the round before, so that the closing meets
  // the different stages of storing.
  for (int steps = 0; steps < 30; steps++) {
    const std::string photo = addPhoto("2012-05-02T08:07:06");
    link(photo, "/rels/master", "/original", "bytes");
    world.runFor(1);
    requests.clear();
    ZuCatOriginals::originalDataPathP(library(), photo).pathP->runUntilDone();
    ASSERT_TRUE(world.runUntil([&] { return !requests.empty(); }));
    int left = steps;
    // The condition counts its own evaluations and ends the run once the count for this round is
    // used up.
    world.runUntil([&] { return left-- == 0; });
    catalog->close();
    world.runFor(5);
    // The catalog is opened again under the same id to see what the document has kept.
    catalog = make<ZuCatalogService>(catalogId, user);
    const std::string path = fieldOf(photo, "_localOnly", "originalFilePath");
    if (path != "nil") {
      stored++;
      EXPECT_EQ(contentsOf(path), "bytes") << steps;
    }
    // There is one file for each recorded path so far. One more would be a file without a photo,
    // one fewer a path without a file.
    EXPECT_EQ(filesIn(library().originalsFolderCaches()).size(), stored) << steps;
  }
  // Some rounds have to close before the path is recorded and some after it. Otherwise the 30
  // steps would miss the moment that matters.
  EXPECT_GT(stored, 0);
  EXPECT_LT(stored, 30);
  EXPECT_THAT(device.printed(), testing::Not(testing::Contains(testing::HasSubstr("Error in"))));
}

}  // namespace
}  // namespace talvo
