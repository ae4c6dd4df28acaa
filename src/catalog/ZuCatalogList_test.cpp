#include "catalog/ZuCatalogList.h"

#include "catalog/CatalogFixture.h"
#include "platform/HxPlatformInfo.h"
#include "testing/ErrorOf.h"

namespace talvo {
namespace {

using namespace ZuCatalogList;

struct ZuCatalogListTest : CatalogFixture {
  std::string namesIn(const Value& list) {
    if (!list.isTable()) return "none";
    std::string names;
    for (const Value& entry : list.table().items()) names += entry.table()["name"].toText() + ", ";
    return names;
  }
  std::string changeCounter() { return outcomeOf(user->documents().docChangeCounterP()); }
};

TEST_F(ZuCatalogListTest, IsThereOfflineAndStoredOnce) {
  outcomeOf(createCatalogP(*user, {.name = "alpha"}));
  EXPECT_EQ(namesIn(dataOf(catalogsP(*user))), "Ada's Library, alpha, ");
  world.runFor(10);
  const std::string counter = changeCounter();
  dataOf(catalogsP(*user));
  world.runFor(10);
  EXPECT_EQ(changeCounter(), counter);

  device.reachability().set("unreachable");
  Behavior<Value> known = catalogsB(*user);
  world.runFor(1);
  EXPECT_EQ(namesIn(known->valueNow()), "Ada's Library, alpha, ");
  EXPECT_EQ(errorOf([&] { createCatalogP(*user, {.name = ""}); }),
            "ZuCatalogList.createCatalog: name must be a non-empty string");
}

TEST_F(ZuCatalogListTest, IsNotFetchedForAUserWhoHasGone) {
  Ref<ZuUser> guest = ZuUser::make(std::string(32, 'b'));
  world.runFor(10);
  for (int i = 0; i < 2; i++) requestCatalogReload(*guest);  // the second one waits
  guest->close();
  guest = nullptr;
  cloud.served().clear();
  world.runFor(10);
  EXPECT_THAT(cloud.served(), testing::SizeIs(0));
}

TEST_F(ZuCatalogListTest, CreatesDeletesAndJoins) {
  cloud::User ben = cloud.signUp("ben@example.com", "secret", "Ben");
  auto created = createCatalogP(*user, {.name = "Norway", .invited = {"ben@example.com"}});
  EXPECT_THAT(outcomeOf(created), testing::EndsWith("true"));
  const std::string norway(created->outcome()[0].text());
  EXPECT_EQ(outcomeOf(deleteCatalogP(*user, norway)), "data, true");
  EXPECT_EQ(outcomeOf(deleteCatalogP(*user, norway)), "error, 404");
  EXPECT_EQ(outcomeOf(canAccessP(*user, norway)), "data, false, doesNotExist");

  const std::string bens = LkIdGenerator::uuidInLowercaseHex();
  cloud.answer(ben.request("PUT", "/v1.0/catalogs/" + bens, R"({"name":"Ben's"})"));
  EXPECT_EQ(outcomeOf(canAccessP(*user, bens)), "data, false, noAccess");
  for (std::string other : {R"({"code":4000})", R"({"description":"Not now"})"}) {
    cloud.faults().add(
        {.path = "*/" + bens, .times = 1, .answer = HttpResponse{.status = 403, .body = other}});
    EXPECT_EQ(outcomeOf(canAccessP(*user, bens)), "data, true, ");
  }
  cloud.answer(
      ben.request("POST", "/v1.0/catalogs/" + bens, R"({"users":["+mailto:ada@example.com"]})"));
  Behavior<Value> shared = catalogsSharedWithUserB(*user);
  EXPECT_TRUE(world.runUntil([&] { return namesIn(shared->valueNow()) == "Ben's, "; }));
  EXPECT_EQ(shared->valueNow().table()[1].table()["acceptedInvite"], false);
  EXPECT_EQ(outcomeOf(acceptCatalogInviteP(*user, bens)), "data, true");
  EXPECT_TRUE(world.runUntil(
      [&] { return shared->valueNow().table()[1].table()["acceptedInvite"] == true; }));
}

// The documents of users and of libraries are stored by id, so a library with a user's id would
// replace that user's.
TEST_F(ZuCatalogListTest, LeavesOutLibrariesWithTheIdsOfUsersOfThisDevice) {
  const cloud::User ann = cloud.signUp("ann@example.com", "secret", "Ann");
  const Ref<ZuUser> earlier = signIn(cloud, ann);
  dataOf(catalogsP(*earlier));
  world.runFor(10);
  earlier->close();
  user = signIn(cloud, ada);
  dataOf(catalogsP(*user));
  cloud::User ben = cloud.signUp("ben@example.com", "secret", "Ben");
  for (const std::string& id : {user->id(), ann.id}) {
    const std::string path = "/v1.0/catalogs/" + id;
    cloud.answer(ben.request("PUT", path, R"({"name":"Ben's"})"));
    cloud.answer(ben.request("POST", path, R"({"users":["+mailto:ada@example.com"]})"));
  }
  EXPECT_EQ(namesIn(dataOf(sharedCatalogsP(*user))), "");
  world.runFor(10);
  device.reachability().set("unreachable");
  Behavior<Value> known = catalogsB(*user);
  world.runFor(1);
  EXPECT_EQ(namesIn(known->valueNow()), "Ada's Library, ");
}

TEST_F(ZuCatalogListTest, ShowsTheNameOfANewCatalogBeforeItsFirstSync) {
  const auto created = createCatalogP(*user, {.name = "Norway"});
  outcomeOf(created);
  world.runFor(10);
  device.reachability().set("unreachable");
  auto opened = make<ZuCatalogService>(created->outcome()[0].text(), user);
  const Behavior<Value> name = opened->shared()->nameB();
  world.runFor(1);
  EXPECT_EQ(name->valueNow(), Value("Norway"));
  opened->close();
}

TEST_F(ZuCatalogListTest, DeletesACatalogThoughTheAnswerIsLost) {
  const auto created = createCatalogP(*user, {.name = "Norway"});
  outcomeOf(created);
  cloud.faults().add({.method = "DELETE", .times = 1, .losesAnswer = true});
  const auto deleted = deleteCatalogP(*user, created->outcome()[0].text());
  world.runFor(300);
  EXPECT_EQ(outcomeOf(deleted), "data, true");
}

TEST_F(ZuCatalogListTest, LeavesNothingOfADeletedCatalog) {
  for (bool signsOutMeanwhile : {false, true}) {
    auto created = createCatalogP(*user, {.name = "Norway"});
    outcomeOf(created);
    const std::string norway(created->outcome()[0].text());
    const std::string folder = device.disk().folders().paths.at("spindaraDocuments") + "/" + norway;
    EXPECT_TRUE(device.disk().attributes(folder));
    cloud.faults().add({.method = "DELETE", .times = 1, .delay = 3});
    deleteCatalogP(*user, norway);
    world.runFor(2);
    if (signsOutMeanwhile) user->logoutP();
    world.runFor(10);
    EXPECT_FALSE(device.disk().attributes(folder)) << signsOutMeanwhile;
  }
}

TEST_F(ZuCatalogListTest, TellsWhenTheAppIsTooOld) {
  Behavior<bool> mustUpgrade = forceUpgradeB(*user);
  cloud.faults().add(
      {.path = "/v1.0/catalogs",
       .times = 1,
       .answer = HttpResponse{.status = 403, .body = std::string(R"({"code":4999})")}});
  outcomeOf(catalogsP(*user));
  EXPECT_EQ(mustUpgrade->valueNow(), true);
  outcomeOf(catalogsP(*user));
  EXPECT_EQ(mustUpgrade->valueNow(), false);

  auto platform = std::make_shared<HxPlatformInfo>();
  platform->isMaelstra = true;
  device.process().provide<HxPlatformInfo>(platform);
  Behavior<bool> isAvailable = isServiceAvailableB(*user);
  cloud.faults().add({.path = "/v1.0/catalogs", .times = 1, .answer = HttpResponse{.status = 503}});
  outcomeOf(catalogsP(*user));
  EXPECT_EQ(isAvailable->valueNow(), false);
  outcomeOf(catalogsP(*user));
  EXPECT_EQ(isAvailable->valueNow(), true);

  startWatchingForCatalogUpdates(*user);
  startWatchingForCatalogUpdates(*user);
  cloud.served().clear();
  world.runFor(70);
  EXPECT_EQ(cloud.served().size(), 3);  // both lists and the profile
}

}  // namespace
}  // namespace talvo
