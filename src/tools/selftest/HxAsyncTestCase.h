#pragma once

// A self-test as a chain of steps. Each step waits for a promise, an event, a behaviour, or a
// number of seconds. The next step begins when the promise has resolved, the event has ended, or
// the expected values have come.
//
//   function ServiceTest.testAnswers(test)
//     HxAsyncTestCase.make(test)
//       :waitFor(function() return HxHttpClient.getP(url) end)
//       :continueWhenValueMatches("data", ":*:", ":ignore:")
//       :waitFor(0.5)
//   end
//
// The expected values of a promise are its status and its data. Those of an event or a behaviour
// are the values of one change; for a behaviour, its current values are compared first. ":ignore:"
// stands for any value, ":*:" for any text. A wrong value of a promise or an event fails the test.
// After a wrong value of a behaviour, the step waits for the next value. The test also fails after
// an error that no step expects, and if a step leaves a promise that nobody uses (noticed only in
// debug mode, as in `talvo selftest TEST`).
//
// The steps run after the test's function has returned, on the same thread.

#include <deque>

#include "tools/selftest/LkLuaTestCase.h"

namespace talvo {

class HxAsyncTestCase final : public Closeable {
 public:
  /// `timeout` is how many seconds the test has. The test keeps this object, and closes it at the
  /// end.
  explicit HxAsyncTestCase(const Ref<LkLuaTestCase>& test, double timeout);

  using Self = Ref<HxAsyncTestCase>;
  /// Adds a step. `step` is what to wait for, or a function that returns it when the step begins.
  /// The work of a promise that is passed directly begins at once.
  Self waitFor(const Value& step);

  // These change the step that was added last. They raise an Error if there is none.

  /// Calls the callback with the values of each change of the step's event or behaviour.
  Self onDataE(const Function& callback);
  /// Calls the callback with the status and values of the step's promise. A failed promise then
  /// doesn't fail the test.
  Self whenResolvedDo(const Function& callback);
  /// Makes the step end when its promise, event or behaviour has these values. If a promise or an
  /// event has other values first, the test fails.
  Self continueWhenValueMatches(Args values);
  /// Like `continueWhenValueMatches`, with the values that the function returns when the step
  /// begins.
  Self continueWhenValueMatchesFunction(const Function& values);
  /// Like `continueWhenValueMatches`, but for the values of an error that the event sends.
  Self continueWhenValueMatchesError(Args values);

  /// Also prints to the console what this object adds to the test's log.
  Self verbose();

  std::string_view className() const noexcept override { return "HxAsyncTestCase"; }

 protected:
  void onClose() override;

 private:
  struct Step {
    Value eventOrGenFunc;
    std::string whereDefined;
    std::optional<Function> onDataE = {};
    std::optional<Function> whenResolvedDo = {};
    std::optional<Function> expectedValue = {};
    bool expectError = false;
  };

  Step& lastStep();
  Step& currentStep() { return steps_[currentStepIndex_ - 1]; }

  // Running the steps.

  void advance();
  void begin(const Step& step);
  Value nodeOf(const Step& step);
  void follow(const Event& node, const Step& step);
  void follow(const AnyPromise& promise);
  void conclude(const Outcome& outcome);
  void endStep();
  void leaveStep();

  bool call(const Function& callback, Args values);
  bool matches(Args actual);
  std::string mismatchOf(Args actual);
  std::string log(const Values& values);
  void fail(const std::string& message);

  const Weak<LkLuaTestCase> test_;
  const size_t baselinePromiseLimboCount_;
  std::deque<Step> steps_;       // a deque, since a running step may add others
  size_t currentStepIndex_ = 0;  // counted from 1
  bool verbose_ = false;

  // State of the current step.
  Value currentReactiveNode_;
  std::vector<Event> sinks_;
  Values expected_;
  bool hasEnded_ = false;
};

/// Deprecated name of HxAsyncTestCase. Each call logs an error that says so.
Ref<HxAsyncTestCase> LkReactiveTestCase(const Ref<LkLuaTestCase>& test, double timeout);

}  // namespace talvo
