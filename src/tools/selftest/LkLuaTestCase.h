#pragma once

// A running self-test. The test's function gets it as an argument (HxLuaTestRunner.h tells how
// tests are written).
//
//   function DiskTest.testTellsOfChanges(test)
//     test:waitForTestToFinish(5)
//     watch(folder, function() test:notifyTestDidSucceed() end)
//   end
//
// A test passes when its function has returned; if it returns a promise, when that has data. After
// `waitForTestToFinish`, the test ends with its first notification instead, and fails if none comes
// in time. An error before the test's end makes it fail.

#include <optional>

#include "core/Call.h"
#include "core/HxTimer.h"
#include "reactive/LkPromises.h"

namespace talvo {

/// Resolves with `true`, or with an error that says why the test has failed. Then it closes, and so
/// does everything that was passed to its `keepAndClose`.
class LkLuaTestCase final : public PromiseResolver {
 public:
  /// The number of seconds for a test that doesn't call `waitForTestToFinish`.
  static constexpr double kTimeout = 30;

  /// Creates a test that calls `function`, which can wait like any function of a script. The
  /// function gets the test as its argument. If `argument` is given, the function gets this value
  /// in place of the test. If this value is absent, the function gets no argument.
  LkLuaTestCase(std::string_view module, std::string_view test, Function function,
                std::optional<Value> argument = {})
      : luaClassName_(module),
        testName_(test),
        function_(std::move(function)),
        argument_(std::move(argument)) {}

  // Called by the test.

  void log(std::string_view text) { logged_ += text; }
  /// Gives the test this many seconds, from now on, to call one of the `notify` functions.
  void waitForTestToFinish(double seconds);
  void notifyTestDidSucceed() { finish(Outcome::data(true)); }
  void notifyTestDidFail(std::string_view message) { finish(Outcome::error(message)); }
  /// Makes the test pass even if its function raises an error. Without an error, it passes too.
  void expectFailure() { expectsFailure_ = true; }
  const std::string& testName() const noexcept { return testName_; }
  /// The name of the test's module.
  const std::string& luaClassName() const noexcept { return luaClassName_; }

  const std::string& logged() const noexcept { return logged_; }
  std::string_view className() const noexcept override { return "LkLuaTestCase"; }

  void startResolution(double priority) override;

 protected:
  void onClose() override;

 private:
  void endAfter(double seconds);
  void finish(const Outcome& outcome);
  bool isLate() const { return HxTimer::now() > end_; }
  Outcome tooLate() const;

  const std::string luaClassName_;
  const std::string testName_;
  std::optional<Function> function_;  // until it has been called
  const std::optional<Value> argument_;
  std::string logged_;
  bool waits_ = false;
  bool expectsFailure_ = false;
  double seconds_ = 0;  // how long the test may take
  double end_ = 0;
  HxTimer::Alarm alarm_;
  ActionSlot running_;
};

}  // namespace talvo
