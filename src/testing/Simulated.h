#pragma once

// The base of tests that run in the simulated world: one process whose main thread is the test's
// own. At its end no object may be alive. A test that fails shows the consoles of its processes.

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <iostream>

#include "platform/sim/World.h"

namespace talvo::sim {

class Simulated : public testing::Test {
 protected:
  void TearDown() override {
    EXPECT_THAT(device.end(), testing::IsEmpty()) << "still alive";
    if (HasFailure()) std::cout << world.consoles();
  }

  /// How the promise ends, as a text, once the world has run until then. (Promises lie in a layer
  /// above this one.)
  std::string outcomeOf(const auto& promise) {
    promise->runUntilDone();
    world.runUntil([&] { return promise->isResolved(); });
    return promise->isResolved() ? promise->outcome().toText() : "unresolved";
  }

  World world;
  SimulatedProcess& device = world.startProcess("main");
  Universe& universe = device.main();
  Universe::Entered entered{universe};
};

}  // namespace talvo::sim
