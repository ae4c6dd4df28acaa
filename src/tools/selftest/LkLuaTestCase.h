#pragma once

// The running self-test, as the test's function gets it (HxLuaTestRunner.h says how tests are
// written).
//
//   function DiskTest.testTellsOfChanges(test)
//     test:waitForTestToFinish(5)
//     watch(folder, function() test:notifyTestDidSucceed() end)
//   end
//
// A test has passed when its function has returned. One that has asked to wait ends with its first
// notification, and fails when none comes in time. An error fails it, and so does a promise that
// its function returns.

#include <optional>

#include "core/Call.h"
#include "core/HxTimer.h"
#include "reactive/LkPromises.h"

namespace talvo {

/// Resolves with ("data", true), or an error that says why the test has failed. Then it closes, and
/// with it whatever the test has made for itself alone (`keepAndClose`).
class LkLuaTestCase final : public PromiseResolver {
 public:
  /// How many seconds a function has that doesn't say how long to wait.
  static constexpr double kPatience = 30;

  /// The function may wait as a script does, whoever has written it. It gets the test, or another
  /// value in its place; nothing for an absent one.
  LkLuaTestCase(std::string_view module, std::string_view test, Function function,
                std::optional<Value> argument = {})
      : luaClassName_(module),
        testName_(test),
        function_(std::move(function)),
        argument_(std::move(argument)) {}

  // For the test.

  void log(std::string_view text) { logged_ += text; }
  /// From now on the test has that many seconds to notify.
  void waitForTestToFinish(double seconds);
  void notifyTestDidSucceed() { finish(Outcome::data(true)); }
  void notifyTestDidFail(std::string_view message) { finish(Outcome::error(message)); }
  /// An error that the function raises is what it should do.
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
  static double now();
  bool isLate() const { return now() > end_; }
  Outcome tooLate() const;

  const std::string luaClassName_;
  const std::string testName_;
  std::optional<Function> function_;  // until it has been called
  const std::optional<Value> argument_;
  std::string logged_;
  bool waits_ = false;
  bool expectsFailure_ = false;
  double seconds_ = 0;  // that it has
  double end_ = 0;
  HxTimer::Alarm alarm_;
  ActionSlot running_;
};

}  // namespace talvo
