#include "runtime/cache/LkDataCache.h"

#include "testing/Simulated.h"
#include "util/LkData.h"
#include "util/LkFileUtils.h"

namespace talvo {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

/// Starts the app again, and returns what it reads from the cache.
std::string storedUnder(sim::World& world, const std::string& path, const std::string& key) {
  sim::SimulatedProcess& next = world.startProcess("main");
  LkDataCache::addWorkersTo(next.process().modules());
  std::string found;
  {
    Universe::Entered entered(next.main());
    auto cache = make<LkDataCache>(path);
    Promise read = cache->getP(key)->runUntilDoneP();
    world.runUntil([&] { return read->isResolved(); });
    found = read->outcome().toText();
  }
  EXPECT_THAT(next.end(), IsEmpty());
  return found;
}

struct LkDataCacheTest : sim::Simulated {
  sim::Disk& disk = device.disk();
  std::string path = disk.root() + "/previewCache";
  Ref<LkDataCache> cache;

  void SetUp() override {
    LkDataCache::addWorkersTo(device.process().modules());
    cache = make<LkDataCache>(path);
  }
  void TearDown() override {
    cache = nullptr;
    Simulated::TearDown();
  }
  std::string put(const std::string& key, const std::string& bytes) {
    return outcomeOf(cache->putP(key, LkData::make(bytes)));
  }
};

constexpr const char* kReading = "LkRPackedValues.tuple( nil, reading)";
constexpr const char* kMiss = "LkRPackedValues.tuple( nil, cache miss)";

TEST_F(LkDataCacheTest, WatchersOfAKeyFollowIt) {
  std::vector<std::string> seen[2];
  std::vector<AnyBehavior> watchers;
  for (auto& each : seen) {
    watchers.push_back(cache->getB("norway", LkDataCache::Priority::high));
    watchers.back()->onDataB([&each](Args now) { each.push_back(Packed(now).toText()); });
  }
  world.runUntilQuiet();
  EXPECT_EQ(put("norway", "fjord"), "data, fjord");
  for (auto& each : seen) EXPECT_THAT(each, ElementsAre(kReading, kMiss, "fjord"));

  EXPECT_EQ(storedUnder(world, path, "norway"), "data, fjord");
  EXPECT_EQ(cache->getB("norway")->valueNow().toText(), "fjord");
}

TEST_F(LkDataCacheTest, WatchersShareABehaviourUntilTheLastCloses) {
  auto now = [](const AnyBehavior& watcher) { return watcher->packedNow().toText(); };
  Behavior first = cache->getB("norway");
  Behavior second = cache->getB("norway");
  world.runUntilQuiet();
  Behavior third = cache->getB("norway");
  first->close();
  second->close();
  EXPECT_EQ(now(third), kMiss);
  third->close();
  EXPECT_EQ(now(cache->getB("norway")), kReading);
}

TEST_F(LkDataCacheTest, ReadsAgainForWatchersAfterAFailure) {
  put("norway", "fjord");
  world.runFor(20);  // the blob is only on disk then
  disk.faults = {.worksFor = 0};
  Behavior before = cache->getB("norway");
  world.runUntilQuiet();
  EXPECT_TRUE(before->isErrorNow());
  disk.faults = {};
  Behavior after = cache->getB("norway");
  world.runUntilQuiet();
  EXPECT_EQ(after->packedNow().toText(), "fjord");
}

TEST_F(LkDataCacheTest, FindsWhatIsUsedWithoutTheDisk) {
  EXPECT_EQ(outcomeOf(cache->getP("a")), "data, nil");
  auto photo = LkData::make("photo");
  Promise stored = cache->putP("a", photo);
  photo->close();  // the caller is done with it
  EXPECT_EQ(cache->getP("a")->outcome().toText(), "data, photo");
  EXPECT_EQ(outcomeOf(stored), "data, photo");
  EXPECT_EQ(outcomeOf(cache->removeP("a")), "data, true");
  EXPECT_EQ(outcomeOf(cache->getP("a")), "data, photo");

  // A removed blob can be stored again, although it is still in memory.
  EXPECT_EQ(outcomeOf(cache->putP("a", LkData::make("photo"))), "data, photo");
  stored = nullptr;
  for (const char* later : {"b", "c"}) {
    universe.endGeneration();
    put(later, later);
  }
  EXPECT_FALSE(cache->getP("a")->isResolved());
  EXPECT_EQ(outcomeOf(cache->getP("a")), "data, photo");
}

TEST_F(LkDataCacheTest, TellsItsPathOnceTheDiskLetsItOpen) {
  disk.faults = {.worksFor = 0};
  auto late = make<LkDataCache>(path + "-late");
  EXPECT_THAT(outcomeOf(late->pathP()), testing::StartsWith("error, "));
  disk.faults = {};
  EXPECT_EQ(outcomeOf(late->pathP()), "data, " + path + "-late");
  late->close();
}

TEST_F(LkDataCacheTest, AFailedWriteCanBeRepeated) {
  EXPECT_EQ(outcomeOf(cache->pathP()), "data, " + path);
  disk.faults = {.room = 0};
  EXPECT_EQ(put("a", "photo"), "error, Write to data cache failed");
  disk.faults = {};
  EXPECT_EQ(storedUnder(world, path, "a"), "data, nil");
  EXPECT_EQ(put("a", "photo"), "data, photo");
  EXPECT_EQ(storedUnder(world, path, "a"), "data, photo");
}

TEST_F(LkDataCacheTest, ListsAndDeletes) {
  for (const char* key : {"b", "a", "c"}) EXPECT_EQ(put(key, key), std::string("data, ") + key);
  auto keys = [&](std::optional<std::string> from) {
    Promise listed = cache->enumerateKeysP(from);
    outcomeOf(listed);
    std::string text;
    for (const Value& key : listed->outcome()[0].table().items()) text += key.text();
    return text;
  };
  EXPECT_EQ(keys({}), "abc");
  EXPECT_EQ(keys("a"), "bc");
  EXPECT_EQ(keys("c"), "");
  EXPECT_EQ(outcomeOf(cache->vacuum()), "data, true");

  auto another = make<LkDataCache>(path);
  EXPECT_EQ(outcomeOf(cache->haltAndDeleteP()), "data, true");
  EXPECT_FALSE(LkFileUtils::exists(path));
  cache->close();
  EXPECT_EQ(outcomeOf(cache->getP("a")), "error, The data cache has closed");
  EXPECT_TRUE(device.printed().empty());
  EXPECT_EQ(outcomeOf(another->getP("a")), "error, Data cache is closed.");
  EXPECT_EQ(device.printed().back(), "Data cache read error: error, Data cache is closed.");
}

TEST_F(LkDataCacheTest, ForgetsWhatWasWrittenSomeTimeAgo) {
  for (const char* photo : {"a", "b"}) put(photo, photo);
  world.runFor(5);
  EXPECT_TRUE(cache->getP("a")->isResolved());
  world.runFor(6);
  EXPECT_FALSE(cache->getP("a")->isResolved()) << "it comes from the disk again";
  EXPECT_EQ(outcomeOf(cache->getP("a")), "data, a");
}

TEST(LkDataCacheInManyWorlds, OneThatIsOpenedDuringADeletionIsNew) {
  for (uint64_t seed = 1; seed <= 100; seed++) {
    SCOPED_TRACE("seed " + std::to_string(seed));
    sim::World world(seed);
    sim::SimulatedProcess& device = world.startProcess("main");
    std::string path = device.disk().root() + "/previewCache";
    LkDataCache::addWorkersTo(device.process().modules());
    auto step = [&] {
      for (uint64_t steps = world.random()() % 12; steps > 0; steps--) world.step();
    };
    {
      Universe::Entered entered(device.main());
      for (int i = 0; i < 3; i++) {
        auto cache = make<LkDataCache>(path);
        cache->putP("old", LkData::make("photo"));
        step();
        cache->haltAndDeleteP()->runUntilDone();
        step();
        if (seed % 2) cache->close();
      }
      auto cache = make<LkDataCache>(path);
      Promise old = cache->getP("old")->runUntilDoneP();
      Promise stored = cache->putP("new", LkData::make("photo"));
      world.runUntilQuiet();
      EXPECT_EQ(old->outcome().toText(), "data, nil");
      EXPECT_EQ(stored->outcome().toText(), "data, photo");
    }
    EXPECT_THAT(device.end(), IsEmpty());
    EXPECT_EQ(storedUnder(world, path, "new"), "data, photo");
  }
}

TEST(LkDataCacheInManyWorlds, StoresWhatItAcceptedWhenItCloses) {
  for (uint64_t seed = 1; seed <= 30; seed++) {
    SCOPED_TRACE("seed " + std::to_string(seed));
    sim::World world(seed);
    sim::SimulatedProcess& device = world.startProcess("main");
    std::string path = device.disk().root() + "/previewCache";
    LkDataCache::addWorkersTo(device.process().modules());
    {
      Universe::Entered entered(device.main());
      auto cache = make<LkDataCache>(path);
      for (uint64_t steps = world.random()() % 12; steps > 0; steps--) world.step();
      cache->putP("a", LkData::make("photo"));
      cache->close();
      world.runUntilQuiet();
    }
    EXPECT_THAT(device.end(), IsEmpty());
    EXPECT_EQ(storedUnder(world, path, "a"), "data, photo");
  }
}

}  // namespace
}  // namespace talvo
