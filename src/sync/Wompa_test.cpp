/*
 * Checks the settings, the purge requests and the worker's answers from the side of a caller on a
 * simulated phone. Requests to the worker are only answered while simulated time passes, so a test
 * calls settle between asking and looking. What a behaviour reports over time matters as much as
 * its last value, and each one is closed at the end of its test.
 */
#include "sync/Wompa.h"

#include "sync/SyncFixture.h"
#include "transfers/WompaMessages.h"

namespace talvo {
namespace {

using testing::ElementsAre;

struct WompaTest : SyncFixture {
  Device& phone = add("phone", ann);
};

TEST_F(WompaTest, KeepsTheDevicesSettings) {
  phone.in([&] {
    const Behavior<Value> syncs = Wompa::getZuAutoSyncEnabledB();
    const Behavior<Value> downloads = Wompa::getZuDownloadOriginalsEnabledB();
    EXPECT_TRUE(syncs->valueNow().isAbsent());
    settle(1);
    EXPECT_EQ(syncs->valueNow(), true);
    // Nobody has chosen anything yet, so these are the defaults, and this device doesn't count as
    // a Mac.
    EXPECT_EQ(downloads->valueNow(), false);
    Wompa::setZuAutoSyncEnabled(false);
    Wompa::setZuDownloadOriginalsEnabled(true);
    const Behavior<Value> later = Wompa::getZuAutoSyncEnabledB();
    settle(1);
    // The auto-sync setting has to be asked for again to see the change, while the earlier
    // behaviour for downloads follows it.
    EXPECT_EQ(later->valueNow(), false);
    EXPECT_EQ(downloads->valueNow(), true);
    for (const Behavior<Value>& setting : {syncs, downloads, later}) setting->close();

    Wompa::setAutoImportCatalogForUser(ann.id, catalogId);
    const Behavior<Value> chosen = Wompa::getAutoImportCatalogForUserB(ann.id);
    EXPECT_EQ(Wompa::getAutoImportCatalogForUser(ann.id), catalogId);
    Wompa::setAutoImportCatalogForUser(ann.id, {});
    EXPECT_EQ(Wompa::getAutoImportCatalogForUser(ann.id), std::nullopt);
    // This needs no settle in between, unlike the settings above.
    EXPECT_TRUE(chosen->valueNow().isAbsent());
    chosen->close();
  });
}

TEST_F(WompaTest, PurgesAsOftenAsItIsAsked) {
  phone.import("2012-05-02T08:07:06");
  settle();
  std::vector<std::string> told;
  phone.in([&] {
    const Behavior<Value> isPurging = Wompa::isNowOrWillBePurgingB(catalogId);
    isPurging->onDataB([&](Value now) { told.push_back(now.toText()); });
    for (int round = 0; round < 2; round++) {
      Wompa::purgeAllEligible(catalogId);
      // The second call comes before the first purge is over and must not add a round of its own.
      Wompa::purgeAllEligible(catalogId);
      settle(60);
    }
    isPurging->close();
  });
  // It is nil until the worker answers and false while idle. Each of the two rounds then adds one
  // true and one false, although each asked twice.
  EXPECT_THAT(told, ElementsAre("nil", "false", "true", "false", "true", "false"));
}

TEST_F(WompaTest, TellsThatItSyncsAlsoWhoeverAskedWhileTheUserWasSignedOut) {
  auto isSyncingB = [&] {
    return Catalog::wompa().requestB(WompaMessages::syncEnabledB(catalogId), {false});
  };
  phone.in([&] {
    const Behavior<bool> before = isSyncingB();
    settle(1);
    EXPECT_EQ(before->valueNow(), true);
    ZuAccountService::setCurrentUser({});
    settle(1);
    // Asked while nobody is signed in, this has to wait and then take its answer from the sync
    // that starts after the phone is opened again.
    const Behavior<bool> meanwhile = isSyncingB();
    settle(1);
    phone.drop();
    phone.open();
    settle(1);
    EXPECT_EQ(before->valueNow(), false) << "that sync has ended";
    EXPECT_EQ(meanwhile->valueNow(), true);
    for (const Behavior<bool>& answer : {before, meanwhile}) answer->close();
  });
}

TEST_F(WompaTest, TellsWhoeverNamesNoCatalog) {
  // The number 42 stands where a catalog id belongs. The request must fail with an error that
  // names it, not go unanswered.
  for (const std::string message : {"startSync", "stopSync", "syncNowP"})
    EXPECT_EQ(phone.outcomeOf([&] { return Catalog::wompa().requestP(message, {42}); }),
              "error, " + message + ": catalogId was not a string");
}

}  // namespace
}  // namespace talvo
