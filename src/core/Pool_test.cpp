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
    // Some of an earlier life go while this universe is the current one.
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

}  // namespace
}  // namespace talvo
