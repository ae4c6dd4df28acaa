/*
 * Tests the sync from end to end, with two devices of one user and a simulated service between
 * them. A test typically changes something on one device, calls settle() so that the changes can
 * travel, and then compares the documents or the album_asset rows of both. Faults added to `cloud`
 * lose, delay or replace answers, to show that the devices still agree in the end.
 */
#include "sync/slots/HxZuSyncManager.h"

#include "catalog/ZuCatAlbums.h"
#include "catalog/ZuCatUsers.h"
#include "reactive/LkReactivePromiseBridge.h"
#include "sync/SyncFixture.h"

namespace talvo {
namespace {

using testing::ElementsAre;
using testing::UnorderedElementsAre;

struct HxZuSyncManagerTest : SyncFixture {
  void SetUp() override {
    // Set before the devices are added, so that it already holds for both.
    usesSlotStore = true;
    phone = &add("phone", ann);
    tablet = &add("tablet", ann);
    settle();
  }
  Device* phone = nullptr;
  Device* tablet = nullptr;
};

// Follows one photo and its album through creation, edits on both devices and deletion. Edits of
// different fields must both survive, although neither device knew of the other's edit.
TEST_F(HxZuSyncManagerTest, BringsEditsToTheOtherDevice) {
  const std::string photo = phone->import("2012-05-02T08:07:06");
  const std::string album =
      phone->dataOf([&] { return ZuCatAlbums::createAlbumP(*phone->catalog, "Norway"); }).toText();
  phone->dataOf(
      [&] { return ZuCatAlbums::addAssetsToAlbumP(*phone->catalog, album, Table::list({photo})); });
  settle();
  EXPECT_EQ(tablet->document("asset", photo)["captureDate"], "2012-05-02T08:07:06");
  EXPECT_THAT(tablet->column("SELECT assetId FROM album_asset"), ElementsAre(photo));
  EXPECT_EQ(tablet->document("album", album)["name"], "Norway");
  EXPECT_EQ(phone->outcomeOf([&] { return ZuCatSyncStatus::syncNowP(*phone->catalog); }),
            "data, false");

  // Both change something of one photo at once.
  phone->in([&] { phone->writeP("asset", photo, {{"caption", "Fjord"}}); });
  tablet->in([&] { tablet->writeP("asset", photo, {{"favorites", Table{{ann.id, true}}}}); });
  settle();
  for (Device* device : {phone, tablet})
    EXPECT_EQ(device->document("asset", photo)["caption"], "Fjord");
  EXPECT_TRUE(phone->document("asset", photo)["favorites"].table()[ann.id].isTrue());
  // The nested mark removes one key and not the field: favorites goes from one entry for ann to an
  // empty table, and isn't absent afterwards.
  tablet->in([&] {
    tablet->writeP("asset", photo, {{"favorites", Table{{ann.id, Table{{"_delete", true}}}}}});
  });
  settle();
  EXPECT_EQ(onOneLine(phone->document("asset", photo)["favorites"]), "{}");

  // A deleted photo remains on the other device as a document with `_deleted`, while the service
  // no longer has any contents for it.
  tablet->dataOf([&] { return tablet->writeP("asset", photo, {{"_deleted", true}}); });
  settle();
  EXPECT_EQ(phone->document("asset", photo)["_deleted"], true);
  EXPECT_TRUE(cloud.contentsOf(catalogId)[photo].isAbsent());
}

// Checks that the upload state depends on what the service has confirmed, and that it is right
// again after a restart.
TEST_F(HxZuSyncManagerTest, IsUploadingUntilTheServiceHasThePhoto) {
  auto isUploading = [&] {
    // Waits for the first value that isn't absent and takes it as the answer. A wrong value that
    // is corrected a moment later would therefore fail the test.
    return phone->dataOf([&] {
      return LkReactivePromiseBridge::behaviorToPromise(
          ZuCatSyncStatus::isUploadingToZuB(*phone->catalog),
          [](const Value& isKnown) { return !isKnown.isAbsent(); });
    });
  };
  // While the service can't be reached, requests are lost, or only their responses.
  for (const bool isStored : {false, true}) {
    // In the first round the request itself is lost, so the photo must count as waiting. In the
    // second round the service has the photo but the phone isn't told, so the state during the
    // outage isn't checked, only that it ends as false.
    const int outage = cloud.faults().add({.method = "PUT",
                                           .path = "*/assets/*",
                                           .losesRequest = !isStored,
                                           .losesAnswer = isStored});
    phone->import("2012-05-02T08:07:06");
    settle();
    if (!isStored) EXPECT_EQ(isUploading(), true);
    cloud.faults().remove(outage);
    settle();
    EXPECT_EQ(isUploading(), false) << isStored;
  }

  // The app ends before the index has the next photo.
  cloud.faults().add({.method = "PUT", .path = "*/assets/*", .losesRequest = true});
  // The upload fault is still active here, so the photo can't have reached the service when the
  // app is killed. After the restart the first known answer must already be true.
  phone->outcomeOf(
      [&] { return phone->importP(LkIdGenerator::uuidInLowercaseHex(), "2012-05-02T08:07:06"); });
  phone->kill();
  phone->start();
  EXPECT_EQ(isUploading(), true);
}

// Album functions are called with the ids of photos, first while the phone is offline and hasn't
// received these photos, then again when it has them. Neither the deletion nor the new name may
// reach the photos.
TEST_F(HxZuSyncManagerTest, KeepsPhotosWhoseIdsWereTakenForAnAlbums) {
  phone->process->reachability().set("none");
  const std::string photo = tablet->import("2012-05-02T08:07:06");
  const std::string other = tablet->import("2012-05-03T08:07:06");
  settle();
  // The outcomes are ignored, since only the state of the photos afterwards counts.
  auto mistake = [&] {
    phone->outcomeOf([&] { return ZuCatAlbums::deleteAlbumP(*phone->catalog, photo); });
    phone->outcomeOf([&] { return ZuCatAlbums::renameAlbumP(*phone->catalog, other, "x"); });
  };
  mistake();
  phone->process->reachability().set("wifi");
  settle();
  mistake();
  settle();
  for (Device* device : {phone, tablet})
    for (const std::string& id : {photo, other}) {
      // Both photos must still be complete: a type of "asset", the imported width, and no `name`,
      // which the renaming would have left behind.
      const Table document = device->document("asset", id);
      EXPECT_EQ(document["_docType"], "asset");
      EXPECT_EQ(document["width"], 3000);
      EXPECT_TRUE(document["name"].isAbsent());
    }
}

// The feed answers with a page whose link to the next page is useless. A photo imported meanwhile
// must still arrive on the tablet.
TEST_F(HxZuSyncManagerTest, ReadsOnAfterAPageThatLeadsNowhere) {
  const std::string entry = R"({"_id":")" + std::string(32, '9') +
                            R"(","type":"album","updated":"2012-05-02T08:07:06Z"})";
  // The first two links don't begin with "/", so the peer drops them when it reads the page. The
  // third passes that check and is handed on as the place to continue from.
  for (std::string link : {"next", "https://elsewhere.example/updates", "/v1.0/catalogs/x"}) {
    const std::string page =
        R"({"updates":[)" + entry + R"(],"links":{"next":{"href":")" + link + "\"}}}";
    cloud.faults().add({.path = "*/updates", .times = 2, .answer = HttpResponse{.body = page}});
    const std::string photo = phone->import("2012-05-02T08:07:06");
    settle();
    EXPECT_EQ(tablet->document("asset", photo)["captureDate"], "2012-05-02T08:07:06") << link;
  }
}

