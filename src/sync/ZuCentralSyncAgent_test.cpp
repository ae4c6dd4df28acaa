/*
 * Runs simulated devices against a simulated service and compares what the devices show with what
 * the service stores. A test edits through the catalog functions, lets simulated time pass with
 * settle, then reads a device's columns and documents or the contents of the cloud. Trouble comes
 * from cloud.faults(), from a device's reachability, or from setting the service back to a backup.
 * The fixture logs requests with their times, and tests that study one stretch of time clear the
 * log first. An empty zuUploadStatus at the end shows that no edit is left waiting.
 */
#include "sync/ZuCentralSyncAgent.h"

#include "catalog/ZuCatAlbumSharing.h"
#include "catalog/ZuCatAlbums.h"
#include "catalog/ZuCatCaptions.h"
#include "catalog/ZuCatComments.h"
#include "catalog/ZuCatConflicts.h"
#include "catalog/ZuCatCopying.h"
#include "catalog/ZuCatDeletion.h"
#include "catalog/ZuCatErrors.h"
#include "catalog/ZuCatFavorites.h"
#include "catalog/ZuCatSharing.h"
#include "catalog/ZuCatUsers.h"
#include "core/LkTableUtils.h"
#include "media/HxZuRenditionServer.h"
#include "sync/SyncFixture.h"

namespace talvo {
namespace {

using testing::ElementsAre;

// Adds a log of requests and some shorthands to the sync fixture. The phone belongs to every test
// here; a test that needs a second device adds it itself.
struct ZuCentralSyncAgentTest : SyncFixture {
  ZuCentralSyncAgentTest() {
    // The network calls this for a request before the service answers it, so the log also has
    // requests that are refused or go unanswered later. Letting all of them arrive leaves failures
    // to the faults that a test sets.
    world.network().fate = [this](const HttpRequest& request) {
      requests.push_back({world.now(), request.method + " " + request.url});
      return sim::Network::Fate::arrives;
    };
  }
  struct Request {
    double time;
    std::string text;
  };
  /// Returns the seconds between successive requests that contain `part`.
  std::vector<double> pausesBetween(std::string_view part) const {
    // Requests at 2, 5 and 9.5 seconds give the pauses 3 and 4.5. The first match has no
    // predecessor, which is what the 0 in `last` stands for.
    std::vector<double> pauses;
    double last = 0;
    for (const auto& [time, text] : requests) {
      if (text.find(part) == text.npos) continue;
      if (last > 0) pauses.push_back(time - last);
      last = time;
    }
    return pauses;
  }
  std::vector<std::string> requestsWith(std::string_view part) const {
    std::vector<std::string> found;
    for (const auto& [time, text] : requests)
      if (text.find(part) != text.npos) found.push_back(text);
    return found;
  }
  // Builds a refusal in the service's own words: status 404 with code "1000" gives the header
  // X-Result-Code: 1000 and the body {"code":1000}. Answers that stand for a proxy are built by
  // hand in the tests, with an HTML body and without that code.
  cloud::Fault refusal(std::string method, std::string path, int status, const std::string& code,
                       size_t times = 1000) {
    return {.method = std::move(method),
            .path = std::move(path),
            .times = times,
            .answer = HttpResponse{.status = status,
                                   .headers = {{"X-Result-Code", code}},
                                   .body = "{\"code\":" + code + "}"}};
  }
  bool isOnService(const std::string& id) { return cloud.contentsOf(catalogId)[id].isTable(); }
  /// Calls `work` and syncs its changes. Then restores the service from a backup made before.
  void setBackAfter(const auto& work) {
    backUpService();
    work();
    settle();
    restoreService();
    settle();
  }
  std::string createAlbum(const char* name) {
    return phone.dataOf([&] { return ZuCatAlbums::createAlbumP(*phone.catalog, name); }).toText();
  }
  void put(const std::string& photo, const std::string& album) {
    phone.dataOf([&] {
      return ZuCatAlbums::addAssetsToAlbumP(*phone.catalog, album, Table::list({photo}));
    });
  }

