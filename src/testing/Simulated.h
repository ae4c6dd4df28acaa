#pragma once

// The base class of tests that run in the simulated world. There is one process, and the test runs
// on its main thread. The test fails if any object is still alive at its end. When a test fails,
// the consoles of its processes are printed.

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

  /// Runs the world until the promise resolves, and returns its outcome as text. Returns
  /// "unresolved" if that takes more than 60 simulated seconds. (A template, since promises are
  /// defined in a higher layer.)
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