// Both devices put the same photo into the same album before either hears of the other. Each must
// end up with a single row, and one removal must be enough to clear it on both.
TEST_F(HxZuSyncManagerTest, PutsAPhotoIntoAnAlbumOnce) {
  const std::string photo = phone->import("2012-05-02T08:07:06");
  const std::string album =
      phone->dataOf([&] { return ZuCatAlbums::createAlbumP(*phone->catalog, "Norway"); }).toText();
  settle();
  for (Device* device : {phone, tablet})
    device->in([&] {
      // Only started, not awaited, so that the two additions overlap.
      ZuCatAlbums::addAssetsToAlbumP(*device->catalog, album, Table::list({photo}))->runUntilDone();
    });
  settle();
  for (Device* device : {phone, tablet})
    EXPECT_THAT(device->column("SELECT assetId FROM album_asset"), ElementsAre(photo));

  tablet->dataOf([&] {
    return ZuCatAlbums::removeAssetsFromAlbumP(*tablet->catalog, album, Table::list({photo}));
  });
  settle();
  for (Device* device : {phone, tablet})
    EXPECT_THAT(device->column("SELECT assetId FROM album_asset"), testing::IsEmpty());
}

// Photos are refused in the first round and the album in the second, while the requests that put
// photos into the album get through. These come too early for the service and have to be repeated
// until the photos and the album are there.
TEST_F(HxZuSyncManagerTest, FillsAnAlbumAfterALongOutage) {
  for (const char* refused : {"*/revisions/*", "*/albums/*"}) {
    const int outage = cloud.faults().add(
        {.method = "PUT", .path = refused, .answer = HttpResponse{.status = 503}});
    const int others = cloud.faults().add({.path = "*/albums/*/assets"});  // these are carried out
    std::vector<std::string> photos;
    for (int i = 0; i < 5; i++) photos.push_back(phone->import("2012-05-02T08:07:06"));
    const std::string album =
        phone->dataOf([&] { return ZuCatAlbums::createAlbumP(*phone->catalog, refused); }).toText();
    phone->dataOf([&] {
      Table ids;
      for (const std::string& photo : photos) ids.append(photo);
      return ZuCatAlbums::addAssetsToAlbumP(*phone->catalog, album, ids);
    });
    settle();
    for (int fault : {outage, others}) cloud.faults().remove(fault);
    settle();
    // Limited to this round's album, since the tablet still has the rows of the round before.
    EXPECT_THAT(tablet->column("SELECT assetId FROM album_asset WHERE albumId == '" + album + "'"),
                testing::UnorderedElementsAreArray(photos))
        << refused;
  }
}

