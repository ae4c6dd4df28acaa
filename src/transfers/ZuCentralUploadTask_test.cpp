/*
 * Runs upload steps on a simulated phone against a simulated service and compares what both hold
 * afterwards. Most tests edit documents on the phone, let a fault lose or refuse a request, or
 * make another edit while an upload is under way, and then call `sync` to let both sides settle.
 * `upload` carries out a single step and `download` takes in what the service reports, so the
 * tests use them separately where the order of the two matters. Requests made through `serve`
 * stand for changes that come from elsewhere.
 */
#include "transfers/ZuCentralUploadTask.h"

#include <regex>
#include <set>

#include "transfers/AppFolders.h"
#include "transfers/FileLocks.h"
#include "transfers/UploadFixture.h"
#include "util/LkJsonDecoder.h"

namespace talvo {
namespace {

using testing::ElementsAre;

struct ZuCentralUploadTaskTest : UploadFixture {};

TEST_F(ZuCentralUploadTaskTest, SendsAPhotoStepByStep) {
  import(10, jpeg("original"));
  std::vector<std::string> steps;
  // Notes the status before each step. The limit of 10 makes an upload that never finishes fail
  // the comparison below instead of running forever. Four statuses mean three calls of `upload`,
  // since nothing is sent for "uploaded".
  while (steps.size() < 10 && (steps.empty() || steps.back() != "uploaded")) {
    steps.push_back(statusOf("asset", 10));
    if (steps.back() != "uploaded") {
      EXPECT_EQ(upload("asset", 10), "data, true");
    }
    download();
  }
  EXPECT_THAT(steps, ElementsAre("notUploaded_metadataOnly", "notUploaded",
                                 "notUploadedStage2-original", "uploaded"));
  Table files = filesOnService(10);
  EXPECT_EQ(files["/rels/rendition_type/144h"], sha256(jpeg("thumbnail")));
  EXPECT_EQ(files["/rels/rendition_type/thumbnail2x"], sha256(jpeg("thumbnail2x")));
  EXPECT_EQ(files["/rels/rendition_type/1024"], sha256(jpeg("preview")));
  EXPECT_EQ(files["/rels/master"], sha256(jpeg("original")));
}

// "Norway" has arrived and "Fjords" waits on the unreachable phone while "Oslo" reaches the
// service. The waiting edit is sent after that, so "Fjords" has to win although it was made
// earlier.
TEST_F(ZuCentralUploadTaskTest, AnEditThatCouldntBeSentCountsAfterAnOlderOneHasArrived) {
  edit("album", 20, R"({name = "Norway"})");
  EXPECT_GT(sync(), 0);
  phone->reachability().set("unreachable");
  edit("album", 20, R"({name = "Fjords"})");
  EXPECT_THAT(upload("album", 20), testing::StartsWith("error, "));
  phone->reachability().set("wifi");
  serve("POST", "/albums/" + id(20), R"({"name":"Oslo"})");
  EXPECT_GT(sync(), 0);
  EXPECT_EQ(cloud.contentsOf(catalogId)[id(20)].table()["name"], "Fjords");
}

// The end of the range is excluded, so the seeds are 1 to 8.
struct LostAnswersTest : ZuCentralUploadTaskTest, testing::WithParamInterface<int> {};
INSTANTIATE_TEST_SUITE_P(Seed, LostAnswersTest, testing::Range(1, 9));

// Loses the answer to every new kind of request once, so the device has to repeat requests that
// the service has already carried out. Neither creating, changing nor deleting may leave
// duplicates or gaps.
TEST_P(LostAnswersTest, DeviceAndServiceEndEqual) {
  world.random().seed(static_cast<uint64_t>(GetParam()));
  std::set<std::string> asked;
  world.network().fate = [&](const HttpRequest& request) {
    // Revisions and renditions get other ids with every attempt.
    std::string address = std::regex_replace(request.url, std::regex("[1-9a-f][0-9a-f]{31}"), "*");
    // `insert` reports true only for a method and address not seen before. The first such request
    // is carried out but its answer is lost, and the next one gets through. Without the
    // replacement above, a retry under a fresh id would count as new and lose its answer again.
    return asked.insert(request.method + address).second ? sim::Network::Fate::answerLost
                                                         : sim::Network::Fate::arrives;
  };
  import(10, jpeg("original"));
  edit("album", 20, R"({name = "Norway"})");
  edit("comment", 30, "{body = \"Nice\", _localOnly = {assetId = \"" + id(10) + "\"}}");
  edit("space", 40,
       "{download = true, private = false, _localOnly = {album = {albumId = \"" + id(20) +
           "\", space_album_id = \"" + id(41) + "\"}}}");
  EXPECT_GT(sync(), 0);
  Table contents = cloud.contentsOf(catalogId);
  // Four documents were edited, and the space brings the entry with id 41 as the fifth. A repeated
  // request that created something twice would raise the count.
  EXPECT_EQ(contents.count(), 5) << onOneLine(contents);
  // The original and its three renditions. Repeated attempts under other ids must not add to them.
  EXPECT_EQ(contents[id(10)].table()["files"].table().count(), 4);
  EXPECT_EQ(contents[id(20)].table()["name"], "Norway");
  EXPECT_EQ(contents[id(30)].table()["body"], "Nice");

  // The second round changes documents that exist on both sides. `_delete` has to remove the date
  // from the payload, not store a marker there.
  edit("asset", 10, R"({caption = "Fjord", captureDate = {_delete = true}})");
  edit("album", 20, R"({name = "Fjords"})");
  edit("space", 40, "{download = false}");
  EXPECT_GT(sync(), 0);
  contents = cloud.contentsOf(catalogId);
  Table payload = contents[id(10)].table()["payload"].table();
  EXPECT_EQ(payload["caption"], "Fjord");
  EXPECT_TRUE(payload["captureDate"].isAbsent());
  EXPECT_EQ(contents[id(20)].table()["name"], "Fjords");
  EXPECT_EQ(contents[id(40)].table()["download"], false);

  // All four are marked before the next `sync`, so it has to bring every deletion to the service,
  // again with lost answers.
  for (auto [type, number] :
       {std::pair{"comment", 30}, {"space", 40}, {"album", 20}, {"asset", 10}})
    edit(type, number, "{_deleted = true}");
  EXPECT_GT(sync(), 0);
  EXPECT_TRUE(cloud.contentsOf(catalogId).empty()) << onOneLine(cloud.contentsOf(catalogId));
  // Makes sure that the faults above had many different requests to act on. With few of them the
  // test would prove little.
  EXPECT_GT(asked.size(), 25);
}

// Two edits pile up before anything is sent and have to go out as one difference from what the
// service has.
TEST_F(ZuCentralUploadTaskTest, SendsOnlyWhatIsNew) {
  edit("album", 20, R"({name = "Norway", cover = {id = "a", angle = 3}})");
  sync();
  cloud.served().clear();
  edit("album", 20, R"({name = "Norway", cover = {angle = 4}, note = "x"})");
  edit("album", 20, R"({note = {_delete = true}, name = {_delete = true}})");
  sync();
  std::string sent;
  for (const cloud::Served& served : cloud.served())
    if (served.request.method == "POST") sent += served.request.body.view();
  // The cover's id "a" is unchanged and left out, while its angle went from 3 to 4. The name was
  // set to the same value and then deleted, and the note was added and then deleted, so both are
  // sent as null. As all POST bodies are joined, a second request would fail this too.
  EXPECT_EQ(sent, R"({"cover":{"angle":4},"name":null,"note":null})");
}

// Edits the look twice, the second time while the first is on its way. The end of the running
// upload must not mark the newer edit as sent.
TEST_F(ZuCentralUploadTaskTest, KeepsWhatIsEditedWhileItSends) {
  import(10, jpeg("original"));
  sync();
  auto develop = [&](int contrast, const std::string& picture) {
    edit("asset", 10,
         "{develop = {contrast = " + std::to_string(contrast) +
             "}, _localOnly = {devSettingsLastSetAtRev = \"pending\", thumbnail = " +
             mark(picture) + "}}");
  };
  // The next edit comes after the fields of the first were sent, and then after its picture was
  // sent.
  for (const std::string path : {"/children/", "/renditions/"}) {
    develop(1, "darker" + path);
    // The first call sends only the fields. The pictures follow in the next, so for this path one
    // step has to be finished before the interesting one starts.
    if (path == "/renditions/") {
      upload("asset", 10);
      download();
    }
    cloud.served().clear();
    auto sending = ZuCentralUploadTask::uploadP(argumentsFor("asset", id(10)));
    sending->runUntilDone();
    // Stops as soon as the service has dealt with the request in question, before `outcomeOf` lets
    // the device finish the upload. The next edit falls into this gap.
    ASSERT_TRUE(world.runUntil([&] {
      return !cloud.served().empty() &&
             cloud.served().back().request.url.find(path) != std::string::npos;
    })) << path;
    develop(2, "brighter" + path);
    outcomeOf(sending);
    sync();
    EXPECT_EQ(filesOnService(10)["/rels/rendition_type/144h"], sha256(jpeg("brighter" + path)));
  }
}

// A rendition belongs to a revision, so a picture has to end up at the revision that holds its
// look, even if the device never got the answer that confirmed this revision.
TEST_F(ZuCentralUploadTaskTest, AttachesPicturesToTheirOwnLookAlsoAfterALostAnswer) {
  import(10, jpeg("original"));
  sync();
  auto develop = [&](int contrast, const std::string& picture) {
    edit("asset", 10,
         "{develop = {contrast = " + std::to_string(contrast) +
             "}, _localOnly = {devSettingsLastSetAtRev = \"pending\", thumbnail = " +
             mark(picture) + ", preview = " + mark("preview " + picture) + "}}");
  };
  auto expectOnLatestRevision = [&](const std::string& picture) {
    EXPECT_EQ(filesOnService(10)["/rels/rendition_type/144h"], sha256(jpeg(picture)));
    const Table asset = document("asset", 10);
    // The picture's link has to contain the link of the latest revision. The right picture under
    // an older revision would pass the check above but not this one.
    EXPECT_THAT(std::string(*AssetFields::thumbnailLink.href.in(asset)),
                testing::HasSubstr(*AssetFields::latestRevisionLink.href.in(asset)));
  };
  // The service carries out the request, but the device never hears of it. It happens once each
  // time the fault is added.
  const cloud::Fault lostAnswer{
      .method = "PUT", .path = "*/children/*", .times = 1, .losesAnswer = true};
  cloud.faults().add(lostAnswer);
  develop(1, "first");
  sync();
  expectOnLatestRevision("first");

  // The next look is chosen before the service has answered the one before.
  develop(2, "second");
  cloud.served().clear();
  auto sending = ZuCentralUploadTask::uploadP(argumentsFor("asset", id(10)));
  sending->runUntilDone();
  ASSERT_TRUE(world.runUntil([&] { return !cloud.served().empty(); }));
  develop(3, "third");
  outcomeOf(sending);
  // Added only after the second look has been dealt with, so that it hits the request that brings
  // the third.
  cloud.faults().add(lostAnswer);
  sync();
  expectOnLatestRevision("third");

  // The same look gets another picture before the service reports its revision.
  for (const char* picture : {"fourth", "better"}) {
    // The contrast is 4 both times, so only the picture differs. No `download` comes between, so
    // the device has to replace the picture without having seen its revision reported.
    develop(4, picture);
    upload("asset", 10);
  }
  sync();
  expectOnLatestRevision("better");
}

// Goes through four ways in which something comes between sending a look and sending its pictures.
// In each, the pictures of the latest look have to arrive in the end.
TEST_F(ZuCentralUploadTaskTest, SendsPicturesWhateverComesBetween) {
  import(10, jpeg("original"));
  sync();
  auto develop = [&](int contrast, const std::string& preview, const std::string& thumbnail) {
    edit("asset", 10,
         "{develop = {contrast = " + std::to_string(contrast) +
             "}, _localOnly = {devSettingsLastSetAtRev = \"pending\", thumbnail = " +
             mark(thumbnail) + ", preview = " + mark(preview) + "}}");
  };
  auto expectPictures = [&](const std::string& preview, const std::string& thumbnail) {
    EXPECT_EQ(filesOnService(10)["/rels/rendition_type/1024"], sha256(jpeg(preview)));
    EXPECT_EQ(filesOnService(10)["/rels/rendition_type/144h"], sha256(jpeg(thumbnail)));
  };
  // The caption changes before the service has reported the look.
  develop(1, "p1", "t1");
  upload("asset", 10);
  edit("asset", 10, "{caption = \"Fjord\"}");
  // The first picture gets lost after the caption has already changed, so the pictures are still
  // owed when a newer revision without a new look exists.
  cloud.faults().add({.method = "PUT", .path = "*/renditions/*", .times = 1, .losesRequest = true});
  upload("asset", 10);
  sync();
  expectPictures("p1", "t1");

  // Another look with the same preview is chosen while the first is being sent.
  develop(2, "p2", "t2");
  cloud.served().clear();
  auto sending = ZuCentralUploadTask::uploadP(argumentsFor("asset", id(10)));
  sending->runUntilDone();
  ASSERT_TRUE(world.runUntil([&] { return !cloud.served().empty(); }));
  // The preview "p2" is the same for contrast 2 and 3. Having sent it for the first look must not
  // keep it from being sent for the second.
  develop(3, "p2", "t3");
  outcomeOf(sending);
  sync();
  expectPictures("p2", "t3");

  // The same look gets better pictures, which don't arrive at first.
  develop(4, "p4", "t4");
  // The first call sends the look and the second its pictures, with no `download` between them.
  // The check that follows shows that they have arrived before they are replaced.
  for (int i = 0; i < 2; i++) upload("asset", 10);
  expectPictures("p4", "t4");
  // The contrast stays 4, so the fields give no reason for another upload. The new pictures alone
  // have to cause it, also after one was lost.
  develop(4, "p5", "t5");
  cloud.faults().add({.method = "PUT", .path = "*/renditions/*", .times = 1, .losesRequest = true});
  upload("asset", 10);
  sync();
  expectPictures("p5", "t5");

  // Somebody else chooses the same look at the same time. Both devices accept the pictures of the
  // latest revision, whoever has sent them.
  const std::string revision = "/assets/" + id(10) + "/revisions/" + id(99);
  serve("PUT", revision, R"({"payload":{"develop":{"contrast":4}}})");
  serve("PUT", revision + "/renditions/" + id(98), jpeg("p6"),
        {{"Content-Type", "image/jpeg"}, {"X-Rendition-Type", "1024"}});
  EXPECT_GT(sync(), 0);
  const Table asset = document("asset", 10);
  // The device has to take over the link to the other device's preview instead of sending its own
  // again, or two devices would replace each other's pictures in turn.
  EXPECT_THAT(std::string(*AssetFields::previewLink.href.in(asset)), testing::HasSubstr(revision));
}

// Our look has contrast 1 and the preview "ours", which isn't sent yet when another device sets
// contrast 2. The caption then makes a revision of this device that shows contrast 2. Taking it
// for our look would put "ours" over "theirs".
TEST_F(ZuCentralUploadTaskTest, TakesItsPicturesForNobodyElsesLook) {
  import(10, jpeg("original"));
  sync();
  edit("asset", 10,
       R"({develop = {contrast = 1}, _localOnly = {devSettingsLastSetAtRev = "pending", )"
       "preview = " +
           mark("ours") + "}}");
  cloud.faults().add({.method = "PUT", .path = "*/renditions/*", .times = 1, .losesRequest = true});
  upload("asset", 10);
  const std::string revision = "/assets/" + id(10) + "/revisions/" + id(99);
  serve("PUT", revision, R"({"payload":{"develop":{"contrast":2}}})");
  // The next revision comes from this device, but has the other device's look.
  edit("asset", 10, "{caption = \"Fjord\"}");
  upload("asset", 10);
  serve("PUT", revision + "/renditions/" + id(98), jpeg("theirs"),
        {{"Content-Type", "image/jpeg"}, {"X-Rendition-Type", "1024"}});
  EXPECT_GT(sync(), 0);
  EXPECT_EQ(filesOnService(10)["/rels/rendition_type/1024"], sha256(jpeg("theirs")));
}

// When an answer is lost, the service later reports a value that is neither the last confirmed one
// nor the current one. The device has to recognize it as something it sent earlier, or it would
// ask the user to settle a conflict with themselves.
TEST_F(ZuCentralUploadTaskTest, HasNoConflictWithWhatItSentItself) {
  import(10, jpeg("original"));
  sync();
  auto send = [&](const std::string& overlay, cloud::Fault fault) {
    fault.method = "PUT";
    fault.path = "*/children/*";
    fault.times = 1;
    cloud.faults().add(fault);
    edit("asset", 10, overlay);
    upload("asset", 10);
  };
  // Many uploads have failed before.
  for (int i = 0; i < 8; i++) {
    const std::string word = "word" + std::to_string(i);
    send("{caption = \"" + word + "\", keywords = {_replace = true, " + word + " = true}}",
         {.losesRequest = true});
  }
  const Value counter = document("asset", 10)["_changeCounter"];
  // Has no path, so it hits the next PUT whatever it is for. Repeating an attempt that is already
  // noted must not change the document again, which the equal counter shows.
  cloud.faults().add({.method = "PUT", .times = 1, .losesRequest = true});
  upload("asset", 10);
  EXPECT_EQ(document("asset", 10)["_changeCounter"], counter) << "is noted again";
  // The service now has "Fjord", the device has "Fjords", and the download reports the former. The
  // status has to stay that of an ordinary pending edit.
  send("{caption = \"Fjord\"}", {.losesAnswer = true});
  edit("asset", 10, "{caption = \"Fjords\"}");
  download();
  EXPECT_EQ(statusOf("asset", 10), "notUploaded_metadataOnly");
  sync();

  // The service has confirmed the first look, but not yet reported its contents.
  auto look = [&](int contrast) {
    return "{develop = {contrast = " + std::to_string(contrast) +
           "}, _localOnly = {devSettingsLastSetAtRev = \"pending\", thumbnail = " +
           mark(std::to_string(contrast)) + "}}";
  };
  send(look(1), {.delay = 1});
  // Three looks are in play: 1 was confirmed late, 2 was taken without an answer, and 3 is only on
  // the device. The download must find no conflict, and 3 has to reach the service in the end.
  send(look(2), {.losesAnswer = true});
  edit("asset", 10, look(3));
  download();
  EXPECT_EQ(statusOf("asset", 10), "notUploaded_metadataOnly");
  sync();
  EXPECT_EQ(
      LkTableUtils::derefOpt(cloud.contentsOf(catalogId), id(10), "payload", "develop", "contrast"),
      3);
}

// The 503 says that the edit was not taken, so the caption stays pending. The two revisions from
// elsewhere touch only the stars and leave them as they were, which is no reason for a conflict.
TEST_F(ZuCentralUploadTaskTest, HasNoConflictWhileTheServiceDoesntTakeItsEdit) {
  import(10, jpeg("original"));
  sync();
  cloud.faults().add({.method = "PUT", .times = 1, .answer = HttpResponse{.status = 503}});
  edit("asset", 10, "{caption = \"Fjord\"}");
  upload("asset", 10);
  // Meanwhile somebody else gives the photo stars, and takes them away again.
  for (const auto& [revision, stars] : {std::pair{98, "5"}, {99, "null"}})
    serve("PUT", "/assets/" + id(10) + "/revisions/" + id(revision),
          R"({"payload":{"stars":)" + std::string(stars) + "}}");
  download();
  EXPECT_EQ(statusOf("asset", 10), "notUploaded_metadataOnly");
}

TEST_F(ZuCentralUploadTaskTest, HasNoConflictWithWhatItSentOnAFullDisk) {
  import(10, jpeg("original"));
  sync();
  edit("asset", 10, R"({caption = "Fjord"})");
  // With no room left, the device can't rely on writing down what it has sent. The outcome is
  // ignored, as only the state after the next edit and download counts.
  phone->disk().faults.room = 0;
  upload("asset", 10);
  phone->disk().faults = {};
  edit("asset", 10, R"({caption = "Lake"})");
  download();
  EXPECT_TRUE(document("asset", 10)["_conflict"].isAbsent());
  sync();
  EXPECT_EQ(LkTableUtils::derefOpt(cloud.contentsOf(catalogId), id(10), "payload", "caption"),
            "Lake");
}

// The switch goes from false to true and back to false while true is being sent. The last value
// equals the one before the upload, so comparing only with that would find nothing to send, and
// the service would keep true.
TEST_F(ZuCentralUploadTaskTest, KeepsTheLastTapOnASwitch) {
  edit("album", 20, R"({name = "Norway", isOpen = false})");
  sync();
  for (const bool isAnswered : {true, false}) {
    edit("album", 20, "{isOpen = true}");
    // The first round gets its answer after the second tap. In the second round the answer is
    // lost, so the device can't know whether true has arrived.
    if (!isAnswered) cloud.faults().add({.method = "POST", .times = 1, .losesAnswer = true});
    cloud.served().clear();
    auto sending = ZuCentralUploadTask::uploadP(argumentsFor("album", id(20)));
    sending->runUntilDone();
    ASSERT_TRUE(world.runUntil([&] { return !cloud.served().empty(); }));
    edit("album", 20, "{isOpen = false}");
    outcomeOf(sending);
    sync();
    EXPECT_EQ(cloud.contentsOf(catalogId)[id(20)].table()["isOpen"], false);
    EXPECT_EQ(document("album", 20)["isOpen"], false);
  }
}

// This 403 has no `X-Result-Code`, unlike the one in the next test. It must not count as the
// service's final word, so the deletion has to be tried again.
TEST_F(ZuCentralUploadTaskTest, DeletesACommentThoughAProxyForbidsItOnce) {
  import(10, jpeg("original"));
  edit("comment", 30, "{body = \"Nice\", _localOnly = {assetId = \"" + id(10) + "\"}}");
  sync();
  cloud.faults().add({.method = "DELETE", .times = 1, .answer = HttpResponse{.status = 403}});
  edit("comment", 30, "{_deleted = true}");
  sync();
  EXPECT_TRUE(cloud.contentsOf(catalogId)[id(30)].isAbsent());
}

// The comment is deleted before it was ever sent, and the service refuses the deletion. Undoing
// the deletion would show a comment that the user has removed and the service doesn't know.
TEST_F(ZuCentralUploadTaskTest, BringsNoCommentBackThatWasNeverSent) {
  import(10, jpeg("original"));
  sync();
  edit("comment", 30, "{body = \"Nice\", _localOnly = {assetId = \"" + id(10) + "\"}}");
  edit("comment", 30, "{_deleted = true}");
  // Nobody may write while they are no member of the library.
  cloud.faults().add(
      {.method = "DELETE",
       .times = 1,
       .answer = HttpResponse{.status = 403, .headers = {{"X-Result-Code", "1000"}}}});
  upload("comment", 30);
  EXPECT_TRUE(document("comment", 30)["_deleted"].isTrue());
  sync();
  EXPECT_EQ(statusOf("comment", 30), "uploaded");
}

TEST_F(ZuCentralUploadTaskTest, TakesForMissingOnlyWhatIsGone) {
  import(10, jpeg("original"));
  upload("asset", 10);
  download();
  // No data is stored under this digest. The step has to succeed all the same, note the thumbnail
  // as "missing" and send the other two pictures.
  edit("asset", 10, R"({_localOnly = {thumbnail = {md5 = "unheard of"}}})");
  EXPECT_EQ(upload("asset", 10), "data, true");
  Table asset = document("asset", 10);
  EXPECT_EQ(AssetFields::thumbnail.md5.in(asset), "missing");
  EXPECT_EQ(filesOnService(10).count(), 2);  // the two others
  download();

  // With the file gone there is nothing to send. The step succeeds by recording this, and the new
  // status leads to the search for the original.
  phone->disk().remove(pathNow(10));
  EXPECT_EQ(upload("asset", 10), "data, true");
  EXPECT_EQ(statusOf("asset", 10), "recoveryEffort_original");
  EXPECT_EQ(pathNow(10), "missing");
}

TEST_F(ZuCentralUploadTaskTest, SendsTheOriginalAlsoWithoutItsPictures) {
  import(10, jpeg("original"));
  // The data is in the cache under its proper digest but is no picture, whereas the preview's
  // digest has no data at all. Neither case may hold up the original.
  const std::string broken = LkData::digest("no JPEG", "MD5");
  dataOf(store->dataCache()->putP(broken, LkData::make("no JPEG")));
  edit("asset", 10,
       "{_localOnly = {thumbnail = {md5 = \"" + broken + "\"}, preview = {md5 = \"unheard of\"}}}");
  // The limit catches an upload that keeps trying the same broken picture.
  EXPECT_LT(sync(), 10);
  Table files = filesOnService(10);
  EXPECT_EQ(files.count(), 4) << onOneLine(files);  // the service has made two of the pictures
  EXPECT_EQ(files["/rels/master"], sha256(jpeg("original")));
}

// After an original has been sent, its file moves to the caches, where the system may delete it.
// The test covers name clashes, a full disk, locked files, the preference for keeping originals,
// and files in the user's own folder.
TEST_F(ZuCentralUploadTaskTest, MovesOriginalsToTheCaches) {
  const std::string caches = phone->disk().folders().paths.at("spindaraCaches");
  auto isPurgeable = [&](int number) {
    Table asset = document("asset", number);
    return AssetFields::original.isInCacheFolder.in(asset) == true;
  };
  import(10, jpeg("original"));
  sync();
  EXPECT_EQ(pathNow(10), caches + "/" + id(10) + ".jpg");
  EXPECT_TRUE(isPurgeable(10));
  EXPECT_FALSE(phone->disk().attributes(originalPath(10)));

  // The system has deleted the cached original, and another photo was imported under the same name.
  phone->disk().remove(pathNow(10));
  // The document of photo 10 still names the first path though its file is gone. A file of another
  // photo there would be taken for its original, so the name with "-2" is chosen.
  EXPECT_EQ(dataOf(AppFolders::freePathP(*index, pathNow(10))), caches + "/" + id(10) + "-2.jpg")
      << "nothing is ever written where the photo would find it";
  auto importOfSameName = [&](int number) {
    import(number, jpeg("of the same name" + std::to_string(number)));
    // Puts the new file where photo 10 was imported and points the new document to it, so that two
    // photos have had the same original path.
    phone->disk().rename(originalPath(number), originalPath(10));
    edit("asset", number, "{_localOnly = {originalFilePath = \"" + originalPath(10) + "\"}}");
  };
  importOfSameName(14);
  sync();
  EXPECT_TRUE(phone->disk().attributes(pathNow(14)));
  EXPECT_TRUE(isPurgeable(14));
  EXPECT_FALSE(phone->disk().attributes(pathNow(10)));

  importOfSameName(15);
  // Stops right before the step that sends the original, so that the full disk affects this step
  // and not the earlier ones.
  while (statusOf("asset", 15) != "notUploadedStage2-original") {
    upload("asset", 15);
    download();
  }
  phone->disk().faults.room = 0;
  EXPECT_THAT(upload("asset", 15), testing::StartsWith("error, "));
  phone->disk().faults = {};
  EXPECT_FALSE(phone->disk().attributes(pathNow(10))) << "has another's file";

  // A file isn't moved while an editor has locked it.
  import(13, jpeg("edited"));
  EXPECT_TRUE(FileLocks::current().lock(originalPath(13), "editor"));
  sync();
  EXPECT_EQ(pathNow(13), originalPath(13));
  EXPECT_TRUE(phone->disk().attributes(originalPath(13)));
  EXPECT_FALSE(isPurgeable(13));

  // With this preference on, originals are wanted on the device, so the file stays where it was
  // and isn't marked as one that may be deleted.
  LkPrefs::set("DownloadOriginals", true);
  import(11, jpeg("another"));
  sync();
  EXPECT_EQ(pathNow(11), originalPath(11));
  EXPECT_FALSE(isPurgeable(11));

  LkPrefs::set("DownloadOriginals", false);
  import(12, jpeg("of the user's own folder"));
  // This file lies outside the app's folder for originals and belongs to the user, so it must be
  // neither moved nor marked.
  const std::string own = phone->disk().root() + "/home/photo.jpg";
  phone->disk().rename(originalPath(12), own);
  edit("asset", 12, "{_localOnly = {originalFilePath = \"" + own + "\"}}");
  sync();
  EXPECT_EQ(pathNow(12), own);
  EXPECT_FALSE(isPurgeable(12));
}

// Cuts the step after an original was sent at 40 different points: `steps` takes the values 0, 3
// and so on up to 117, each with a photo of its own, numbered from 100 to 139.
TEST_F(ZuCentralUploadTaskTest, NeverLosesAnOriginal) {
  for (int steps = 0, number = 100; steps < 120; steps += 3, number++) {
    SCOPED_TRACE(steps);
    import(number, jpeg("original"));
    for (int i = 0; i < 5 && statusOf("asset", number) != "notUploadedStage2-original"; i++) {
      upload("asset", number);
      download();
    }
    auto sending = ZuCentralUploadTask::uploadP(argumentsFor("asset", id(number)));
    sending->runUntilDone();
    // Waits until the service has the original, so that the disk starts to fail only when the
    // device goes on to record this and move the file.
    world.runUntil([&] { return cloud.served().back().request.url.ends_with("/master"); });
    phone->disk().faults = {.worksFor = static_cast<uint64_t>(steps)};
    world.runFor(3);
    sending = nullptr;
    killPhone();
    startPhone();
    // Whatever the disk still managed to do, the path in the document has to lead to the whole
    // original after a restart.
    EXPECT_EQ(phone->disk().read(pathNow(number)), jpeg("original"));
  }
}

// Photos 11 and 12 have no file on the device, only a link to the master of photo 10. The service
// has to make the copies itself.
TEST_F(ZuCentralUploadTaskTest, HasTheServiceCopyAMaster) {
  import(10, jpeg("original"));
  sync();
  Table asset = document("asset", 10);
  const std::string master(*AssetFields::masterLink.href.in(asset));
  for (int number : {11, 12}) {
    // The response to the second copy's first revision is lost, so the device learns of it only
    // from the service's updates.
    if (number == 12)
      cloud.faults().add(
          {.method = "PUT", .path = "*/revisions/*", .times = 1, .losesAnswer = true});
    edit("asset", number,
         "{caption = \"Copy\", _localOnly = {copyMasterFrom = \"" + master + "\"}}");
    sync();
    EXPECT_EQ(filesOnService(number)["/rels/master"], sha256(jpeg("original")));
    Table copy = document("asset", number);
    // The link has to be gone once the copy exists, as it is what makes `uploadAssetFieldsP` ask
    // for a copy.
    EXPECT_FALSE(AssetFields::copyMasterFrom.in(copy));
  }
}

TEST_F(ZuCentralUploadTaskTest, SendsProxiesAndHasRenditionsMade) {
  import(10, jpeg("original"));
  const std::string path = originalPath(0);
  // The zero byte is added as a string of its own, because a literal would end at it when
  // converted to `std::string`.
  phone->disk().openToAppend(path)->write("II*" + std::string(1, '\0') + " raw");
  edit("asset", 10,
       "{_localOnly = {proxy = {filePath = \"" + path +
           "\"}, preview = {zuUpdateRendition = {width = 2048, height = 1536}}}}");
  sync();
  EXPECT_FALSE(filesOnService(10)["/rels/proxy_type/2048"].isAbsent());
  // The wish for a rendition is sent as headers, so the request is found by its width and then
  // checked for its method and height.
  const auto wish = std::ranges::find_if(cloud.served(), [](const cloud::Served& served) {
    return served.request.headers["X-Rendition-Width"] == "2048";
  });
  ASSERT_NE(wish, cloud.served().end());
  EXPECT_EQ(wish->request.method + " " + std::string(wish->request.headers["X-Rendition-Height"]),
            "POST 1536");
  Table asset = document("asset", 10);
  // The wish has to be removed once it is carried out, or each later upload would ask for the
  // rendition again.
  EXPECT_FALSE(AssetFields::preview.zuUpdateRendition.in(asset));
}

// Fields under `_localOnly` describe files on this device. When they come from the service, the
// device must neither send the files they name nor delete them.
TEST_F(ZuCentralUploadTaskTest, SendsNoFileThatAnotherMemberNames) {
  const std::string letter = phone->disk().root() + "/home/letter";
  phone->disk().openToAppend(letter)->write("Dear Ada");
  serveAsset(10, R"({"_localOnly":{"originalFilePath":"/etc/passwd","devSettingsLastSetAtRev":")" +
                     id(10) + R"(","proxy":{"filePath":")" + letter + "\"}}}");
  EXPECT_GT(sync(), 0);
  serve("DELETE", "/assets/" + id(10));
  EXPECT_GT(sync(), 0);
  // Only reading is allowed here. Any other method would mean that the device had tried to send
  // something for this asset.
  for (const cloud::Served& served : cloud.served()) EXPECT_EQ(served.request.method, "GET");
  EXPECT_EQ(phone->disk().read(letter), "Dear Ada");
}

TEST_F(ZuCentralUploadTaskTest, KeepsSecretsOutOfAllLogs) {
  // The phone is started again with the most detailed log level, so that the debug lines are
  // searched as well.
  killPhone();
  logLevel = Log::Level::DEBUG;
  startPhone();
  import(10, jpeg("original"));
  sync();
  world.runFor(25 * 60 * 60);  // the access token ends
  edit("asset", 10, R"({caption = "Fjord"})");
  sync();
  std::string log;
  for (const std::string& line : phone->printed()) log += line + "\n";
  // Shows that something was masked in the log. Without this, an empty log would pass the search
  // below.
  EXPECT_NE(log.find("***"), log.npos);
  std::vector<std::string> secrets{ada.accessToken, ada.refreshToken, cloud.client().secret};
  for (const auto& [user, tokens] : phone->keychain().entries) {
    Table record = LkJsonDecoder::decodeWebSafeJson(tokens).table();
    secrets.emplace_back(record["access_token"].text());
  }
  // Makes sure that the token was really renewed, so that both the old and the new one are looked
  // for.
  EXPECT_NE(secrets.back(), ada.accessToken);
  for (const std::string& secret : secrets) EXPECT_EQ(log.find(secret), log.npos);
}

TEST_F(ZuCentralUploadTaskTest, TellsWhatFailed) {
  edit("album", 20, R"({name = "Norway"})");
  cloud.faults().add({.path = "*/albums/*",
                      .times = 1,
                      .answer = HttpResponse{.status = 500, .body = std::string("sorry")}});
  Outcome outcome = uploadOnce("album", id(20));
  // The first two values come from the response, its body and its info. The third is the URL that
  // `failure` inserts.
  EXPECT_EQ(outcome[0].toText(), "sorry");
  EXPECT_EQ(outcome[1].table()["status_code"], "500");
  EXPECT_EQ(outcome[2], context().catalogUrl + "/albums/" + id(20));

  ZuCentralUploadTask::Arguments arguments = argumentsFor("album", id(20));
  // Albums have no step for this status, so the lookup fails before anything is sent, and the
  // error consists of the message alone.
  arguments.uploadStatus = "notUploaded_metadataOnly";
  EXPECT_EQ(outcomeOf(ZuCentralUploadTask::uploadP(arguments)),
            "error, ZuCentralUploadTask.uploadP: unknown docType album and/or uploadStatus "
            "notUploaded_metadataOnly");
}

}  // namespace
}  // namespace talvo