  std::vector<Request> requests;
  Device& phone = add("phone", ann);
};

// The dates are out of order on purpose: photos[1] is of 2014, photos[2] of 2013 and photos[0] of
// 2012. The tablet can only list them as 1, 2, 0 if the capture dates have arrived along with the
// photos.
TEST_F(ZuCentralSyncAgentTest, BringsEditsToTheOtherDevice) {
  Device& tablet = add("tablet", ann);
  settle();
  std::vector<std::string> photos;
  for (const char* date : {"2012-05-02T08:07:06", "2014-01-01T10:00:00", "2013-03-03T10:00:00"})
    photos.push_back(phone.import(date));
  const std::string album =
      phone.dataOf([&] { return ZuCatAlbums::createAlbumP(*phone.catalog, "Norway"); }).toText();
  phone.dataOf([&] {
    return ZuCatAlbums::addAssetsToAlbumP(*phone.catalog, album, Table::list({photos[1]}));
  });
  EXPECT_EQ(phone.outcomeOf([&] { return ZuCatSyncStatus::syncNowP(*phone.catalog); }),
            "data, true, true");

  // The phone's syncNowP has resolved by now, so the service has everything and one call is enough
  // for the tablet.
  EXPECT_EQ(tablet.outcomeOf([&] { return ZuCatSyncStatus::syncNowP(*tablet.catalog); }),
            "data, true, true");
  EXPECT_THAT(tablet.column("SELECT docId FROM coreInfo ORDER BY captureDate DESC"),
              ElementsAre(photos[1], photos[2], photos[0]));
  EXPECT_THAT(tablet.column("SELECT assetId FROM album_asset"), ElementsAre(photos[1]));
  EXPECT_EQ(tablet.document("album", album)["name"], "Norway");
  // The service must hold the very file that was imported, so its digest is compared with the one
  // noted at the import.
  for (const std::string& photo : photos)
    EXPECT_EQ(cloud.contentsOf(catalogId)[photo].table()["files"].table()["/rels/master"],
              phone.document("asset", photo)["importSource"].table()["sha256"]);
  EXPECT_THAT(phone.column("SELECT docId FROM zuUploadStatus"), ElementsAre());
}

// After the failed upload the phone asks the service for the photo, and the service truly doesn't
// have it. The phone must not take that for a deletion on another device, but send the photo
// again.
TEST_F(ZuCentralSyncAgentTest, KeepsAPhotoWhoseFirstUploadFails) {
  settle();
  cloud.faults().add(refusal("PUT", "*/revisions/*", 500, "0", 1));
  const std::string photo = phone.import("2012-05-02T08:07:06");
  settle(40);
  EXPECT_FALSE(
      requestsWith("GET " + cloud.url() + "/v1.0/catalogs/" + catalogId + "/assets/" + photo)
          .empty());
  EXPECT_TRUE(isOnService(photo));
  EXPECT_THAT(phone.column("SELECT docId FROM coreInfo"), ElementsAre(photo));
}

// Both answers have an HTML body and no result code, so neither says anything about the photo. A
// bare 404 must not make the phone drop it; the original is sent again until the photo counts as
// uploaded.
TEST_F(ZuCentralSyncAgentTest, KeepsAPhotoThatOnlyAProxyDenies) {
  settle();
  cloud::Fault fault{.path = "*/master*", .times = 1};
  // The fault that is added last is the first to be used.
  for (int status : {404, 500}) {  // 500 comes first
    fault.answer = HttpResponse{.status = status, .headers = {}, .body = std::string("<html>")};
    cloud.faults().add(fault);
  }
  const std::string photo = phone.import("2012-05-02T08:07:06");
  settle();
  EXPECT_THAT(phone.column("SELECT docId FROM coreInfo"), ElementsAre(photo));
  EXPECT_EQ(phone.document("asset", photo)["_zuMetadataUploadStatus"], "uploaded");
}

// The upload of the photo itself succeeds, and only its pictures and its original are answered
// with 404 and code 1000, once each. That means a missing revision and not a deleted photo, so the
// photo stays and the original follows.
TEST_F(ZuCentralSyncAgentTest, KeepsAPhotoOfWhichTheServiceOnlyMissesARevision) {
  settle();
  for (const char* path : {"*/renditions/*", "*/master"})
    cloud.faults().add(refusal("PUT", path, 404, "1000", 1));
  const std::string photo = phone.import("2012-05-02T08:07:06");
  settle();
  EXPECT_THAT(phone.column("SELECT docId FROM coreInfo"), ElementsAre(photo));
  EXPECT_TRUE(
      LkTableUtils::derefOpt(cloud.contentsOf(catalogId), photo, "files", "/rels/master").isText());
}

// The tablet's caption is what reveals the loss, but only the phone has the file. So the two have
// to complete the photo together: the caption from one, the original, the preview and the place in
// the album from the other.
TEST_F(ZuCentralSyncAgentTest, SendsAPhotoAnewThatTheServiceHasLost) {
  Device& tablet = add("tablet", ann);  // which never had the file
  settle();
  // The album is on the service before the backup is made, so it outlives the restore. Only the
  // photo and what belongs to it are lost.
  const std::string norway =
      phone.dataOf([&] { return ZuCatAlbums::createAlbumP(*phone.catalog, "Norway"); }).toText();
  settle();
  std::string photo;
  setBackAfter([&] {
    photo = phone.import("2012-05-02T08:07:06");
    phone.dataOf([&] {
      return ZuCatAlbums::addAssetsToAlbumP(*phone.catalog, norway, Table::list({photo}));
    });
    phone.dataOf([&] { return ZuCatFavorites::setMyFavoriteP(*phone.catalog, photo, true); });
  });
  ASSERT_FALSE(isOnService(photo));
  tablet.outcomeOf(
      [&] { return ZuCatCaptions::setAssetCaptionP(*tablet.catalog, photo, "Fjord"); });
  settle();
  for (Device* device : {&phone, &tablet})
    EXPECT_EQ(device->document("asset", photo)["caption"], "Fjord");
  // The album, the photo and the photo's place in the album make three entries. A fourth would
  // mean that something was sent twice under another id.
  const Table there = cloud.contentsOf(catalogId);
  EXPECT_EQ(there.count(), 3u);  // with its place in the album
  EXPECT_EQ(LkTableUtils::derefOpt(there, photo, "files", "/rels/master"),
            phone.document("asset", photo)["importSource"].table()["sha256"]);
  EXPECT_TRUE(LkTableUtils::derefOpt(there, photo, "files", "/rels/rendition_type/1024").isText());
  EXPECT_THAT(phone.column("SELECT docId FROM zuUploadStatus"), ElementsAre());
}

// Each album is found missing in another way: Norway when it is renamed, Italy when a photo is put
// into it. Both have to come back with the photo that was in them before, and Norway also with its
// share.
TEST_F(ZuCentralSyncAgentTest, SendsAlbumsAnewThatTheServiceHasLost) {
  const std::string photos[] = {phone.import("2012-05-02T08:07:06"),
                                phone.import("2013-05-02T08:07:06")};
  settle();
  std::string norway, italy, space;
  setBackAfter([&] {
    for (auto [album, name] : {std::pair(&norway, "Norway"), {&italy, "Italy"}}) {
      *album = createAlbum(name);
      put(photos[0], *album);
    }
    space =
        phone.dataOf([&] { return ZuCatSharing::shareAlbumP(*phone.catalog, norway); }).toText();
  });
  phone.dataOf([&] { return ZuCatAlbums::renameAlbumP(*phone.catalog, norway, "Sweden"); });
  put(photos[1], italy);
  settle();
  // A new device knows only what the service tells it, so its index shows whether everything was
  // really sent anew.
  Device& laptop = add("laptop", ann);
  settle();
  EXPECT_THAT(laptop.column("SELECT name || ' ' || assetId FROM album_asset "
                            "JOIN albums ON albums.docId == albumId"),
              testing::UnorderedElementsAre("Sweden " + photos[0], "Italy " + photos[0],
                                            "Italy " + photos[1]));
  EXPECT_THAT(laptop.column("SELECT spaceId || ' ' || albumId FROM space_album"),
              ElementsAre(space + " " + norway));
  EXPECT_THAT(phone.column("SELECT docId FROM zuUploadStatus"), ElementsAre());
}

// Renaming the lost album makes the phone send it anew with PUT, which fails four times: twice
// with 500 and twice with a 404 that sounds like a deletion. Until it succeeds the phone has to
// keep the album, its cover and the photo's place in it.
TEST_F(ZuCentralSyncAgentTest, KeepsALostAlbumWhileItCantBeSentAnew) {
  const std::string photo = phone.import("2012-05-02T08:07:06");
  settle();
  std::string norway;
  setBackAfter([&] {
    norway = createAlbum("Norway");
    put(photo, norway);
    phone.dataOf([&] { return ZuCatAlbums::setAlbumCoverImageP(*phone.catalog, norway, photo); });
  });
  cloud.faults().add(refusal("PUT", "*/albums/*", 500, "0", 2));
  cloud.faults().add(refusal("PUT", "*/albums/*", 404, "1000", 2));
  phone.dataOf([&] { return ZuCatAlbums::renameAlbumP(*phone.catalog, norway, "Sweden"); });
  settle();
  const Table there = cloud.contentsOf(catalogId);
  EXPECT_EQ(LkTableUtils::derefOpt(there, norway, "name"), "Sweden");
  EXPECT_EQ(LkTableUtils::derefOpt(there, norway, "cover", "_id"), photo);
  EXPECT_EQ(there.count(), 3u);  // with the photo's place in the album
  EXPECT_THAT(phone.column("SELECT assetId FROM album_asset"), ElementsAre(photo));
}

// Nobody edits the three lost photos themselves. The loss shows only when something that refers to
// them is sent: a place in an album, a comment and a share. Each of these has to bring its photo
// back before it can be accepted itself.
TEST_F(ZuCentralSyncAgentTest, SendsALostPhotoAnewForWhatBelongsToIt) {
  const std::string norway = createAlbum("Norway");
  settle();
  std::string photos[3];
  setBackAfter([&] {
    for (std::string& photo : photos) photo = phone.import("2012-05-02T08:07:06");
  });
  put(photos[0], norway);
  phone.in([&] {
    ZuCatComments::addCommentP(*phone.catalog, "", photos[1], "A fjord")->runUntilDone();
    ZuCatSharing::shareAssetP(*phone.catalog, photos[2])->runUntilDone();
  });
  settle(300);
  // The originals count here and not just the entries, since a photo that came back without its
  // file would still be lost.
  for (const std::string& photo : photos)
    EXPECT_TRUE(LkTableUtils::derefOpt(cloud.contentsOf(catalogId), photo, "files", "/rels/master")
                    .isText());
  EXPECT_THAT(phone.column("SELECT docId FROM zuUploadStatus"), ElementsAre());
  EXPECT_EQ(phone.column("SELECT docId FROM comment").size(), 1);
}

// The service denies the photo twice, first when the caption is sent and again when the phone asks
// whether the photo exists. Even so the phone must not delete it, and the caption has to arrive in
// the end.
TEST_F(ZuCentralSyncAgentTest, KeepsAPhotoThatTheServiceDeniesForAMoment) {
  const std::string photo = phone.import("2012-05-02T08:07:06");
  settle();
  cloud.faults().add(refusal("PUT", "*/revisions/*", 404, "1000", 1));
  cloud.faults().add(refusal("GET", "*/assets/*", 404, "1000", 1));
  phone.outcomeOf([&] { return ZuCatCaptions::setAssetCaptionP(*phone.catalog, photo, "Fjord"); });
  settle();
  EXPECT_EQ(LkTableUtils::derefOpt(cloud.contentsOf(catalogId), photo, "payload", "caption"),
            "Fjord");
  EXPECT_THAT(phone.column("SELECT docId FROM coreInfo"), ElementsAre(photo));
  EXPECT_THAT(phone.column("SELECT docId FROM zuUploadStatus"), ElementsAre());
}

// The id of a photo is passed where an album's belongs, so this share can't be sent properly. It
// must not hold up what comes after it, here a photo imported later.
TEST_F(ZuCentralSyncAgentTest, GoesOnWithoutAShareOfWhatIsNoAlbum) {
  const std::string photo = phone.import("2012-05-02T08:07:06");
  settle();
  phone.in([&] { ZuCatSharing::shareAlbumP(*phone.catalog, photo); });
  const std::string later = phone.import("2012-05-03T08:07:06");
  settle();
  EXPECT_TRUE(isOnService(later));
}

// Four kinds of requests get one 404 without a result code. For the deletions this is tempting,
// since "not found" could pass for "already deleted", but the album and the photo would then stay
// on the service. All four have to be repeated.
TEST_F(ZuCentralSyncAgentTest, RepeatsWhatOnlyAProxyCallsGone) {
  Device& tablet = add("tablet", ann);  // which never had the files
  const std::string photo = phone.import("2012-05-02T08:07:06");
  const std::string deleted = phone.import("2012-05-03T08:07:06");
  auto album = [&](const char* name) {
    return phone.dataOf([&] { return ZuCatAlbums::createAlbumP(*phone.catalog, name); }).toText();
  };
  const std::string norway = album("Norway"), italy = album("Italy");
  settle();
  for (auto [method, path] : {std::pair{"POST", "*/albums/*"},
                              {"DELETE", "*/albums/*"},
                              {"DELETE", "*/assets"},
                              {"PUT", "*/master"}})
    cloud.faults().add({.method = method,
                        .path = path,
                        .times = 1,
                        .answer = HttpResponse{.status = 404, .body = std::string("<html>")}});
  phone.in([&] {
    ZuCatAlbums::renameAlbumP(*phone.catalog, norway, "Oslo")->runUntilDone();
    ZuCatAlbums::deleteAlbumP(*phone.catalog, italy)->runUntilDone();
    ZuCatDeletion::deletePhotoP(*phone.catalog, deleted)->runUntilDone();
  });
  // The tablet has no file of this photo, so the copy's original has to come from elsewhere, and
  // that request meets the faulty answer too.
  const std::string copy =
      tablet.dataOf([&] { return ZuCatCopying::copyPhotoP(*tablet.catalog, photo); }).toText();
  settle();
  const Table service = cloud.contentsOf(catalogId);
  EXPECT_EQ(LkTableUtils::derefOpt(service, norway, "name"), "Oslo");
  EXPECT_EQ(phone.document("album", norway)["name"], "Oslo");
  EXPECT_FALSE(isOnService(italy));
  EXPECT_FALSE(isOnService(deleted));
  EXPECT_TRUE(LkTableUtils::derefOpt(service, copy, "files", "/rels/master").isText());
}

// A name that the service refuses must neither block the photo and the comment behind it nor be
// given up on the phone. It is tried again after growing pauses, and a new name gets its chance
// without waiting for a long pause to end.
TEST_F(ZuCentralSyncAgentTest, GoesOnWithoutWhatTheServiceRefuses) {
  const std::string album =
      phone.dataOf([&] { return ZuCatAlbums::createAlbumP(*phone.catalog, "Norway"); }).toText();
  settle();
  cloud.faults().add(refusal("POST", "*/albums/*", 400, "1005"));
  requests.clear();
  phone.in([&] { ZuCatAlbums::renameAlbumP(*phone.catalog, album, "?"); });
  const std::string photo = phone.import("2012-05-02T08:07:06");
  const std::string comment =
      phone.dataOf([&] { return ZuCatComments::addCommentP(*phone.catalog, "", photo, "Nice"); })
          .toText();
  settle(10);
  EXPECT_TRUE(isOnService(photo));
  EXPECT_TRUE(isOnService(comment));
  settle();
  // The only POST requests since the log was cleared are those for the name. Pauses of 3, 4.5, 7
  // and 10.5 seconds would do, since 10.5 is more than three times 3.
  std::vector<double> pauses = pausesBetween("POST " + cloud.url() + "/v1.0/catalogs/");
  ASSERT_GE(pauses.size(), 4);
  EXPECT_GE(pauses[0], 3);
  EXPECT_GE(pauses.back(), 3 * pauses[0]);
  EXPECT_EQ(phone.document("album", album)["name"], "?");

  // Another name may be fine.
  cloud.faults() = {};
  phone.in([&] { ZuCatAlbums::renameAlbumP(*phone.catalog, album, "Sweden"); });
  settle(35);
  EXPECT_EQ(cloud.contentsOf(catalogId)[album].table()["name"], "Sweden");
}

// After an hour of refusals the pauses have to be long: fewer than 200 requests in the second
// hour, which is less than ten for each of the 20 photos. They may not grow without end either,
// because 700 seconds have to be enough once the service accepts the photos.
TEST_F(ZuCentralSyncAgentTest, SeldomRepeatsWhatTheServiceKeepsRefusing) {
  constexpr size_t kPhotos = 20;
  cloud.faults().add(refusal("PUT", "*/assets/*", 400, "1005", 1'000'000));
  for (size_t i = 0; i < kPhotos; i++) phone.import("2012-05-02T08:07:06");
  settle(3600);
  // Leaves out the first hour, in which the pauses are still short.
  requests.clear();
  settle(3600);
  EXPECT_LT(requestsWith("PUT").size(), 10 * kPhotos);
  cloud.faults() = {};
  settle(700);
  EXPECT_THAT(phone.column("SELECT docId FROM zuUploadStatus"), ElementsAre());
}

// Each refusal takes 30 seconds, so 100 photos one after the other would take 3000. The tablet's
// album has to appear on the phone within 100 seconds, so receiving can't wait until all uploads
// have been tried.
TEST_F(ZuCentralSyncAgentTest, ReceivesChangesWhileManyPhotosAreSlowlyRefused) {
  Device& tablet = add("tablet", ann);
  cloud::Fault fault = refusal("PUT", "*/revisions/*", 400, "1005", 1'000'000);
  fault.delay = 30;
  cloud.faults().add(fault);
  for (int i = 0; i < 100; i++) phone.import("2012-05-02T08:07:06");
  // While each photo is tried for the first time, and later.
  for (const char* name : {"Norway", "Oslo"}) {
    // The first round falls into the first attempts. The 3600 seconds at the end of it bring the
    // second round into the time of the repeated ones.
    settle(100);
    tablet.dataOf([&] { return ZuCatAlbums::createAlbumP(*tablet.catalog, name); });
    settle(100);
    EXPECT_THAT(phone.column("SELECT name FROM albums"), testing::Contains(name));
    settle(3600);
  }
}

// Here the photo itself is accepted and only its pictures fail. They need pauses too: fewer than
// ten requests in the second hour, and again no more than 700 seconds until all is sent after the
// service has recovered.
TEST_F(ZuCentralSyncAgentTest, SeldomSendsPicturesThatTheServiceFailsToStore) {
  cloud.faults().add(refusal("PUT", "*/renditions/*", 500, "", 1'000'000));
  phone.import("2012-05-02T08:07:06");
  settle(3600);
  requests.clear();
  settle(3600);
  EXPECT_LT(requestsWith("PUT").size(), 10);
  cloud.faults() = {};
  settle(700);
  EXPECT_THAT(phone.column("SELECT docId FROM zuUploadStatus"), ElementsAre());
}

// Takes the long pauses to deletions and to places in albums, which travel in requests of their
// own. The limit is ten for each of two kinds: a photo removed from an album and a deleted photo
// among the DELETE requests, two albums among the PUT requests.
TEST_F(ZuCentralSyncAgentTest, SeldomRepeatsRefusedDeletionsAndPlacesInAlbums) {
  const std::string norway = createAlbum("Norway"), italy = createAlbum("Italy");
  std::string photos[4];
  for (std::string& photo : photos) photo = phone.import("2012-05-02T08:07:06");
  put(photos[0], norway);
  settle();
  constexpr size_t kAlways = 1'000'000;
  cloud.faults().add(refusal("DELETE", "*", 400, "1005", kAlways));
  cloud.faults().add(refusal("PUT", "*/" + norway + "/assets", 400, "1005", kAlways));
  // This answer has status 200, yet its body lists an error for the one photo that was sent. The
  // phone must read the body and count that place as refused, or it would take it for stored.
  const std::string answer = R"({"errors":[{"_id":")" + photos[2] + R"(","code":1005}]})";
  cloud.faults().add({.method = "PUT",
                      .path = "*/" + italy + "/assets",
                      .times = kAlways,
                      .answer = HttpResponse{.status = 200, .body = answer}});
  phone.dataOf([&] {
    return ZuCatAlbums::removeAssetsFromAlbumP(*phone.catalog, norway, Table::list({photos[0]}));
  });
  put(photos[1], norway);
  put(photos[2], italy);
  phone.dataOf([&] { return ZuCatDeletion::deletePhotoP(*phone.catalog, photos[3]); });
  settle(3600);
  requests.clear();
  settle(3600);
  EXPECT_LT(requestsWith("DELETE").size(), 2 * 10);
  EXPECT_LT(requestsWith("PUT").size(), 2 * 10);
  cloud.faults() = {};
  settle(700);
  EXPECT_THAT(phone.column("SELECT docId FROM zuUploadStatus"), ElementsAre());
}

// For an hour, 200 deletions are refused and pile up. A caption whose first attempt fails must
// still be repeated within 300 seconds, so the many old failures may not use up the attempts or
// lengthen the pause of a new edit.
TEST_F(ZuCentralSyncAgentTest, RepeatsAnEditWhileTheServiceRefusesManyDeletions) {
  const std::string photo = phone.import("2012-05-02T08:07:06");
  std::vector<std::string> albums;
  for (int i = 0; i < 200; i++) albums.push_back(createAlbum(std::to_string(i).c_str()));
  settle();
  cloud.faults().add(refusal("DELETE", "*/albums/*", 403, "0", 1'000'000));
  for (const std::string& album : albums)
    phone.dataOf([&] { return ZuCatAlbums::deleteAlbumP(*phone.catalog, album); });
  settle(3600);
  cloud.faults().add(refusal("PUT", "*/revisions/*", 503, "0", 1));
  phone.dataOf([&] { return ZuCatCaptions::setAssetCaptionP(*phone.catalog, photo, "Fjord"); });
  settle(300);
  // The album deletions are still refused and waiting, so only rows of assets are looked at.
  EXPECT_THAT(phone.column("SELECT docId FROM zuUploadStatus WHERE docType == 'asset'"),
              ElementsAre());
}

// Both the album and its share are gone from the service, and the album is refused when it is sent
// anew. Trying to restore it has to slow down like other refused edits, and end well within 700
// seconds after the fault is removed.
TEST_F(ZuCentralSyncAgentTest, SeldomRepeatsALostAlbumThatTheServiceRefuses) {
  std::string album;
  setBackAfter([&] {
    album = createAlbum("Norway");
    phone.dataOf([&] { return ZuCatSharing::shareAlbumP(*phone.catalog, album); });
  });
  const int fault = cloud.faults().add(refusal("PUT", "*/albums/*", 400, "1005", 1'000'000));
  phone.dataOf([&] { return ZuCatAlbums::renameAlbumP(*phone.catalog, album, "Sweden"); });
  settle(3600);
  requests.clear();
  settle(3600);
  EXPECT_LT(requestsWith("PUT").size(), 100);
  cloud.faults().remove(fault);
  settle(700);
  EXPECT_THAT(phone.column("SELECT docId FROM zuUploadStatus"), ElementsAre());
}

// The name is refused once, then the phone has no network for an hour, then it is refused again.
// The hour must not count as a long series of failures: after the second refusal the next attempt
// has to come within 100 seconds.
TEST_F(ZuCentralSyncAgentTest, SoonRepeatsWhatIsRefusedAgainAfterHoursWithoutANetwork) {
  const std::string album = createAlbum("Norway");
  settle();
  cloud.faults().add(refusal("POST", "*/albums/*", 400, "1005", 2));
  phone.in([&] { ZuCatAlbums::renameAlbumP(*phone.catalog, album, "Oslo"); });
  // Long enough for the first of the two refusals, too short for a second attempt.
  settle(1.5);
  phone.process->reachability().set("unreachable");
  settle(3600);
  phone.process->reachability().set("wifi");
  settle(100);
  EXPECT_EQ(cloud.contentsOf(catalogId)[album].table()["name"], "Oslo");
}

// The comment belongs to a share that the service has lost, and nothing else touches the share.
// Sending the comment has to reveal the loss and bring back the share first, after which nothing
// may be left waiting.
TEST_F(ZuCentralSyncAgentTest, SendsALostShareAnewForACommentInIt) {
  const std::string album = createAlbum("Norway");
  const std::string photo = phone.import("2012-05-02T08:07:06");
  put(photo, album);
  settle();
  setBackAfter(
      [&] { phone.dataOf([&] { return ZuCatSharing::shareAlbumP(*phone.catalog, album); }); });
  const std::string comment =
      phone.dataOf([&] { return ZuCatComments::addCommentP(*phone.catalog, album, photo, "Nice"); })
          .toText();
  settle();
  EXPECT_TRUE(isOnService(comment));
  EXPECT_THAT(phone.column("SELECT docId FROM zuUploadStatus"), ElementsAre());
}

// A refused edit has to wait before it is repeated, but that wait belongs to the refused name
// alone. The next name comes just as the refusal is noted in the document, when the two are
// easiest to mix up, and has to arrive within 35 seconds.
TEST_F(ZuCentralSyncAgentTest, DoesNotPostponeAnEditThatIsMadeWhileTheOneBeforeIsRefused) {
  const std::string album = createAlbum("Norway");
  settle();
  AnyBehavior shown = phone.in([&] {
    return AnyBehavior(phone.catalog->shared()->docStore().docValueB(Document::kAlbum, album));
  });
  // Reads uploadWave from the document as the phone shows it at this moment. Where the field is
  // absent it counts as 1.
  auto wave = [&] {
    return phone.in(
        [&] { return Document::uploadWave.in(shown->valueNow().tableOrEmpty()).value_or(1); });
  };
  auto rename = [&](const std::string& name) {
    phone.in([&] { phone.writeP(Document::kAlbum, album, {{"name", name}}); });
  };
  for (int i = 0; i < 20; i++) {
    cloud.faults().add(refusal("POST", "*/albums/*", 400, "1005", 1));
    const int64_t before = wave();
    rename("?" + std::to_string(i));
    // Stops at the first change of the wave and not after a fixed time, so that the next rename
    // comes as close to it as possible.
    EXPECT_TRUE(world.runUntil([&] { return wave() != before; }));
    const std::string name = "Oslo " + std::to_string(i);
    rename(name);
    settle(35);
    EXPECT_EQ(cloud.contentsOf(catalogId)[album].table()["name"], name);
    settle(10);
  }
  // The behaviour was made inside the phone's process, so it is closed and released there too.
  phone.in([&] {
    shown->close();
    shown = {};
  });
}

// The comment fails once while 30 photos wait, each taking at least 5 seconds. It has to be
// repeated in between and not only after the last photo.
TEST_F(ZuCentralSyncAgentTest, TriesAgainWhileMuchElseWaits) {
  const std::string photo = phone.import("2012-05-02T08:07:06");
  settle();
  cloud.faults().add({.method = "PUT", .path = "*/revisions/*", .delay = 5});
  cloud.faults().add(refusal("PUT", "*/comments/*", 503, "0", 1));
  const std::string comment =
      phone.dataOf([&] { return ZuCatComments::addCommentP(*phone.catalog, "", photo, "Nice"); })
          .toText();
  for (int i = 10; i < 40; i++) phone.import("20" + std::to_string(i) + "-05-02T08:07:06");
  settle(100);
  EXPECT_TRUE(isOnService(comment));
  // Proves that photos were still waiting. Without this the comment might simply have come at the
  // end of the queue.
  EXPECT_THAT(phone.column("SELECT docId FROM zuUploadStatus"), testing::Not(testing::IsEmpty()));
}

// The album gets another name and its old one again while there is no network, so what is sent
// equals what the service has. One request has to settle it: the service has nothing new to report
// back, and the phone must not wait for a change that doesn't come.
TEST_F(ZuCentralSyncAgentTest, SendsAnEditThatChangesNothingOnce) {
  const std::string album =
      phone.dataOf([&] { return ZuCatAlbums::createAlbumP(*phone.catalog, "Norway"); }).toText();
  settle();
  phone.process->reachability().set("unreachable");
  for (const char* name : {"Sweden", "Norway"})
    phone.outcomeOf([&] { return ZuCatAlbums::renameAlbumP(*phone.catalog, album, name); });
  requests.clear();
  phone.process->reachability().set("wifi");
  settle();
  EXPECT_THAT(requestsWith("POST"), testing::SizeIs(1));
  EXPECT_THAT(phone.column("SELECT docId FROM zuUploadStatus"), ElementsAre());

  // The service accepts this, but ignores it.
  requests.clear();
  // The service leaves its own value in place, so the phone can't wait until the service shows
  // "Ben" either.
  phone.outcomeOf([&] { return phone.writeP("album", album, {{"created_by", "Ben"}}); });
  settle();
  EXPECT_THAT(requestsWith("POST"), testing::SizeIs(1));
  EXPECT_THAT(phone.column("SELECT docId FROM zuUploadStatus"), ElementsAre());
}

// All requests for catalogs fail, and the pauses between them have to grow by about half each
// time. The error is shown only once this has gone on for a while, and disappears when the service
// answers again.
TEST_F(ZuCentralSyncAgentTest, TriesLessAndLessOften) {
  cloud.faults().add(refusal("*", "*/v1.0/catalogs/*", 503, "0"));
  const double begun = world.now();
  std::optional<double> shownAt, goneAt;
  Behavior<Value> error = phone.in([&] { return ZuCatErrors::downloadErrorB(*phone.catalog); });
  phone.in([&] {
    error->onDataB([&](Value message) {
      // An absent or false value before the first error isn't a recovery, so goneAt is only set
      // once shownAt is.
      if (message.isTrue()) shownAt = world.now() - begun;
      if (!message.isTrue() && shownAt) goneAt = world.now() - begun;
    });
  });
  settle(50);
  std::vector<double> pauses = pausesBetween("/v1.0/catalogs/");
  constexpr double kExpected[] = {3, 4.5, 7, 10.5, 16};
  ASSERT_GE(pauses.size(), 5);
  // Allows each pause to be up to 0.6 seconds longer than expected, so the first may take from 3
  // to 3.6 seconds.
  for (size_t i = 0; i < 5; i++) EXPECT_NEAR(pauses[i], kExpected[i] + 0.3, 0.3);
  // The five pauses add up to 41 seconds (3 + 4.5 + 7 + 10.5 + 16), so the error appears with the
  // sixth attempt.
  EXPECT_NEAR(shownAt.value_or(0), 41, 2);
  cloud.faults() = {};
  const double served = world.now() - begun;
  // If the next pause is about 24 seconds, the next attempt comes at about 65. That lies within
  // these 30 seconds, which begin at 50.
  settle(30);
  EXPECT_GT(goneAt.value_or(0), served);
  phone.in([&] {
    error->close();
    error = nullptr;
  });
}

// The proxy repeats its stored answer for a URL unless the request says no-cache. A device that
// asks for changes without this header would get the same old list again and again, and the tablet
// would not see the photo.
TEST_F(ZuCentralSyncAgentTest, HearsOfChangesBehindAProxyThatRepeatsResponses) {
  Device& tablet = add("tablet", ann);
  std::map<std::string, HttpResponse> known;
  cloud.process().serve(cloud.url(), [&](const HttpRequest& request) {
    if (request.method != "GET") return cloud.answer(request);
    // An unknown URL gets an empty response here. It has no Content-Type, which is how the next
    // condition tells it from a stored one.
    HttpResponse& response = known[request.url];
    if (response.headers.find("Content-Type") && request.headers["Cache-Control"] != "no-cache")
      return response;
    return response = cloud.answer(request);
  });
  settle();
  const std::string photo = phone.import("2012-05-02T08:07:06");
  settle();
  EXPECT_THAT(tablet.column("SELECT docId FROM coreInfo"), ElementsAre(photo));
}

// Sync is off while both photos are deleted, so both deletions are waiting when it is turned on
// again. They have to leave in a single request whose ids are joined by %3B, the encoded
// semicolon.
TEST_F(ZuCentralSyncAgentTest, DeletesPhotosInOneRequest) {
  const std::string photos[] = {phone.import("2012-05-02T08:07:06"),
                                phone.import("2014-05-02T08:07:06")};
  settle();
  phone.in([&] { ZuCatSyncStatus::setSyncEnabled(*phone.catalog, false); });
  settle(5);
  phone.in([&] {
    for (const std::string& photo : photos) phone.writeP("asset", photo, {{"_deleted", true}});
  });
  // Time passes with sync turned off, and the photo is still on the service afterwards, so nothing
  // was sent early.
  settle(5);
  EXPECT_TRUE(isOnService(photos[0]));
  requests.clear();
  phone.in([&] { ZuCatSyncStatus::setSyncEnabled(*phone.catalog, true); });
  settle();
  EXPECT_THAT(requestsWith("DELETE"),
              ElementsAre("DELETE " + cloud.url() + "/v1.0/catalogs/" + catalogId +
                          "/assets?asset_ids=" + photos[0] + "%3B" + photos[1]));
  EXPECT_FALSE(isOnService(photos[0]));
  EXPECT_FALSE(isOnService(photos[1]));
  EXPECT_THAT(phone.column("SELECT docId FROM zuUploadStatus"), ElementsAre());
}

// Three documents with different ids put the same photo into the same album, as could happen on
// devices that don't know of each other. After syncing, the album must show the photo once and not
// three times or not at all.
TEST_F(ZuCentralSyncAgentTest, LeavesAPhotoInAnAlbumOnce) {
  const std::string photo = phone.import("2012-05-02T08:07:06");
  const std::string album =
      phone.dataOf([&] { return ZuCatAlbums::createAlbumP(*phone.catalog, "Norway"); }).toText();
  phone.in([&] {
    for (char digit : {'a', 'b', 'c'})
      phone.writeP("album_asset", std::string(32, digit),
                   {{"album", Table{{"_id", album}}}, {"asset", Table{{"_id", photo}}}});
  });
  settle();
  EXPECT_THAT(phone.column("SELECT assetId FROM album_asset"), ElementsAre(photo));
}

// The phone doesn't know whether its first request arrived. It then takes the photo out and puts
// it back twice without a network, and the last of these steps has to win, whatever the service
// made of the first request.
TEST_F(ZuCentralSyncAgentTest, LeavesAPhotoInTheAlbumIntoWhichItWasPutAgain) {
  const std::string photo = phone.import("2012-05-02T08:07:06");
  const std::string album =
      phone.dataOf([&] { return ZuCatAlbums::createAlbumP(*phone.catalog, "Norway"); }).toText();
  settle();
  auto addP = [&] {
    return ZuCatAlbums::addAssetsToAlbumP(*phone.catalog, album, Table::list({photo}));
  };
  phone.in([&] { addP()->runUntilDone(); });
  // The network fails before the answer is there.
  world.runUntil([&] { return !requestsWith(album + "/assets").empty(); });
  phone.process->reachability().set("unreachable");
  settle(5);
  // Each round ends with the photo in the album, so two rounds leave two removals that may not
  // have the last word.
  for (int i = 0; i < 2; i++) {
    phone.outcomeOf([&] {
      return ZuCatAlbums::removeAssetsFromAlbumP(*phone.catalog, album, Table::list({photo}));
    });
    phone.outcomeOf(addP);
  }
  phone.process->reachability().set("wifi");
  settle();
  EXPECT_THAT(phone.column("SELECT assetId FROM album_asset"), ElementsAre(photo));
}

// With 20 seconds for each revision, 40 new photos could keep the phone busy for 800 seconds if
// sent one by one. The removal has to be sent within 60, ahead of most of them, and exactly once.
TEST_F(ZuCentralSyncAgentTest, TakesAPhotoOutOfAnAlbumWhileManyNewOnesAreSent) {
  const std::string photo = phone.import("2012-05-02T08:07:06"), album = createAlbum("Norway");
  put(photo, album);
  settle();
  cloud.faults().add({.method = "PUT", .path = "*/revisions/*", .delay = 20});
  for (int i = 0; i < 40; i++) phone.import("2013-05-02T08:07:06");
  phone.dataOf([&] {
    return ZuCatAlbums::removeAssetsFromAlbumP(*phone.catalog, album, Table::list({photo}));
  });
  settle(60);
  EXPECT_EQ(requestsWith("DELETE ").size(), 1);
}

// A deleted comment and a new caption concern a photo that the service already has. Both have to
// overtake the 40 slow new photos, and the caption must even have reached the tablet after 80
// seconds.
TEST_F(ZuCentralSyncAgentTest, SendsChangesOfOldPhotosWhileManyNewOnesAreSent) {
  Device& tablet = add("tablet", ann);
  const std::string photo = phone.import("2012-05-02T08:07:06");
  const std::string comment =
      phone.dataOf([&] { return ZuCatComments::addCommentP(*phone.catalog, "", photo, "Nice"); })
          .toText();
  settle();
  cloud.faults().add({.method = "PUT", .path = "*/revisions/*", .delay = 20});
  for (int i = 0; i < 40; i++) phone.import("2013-05-02T08:07:06");
  phone.dataOf([&] { return ZuCatComments::deleteCommentP(*phone.catalog, comment); });
  phone.dataOf([&] { return ZuCatCaptions::setAssetCaptionP(*phone.catalog, photo, "Fjord"); });
  settle(80);
  EXPECT_FALSE(isOnService(comment));
  EXPECT_EQ(tablet.document("asset", photo)["caption"], "Fjord");
}

// A new look consists of more than one request, and all of them have to go ahead of the new
// photos. It would help little if only the revision did and its pictures waited behind 40 imports.
TEST_F(ZuCentralSyncAgentTest, SendsACroppedPhotoWhileManyNewOnesAreSent) {
  const std::string photo = phone.import("2012-05-02T08:07:06");
  settle();
  cloud.faults().add({.method = "PUT", .delay = 5});
  for (int i = 0; i < 40; i++) phone.import("2013-05-02T08:07:06");
  phone.dataOf([&] { return developP(*phone.catalog, photo, "cropped "); });
  // Leaves out what the first upload of this photo has sent.
  const size_t before = requestsWith(photo + "/revisions/").size();
  settle(60);
  // The new revision and its three renditions.
  EXPECT_GE(requestsWith(photo + "/revisions/").size(), before + 4);
}

// The tablet has no file, so the copy's original depends on the photo that is to be deleted. The
// deletion therefore has to wait for it, even through two failed attempts. Together they still
// have to be done in 100 seconds, while the 40 new photos would need 400 one by one.
TEST_F(ZuCentralSyncAgentTest, DeletesACopiedPhotoWhileManyNewOnesAreSent) {
  Device& tablet = add("tablet", ann);  // which never had the file
  const std::string photo = phone.import("2012-05-02T08:07:06");
  settle();
  cloud.faults().add({.method = "PUT", .path = "*/revisions/*", .delay = 10});
  cloud.faults().add(refusal("PUT", "*/master", 503, "0", 2));
  for (int i = 0; i < 40; i++) tablet.import("2013-05-02T08:07:06");
  tablet.dataOf([&] { return ZuCatCopying::copyPhotoP(*tablet.catalog, photo); });
  tablet.dataOf([&] { return ZuCatDeletion::deletePhotoP(*tablet.catalog, photo); });
  settle(100);
  EXPECT_FALSE(isOnService(photo));
}

// The reverse of the tests above: here edits of old photos fill the queue, and something new has
// to get through. If old photos simply came first, the album would wait for up to 40 slow
// revisions.
TEST_F(ZuCentralSyncAgentTest, SendsANewAlbumWhileManyOldPhotosAreEdited) {
  std::vector<std::string> photos;
  for (int i = 0; i < 40; i++) photos.push_back(phone.import("2013-05-02T08:07:06"));
  settle();
  cloud.faults().add({.method = "PUT", .path = "*/revisions/*", .delay = 20});
  for (const std::string& photo : photos)
    phone.dataOf([&] { return ZuCatCaptions::setAssetCaptionP(*phone.catalog, photo, "Fjord"); });
  const std::string album = createAlbum("Norway");
  settle(60);
  EXPECT_TRUE(isOnService(album));
}

// Ending a share is urgent, since others can see the photo until then. The deletion of the space
// has to reach the service within 60 seconds although 40 slow captions were made before it.
TEST_F(ZuCentralSyncAgentTest, EndsASharingWhileManyOldPhotosAreEdited) {
  std::vector<std::string> photos;
  for (int i = 0; i < 40; i++) photos.push_back(phone.import("2013-05-02T08:07:06"));
  settle();
  cloud.faults().add(refusal("PUT", "*/spaces/*", 404, "1000", 1));  // as for a new photo
  const std::string space =
      phone.dataOf([&] { return ZuCatSharing::shareAssetP(*phone.catalog, photos[0]); }).toText();
  settle();
  // The refused first attempt must be over and the space stored, or its absence at the end would
  // prove nothing.
  ASSERT_TRUE(isOnService(space));
  cloud.faults().add({.method = "PUT", .path = "*/revisions/*", .delay = 20});
  for (const std::string& photo : photos)
    phone.dataOf([&] { return ZuCatCaptions::setAssetCaptionP(*phone.catalog, photo, "Fjord"); });
  phone.dataOf([&] { return ZuCatSharing::unshareAssetP(*phone.catalog, photos[0]); });
  settle(60);
  EXPECT_FALSE(isOnService(space));
}

// The tablet copies a photo of which it has no file and deletes the photo at once. If the deletion
// were sent first, nobody could give the copy its original any more. In the end the copy has to
// have the same file and the photo has to be gone.
TEST_F(ZuCentralSyncAgentTest, DeletesAPhotoOnceItsCopyHasTheOriginal) {
  Device& tablet = add("tablet", ann);  // which never had the file
  const std::string photo = phone.import("2012-05-02T08:07:06");
  settle();
  auto master = [&](const std::string& id) {
    return LkTableUtils::derefOpt(cloud.contentsOf(catalogId), id, "files", "/rels/master");
  };
  const std::string original = master(photo).toText();
  const std::string copy =
      tablet.dataOf([&] { return ZuCatCopying::copyPhotoP(*tablet.catalog, photo); }).toText();
  tablet.outcomeOf([&] { return ZuCatDeletion::deletePhotoP(*tablet.catalog, photo); });
  settle();
  EXPECT_EQ(master(copy).toText(), original);
  EXPECT_FALSE(isOnService(photo));
}

// The tablet has fetched the pictures of the photo's first look and can't get the preview of the
// second. The copy has the second look, so the stored picture must not be sent for it; the service
// has to make a new one.
TEST_F(ZuCentralSyncAgentTest, ACopyGetsNoPreviewOfAnEarlierLook) {
  Device& tablet = add("tablet", ann);  // which never had the file
  const std::string photo = phone.import("2012-05-02T08:07:06");
  settle();
  auto prepareP = [&] { return HxZuRenditionServer::of(*tablet.catalog).prepareForCopyP(photo); };
  tablet.dataOf(prepareP);
  auto preview = [&](const std::string& id) {
    return LkTableUtils::derefOpt(cloud.contentsOf(catalogId), id, "files",
                                  "/rels/rendition_type/1024");
  };
  const Value earlier = preview(photo);
  phone.dataOf([&] { return developP(*phone.catalog, photo, "new "); });
  settle();
  // The link is taken after the change, so the fault hits the preview of the new look only.
  const Table document = tablet.document("asset", photo);
  cloud.faults().add(
      refusal("GET", std::string(*AssetFields::previewLink.href.in(document)), 500, "1"));
  tablet.dataOf(prepareP);
  // The service makes the preview, although the first request for it is lost.
  cloud.faults().add(
      {.method = "POST", .path = "*/renditions/*", .times = 1, .losesRequest = true});
  const std::string copy =
      tablet.dataOf([&] { return ZuCatCopying::copyPhotoP(*tablet.catalog, photo); }).toText();
  settle(300);
  EXPECT_TRUE(preview(copy).isText());
  // Being there isn't enough, since the preview of the earlier look would also be a text here.
  EXPECT_NE(preview(copy), earlier);
  EXPECT_TRUE(
      tablet.dataOf([&] { return HxZuRenditionServer::of(*tablet.catalog).encodedPreviewP(copy); })
          .isTrue());
}

// The phone has sent a new look, but its pictures are refused, so the service still has those of
// the look before. A copy made now must not take them over: all three of its pictures have to
// exist and differ from the photo's.
TEST_F(ZuCentralSyncAgentTest, ACopyGetsNoPicturesThatAnotherDeviceIsReplacing) {
  Device& tablet = add("tablet", ann);  // which never had the file
  const std::string photo = phone.import("2012-05-02T08:07:06");
  settle();
  auto prepareP = [&] { return HxZuRenditionServer::of(*tablet.catalog).prepareForCopyP(photo); };
  tablet.dataOf(prepareP);
  // The path contains the photo's id, so the pictures of the copy are still accepted.
  cloud.faults().add(refusal("PUT", "*/" + photo + "/revisions/*/renditions/*", 500, "1"));
  phone.dataOf([&] { return developP(*phone.catalog, photo, "new "); });
  settle();
  tablet.dataOf(prepareP);
  const std::string copy =
      tablet.dataOf([&] { return ZuCatCopying::copyPhotoP(*tablet.catalog, photo); }).toText();
  settle(300);
  const Table there = cloud.contentsOf(catalogId);
  for (const char* picture : {"144h", "thumbnail2x", "1024"}) {
    auto fileOf = [&](const std::string& id) {
      return LkTableUtils::derefOpt(there, id, "files",
                                    "/rels/rendition_type/" + std::string(picture));
    };
    EXPECT_TRUE(fileOf(copy).isText()) << picture;
    EXPECT_NE(fileOf(copy), fileOf(photo)) << picture;
  }
}

// Two devices that can't make the pictures themselves copy a photo, each for another reason. The
// copy has to get its original and pictures nevertheless and must show up on both devices, even if
// the service briefly says that it doesn't know the copy.
TEST_F(ZuCentralSyncAgentTest, ShowsACopyEverywhereWhosePicturesTheServiceMakes) {
  Device& tablet = add("tablet", ann);
  // The phone has the original but can't decode it, and the photo is deleted before the copy is
  // sent. The tablet has no original.
  for (auto [device, other] : {std::pair(&phone, &tablet), {&tablet, &phone}}) {
    const std::string photo = phone.import("2012-05-02T08:07:06");
    settle();
    // The other device gives the photo a new look, so the pictures from the import no longer fit
    // the copy.
    other->dataOf([&] { return developP(*other->catalog, photo, "new "); });
    settle();
    device->process->reachability().set("unreachable");
    const std::string copy =
        device->dataOf([&] { return ZuCatCopying::copyPhotoP(*device->catalog, photo); }).toText();
    if (device == &phone)
      other->outcomeOf([&] { return ZuCatDeletion::deletePhotoP(*other->catalog, photo); });
    settle();
    // For a moment the service denies what it has.
    for (const char* method : {"PUT", "POST"})
      cloud.faults().add(refusal(method, "*/" + copy + "/revisions/*/*", 404, "1000", 1));
    device->process->reachability().set("wifi");
    settle(300);
    const Table files = LkTableUtils::derefOpt(cloud.contentsOf(catalogId), copy, "files").table();
    // The original and the three pictures make four files.
    EXPECT_EQ(files.count(), 4) << onOneLine(files);
    for (auto& each : devices)
      EXPECT_THAT(each->column("SELECT docId FROM coreInfo"), testing::Contains(copy));
  }
}

// The copy is made without a network, and the photo is deleted before the tablet can ask for its
// original. So no device and no service can supply it to the tablet any more. This has to be
// recorded as "lost" for both devices to see.
TEST_F(ZuCentralSyncAgentTest, SaysThatACopyHasLostItsOriginal) {
  Device& tablet = add("tablet", ann);  // which never had the file or a picture
  const std::string photo = phone.import("2012-05-02T08:07:06");
  settle();
  tablet.process->reachability().set("unreachable");
  const std::string copy =
      tablet.dataOf([&] { return ZuCatCopying::copyPhotoP(*tablet.catalog, photo); }).toText();
  phone.outcomeOf([&] { return ZuCatDeletion::deletePhotoP(*phone.catalog, photo); });
  settle();
  tablet.process->reachability().set("wifi");
  settle(300);
  for (auto& device : devices) {
    const Table document = device->document("asset", copy);
    EXPECT_EQ(AssetFields::originalStatus.in(document), "lost");
  }
  requests.clear();
  // Repeating would be useless here, so ten minutes pass without a single request for the copy.
  settle(600);
  EXPECT_THAT(requestsWith(copy), testing::IsEmpty());
}

// The tablet has another photo to send, whose pictures take 10 seconds each. The copy's original
// has to be on the service within 5 seconds, because the phone then deletes the photo from which
// it comes.
TEST_F(ZuCentralSyncAgentTest, GivesACopyItsOriginalBeforeAnythingElseIsSent) {
  Device& tablet = add("tablet", ann);  // which never had the file
  const std::string photo = phone.import("2012-05-02T08:07:06");
  settle();
  cloud.faults().add({.method = "PUT", .path = "*/renditions/*", .delay = 10});
  tablet.import("2012-05-03T08:07:06");
  const std::string copy =
      tablet.dataOf([&] { return ZuCatCopying::copyPhotoP(*tablet.catalog, photo); }).toText();
  settle(5);
  phone.outcomeOf([&] { return ZuCatDeletion::deletePhotoP(*phone.catalog, photo); });
  settle();
  EXPECT_FALSE(isOnService(photo));
  EXPECT_TRUE(
      LkTableUtils::derefOpt(cloud.contentsOf(catalogId), copy, "files", "/rels/master").isText());
}

// The service has stored the first caption, but the phone doesn't know. When it sends the second
// one, the service's latest revision isn't the one that the phone last heard of. The phone has to
// recognize it as its own and not report a conflict.
TEST_F(ZuCentralSyncAgentTest, HasNoConflictWithItsOwnEditWhoseAnswerWasLost) {
  const std::string photo = phone.import("2012-05-02T08:07:06");
  settle();
  // The second pair goes back to the caption that the service already has.
  for (const auto& [sent, meanwhile] : {std::pair{"Fjord", "Waterfall"}, {"Lake", "Waterfall"}}) {
    auto captionP = [&](const char* text) {
      return ZuCatCaptions::setAssetCaptionP(*phone.catalog, photo, text);
    };
    cloud.faults().add({.method = "PUT", .path = "*/revisions/*", .times = 1, .losesAnswer = true});
    requests.clear();
    phone.outcomeOf([&] { return captionP(sent); });
    world.runUntil([&] { return !requestsWith("PUT").empty(); });
    // The app is killed before it hears of the failure.
    phone.process->reachability().set("unreachable");
    phone.kill();
    // After the restart the phone has only what it wrote to disk, so it must have noted the
    // attempt there before the answer came.
    phone.start();
    phone.outcomeOf([&] { return captionP(meanwhile); });
    phone.process->reachability().set("wifi");
    settle();
    EXPECT_THAT(phone.column("SELECT zuUploadStatus FROM zuUploadStatus"), ElementsAre());
    EXPECT_EQ(LkTableUtils::derefOpt(cloud.contentsOf(catalogId), photo, "payload", "caption"),
              meanwhile);
  }
}

// The service stores the photo, yet the phone is told with 403 and code 1002 that it can't have
// that revision. Meanwhile the caption changes once more. The phone has to see that the stored
// revision is its own and send "Waterfall" on top of it.
TEST_F(ZuCentralSyncAgentTest, HasNoConflictWithItsOwnPhotoThatArrivedTwice) {
  // The network has sent the first request twice, and the device gets the second response.
  cloud.faults().add(
      {.method = "PUT", .path = "*/revisions/*", .times = 1, .spoil = [](HttpResponse& response) {
         response = {.status = 403,
                     .headers = {{"X-Result-Code", "1002"}},
                     .body = std::string(R"({"code":1002})")};
       }});
  phone.process->reachability().set("unreachable");
  const std::string photo = phone.import("2012-05-02T08:07:06");
  auto caption = [&](const char* text) {
    phone.outcomeOf([&] { return ZuCatCaptions::setAssetCaptionP(*phone.catalog, photo, text); });
  };
  caption("Fjord");
  phone.process->reachability().set("wifi");
  world.runUntil([&] { return !requestsWith("PUT").empty(); });
  caption("Waterfall");
  settle();
  EXPECT_THAT(phone.column("SELECT zuUploadStatus FROM zuUploadStatus"), ElementsAre());
  EXPECT_EQ(LkTableUtils::derefOpt(cloud.contentsOf(catalogId), photo, "payload", "caption"),
            "Waterfall");
}

// The answer to the first caption is lost, and the second follows after 0 to 3.3 seconds, in steps
// of 0.3. So the second edit falls before, into or after the first request, and at each moment
// both devices have to end with the last text and without a conflict.
TEST_F(ZuCentralSyncAgentTest, ShowsEverywhereWhatWasTypedLastWhenAnswersAreLost) {
  Device& tablet = add("tablet", ann);
  const std::string photo = phone.import("2012-05-02T08:07:06");
  settle();
  auto type = [&](const std::string& text) {
    phone.in([&] { ZuCatCaptions::setAssetCaptionP(*phone.catalog, photo, text)->runUntilDone(); });
  };
  for (int moment = 0; moment < 12; moment++) {
    cloud.faults().add({.method = "PUT", .path = "*/revisions/*", .times = 1, .losesAnswer = true});
    const std::string last = "Fjord " + std::to_string(moment);
    type("F");
    settle(moment * 0.3);
    type(last);
    // Leaves time for the request without an answer to time out and for the edit to be sent again.
    settle(300);
    for (Device* device : {&phone, &tablet}) {
      EXPECT_EQ(device->document("asset", photo)["caption"], last);
      EXPECT_THAT(device->column("SELECT zuUploadStatus FROM zuUploadStatus"), ElementsAre());
    }
  }
}

// A switch is turned on and off again, with 20 different gaps from 0 to 0.95 seconds. An older
// "true" that is still on its way or comes back from the service must not override the last tap,
// whether the answers arrive or not.
TEST_F(ZuCentralSyncAgentTest, KeepsTheLastTapOnASwitchAtAnyMoment) {
  Device& tablet = add("tablet", ann);
  const std::string album =
      phone.dataOf([&] { return ZuCatAlbums::createAlbumP(*phone.catalog, "Norway"); }).toText();
  const std::string space =
      phone.dataOf([&] { return ZuCatSharing::shareAlbumP(*phone.catalog, album); }).toText();
  auto requireLogin = [&](bool isRequired) {
    phone.in([&] {
      ZuCatAlbumSharing::setRequireLoginForAlbumP(*phone.catalog, album, isRequired)
          ->runUntilDone();
    });
  };
  for (const bool losesAnswer : {false, true})
    for (int moment = 0; moment < 20; moment++) {
      // The first taps come while the share itself is being sent.
      SCOPED_TRACE(std::to_string(moment) + (losesAnswer ? ", without an answer" : ""));
      settle(moment * 0.05);
      if (losesAnswer)
        cloud.faults().add(
            {.method = "POST", .path = "*/spaces/*", .times = 1, .losesAnswer = true});
      requireLogin(true);
      settle(moment * 0.05);
      requireLogin(false);
      settle(losesAnswer ? 300 : 40);
      // A fault that no request has met would otherwise be left for the next round and lose an
      // answer there.
      cloud.faults() = {};
      EXPECT_EQ(cloud.contentsOf(catalogId)[space].table()["private"], false);
      for (Device* device : {&phone, &tablet})
        EXPECT_EQ(device->document("space", space)["private"], false);
    }
}

// The service has the phone's first choice, but the phone heard nothing and still counts it as
// waiting. Meanwhile the tablet chooses something else. When the phone is back it must not send
// its old choice again over the later one.
TEST_F(ZuCentralSyncAgentTest, LetsALaterChoiceForAnAlbumStandWhenAnAnswerWasLost) {
  Device& tablet = add("tablet", ann);
  const std::string photo = phone.import("2012-05-02T08:07:06");
  const std::string album =
      phone.dataOf([&] { return ZuCatAlbums::createAlbumP(*phone.catalog, "Norway"); }).toText();
  const std::string space =
      phone.dataOf([&] { return ZuCatSharing::shareAlbumP(*phone.catalog, album); }).toText();
  // The second case deletes the cover, so there has to be one before.
  phone.dataOf([&] { return ZuCatAlbums::setAlbumCoverImageP(*phone.catalog, album, photo); });
  settle();

  const struct {
    const char* type;
    const std::string& id;
    const char *first, *later;
    const char* field;
    const char* shown;
  } cases[] = {
      {"album", album, R"({name = "Sweden"})", R"({name = "Italy"})", "name", "Italy"},
      {"album", album, "{cover = {_delete = true}}", "{cover = {_id = 1}}", "cover", "{_id = 1,}"},
      {"space", space, "{private = true}", "{private = false}", "private", "false"},
  };
  for (const auto& [type, id, first, later, field, shown] : cases) {
    cloud.faults().add({.method = "POST", .times = 1, .losesAnswer = true});
    requests.clear();
    phone.outcomeOf([&] { return phone.writeP(type, id, tableOf(first)); });
    world.runUntil([&] { return !requestsWith("POST").empty(); });
    // Time for the service to store the change. The phone loses its network before it can find out
    // by itself.
    settle(0.5);
    phone.process->reachability().set("unreachable");
    settle(20);
    tablet.outcomeOf([&] { return tablet.writeP(type, id, tableOf(later)); });
    settle(60);
    phone.process->reachability().set("wifi");
    settle();
    for (Device* device : {&phone, &tablet})
      EXPECT_EQ(onOneLine(device->document(type, id)[field]), shown);
    EXPECT_THAT(phone.column("SELECT docId FROM zuUploadStatus"), ElementsAre());
  }
}

// A guest leaves the library and is let in again after pauses from 0 to 1 second. Whatever the
// phone still does about leaving must not damage the library that is opened anew. It has to show
// all photos of both devices after each of the seven rounds.
TEST_F(ZuCentralSyncAgentTest, BringsALibraryBackToAGuestWhoHadLeft) {
  const cloud::User ben = cloud.signUp("ben@example.com", "secret", "Ben", "Example");
  std::vector<std::string> photos{phone.import("2012-05-02T08:07:06")};
  letIn(ben, "ben@example.com");
  Device& guest = add("ben's phone", ben);
  settle();
  for (double pause : {0.0, 0.001, 0.005, 0.02, 0.05, 0.2, 1.0}) {
    SCOPED_TRACE(pause);
    EXPECT_EQ(
        guest.outcomeOf([&] { return ZuCatUsers::removeUserP(*guest.catalog, "ben@example.com"); }),
        "data, true");
    letIn(ben, "ben@example.com");
    settle(pause);
    guest.in([&] {
      // A new service object opens the catalog as if it were for the first time.
      guest.catalog = make<ZuCatalogService>(catalogId, guest.user);
      ZuCatSyncStatus::setSyncEnabled(*guest.catalog, true);
    });
    photos.push_back(guest.import("2013-05-02T08:07:06"));
    settle();
    for (Device* device : {&phone, &guest})
      EXPECT_THAT(device->column("SELECT docId FROM coreInfo"),
                  testing::UnorderedElementsAreArray(photos));
  }
}

// Both devices give the photo a caption without a network, and the phone is back first, so its
// caption is the one on the service. The tablet has to keep its own text, mark the photo as in
// conflict and send nothing until the user decides.
TEST_F(ZuCentralSyncAgentTest, LeavesConflictsToTheUser) {
  Device& tablet = add("tablet", ann);
  const std::string photo = phone.import("2012-05-02T08:07:06");
  const std::string album =
      phone.dataOf([&] { return ZuCatAlbums::createAlbumP(*phone.catalog, "Norway"); }).toText();
  phone.in([&] {
    ZuCatAlbums::addAssetsToAlbumP(*phone.catalog, album, Table::list({photo}))->runUntilDone();
  });
  settle();
  for (Device* device : {&phone, &tablet}) {
    device->process->reachability().set("unreachable");
    device->in([&] {
      ZuCatCaptions::setAssetCaptionP(*device->catalog, photo,
                                      device == &phone ? "Fjord" : "Waterfall");
    });
  }
  phone.process->reachability().set("wifi");
  settle();
  requests.clear();
  tablet.process->reachability().set("wifi");
  settle();
  EXPECT_EQ(tablet.dataOf([&] { return ZuCatCaptions::getAssetCaptionP(*tablet.catalog, photo); }),
            "Waterfall");
  EXPECT_THAT(tablet.column("SELECT docId FROM zuUploadStatus WHERE zuUploadStatus == '_conflict'"),
              ElementsAre(photo));
  EXPECT_THAT(requestsWith("PUT"), ElementsAre());

  // Resolving with fork keeps both: the photo takes the caption from the service, and a new photo
  // with the tablet's caption joins it in the same album.
  tablet.dataOf([&] {
    return ZuCatConflicts::resolveConflictP(*tablet.catalog, photo,
                                            ZuCatConflicts::ResolveWith::fork);
  });
  settle();
  for (Device* device : {&phone, &tablet}) {
    EXPECT_EQ(device->document("asset", photo)["caption"], "Fjord");
    // The comparison gives 0 for the photo and 1 for the other one, so the photo comes first
    // whatever the new id is.
    const auto inAlbum =
        device->column("SELECT assetId FROM album_asset ORDER BY assetId != '" + photo + "'");
    ASSERT_EQ(inAlbum.size(), 2);
    EXPECT_EQ(inAlbum[0], photo);
    EXPECT_EQ(device->document("asset", inAlbum[1])["caption"], "Waterfall");
  }
}

// The tablet edits photos[3] while the phone's own edit of it is still held up by lost requests.
// The phone must send it as a change of the revision it knew then, so that a conflict comes out
// and the tablet's caption isn't overwritten.
TEST_F(ZuCentralSyncAgentTest, HasAConflictWithAnEditMadeDuringATimeout) {
  Device& tablet = add("tablet", ann);
  std::vector<std::string> photos;
  for (const char* year : {"2015", "2014", "2013", "2012"})
    photos.push_back(phone.import(year + std::string("-05-02T08:07:06")));
  settle();
  auto edit = [&](size_t first) {
    for (size_t i : {first, first + 1})
      phone.dataOf(
          [&] { return ZuCatCaptions::setAssetCaptionP(*phone.catalog, photos[i], "Fjord"); });
  };
  // The first request for each of photos 0, 1 and 2 is lost. For photos[3] there is no fault, it
  // merely waits behind photos[2].
  for (size_t i = 0; i < 3; i++)
    cloud.faults().add(
        {.method = "PUT", .path = "*/" + photos[i] + "/*", .times = 1, .losesRequest = true});
  edit(0);
  settle(30);
  edit(2);  // sent one after the other, because the first two have timed out
  settle(90);
  tablet.dataOf([&] { return ZuCatCaptions::setAssetCaptionP(*tablet.catalog, photos[3], "Sea"); });
  settle();
  EXPECT_EQ(tablet.document("asset", photos[3])["caption"], "Sea");
  EXPECT_THAT(phone.column("SELECT docId FROM zuUploadStatus WHERE zuUploadStatus == '_conflict'"),
              ElementsAre(photos[3]));
}

// The service lists changes in pages of three, so a test gets several pages with few photos.
struct SmallPagesTest : SyncFixture {
  SmallPagesTest() : SyncFixture(1, {.folder = {}, .pageSize = 3}) {}
};

// Ten changed photos fill four pages, of 3, 3, 3 and 1. The tablet changed the phone's photo last,
// so it comes on the fourth page. The phone must not send its own caption before it has read that
// far.
TEST_F(SmallPagesTest, HaveAConflictOnTheLastOfManyPages) {
  Device &phone = add("phone", ann), &tablet = add("tablet", ann);
  std::vector<std::string> photos;
  for (int i = 0; i < 10; i++) photos.push_back(phone.import("2012-05-02T08:07:06"));
  settle();
  phone.process->reachability().set("unreachable");
  phone.in([&] { ZuCatCaptions::setAssetCaptionP(*phone.catalog, photos.back(), "Fjord"); });
  for (const std::string& photo : photos)
    tablet.dataOf([&] { return ZuCatCaptions::setAssetCaptionP(*tablet.catalog, photo, "Sea"); });
  settle();
  phone.process->reachability().set("wifi");
  settle();
  EXPECT_EQ(tablet.document("asset", photos.back())["caption"], "Sea");
  EXPECT_THAT(phone.column("SELECT docId FROM zuUploadStatus WHERE zuUploadStatus == '_conflict'"),
              ElementsAre(photos.back()));
}

// The user drops the tablet's look in favour of the one on the service. The look and its pictures
// must still belong together afterwards: the tablet may not send pictures of its own look for the
// phone's, even if its disk fails halfway.
TEST_F(ZuCentralSyncAgentTest, GivesUpALookWithItsPictures) {
  Device& tablet = add("tablet", ann);
  const std::string photo = phone.import("2012-05-02T08:07:06");
  settle();
  // The picture's content is made from the name of the look, so the digest tells from which look
  // the stored preview comes.
  auto expectLook = [&](const std::string& look) {
    const Table there = cloud.contentsOf(catalogId)[photo].table();
    EXPECT_EQ(LkTableUtils::derefOpt(there, "payload", "develop", "xmpBase"), look);
    EXPECT_EQ(LkTableUtils::derefOpt(there, "files", "/rels/rendition_type/1024"),
              HxDigest::digest(picture(look + "preview"), "SHA256").hex);
  };
  // The disk fails, earlier or later.
  for (uint64_t steps = 1; steps < 20; steps += 3) {
    SCOPED_TRACE(steps);
    const std::string look = "phone's " + std::to_string(steps);
    tablet.process->reachability().set("unreachable");
    tablet.dataOf([&] { return developP(*tablet.catalog, photo, "tablet's"); });
    phone.dataOf([&] { return developP(*phone.catalog, photo, look); });
    settle(30);
    expectLook(look);
    tablet.process->reachability().set("wifi");
    settle(30);
    auto resolve = [&] {
      return tablet.outcomeOf([&] {
        return ZuCatConflicts::resolveConflictP(*tablet.catalog, photo,
                                                ZuCatConflicts::ResolveWith::server);
      });
    };
    tablet.process->disk().faults = {.worksFor = steps};
    const std::string outcome = resolve();
    tablet.process->disk().faults = {};
    // With a working disk a second try has to succeed from whatever state the first one left
    // behind.
    if (outcome != "data, true") resolve();
    settle(60);
    expectLook(look);
  }

  // The tablet shows the earlier renditions until those of the phone's look arrive.
  tablet.process->reachability().set("unreachable");
  tablet.dataOf([&] { return developP(*tablet.catalog, photo, "tablet's"); });
  const int fault =
      cloud.faults().add({.method = "PUT", .path = "*/renditions/*", .losesRequest = true});
  phone.dataOf([&] { return developP(*phone.catalog, photo, "phone's"); });
  settle(30);
  tablet.process->reachability().set("wifi");
  settle(30);
  tablet.dataOf([&] {
    return ZuCatConflicts::resolveConflictP(*tablet.catalog, photo,
                                            ZuCatConflicts::ResolveWith::server);
  });
  // Makes the tablet ask for pictures while the service doesn't have the phone's yet. Those that
  // it finds must not end up as the pictures of the phone's look.
  tablet.dataOf([&] { return HxZuRenditionServer::of(*tablet.catalog).prepareForCopyP(photo); });
  cloud.faults().remove(fault);
  settle(300);
  expectLook("phone's");
}

// The tablet must get the same id and link that the phone has made, and no second share. Only the
// last value differs: it is true for the device that shared the photo and false for the one that
// found it shared.
TEST_F(ZuCentralSyncAgentTest, SharesAPhotoByOneLink) {
  Device& tablet = add("tablet", ann);
  const std::string photo = phone.import("2012-05-02T08:07:06");
  settle();
  auto shareOn = [&](Device& device) {
    return device.outcomeOf(
        [&] { return ZuCatSharing::createSharedAssetUrlP(*device.catalog, photo); });
  };
  const std::string first = shareOn(phone), second = shareOn(tablet);
  ASSERT_THAT(first, testing::MatchesRegex("data, [0-9a-f]+, https://.*, true"));
  // Cuts the four letters of "true" off the phone's answer and puts "false" there instead.
  EXPECT_EQ(second, first.substr(0, first.size() - std::string("true").size()) + "false");
}

// The album is unshared and shared again at once, five times. The link has to belong to the new
// space each time, and the deletion of the old one may not take the new one along, not even when
// it fails once in the last round.
TEST_F(ZuCentralSyncAgentTest, SharesAnAlbumAnew) {
  const std::string album =
      phone.dataOf([&] { return ZuCatAlbums::createAlbumP(*phone.catalog, "Norway"); }).toText();
  auto share = [&] { return ZuCatSharing::shareAlbumP(*phone.catalog, album); };
  phone.dataOf(share);
  settle();
  for (int i = 0; i < 5; i++) {
    if (i == 4)
      cloud.faults().add({.method = "DELETE",
                          .path = "*/spaces/*",
                          .times = 1,
                          .answer = HttpResponse{.status = 500, .headers = {}, .body = {}}});
    phone.in([&] { ZuCatSharing::unshareAlbumP(*phone.catalog, album); });
    const std::string space = phone.dataOf(share).toText();
    settle();
    const Value link =
        phone.dataOf([&] { return ZuCatSharing::sharedAlbumUrlP(*phone.catalog, album); });
    EXPECT_THAT(link.toText(), testing::HasSubstr(space));
  }
}

// Signing out during an upload has to stop it at once. A second user then signs in on the same
// phone and must get only their own library, without any request for the first one.
TEST_F(ZuCentralSyncAgentTest, EndsWithTheSignIn) {
  for (int i = 10; i < 30; i++) phone.import("20" + std::to_string(i) + "-05-02T08:07:06");
  settle(1);
  phone.in([&] { phone.user->logoutP()->runUntilDone(); });
  settle(0.1);
  requests.clear();
  settle(60);
  EXPECT_THAT(requestsWith("/v1.0/"), ElementsAre());
  // Fewer than 20 photos arrived, so the sign-out did interrupt the upload. Otherwise the silence
  // would prove nothing.
  EXPECT_LT(cloud.contentsOf(catalogId).count(), 20);

  const cloud::User ben = cloud.signUp("ben@example.com", "secret", "Ben", "Example");
  const std::string bensLibrary = std::string(31, '0') + "2";
  const std::string bensPhoto = std::string(31, '0') + "3";
  const std::string address = "/v1.0/catalogs/" + bensLibrary;
  cloud.answer(ben.request("PUT", address, R"({"name":"Ben's Library"})"));
  cloud.answer(ben.request("PUT", address + "/assets/" + bensPhoto + "/revisions/" + bensPhoto,
                           R"({"subtype":"jpeg","payload":{"caption":"Ben's"}})"));
  phone.in([&] {
    phone.catalog = nullptr;
    phone.user = signIn(cloud, ben);
    phone.catalog = make<ZuCatalogService>(bensLibrary, phone.user);
    ZuCatSyncStatus::setSyncEnabled(*phone.catalog, true);
  });
  settle(60);
  EXPECT_EQ(phone.document("asset", bensPhoto)["caption"], "Ben's");
  // The log was last cleared just after the sign-out, so this covers the minute without a user as
  // well as the second user's.
  EXPECT_THAT(requestsWith(catalogId), ElementsAre());
}

}  // namespace
}  // namespace talvo
