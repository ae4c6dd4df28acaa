/*
 * Checks that a text counts as new once per process, and that the storage is capped.
 */
#include "core/FirstTime.h"

#include "testing/Simulated.h"

namespace talvo {
namespace {

using FirstTimeTest = sim::Simulated;

TEST_F(FirstTimeTest, IsOncePerTextAndProcess) {
  EXPECT_TRUE(isFirstTime("long list"));
  EXPECT_FALSE(isFirstTime("long list"));
  EXPECT_TRUE(isFirstTime("slow disk"));
  {
    Universe worker(device.process(), "worker");
    Universe::Entered inWorker(worker);
    EXPECT_FALSE(isFirstTime("long list"));
  }
  // Two texts are stored already, so the numbers 2 to 999 fill the remaining 998 places.
  int known = 2;
  while (known < 5000 && isFirstTime(std::to_string(known))) known++;
  EXPECT_EQ(known, 1000) << "texts that always differ don't fill the memory";
}

}  // namespace
}  // namespace talvo
