#include <unistd.h>

#include <fstream>
#include <memory>
#include <thread>

#include "testing/Simulated.h"

namespace talvo {
namespace {

struct PoolTest : sim::Simulated {
  struct Thing {
    static void* operator new(size_t size) { return Pool::allocate(size); }
    static void operator delete(void* memory, size_t size) { Pool::release(memory, size); }
    size_t number;
    char more[40] = {};
  };
};

TEST_F(PoolTest, ThingsMayOutliveTheirUniverseAndDoWithoutOne) {
  std::vector<std::unique_ptr<Thing>> kept;
  for (int life = 0; life < 20; life++) {
    Universe other(device.process(), "other");
    Universe::Entered entered(other);
    for (int i = 0; i < 10; i++) kept.emplace_back(new Thing{kept.size()});
    // Destroy some objects of earlier universes while this one is current.
    for (size_t i = 0; i + 20 < kept.size(); i += 2) kept[i] = nullptr;
  }
  std::thread([&] {
    ASSERT_FALSE(Universe::exists());
    std::unique_ptr<Thing> one(new Thing{1}), another(new Thing{2});
    EXPECT_EQ(one->number, 1);
    kept.back() = nullptr;
  }).join();
  for (size_t i = 0; i < kept.size(); i++)
    if (kept[i]) {
      EXPECT_EQ(kept[i]->number, i);
    }
}

/// Returns how much memory the process uses, in megabytes.
double memoryTaken() {
  double all, resident;
  std::ifstream("/proc/self/statm") >> all >> resident;
  return resident * static_cast<double>(sysconf(_SC_PAGESIZE)) / 1e6;
}

TEST_F(PoolTest, GivesBackWhatADayOfChangingSizesTook) {
  if (!TALVO_HAS_POOL) GTEST_SKIP();
  constexpr size_t kInUse = 10000000;
  const double before = memoryTaken();
  std::vector<void*> things;
  for (size_t size = 16; size <= 512; size += 16) {
    for (size_t i = 0; i < kInUse / size; i++) things.push_back(Pool::allocate(size));
    // Free the objects in another order than they were allocated, and keep a few longer.
    for (size_t step : {3, 2, 1})
      for (size_t i = step; i < things.size(); i += step)
        if (void* thing = std::exchange(things[i], nullptr)) Pool::release(thing, size);
    Pool::release(things[0], size);
    things.clear();
    world.runFor(1);
    EXPECT_LT(memoryTaken() - before, 50) << size;
  }
  world.runFor(2);
  EXPECT_LT(memoryTaken() - before, 25);
}

}  // namespace
}  // namespace talvo
