#pragma once

// Self-tests: they run inside the installed app, and try what depends on the user's machine.
//
// A test module is a module, most likely a script, whose functions are tests if their names begin
// with "test":
//
//   local DiskTest = {}
//   function DiskTest.testKeepsFiles(test) ... end     -- test: see LkLuaTestCase.h
//   return DiskTest
//
// Functions named setUpClass, setUp, tearDown and tearDownClass run before the first test, before
// and after each, and after the last. The latter two get the folder for coverage, if it is
// collected: they hand it to the workers that they used, with the message "DEBUG_dumpCoverageP",
// before they close them. Each of these functions may wait. HxZuCatalogTestSession.h has a library
// for them.
//
//   local runner = HxLuaTestRunner.make "DiskTest"
//   wait(runner:setUp())
//   local log = wait(runner:runTest "testKeepsFiles")     -- it fails if the test does
//   wait(runner:tearDown())
//
// Names that end in "_testNightly" need the live service and accounts for tests; those that end in
// "_testPerformance" measure (HxTestMetrics.h). A prefix such as "DISABLED_" switches a test off.
//
// Each module has a worker of its own, which goes with its last runner and leaves nothing behind.

#include "runtime/workers/HxWorkerThread.h"

namespace talvo {

class HxLuaTestRunner final : public Closeable {
 public:
  explicit HxLuaTestRunner(std::string_view testModule,
                           std::optional<std::string> coverageFolder = {});

  /// The names of the module's tests, in alphabetical order.
  Promise<Table> listTests();
  Promise<void> setUp();
  /// Gives what the test has logged. An error has that behind its message.
  Promise<std::string> runTest(std::string_view test);
  Promise<void> tearDown();

  std::string_view className() const noexcept override { return "HxLuaTestRunner"; }

 protected:
  void onClose() override { worker_->close(); }

 private:
  const std::optional<std::string> coverageFolder_;
  const Ref<HxWorkerThread> worker_;
};

}  // namespace talvo
