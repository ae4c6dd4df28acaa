#include <thread>

#include "testing/Simulated.h"

namespace talvo {
namespace {

struct PoolTest : sim::Simulated {
  static Value longText(int number) {
    return "a text that needs memory, " + std::to_string(number);
  }
};

TEST_F(PoolTest, ThingsMayOutliveTheirUniverseAndDoWithoutOne) {
  std::vector<Value> kept;
  for (int life = 0; life < 20; life++) {
    Universe other(device.process(), "other");
    Universe::Entered entered(other);
    for (int i = 0; i < 10; i++) kept.push_back(longText(static_cast<int>(kept.size())));
    // Some of an earlier life go while this universe is the current one.
    for (size_t i = 0; i + 20 < kept.size(); i += 2) kept[i] = {};
  }
  std::thread([&] {
    ASSERT_FALSE(Universe::exists());
    Value text = longText(-1);
    EXPECT_EQ(text, longText(-1));
    kept.back() = {};
  }).join();
  for (size_t i = 0; i < kept.size(); i++)
    if (!kept[i].isAbsent()) {
      EXPECT_EQ(kept[i], longText(static_cast<int>(i)));
    }
}

}  // namespace
}  // namespace talvo
