// People who share a library, and sometimes a device.

#include "catalog/ZuCatComments.h"
#include "catalog/ZuCatPhotoInfo.h"
#include "catalog/ZuCatSharing.h"
#include "catalog/ZuCatUsers.h"
#include "core/LkTableUtils.h"
#include "sync/SyncFixture.h"

namespace talvo {
namespace {

struct GuestsTest : SyncFixture {
  GuestsTest() { letIn(ben, "ben@example.com"); }

  void throwOutBen() {
    cloud.answer(ann.request("POST", "/v1.0/catalogs/" + catalogId,
                             R"({"users":["-mailto:ben@example.com"]})"));
  }
  /// Who has written comments, as the service has it.
  std::string authors() {
    std::string ids;
    for (auto [id, document] : cloud.contentsOf(catalogId))
      if (document.table()["type"] == Document::kComment)
        ids += LkTableUtils::derefOpt(document, "author", "_id").toText();
    return ids;
  }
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
  EXPECT_EQ(authors(), "");
  tablet.in([&] {
    const Behavior<bool> isUploading = ZuCatSyncStatus::raw_isUploadingToZuB(*tablet.catalog);
    settle(1);
    EXPECT_EQ(isUploading->valueNow(), false);
    isUploading->close();
  });
  tablet.handTo(ann);
  settle();
  EXPECT_EQ(authors(), ann.id);
}

TEST_F(GuestsTest, LeaveOthersWhatTheyHaveOnTheDevice) {
  Device& tablet = add("tablet", ann);
  size_t photos = 0;
  for (bool isMember : {true, false}) {
    SCOPED_TRACE(isMember);
    tablet.process->reachability().set("unreachable");
    const std::string photo = tablet.import("2012-05-02T08:07:06");
    settle(1);
    tablet.dataOf([&] {
      return tablet.writeP("asset", photo,
                           {{"_localOnly", Table{{"original", Table{{"epoch", 1}}}}}});
    });
    tablet.handTo(ben);
    throwOutBen();
    if (isMember) {
      letIn(ben, "ben@example.com");
    } else {
      cloud.answer(ann.request("POST", "/v1.0/catalogs/" + catalogId,
                               R"({"users":["+mailto:ben@example.com"]})"));
    }
    cloud.faults().add({.method = "PUT", .losesRequest = true});
    tablet.process->reachability().set("wifi");
    tablet.dataOf(
        [&] { return ZuCatUsers::removeUserP_knownNonOwner(*tablet.catalog, "ben@example.com"); });
    cloud.faults() = {};
    tablet.handTo(ann);
    settle();
    EXPECT_EQ(cloud.contentsOf(catalogId).count(), ++photos);
  }
}

TEST_F(GuestsTest, KeepTheirEditsUntilTheyAreLetInAgain) {
  Device& phone = add("ben's phone", ben);
  const std::string photo = phone.import("2012-05-02T08:07:06");
  settle();
  throwOutBen();
  phone.dataOf([&] { return ZuCatPhotoInfo::setAssetCaptionP(*phone.catalog, photo, "Fjord"); });
  phone.import("2013-05-02T08:07:06");
  settle(1000);
  EXPECT_EQ(cloud.contentsOf(catalogId).count(), 1);
  letIn(ben, "ben@example.com");
  settle();
  EXPECT_EQ(cloud.contentsOf(catalogId).count(), 2);
  EXPECT_THAT(phone.column("SELECT docId FROM zuUploadStatus"), testing::IsEmpty());
}

TEST_F(GuestsTest, SeeNothingThatWasSharedForAMomentOnly) {
  Device& phone = add("phone", ann);
  const std::string photo = phone.import("2012-05-02T08:07:06");
  settle(10);
  for (int steps = 0; steps < 240; steps += 6) {
    phone.in([&] {
      if (steps % 12 == 0) {
        ZuCatSharing::shareAssetP(*phone.catalog, photo);
      } else {
        ZuCatSharing::createSharedAssetUrlP(*phone.catalog, photo);
      }
    });
    for (int i = 0; i < steps; i++)
      if (!world.step()) world.runFor(0.002);
    phone.dataOf([&] { return ZuCatSharing::unshareAssetAndWaitP(*phone.catalog, photo); });
    settle(10);
    EXPECT_EQ(cloud.contentsOf(catalogId).count(), 1) << "still shared after " << steps;
    EXPECT_THAT(phone.column("SELECT docId FROM space_asset"), testing::IsEmpty());
  }
}

}  // namespace
}  // namespace talvo
