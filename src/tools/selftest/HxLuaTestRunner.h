#pragma once

// Runs self-tests: tests inside the installed app, which check what depends on the user's machine.
//
// A test module is a module, usually a script. Those of its functions whose names begin with "test"
// are the tests:
//
//   local DiskTest = {}
//   function DiskTest.testKeepsFiles(test) ... end     -- test: see LkLuaTestCase.h
//   return DiskTest
//
// Functions named setUpClass, setUp, tearDown and tearDownClass run before the first test, before
// and after each, and after the last. If coverage is collected, tearDown and tearDownClass get the
// folder for it. They have to send it to the workers that the tests used, with the message
// "DEBUG_dumpCoverageP", before they close them. All these functions can wait.
// HxZuCatalogTestSession.h provides a library for tests.
//
//   local runner = HxLuaTestRunner.make "DiskTest"
//   wait(runner:setUp())
//   local log = wait(runner:runTest "testKeepsFiles")     -- fails if the test fails
//   wait(runner:tearDown())
//
// Tests whose names end in "_testNightly" need a real service and test accounts. Those that end in
// "_testPerformance" measure something (HxTestMetrics.h). A prefix such as "DISABLED_" switches a
// test off.
//
// Each module runs on a worker of its own, which ends when the module's last runner is closed.

#include "runtime/workers/HxWorkerThread.h"

namespace talvo {

class HxLuaTestRunner final : public Closeable {
 public:
  /// `coverageFolder` is where to write coverage, if it is collected (ObLuaCoverage.h).
  explicit HxLuaTestRunner(std::string_view testModule,
                           std::optional<std::string> coverageFolder = {});

  /// Resolves with the names of the module's tests, in alphabetical order.
  Promise<Table> listTests();
  /// Runs the module's function `setUpClass`, if there is one.
  Promise<void> setUp();
  /// Runs a test with the module's `setUp` and `tearDown`, and resolves with what the test has
  /// logged. If any of them fails, the error has this log as its second value.
  Promise<std::string> runTest(std::string_view test);
  /// Runs the module's function `tearDownClass`, if there is one. Then writes the coverage, if
  /// there is a folder for it.
  Promise<void> tearDown();

  std::string_view className() const noexcept override { return "HxLuaTestRunner"; }

 protected:
  void onClose() override { worker_->close(); }

 private:
  const std::optional<std::string> coverageFolder_;
  const Ref<HxWorkerThread> worker_;
};

}  // namespace talvo