// A guest removes himself from the library and is let in again, three times over. Each removal
// must succeed like the first, so nothing left from an earlier stay may get in the way.
TEST_F(HxZuSyncManagerTest, LetsAGuestLeaveALibraryAsOftenAsTheyEnterIt) {
  const cloud::User ben = cloud.signUp("ben@example.com", "secret", "Ben", "Example");
  letIn(ben, "ben@example.com");
  Device& guest = add("ben's phone", ben);
  settle();
  for (int round = 0; round < 3; round++) {
    EXPECT_EQ(
        guest.outcomeOf([&] { return ZuCatUsers::removeUserP(*guest.catalog, "ben@example.com"); }),
        "data, true");
    letIn(ben, "ben@example.com");
    guest.in([&] {
      // Entering again takes a new catalog object, for which the sync has to be enabled anew.
      guest.catalog = make<ZuCatalogService>(catalogId, guest.user);
      ZuCatSyncStatus::setSyncEnabled(*guest.catalog, true);
    });
    settle();
  }
}

// The service has stored the membership, but the phone never got the answer. The removal that
// follows must still take the photo out of the album everywhere.
TEST_F(HxZuSyncManagerTest, RemovesAPhotoFromAnAlbumAfterALostResponse) {
  const std::string photo = phone->import("2012-05-02T08:07:06");
  const std::string album =
      phone->dataOf([&] { return ZuCatAlbums::createAlbumP(*phone->catalog, "Norway"); }).toText();
  settle();
  cloud.faults().add({.path = "*/albums/*/assets", .times = 1, .losesAnswer = true});
  phone->outcomeOf(
      [&] { return ZuCatAlbums::addAssetsToAlbumP(*phone->catalog, album, Table::list({photo})); });
  settle(8);
  phone->outcomeOf([&] {
    return ZuCatAlbums::removeAssetsFromAlbumP(*phone->catalog, album, Table::list({photo}));
  });
  settle();
  for (Device* device : {phone, tablet})
    EXPECT_THAT(device->column("SELECT assetId FROM album_asset"), testing::IsEmpty());
}

// A late answer to the first addition must not disturb the later removal and second addition, so
// the photo has to be in the album exactly once at the end.
TEST_F(HxZuSyncManagerTest, LeavesAPhotoInTheAlbumIntoWhichItWasPutAgain) {
  const std::string photo = phone->import("2012-05-02T08:07:06");
  const std::string album =
      phone->dataOf([&] { return ZuCatAlbums::createAlbumP(*phone->catalog, "Norway"); }).toText();
  settle();
  auto addP = [&] {
    return ZuCatAlbums::addAssetsToAlbumP(*phone->catalog, album, Table::list({photo}));
  };
  // The first response arrives after the photo was removed and added again.
  cloud.faults().add({.path = "*/albums/*", .times = 1, .delay = 10});
  phone->in([&] { addP()->runUntilDone(); });
  // Shorter than the delay of 10, so the first answer is still on its way when the photo is
  // removed.
  settle(8);
  phone->outcomeOf([&] {
    return ZuCatAlbums::removeAssetsFromAlbumP(*phone->catalog, album, Table::list({photo}));
  });
  phone->outcomeOf(addP);
  settle();
  for (Device* device : {phone, tablet})
    EXPECT_THAT(device->column("SELECT assetId FROM album_asset"), ElementsAre(photo));
}

}  // namespace
}  // namespace talvo
