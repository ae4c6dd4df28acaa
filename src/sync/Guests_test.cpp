// Users who share a library, and sometimes a device.

#include "catalog/ZuCatAlbums.h"
#include "catalog/ZuCatCaptions.h"
#include "catalog/ZuCatComments.h"
#include "catalog/ZuCatSharing.h"
#include "catalog/ZuCatUsers.h"
#include "catalog/ZuFilePaths.h"
#include "core/LkTableUtils.h"
#include "sync/SyncFixture.h"
#include "testing/Seeds.h"
#include "transfers/WompaMessages.h"

namespace talvo {
namespace {

struct GuestsTest : SyncFixture {
  GuestsTest() { letIn(ben, "ben@example.com"); }

  // Ann does this directly at the service, so Ben's devices learn of it only from the service's
  // answers.
  void throwOutBen() {
    cloud.answer(ann.request("POST", "/v1.0/catalogs/" + catalogId,
                             R"({"users":["-mailto:ben@example.com"]})"));
  }
  /// Ben leaves the library. The service answers only after 20 seconds.
  void beginToLeave(Device& tablet) {
    cloud.faults().add({.method = "POST", .path = "/v1.0/catalogs/*", .times = 1, .delay = 20});
    tablet.in([&] {
      // Only starts the promise. The caller goes on while the answer is still under way, unlike
      // with `dataOf`, which waits for the result.
      ZuCatUsers::removeUserP_knownNonOwner(*tablet.catalog, "ben@example.com")->runUntilDone();
    });
  }
  /// Adds a photo while nothing can be uploaded, and expects the service to have it later.
  void expectToKeepANewPhoto(Device& tablet) {
    // Without `times`, the fault stays until it is removed. The first `settle` therefore ends with
    // the photo still unsent, and only the second can bring it to the service.
    const int fault = cloud.faults().add({.method = "PUT", .losesRequest = true});
    const std::string photo = tablet.import("2012-05-02T08:07:06");
    settle();
    cloud.faults().remove(fault);
    settle();
    EXPECT_TRUE(cloud.contentsOf(catalogId)[photo].isTable());
  }
  /// Returns the authors of all comments on the service.
  std::string authors() {
    // The ids are joined without a separator. The tests compare them with one id or with nothing,
    // so a second comment makes them fail as well.
    std::string ids;
    for (auto [id, document] : cloud.contentsOf(catalogId))
      if (document.table()["type"] == Document::kComment)
        ids += LkTableUtils::derefOpt(document, "author", "_id").toText();
    return ids;
  }
  // Initialized before the constructor's body runs, which needs this user to let him in.
  const cloud::User ben = cloud.signUp("ben@example.com", "secret", "Ben", "Example");
};

TEST_F(GuestsTest, SayNothingInTheNameOfOthers) {
  Device& tablet = add("tablet", ann);
  const std::string photo = tablet.import("2012-05-02T08:07:06");
  settle();
  tablet.process->reachability().set("unreachable");
  tablet.dataOf([&] { return ZuCatComments::addCommentP(*tablet.catalog, "", photo, "Mine"); });
  tablet.handTo(ben);
  tablet.process->reachability().set("wifi");
  settle();
  // The comment was written offline by Ann and is still queued. Sending it now would make Ben its
  // author.
  EXPECT_EQ(authors(), "");
  tablet.in([&] {
    const Behavior<bool> isUploading = ZuCatSyncStatus::raw_isUploadingToZuB(*tablet.catalog);
    settle(1);
    // The comment still waits, but nothing can be sent for Ben, so the app must not show him an
    // upload that doesn't end.
    EXPECT_EQ(isUploading->valueNow(), false);
    isUploading->close();
  });
  tablet.handTo(ann);
  settle();
  EXPECT_EQ(authors(), ann.id);
}

TEST_F(GuestsTest, TakeNothingBackInTheNameOfOthers) {
  Device& tablet = add("tablet", ann);
  const std::string photo = tablet.import("2012-05-02T08:07:06");
  const std::string comment =
      tablet.dataOf([&] { return ZuCatComments::addCommentP(*tablet.catalog, "", photo, "Mine"); })
          .toText();
  settle();
  // If it were sent right away, the service would attribute Ben's deletion to Ann, and refuse Ann's
  // as one of Ben's.
  for (bool isOwn : {false, true}) {
    SCOPED_TRACE(isOwn);
    tablet.handTo(isOwn ? ann : ben);
    settle();
    tablet.process->reachability().set("unreachable");
    tablet.dataOf([&] { return ZuCatComments::deleteCommentP(*tablet.catalog, comment); });
    tablet.handTo(isOwn ? ben : ann);
    tablet.process->reachability().set("wifi");
    settle();
    EXPECT_EQ(authors(), ann.id);
    tablet.handTo(isOwn ? ann : ben);
    settle();
    EXPECT_EQ(authors(), isOwn ? "" : ann.id);
    EXPECT_EQ(tablet.column("SELECT docId FROM comment").size(), isOwn ? 0 : 1);
  }
}

TEST_F(GuestsTest, DontSeeWhatOthersHavePutIntoTheBin) {
  Device& tablet = add("tablet", ann);
  const auto bin = [&] {
    return tablet.in([&] {
      const Behavior<Table> contents =
          Catalog::wompa().requestB(WompaMessages::photoBinContentsE(), {Table()});
      // Gives the behavior time to get its value, which `valueNow` reads without waiting.
      settle(1);
      const size_t size = contents->valueNow().table().length();
      contents->close();
      return size;
    });
  };
  tablet.dataOf([&] {
    return Catalog::wompa().requestP(WompaMessages::setPhotoBinContents(Table::list({"photo"})));
  });
  EXPECT_EQ(bin(), 1);
  tablet.handTo(ben);
  // The bin that Ann has filled on this tablet must look empty to Ben, although both use the same
  // library there.
  EXPECT_EQ(bin(), 0);
}

TEST_F(GuestsTest, LeaveTheShotsOfOthersThatWaitToBeImported) {
  Device& tablet = add("tablet", ann);
  const std::string shot = tablet.in([&] {
    // Shots wait in a folder per user, here Ann's. When Ben leaves the library, the cleanup on the
    // tablet must not take this folder along.
    const std::string folder = LkPathUtils::child(ZuFilePaths::shotsFolder(catalogId), ann.id);
    EXPECT_TRUE(LkFileUtils::mkdir(folder).isData());
    return LkFileUtils::saveToUniquelyNamedFile("shot", folder + "/1")[0].toText();
  });
  tablet.handTo(ben);
  settle(1);
  tablet.dataOf(
      [&] { return ZuCatUsers::removeUserP_knownNonOwner(*tablet.catalog, "ben@example.com"); });
  settle(1);
  EXPECT_TRUE(tablet.in([&] { return LkFileUtils::exists(shot).has_value(); }));
}

TEST_F(GuestsTest, LeaveOthersWhatTheyHaveOnTheDevice) {
  Device& tablet = add("tablet", ann);
  size_t photos = 0;
  // In both rounds, Ann's new photo is still unsent when Ben leaves the library on her tablet. He
  // has been thrown out just before, and is then let in again in the first round, but only invited
  // in the second.
  for (bool isMember : {true, false}) {
    SCOPED_TRACE(isMember);
    tablet.process->reachability().set("unreachable");
    tablet.import("2012-05-02T08:07:06");
    settle(1);
    tablet.handTo(ben);
    throwOutBen();
    if (isMember) {
      letIn(ben, "ben@example.com");
    } else {
      cloud.answer(ann.request("POST", "/v1.0/catalogs/" + catalogId,
                               R"({"users":["+mailto:ben@example.com"]})"));
    }
    // Set before the tablet is online again. Otherwise Ann's photo could reach the service before
    // Ben leaves, and the test would prove nothing.
    cloud.faults().add({.method = "PUT", .losesRequest = true});
    tablet.process->reachability().set("wifi");
    tablet.dataOf(
        [&] { return ZuCatUsers::removeUserP_knownNonOwner(*tablet.catalog, "ben@example.com"); });
    cloud.faults() = {};
    tablet.handTo(ann);
    settle();
    // Each round adds one photo, so the service must have one after the first round and two after
    // the second.
    EXPECT_EQ(cloud.contentsOf(catalogId).count(), ++photos);
  }
}

TEST_F(GuestsTest, LeaveOthersTheirCaptions) {
  Device& tablet = add("tablet", ann);
  const std::string photo = tablet.import("2012-05-02T08:07:06");
  tablet.dataOf([&] { return ZuCatalogList::catalogsP(*tablet.user); });
  settle();
  tablet.process->reachability().set("unreachable");
  tablet.dataOf([&] { return ZuCatCaptions::setAssetCaptionP(*tablet.catalog, photo, "Fjord"); });
  tablet.handTo(ben);
  // Has to come before the tablet is online again, so that Ann's caption is still unsent when Ben
  // leaves.
  tablet.in([&] { ZuCatSyncStatus::setSyncEnabled(*tablet.catalog, false); });
  tablet.process->reachability().set("wifi");
  tablet.dataOf(
      [&] { return ZuCatUsers::removeUserP_knownNonOwner(*tablet.catalog, "ben@example.com"); });
  tablet.handTo(ann);
  settle();
  // Reads the tablet's own document, which would lack the caption if Ben's leaving had dropped
  // Ann's edit or replaced it with the service's state.
  EXPECT_EQ(tablet.document("asset", photo)["caption"], "Fjord");
}

TEST_F(GuestsTest, LeaveWhatOthersAddBeforeTheServiceAnswers) {
  Device& tablet = add("tablet", ben);
  settle();
  beginToLeave(tablet);
  // The waits up to Ann's import have to stay well below the 20 seconds of `beginToLeave`. Then
  // the answer that concerns Ben arrives when the tablet is already Ann's and has a photo that
  // exists nowhere else.
  settle(1);
  tablet.handTo(ann, 1);
  expectToKeepANewPhoto(tablet);
}

TEST_F(GuestsTest, KeepWhatTheyAddOnceTheyAreInvitedAgain) {
  Device& tablet = add("tablet", ben);
  // Ben is let in again while the answer to his leaving is still delayed. That late answer must
  // not remove the photo he adds afterwards, whether he has signed in again or simply goes on.
  for (bool signsInAgain : {false, true}) {
    SCOPED_TRACE(signsInAgain);
    settle();
    beginToLeave(tablet);
    settle(2);
    letIn(ben, "ben@example.com");
    if (signsInAgain) tablet.handTo(ben, 1);
    expectToKeepANewPhoto(tablet);
  }
}

TEST_F(GuestsTest, LeaveWhatOthersAddWhileTheyBorrowTheDevice) {
  Device& tablet = add("tablet", ann);
  const std::string photo = tablet.import("2012-05-02T08:07:06");
  tablet.dataOf([&] { return ZuCatalogList::catalogsP(*tablet.user); });
  settle();
  tablet.handTo(ben);
  settle();
  beginToLeave(tablet);
  settle(1);
  tablet.handTo(ann);
  // Keeps the caption on the tablet only, until Ben has had the device once more after beginning
  // to leave. Removed before Ann returns, so that her edit can be sent then.
  const int fault = cloud.faults().add({.method = "PUT", .losesRequest = true});
  tablet.dataOf([&] { return ZuCatCaptions::setAssetCaptionP(*tablet.catalog, photo, "Fjord"); });
  tablet.handTo(ben);
  settle();
  cloud.faults().remove(fault);
  tablet.handTo(ann);
  settle();
  EXPECT_EQ(tablet.document("asset", photo)["caption"], "Fjord");
}

TEST_F(GuestsTest, KeepPhotosThatWereNeverSentWhenTheOwnerDeletesTheLibrary) {
  const std::string other = "/v1.0/catalogs/" + LkIdGenerator::uuidInLowercaseHex();
  cloud.answer(ann.request("PUT", other, R"({"name":"Ann's other library"})"));
  for (bool isSent : {false, true}) {
    SCOPED_TRACE(isSent);
    // The first round ends with the library deleted, so the second has to create it and let Ben in
    // again. It also takes a new device, because the first one still has the folder.
    cloud.answer(ann.request("PUT", "/v1.0/catalogs/" + catalogId, R"({"name":"Ann's Library"})"));
    letIn(ben, "ben@example.com");
    Device& tablet = add(isSent ? "second tablet" : "tablet", ben);
    settle();
    if (!isSent) tablet.process->reachability().set("unreachable");
    tablet.import("2012-05-02T08:07:06");
    settle();
    tablet.handTo(ann);
    const std::string folder = tablet.in(
        [&] { return LkPathUtils::parent(tablet.catalog->shared()->originalsFolderDocuments()); });
    // Ben's photo would otherwise have a chance to be uploaded between going online and the
    // deletion, and would no longer be one that was never sent.
    cloud.faults().add({.method = "PUT", .losesRequest = true});
    tablet.process->reachability().set("wifi");
    tablet.dataOf([&] { return ZuCatalogList::deleteCatalogP(*tablet.user, catalogId); });
    settle(10);
    cloud.faults() = {};
    // An unsent photo exists only in this folder, so the folder has to stay. If the photo was
    // sent, the folder has to go with the library.
    EXPECT_EQ(tablet.in([&] { return LkFileUtils::exists(folder).has_value(); }), !isSent);
  }
}

TEST_F(GuestsTest, KeepPhotosThatWereNeverSentWhenTheOwnerDeletesADamagedLibrary) {
  const std::string other = "/v1.0/catalogs/" + LkIdGenerator::uuidInLowercaseHex();
  cloud.answer(ann.request("PUT", other, R"({"name":"Ann's other library"})"));
  Device& tablet = add("tablet", ben);
  tablet.dataOf([&] { return ZuCatalogList::sharedCatalogsP(*tablet.user); });
  settle();
  tablet.process->reachability().set("unreachable");
  tablet.import("2012-05-02T08:07:06");
  settle();
  const std::string folder = tablet.in(
      [&] { return LkPathUtils::parent(tablet.catalog->shared()->originalsFolderDocuments()); });
  tablet.handTo(ann);
  tablet.kill();
  // SQLite keeps recent changes in the "-wal" file, so all three files go. The app is killed
  // first, as it has them open. Without the database, it can't look up that Ben's photo was never
  // sent, and must keep the folder nevertheless.
  for (const char* ending : {"", "-wal", "-shm"})
    std::filesystem::remove(folder + "/Catalog.zucat/database" + ending);
  tablet.start();
  tablet.dataOf([&] { return ZuCatalogList::deleteCatalogP(*tablet.user, catalogId); });
  settle(10);
  EXPECT_TRUE(tablet.in([&] { return LkFileUtils::exists(folder).has_value(); }));
}

TEST_F(GuestsTest, KeepTheirEditsUntilTheyAreLetInAgain) {
  Device& phone = add("ben's phone", ben);
  const std::string photo = phone.import("2012-05-02T08:07:06");
  settle();
  throwOutBen();
  phone.dataOf([&] { return ZuCatCaptions::setAssetCaptionP(*phone.catalog, photo, "Fjord"); });
  phone.import("2013-05-02T08:07:06");
  // Long enough for many attempts. However often the service refuses them, the phone must neither
  // get the new photo through nor give up the edits.
  settle(1000);
  EXPECT_EQ(cloud.contentsOf(catalogId).count(), 1);
  letIn(ben, "ben@example.com");
  settle();
  EXPECT_EQ(cloud.contentsOf(catalogId).count(), 2);
  // The count above only proves that the new photo arrived. The empty queue shows that the caption
  // isn't waiting any more either.
  EXPECT_THAT(phone.column("SELECT docId FROM zuUploadStatus"), testing::IsEmpty());
}

struct SharedAlbumTest : GuestsTest {
  SharedAlbumTest() {
    phone.dataOf([&] {
      return ZuCatAlbums::addAssetsToAlbumP(*phone.catalog, album, Table::list({photo}));
    });
    settle();
  }
  void share(Device& device) {
    device.dataOf([&] { return ZuCatSharing::shareAlbumP(*device.catalog, album); });
  }
  void comment(Device& device) {
    device.dataOf(
        [&] { return ZuCatComments::addCommentP(*device.catalog, album, photo, "Nice"); });
  }
  // Settles after the switch, so a device that goes online has sent its queue and received the
  // news before the next line runs.
  void setOnline(Device& device, bool isOnline) {
    device.process->reachability().set(isOnline ? "wifi" : "unreachable");
    settle();
  }
  // Finds a comment's album through the space it belongs to. A comment whose space is no longer
  // joined to an album is missing from the result, and one whose space is joined twice appears
  // twice. Expecting exactly one album therefore covers both.
  static constexpr const char* kAlbumsOfComments =
      "SELECT albumId FROM comment JOIN space_album USING( spaceId )";
  // The order of these members matters: the photo and the album are created on the phone while
  // they are initialized. The constructor's body then joins the two and settles, so that the
  // tablet knows them before a test begins.
  Device &phone = add("ann's phone", ann), &tablet = add("ben's tablet", ben);
  const std::string photo = phone.import("2012-05-02T08:07:06");
  const std::string album =
      phone.dataOf([&] { return ZuCatAlbums::createAlbumP(*phone.catalog, "Norway"); }).toText();
};

TEST_F(SharedAlbumTest, KeepsACommentThoughTwoHaveSharedIt) {
  for (Device* device : {&phone, &tablet}) {
    // Both share the album without knowing of the other's sharing, and Ben comments within his
    // own. The phone goes online first, so the tablet finds the album already shared when it sends
    // its sharing and the comment.
    setOnline(*device, false);
    share(*device);
  }
  comment(tablet);
  for (Device* device : {&phone, &tablet}) setOnline(*device, true);
  EXPECT_THAT(phone.column(kAlbumsOfComments), testing::ElementsAre(album));
}

TEST_F(SharedAlbumTest, KeepsACommentThoughTwoShareItRightNow) {
  setOnline(phone, false);
  share(phone);
  // While the tablet still waits for what is new, the phone shares the album.
  cloud.faults().add({.method = "GET", .path = "*/updates", .times = 1, .delay = 20});
  share(tablet);
  comment(tablet);
  setOnline(phone, true);
  EXPECT_THAT(phone.column(kAlbumsOfComments), testing::ElementsAre(album));
}

TEST_F(SharedAlbumTest, KeepsACommentThoughItIsNoLongerShared) {
  share(phone);
  settle();
  setOnline(tablet, false);
  comment(tablet);
  // The tablet is offline and doesn't learn of this. It later sends a comment for a sharing that
  // has ended, which must still arrive in Ben's name.
  phone.dataOf([&] { return ZuCatSharing::unshareAlbumP(*phone.catalog, album); });
  settle();
  setOnline(tablet, true);
  EXPECT_EQ(authors(), ben.id);
}

TEST_F(GuestsTest, SeeWhatWasWishedLastAlsoAfterALostAnswer) {
  using namespace ZuCatSharing;
  Device& phone = add("phone", ann);
  const std::string photo = phone.import("2012-05-02T08:07:06");
  settle();
  // While sync is off, the phone doesn't learn what the service has.
  const auto sync = [&](bool isOn) {
    phone.in([&] { ZuCatSyncStatus::setSyncEnabled(*phone.catalog, isOn); });
    settle();
  };
  const auto loseAnswerTo = [&](const char* method) {
    // The service carries out the request, but the phone is told of a failure. What the phone
    // believes and what the service has differ from then on.
    cloud.faults().add({.method = method, .path = "*/spaces/*", .times = 1, .losesAnswer = true});
  };
  for (const char* method :
       {"PUT", "GET"}) {  // the phone creates the space, then asks for its link
    sync(false);
    loseAnswerTo(method);
    EXPECT_THAT(phone.outcomeOf([&] { return createSharedAssetUrlP(*phone.catalog, photo); }),
                testing::StartsWith("error, "));
    // The outcome isn't checked, since the phone can't know whether there is anything to end. What
    // counts is that only the photo is left on the service once sync is on.
    phone.outcomeOf([&] { return unshareAssetP(*phone.catalog, photo); });
    sync(true);
    EXPECT_EQ(cloud.contentsOf(catalogId).count(), 1) << method;
  }

  phone.dataOf([&] { return createSharedAssetUrlP(*phone.catalog, photo); });
  // The reverse case: the service has ended the sharing, the phone only sees an error, and then
  // the user shares again. The last wish needs three documents on the service, not just the photo.
  sync(false);
  loseAnswerTo("DELETE");
  EXPECT_THAT(phone.outcomeOf([&] { return unshareAssetAndWaitP(*phone.catalog, photo); }),
              testing::StartsWith("error, "));
  phone.dataOf([&] { return shareAssetP(*phone.catalog, photo); });
  sync(true);
  EXPECT_EQ(cloud.contentsOf(catalogId).count(), 3) << "with the space and what joins them";
}

TEST_F(GuestsTest, EndASharingThatTwoDevicesHaveBegun) {
  using namespace ZuCatSharing;
  Device& phone = add("phone", ann);
  Device& tablet = add("tablet", ben);
  const std::string photo = phone.import("2012-05-02T08:07:06");
  settle();
  for (bool atOnce : {false, true}) {
    SCOPED_TRACE(atOnce);
    phone.process->reachability().set("unreachable");
    phone.dataOf([&] { return shareAssetP(*phone.catalog, photo); });
    tablet.dataOf([&] { return createSharedAssetUrlP(*tablet.catalog, photo); });
    // Lets the phone receive the tablet's sharing while its own stays unsent. Ending the sharing
    // must then cover both, the one on the service and the one in the phone's queue.
    const int fault = cloud.faults().add({.method = "PUT", .losesRequest = true});
    phone.process->reachability().set("wifi");
    // Soon the phone knows the tablet's link, and still has to send its own.
    while (phone.column("SELECT spaceId FROM space_asset").size() < 2) settle(1);
    cloud.faults().remove(fault);
    phone.dataOf([&]() -> AnyPromise {
      if (atOnce) return unshareAssetAndWaitP(*phone.catalog, photo);
      return unshareAssetP(*phone.catalog, photo);
    });
    settle();
    EXPECT_EQ(cloud.contentsOf(catalogId).count(), 1) << "The link still works";
  }
}

TEST_F(GuestsTest, ShowNoSharingThatEndedBeforeItsAnswerArrived) {
  using namespace ZuCatSharing;
  Device& phone = add("phone", ann);
  Device& tablet = add("tablet", ben);
  const std::string photo = phone.import("2012-05-02T08:07:06");
  settle();
  // The phone's answer takes 55 seconds, and the tablet ends the sharing after about 20. When the
  // answer arrives at last, it describes a sharing that is over, and the phone must not show it as
  // current.
  cloud.faults().add({.method = "PUT", .path = "*/spaces/*", .times = 1, .delay = 55});
  phone.in([&] { createSharedAssetUrlP(*phone.catalog, photo)->runUntilDone(); });
  settle(20);
  tablet.dataOf([&] { return unshareAssetAndWaitP(*tablet.catalog, photo); });
  settle();
  EXPECT_EQ(phone.dataOf([&] { return isAssetSharedP(*phone.catalog, photo); }), false);
}

TEST_F(GuestsTest, EndASharingOfSomebodyElseWhilePhotosAreUploadedForHours) {
  using namespace ZuCatSharing;
  Device& phone = add("phone", ann);
  Device& tablet = add("tablet", ben);
  const std::string photo = phone.import("2012-05-02T08:07:06");
  settle();
  // One after another, 60 masters would take 60 × 20 = 1200 seconds. The test waits only about
  // 150, so ending the sharing can't depend on the masters being through.
  cloud.faults().add({.method = "PUT", .path = "*/master", .delay = 20});
  for (int i = 0; i < 60; i++) phone.import("2013-05-02T08:07:06");
  settle(90);
  tablet.dataOf([&] { return createSharedAssetUrlP(*tablet.catalog, photo); });
  phone.in([&] { createSharedAssetUrlP(*phone.catalog, photo)->runUntilDone(); });
  phone.in([&] { unshareAssetAndWaitP(*phone.catalog, photo); });
  settle(60);
  // The first photo and the 60 later ones. A space that was left over, or its membership, would
  // raise the number.
  EXPECT_EQ(cloud.contentsOf(catalogId).count(), 61) << "there are only photos";
}

struct SmallestPagesTest : SyncFixture {
  // With one document per page, a space and its membership arrive in different pages. A page of
  // one is also as long as the longest so far, so the sync cycle uploads nothing while another
  // page follows.
  SmallestPagesTest() : SyncFixture(1, {.folder = {}, .pageSize = 1}) {}
};

TEST_F(SmallestPagesTest, GiveTheLinkOfAnotherDeviceWhoseSharingArrivesInParts) {
  using namespace ZuCatSharing;
  Device& phone = add("phone", ann);
  Device& tablet = add("tablet", ann);
  const std::string photo = phone.import("2012-05-02T08:07:06");
  settle();
  phone.process->reachability().set("unreachable");
  tablet.dataOf([&] { return createSharedAssetUrlP(*tablet.catalog, photo); });
  // A change moves the space, which has the link, behind the photo's membership.
  const std::string space = tablet.column("SELECT spaceId FROM space_asset").at(0);
  cloud.answer(ann.request("POST", "/v1.0/catalogs/" + catalogId + "/spaces/" + space,
                           R"({"download":true})"));
  // Stretches the time in which the phone knows that the photo is shared but doesn't have the link
  // yet. A request for the link has to wait for it then.
  cloud.faults().add({.method = "GET", .path = "*/updates", .delay = 2});
  phone.process->reachability().set("wifi");
  EXPECT_THAT(phone.outcomeOf([&] { return createSharedAssetUrlP(*phone.catalog, photo); }),
              testing::HasSubstr("https://"));
}

/// A random history: a user shares and unshares a photo or an album again and again, over a bad
/// network, in the background or waiting for the result. In the end, the last change that the app
/// reported as done has to be in effect.
struct SharingHistory : SyncFixture {
  explicit SharingHistory(uint64_t seed)
      : SyncFixture(seed), random(seed), isAlbum(seed % 2 == 0) {}
  // Google Test demands this method, but the histories are created by hand and started with `run`.
  void TestBody() override {}
  size_t pick(size_t count) { return random() % count; }

  AnyPromise wishP(Catalog& catalog, bool wanted) {
    using namespace ZuCatSharing;
    const bool atOnce = pick(2) == 0;
    told += std::string(wanted ? "share" : "unshare") + (atOnce ? " at once, " : ", ");
    if (!wanted && atOnce)
      return isAlbum ? unshareAlbumAndWaitP(catalog, item) : unshareAssetAndWaitP(catalog, item);
    if (!wanted) return isAlbum ? unshareAlbumP(catalog, item) : unshareAssetP(catalog, item);
    if (atOnce)
      return isAlbum ? createSharedAlbumUrlP(catalog, item) : createSharedAssetUrlP(catalog, item);
    return isAlbum ? shareAlbumP(catalog, item) : shareAssetP(catalog, item);
  }

  void run() {
    Device& phone = add("phone", ann);
    item = isAlbum
               ? phone.dataOf([&] { return ZuCatAlbums::createAlbumP(*phone.catalog, "Norway"); })
                     .toText()
               : phone.import("2012-05-02T08:07:06");
    settle(10);
    for (int wish = 0; wish < 12; wish++) {
      // About every fourth wish comes with a fault: a lost request, a lost answer or a delay of 10
      // seconds. It hits the next request about a space, which may belong to a later wish.
      if (pick(4) == 0) {
        const size_t kind = pick(3);
        cloud.faults().add({.path = "*/spaces/*",
                            .times = 1,
                            .losesRequest = kind == 0,
                            .losesAnswer = kind == 1,
                            .delay = kind == 2 ? 10.0 : 0});
      }
      const bool wanted = pick(2) == 0;
      phone.in([&] {
        // `wanted` is captured by value, as the outcome may arrive when later wishes have already
        // been made.
        wishP(*phone.catalog, wanted)
            ->observeP([this, wanted](const Outcome& outcome) {
              // Ending a sharing that doesn't exist leaves things as they were wished, so this
              // error counts as done. After other errors, the service may or may not have carried
              // out the request, hence no value.
              const bool wasNotShared =
                  outcome.isError() && outcome.message().ends_with("not shared");
              isShared = outcome.isData() || wasNotShared ? std::optional(wanted) : std::nullopt;
            })
            ->runUntilDone();
      });
      // A third of the time there are no steps, so the next wish comes at once. Otherwise there
      // are up to 2 × 149 = 298. If nothing is due, the clock moves on by 0.01 seconds.
      for (size_t steps = pick(3) * pick(150); steps > 0; steps--)
        if (!world.step()) world.runFor(0.01);
    }
    cloud.faults() = {};
    // With the faults gone, this gives delayed answers and repeated attempts time to finish before
    // the result is judged.
    settle(600);
    if (!isShared) return;
    const size_t expected = *isShared ? 1 : 0;
    const std::string table = isAlbum ? "space_album" : "space_asset";
    EXPECT_EQ(phone.column("SELECT docId FROM " + table).size(), expected);
    // The photo or album alone is one document. While it is shared, the space and the membership
    // come on top, which makes 1 + 2 × 1 = 3.
    EXPECT_EQ(cloud.contentsOf(catalogId).count(), 1 + 2 * expected) << "with what joins them";
  }

  std::mt19937_64 random;
  const bool isAlbum;
  std::string item, told;
  // False at first, because nothing has been shared before the first wish.
  std::optional<bool> isShared = false;  // absent if nobody can tell
};

TEST(SharingHistories, EndAsWasWishedLast) {
  for (uint64_t seed : seeds(20)) {
    SharingHistory history(seed);
    history.run();
    if (HasFailure()) std::cout << "seed " << seed << ": " << history.told << "\n";
    // Google Test doesn't manage this object, so its cleanup has to be called here. It can report
    // failures of its own, so they are checked again afterwards.
    history.TearDown();
    if (HasFailure()) break;
  }
}

}  // namespace
}  // namespace talvo
