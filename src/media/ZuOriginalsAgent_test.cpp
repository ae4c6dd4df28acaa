/*
 * Lets the agent run in a simulated world, and checks what it asks of the service and what lies on
 * the disk afterwards. Each test adds photos whose originals are still to be downloaded, starts
 * the agent with a message, and lets time pass with `world.runFor`. `files` is what the service
 * can deliver, and `requests` lists the paths asked for, in order. No test clears `requests`, so
 * later expectations include the earlier downloads.
 */
#include "media/ZuOriginalsAgent.h"

#include "docstore/overlay/OverlayDatabase.h"
#include "media/MediaFixture.h"
#include "media/ZuCatOriginals.h"
#include "util/LkPrefs.h"

namespace talvo {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

struct ZuOriginalsAgentTest : MediaFixture {
  ZuOriginalsAgentTest() { LkPrefs::set("DownloadOriginals", true); }
  // The service gets bytes that name their path, such as "bytes of /young", so a test can tell
  // whose original it reads. To make a download fail, tests change or erase `files[path]`
  // afterwards.
  std::string addMissing(const std::string& date, const std::string& path) {
    const std::string photo = addPhoto(date + "T08:07:06");
    link(photo, "/rels/master", path, "bytes of " + path);
    return photo;
  }
  void start() {
    // The purge agent has looked for originals that are here already. One belongs to no photo, and
    // can't be imported.
    outcomeOf(library().docStore().setLocalStateP(OverlayDatabase::kUnknownOriginals,
                                                  Table::list({"/damaged.jpg"})));
    outcomeOf(library().wompa().requestP(WompaMessages::startOriginalsAgent(catalogId, ada.id)));
  }
};

TEST_F(ZuOriginalsAgentTest, BringsTheOldestFirstAndLastWhatTheServiceHasNot) {
  // Added youngest first, so the order of insertion can't pass for the order by date.
  addMissing("2013-01-01", "/young");
  addMissing("2012-01-01", "/middle");
  const std::string lost = addMissing("2010-01-01", "/lost");
  files.erase("/lost");
  start();
  world.runFor(11);
  EXPECT_THAT(requests, IsEmpty()) << "the app has other things to do when it starts";
  world.runFor(29);
  // "/lost" is from 2010 and comes first. It fails, and is tried again only after the photos of
  // 2012 and 2013.
  EXPECT_THAT(requests, ElementsAre("/lost", "/middle", "/young", "/lost"));
  EXPECT_EQ(filesIn(library().originalsFolderDocuments()).size(), 2);
  files["/lost"] = "found";
  world.runFor(40);
  EXPECT_EQ(contentsOf(fieldOf(lost, "_localOnly", "originalFilePath")), "found");

  outcomeOf(library().wompa().requestP(WompaMessages::stopOriginalsAgent(catalogId)));
  addMissing("2014-01-01", "/later");
  world.runFor(60);
  // The last request is still the retry that found "/lost". An agent that went on would have added
  // "/later".
  EXPECT_EQ(requests.back(), "/lost");
}

TEST_F(ZuOriginalsAgentTest, OneThatFailsDoesntHoldUpTheOthers) {
  addMissing("2010-01-01", "/broken");
  files["/broken"] = "";
  const std::string young = addMissing("2013-01-01", "/young");
  addMissing("2011-01-01", "/lost");
  const std::string late = addMissing("2012-01-01", "/late");
  files.erase("/lost");
  files.erase("/late");
  start();
  // By date, "/young" comes after three others, of 2010, 2011 and 2012.
  world.runFor(300);
  EXPECT_EQ(contentsOf(fieldOf(young, "_localOnly", "originalFilePath")), "bytes of /young");
  // By now, the service has joined the parts of this original.
  files["/late"] = "found";
  world.runFor(300);
  EXPECT_EQ(contentsOf(fieldOf(late, "_localOnly", "originalFilePath")), "found");
}

TEST_F(ZuOriginalsAgentTest, GoesOnWhenItsUserSignsInAgain) {
  start();
  world.runFor(20);
  ZuAccountService::setCurrentUser({});
  world.runFor(1);
  user->close();
  user = signIn(cloud, ada);
  catalog = make<ZuCatalogService>(catalogId, user);
  start();
  addMissing("2012-01-01", "/photo");
  world.runFor(60);
  // Exactly one request: an agent left over from the first sign-in would show up here with a
  // second one.
  EXPECT_THAT(requests, ElementsAre("/photo"));
}

TEST_F(ZuOriginalsAgentTest, TakesBackWhatLiesAmongTheCaches) {
  const std::string photo = addMissing("2012-01-01", "/photo"),
                    gone = addMissing("2012-01-02", "/gone");
  // While this is off, originals that are asked for land among the caches.
  LkPrefs::set("DownloadOriginals", false);
  for (const std::string& each : {photo, gone})
    dataOf(ZuCatOriginals::originalDataPathP(library(), each).pathP);
  // Only the file goes; the photo's document still names its path.
  EXPECT_TRUE(LkFileUtils::remove(fieldOf(gone, "_localOnly", "originalFilePath")).isData());
  LkPrefs::set("DownloadOriginals", true);
  start();
  world.runFor(60);
  // The first two requests come from the loop above. The agent adds only the second "/gone", since
  // it can move the file of "/photo" out of the caches.
  EXPECT_THAT(requests, ElementsAre("/photo", "/gone", "/gone"));
  EXPECT_THAT(filesIn(library().originalsFolderCaches()), IsEmpty());
  EXPECT_THAT(
      filesIn(library().originalsFolderDocuments()),
      ElementsAre("2012/2012-01/2012-01-01/photo.jpg", "2012/2012-01/2012-01-02/photo.jpg"));
}

TEST_F(ZuOriginalsAgentTest, LeavesRoomOnTheDiskAndMeetsOtherDownloads) {
  const std::string photo = addMissing("2012-01-01", "/photo");
  device.disk().faults = {.room = 400 << 20};
  start();
  world.runFor(60);
  EXPECT_THAT(requests, IsEmpty());
  // 2000 << 20 is 2,097,152,000, which still fits in a 32-bit int; 2048 << 20 would not.
  device.disk().faults = {.room = 2000 << 20};
  outcomeOf(library().docStore().editP(Document::kAsset, photo,
                                       {{"importSource", Table{{"fileSize", 1100 << 20}}}}));
  world.runFor(60);
  EXPECT_THAT(requests, IsEmpty()) << "a long video needs more room";
  device.disk().faults = {};
  // A screen asks for the original while the agent downloads it.
  auto isAsked = [&] { return !requests.empty(); };
  // Stops as soon as the request is out, so that the next call meets a download that has begun.
  EXPECT_TRUE(world.runUntil(isAsked, 40));
  const std::string path =
      dataOf(ZuCatOriginals::originalDataPathP(library(), photo).pathP).toText();
  world.runFor(10);
  EXPECT_EQ(contentsOf(path), "bytes of /photo");
  // Both callers end up with one file, not with a copy each.
  EXPECT_EQ(filesIn(library().originalsFolderDocuments()).size(), 1);
}

}  // namespace
}  // namespace talvo
