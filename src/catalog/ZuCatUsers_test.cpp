/*
 * Runs the functions for a catalog's users against a simulated service, device and clock. Ada uses
 * the device; Ben is a second account, whose library she can join and leave. A test starts an
 * action, lets simulated time pass with runFor, and then checks outcomes, the folder on disk or
 * what a screen would see. Faults added to the cloud make single requests fail, lag or lose their
 * answer.
 */
#include "catalog/ZuCatUsers.h"

#include "catalog/CatalogFixture.h"
#include "catalog/ZuCatCatalog.h"
#include "core/HxTimer.h"

namespace talvo {
namespace {

struct ZuCatUsersTest : CatalogFixture {
  Catalog& library() { return *catalog; }

  /// A library that belongs to Ben, where Ada becomes a guest.
  Ref<ZuCatalogService> enterBensLibrary() {
    // The order matters: Ben's library has to exist before he can invite Ada, and she can accept
    // only an invitation that was sent.
    const std::string url = "/v1.0/catalogs/" + bensLibrary;
    cloud.answer(ben.request("PUT", url, R"({"name":"Ben's Library"})"));
    cloud.answer(ben.request("POST", url, R"({"users":["+mailto:ada@example.com"]})"));
    cloud.answer(ada.request("POST", url, R"({"sharing":{"state":"accepted"}})"));
    auto entered = make<ZuCatalogService>(bensLibrary, user);
    // Writes the owner into the local document by hand, so that removeUserP finds Ben as the owner
    // without waiting for a sync.
    const Table owner{{"id", "urn:spindara:account:" + ben.id}};
    EXPECT_EQ(
        outcomeOf(entered->shared()->docStore().editP("catalog", bensLibrary, {{"owner", owner}})),
        "data, true");
    world.runFor(5);
    return entered;
  }
  cloud::User ben = cloud.signUp("ben@example.com", "secret", "Ben");
  // A new id for each test. It is also the name of the library's folder on disk.
  const std::string bensLibrary = LkIdGenerator::uuidInLowercaseHex();
};

TEST_F(ZuCatUsersTest, AreInvitedAndRemovedByTheOwner) {
  using namespace ZuCatUsers;
  // Without this, the owner is unknown and inviting would be refused.
  setOwner(ada);
  EXPECT_EQ(dataOf(catalogOwnerIdP(library())), ada.id);
  // The spaces check that the address is trimmed before it is sent.
  EXPECT_EQ(outcomeOf(inviteUserP(library(), " ben@example.com ")), "data, true");
  Table users = dataOf(catalogUsersP(library())).table();
  EXPECT_EQ(users.length(), 2);
  // Lists count from 1 and the owner comes first, so Ben is at 2.
  EXPECT_EQ(users[2].table()["email"], "ben@example.com");
  // changeP puts the service's error code first, so the outcome starts with it.
  EXPECT_THAT(outcomeOf(inviteUserP(library(), "nobody")), testing::StartsWith("error, 1005"));
  EXPECT_EQ(outcomeOf(removeUserP(library(), "ben@example.com")), "data, true");
  // Ben is no longer in the service's list, so this fails before any change is sent.
  EXPECT_EQ(outcomeOf(removeUserP(library(), "ben@example.com")), "error, UserNotPresent");
  EXPECT_EQ(
      outcomeOf(removeUserP(library(), ada.id)),
      "error, ZuUserMethods:removeUserP The catalog owner cannot be removed from the catalog");
  EXPECT_EQ(outcomeOf(renameCatalogP(library(), "Our Library")), "data, true");
}

TEST_F(ZuCatUsersTest, HaveAnOwnerForScreensThatWereThereBeforeTheFirstSync) {
  // Both behaviors are opened while the owner is unknown, and have to change by themselves later.
  Behavior<Value> id = ZuCatUsers::catalogOwnerIdB(library());
  auto owner = ZuCatUsers::catalogOwnerUserB(library());
  world.runFor(1);
  EXPECT_EQ(id->valueNow(), Value());
  setOwner(ada);
  world.runFor(1);
  EXPECT_EQ(id->valueNow(), ada.id);
  // Compares pointers: the owner has to be the very object of the signed-in user, not another one
  // with the same id.
  EXPECT_EQ(owner->valueNow().as<ZuUser>(), user.get());
  id->close();
  owner->close();
}

// Replaces the sync by one that takes a second and then reports success with something downloaded,
// so that tests can step in while it runs.
struct FirstSyncTest : CatalogFixture {
  FirstSyncTest()
      : CatalogFixture([] {
          HxRequestDispatcher::onMessage(WompaMessages::syncNowP.name, [](Value) {
            auto synced = LkPromises::promiseP();
            HxTimer::afterDelayDo(
                1, [end = synced.resolver] { end->resolve(Outcome::data(true, true)); });
            return synced.promise;
          });
        }) {}
};

TEST_F(FirstSyncTest, TellsWhoTheOwnerIsBeforeAllPhotosAreThere) {
  const auto owner = ZuCatUsers::catalogOwnerIdP(*catalog);
  // At 0.5 seconds the sync is still running. The owner is set then and has to be reported by 0.7,
  // before the sync ends at 1.
  world.runFor(0.5);
  EXPECT_FALSE(owner->isResolved());
  setOwner(ada);
  world.runFor(0.2);
  EXPECT_TRUE(owner->isResolved());
}

TEST_F(FirstSyncTest, MayStillGoOnWhenTheLibraryCloses) {
  const auto owner = ZuCatUsers::catalogOwnerIdP(*catalog);
  world.runFor(0.5);
  // Closes the catalog halfway through the sync. The lookup must then keep its first failure
  // instead of reading again, and nothing may be printed about it.
  catalog->close();
  world.runFor(5);
  EXPECT_TRUE(owner->outcome().isError());
  EXPECT_THAT(device.printed(), testing::IsEmpty());
}

TEST_F(ZuCatUsersTest, LeaveNothingBehindOnceTheServiceAgrees) {
  auto shared = enterBensLibrary();
  const std::string folder = shared->shared()->originalsFolderDocuments();
  AnyBehavior access = ZuCatCatalog::canAccessB(*shared);
  EXPECT_EQ(access->valueNow(), true);

  // Only the first removal fails. The service still lists Ada afterwards, so the failure is passed
  // on and the folder stays; the second attempt succeeds and deletes it.
  cloud.faults().add({.method = "POST", .times = 1, .answer = HttpResponse{.status = 503}});
  EXPECT_THAT(outcomeOf(ZuCatUsers::removeUserP(*shared, "ada@example.com")),
              testing::StartsWith("error"));
  world.runFor(5);
  EXPECT_TRUE(device.disk().attributes(folder)) << "photos that were never sent are lost";
  EXPECT_EQ(outcomeOf(ZuCatUsers::removeUserP(*shared, "ada@example.com")), "data, true");
  world.runFor(5);
  EXPECT_EQ(access->valuesNow()[1], "doesNotExist");
  EXPECT_FALSE(device.disk().attributes(folder));
  access->close();
  shared->close();
}

TEST_F(ZuCatUsersTest, LeaveNothingBehindWhenTheAnswerIsLost) {
  auto shared = enterBensLibrary();
  const std::string folder = shared->shared()->originalsFolderDocuments();
  // The service carries out the removal, but its answer never arrives. Only the second question in
  // leaveP can show that Ada is out.
  cloud.faults().add({.method = "POST", .times = 1, .losesAnswer = true});
  const auto left = ZuCatUsers::removeUserP(*shared, "ada@example.com");
  world.runFor(300);
  EXPECT_EQ(outcomeOf(left), "data, true");
  EXPECT_FALSE(device.disk().attributes(folder));
  // A screen may open only now.
  const AnyBehavior access = ZuCatCatalog::canAccessB(*shared);
  EXPECT_EQ(access->valuesNow()[1], "doesNotExist");
  access->close();
  shared->close();
}

TEST_F(ZuCatUsersTest, LeaveNothingBehindWhenTheySignOutMeanwhile) {
  auto shared = enterBensLibrary();
  const std::string folder = shared->shared()->originalsFolderDocuments();
  cloud.faults().add({.method = "POST", .times = 1, .delay = 3});
  // The answer takes 3 seconds and Ada signs out after 2, so the deletion has to finish after the
  // sign-out.
  ZuCatUsers::removeUserP(*shared, "ada@example.com");
  world.runFor(2);
  user->logoutP();
  world.runFor(10);
  EXPECT_FALSE(device.disk().attributes(folder));
  shared->close();
}

TEST_F(ZuCatUsersTest, MayComeBackAndLeaveAgainWhileTheirScreensClose) {
  auto shared = enterBensLibrary();
  // Built by hand, so that the path doesn't depend on `shared`, which each round replaces.
  const std::string folder =
      device.disk().folders().paths.at("spindaraDocuments") + "/" + bensLibrary;
  for (int round = 0; round < 2; round++) {
    EXPECT_EQ(outcomeOf(ZuCatUsers::removeUserP(*shared, "ada@example.com")), "data, true");
    // Closed right after leaving, so that closing may overlap with the deletion. The same library
    // is then entered again under the same id, and must not be harmed by what is left of the
    // earlier round.
    shared->close();
    world.runFor(5);
    EXPECT_FALSE(device.disk().attributes(folder));
    shared = enterBensLibrary();
  }
  shared->close();
}

}  // namespace
}  // namespace talvo
