/*
 * Checks in simulated time that the pauses between idle cycles depend on the connection, and that
 * a better connection starts a cycle early.
 */
#include "sync/SyncSchedule.h"

#include "service/ServiceAccess.h"
#include "testing/Simulated.h"

namespace talvo {
namespace {

struct SyncScheduleTest : sim::Simulated {};

TEST_F(SyncScheduleTest, WaitsLongerOnAWorseConnection) {
  device.process().provide(
      std::make_shared<ServiceAccess>(ServiceAccess{"https://photos.example", "", ""}));
  std::vector<double> starts;  // of cycles that find nothing to do
  const Variable<bool> isServiceAvailable(true);
  // The callback captures this by reference and first runs after it has been assigned, as the
  // constructor starts no cycle.
  Ref<SyncSchedule> schedule;
  schedule = make<SyncSchedule>("library", isServiceAvailable, [&] {
    starts.push_back(world.now());
    schedule->endCycle(/*didAnything=*/false);
  });
  schedule->startCycle();

  const std::pair<const char*, double> kPauses[] = {
      {"wifi", 30}, {"wwan", 60}, {"unreachable", 90}};
  for (auto [connection, pause] : kPauses) {
    device.reachability().set(connection);
    // Long enough for the pause to reach its limit, so the last two starts lie one full pause
    // apart.
    world.runFor(600);
    EXPECT_NEAR(starts.back() - starts.rbegin()[1], pause, 0.2) << connection;
  }
  // A better connection ends the pause.
  for (const char* connection : {"wwan", "wifi"}) {
    starts.clear();
    device.reachability().set(connection);
    // Shorter than the shortest pause, so no second start can follow.
    world.runFor(1);
    EXPECT_EQ(starts.size(), 1) << connection;
  }
  schedule->close();
  isServiceAvailable->close();
}

}  // namespace
}  // namespace talvo
