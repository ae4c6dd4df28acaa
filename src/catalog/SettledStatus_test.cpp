/*
 * Runs a status through simulated time, with 15 seconds until it is shown and 1 until it is gone.
 */
#include "catalog/SettledStatus.h"

#include "testing/Simulated.h"

namespace talvo {
namespace {

struct SettledStatusTest : sim::Simulated {};

TEST_F(SettledStatusTest, ShowsWhatLasts) {
  const Variable<Value> raw{Value()};
  Behavior<Value> shown = settledB(raw, 15, 1);
  raw.set("No network");
  world.runFor(10);
  // Cleared after 10 of the 15 seconds, so the message must not appear.
  raw.set({});
  world.runFor(10);
  EXPECT_TRUE(shown->valueNow().isAbsent());
  raw.set("No network");
  world.runFor(16);
  EXPECT_EQ(shown->valueNow(), "No network");
  raw.set({});
  world.runFor(0.5);
  EXPECT_EQ(shown->valueNow(), "No network");
  // Makes it 1.5 seconds since the reset, more than the 1 required.
  world.runFor(1);
  EXPECT_TRUE(shown->valueNow().isAbsent());
  shown->close();
}

}  // namespace
}  // namespace talvo
