#pragma once

// The base of tests that run in the simulated world: one process whose main thread is the test's
// own. At its end no object may be alive.

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "platform/sim/World.h"

namespace talvo::sim {

class Simulated : public testing::Test {
 protected:
  void TearDown() override { EXPECT_THAT(device.end(), testing::IsEmpty()) << "still alive"; }

  World world;
  SimulatedProcess& device = world.startProcess("main");
  Universe& universe = device.main();
  Universe::Entered entered{universe};
};

}  // namespace talvo::sim
