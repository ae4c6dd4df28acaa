#pragma once

// A self-test as a chain of steps that each wait for something: a promise, an event, a behaviour,
// or so many seconds. The next step begins when that has resolved, has ended, or has given the
// expected values.
//
//   function ServiceTest.testAnswers(test)
//     HxAsyncTestCase.make(test)
//       :waitFor(function() return HxHttpClient.getP(url) end)
//       :continueWhenValueMatches("data", ":*:", ":ignore:")
//       :waitFor(0.5)
//   end
//
// Of a promise the status and the values are compared, of an event or a behaviour the values of one
// change, of a behaviour also those that it has when the step begins. ":ignore:" stands for any
// value, ":*:" for any text. A wrong value fails the test, but for that of a behaviour, which may
// still change. So does an error that nobody expects, and a promise that a step leaves behind and
// nobody uses (in debug mode, which `talvo selftest` has).
//
// The steps run once the test's function has returned, on the test's thread.

#include <deque>

#include "tools/selftest/LkLuaTestCase.h"

namespace talvo {

class HxAsyncTestCase final : public Closeable {
 public:
  /// The test has that many seconds. It keeps the case, and closes it at its end.
  explicit HxAsyncTestCase(const Ref<LkLuaTestCase>& test, double timeout);

  using Self = Ref<HxAsyncTestCase>;
  /// Adds a step: what to wait for, or a function that gives it. The rest is about the last step.
  Self waitFor(const Value& step);
  /// Calls with the values of each change of an event.
  Self onDataE(const Function& callback);
  /// Calls with the outcome of a promise.
  Self whenResolvedDo(const Function& callback);
  Self continueWhenValueMatches(Args values);
  /// The values are what the function gives when the step begins.
  Self continueWhenValueMatchesFunction(const Function& values);
  /// The values are those of an error that the event sends.
  Self continueWhenValueMatchesError(Args values);
  /// The console shows the log too.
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

  // Running them.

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
  void print(std::string_view text);
  void fail(const std::string& message);

  const Weak<LkLuaTestCase> test_;
  const size_t baselinePromiseLimboCount_;
  std::deque<Step> steps_;       // a step may add others
  size_t currentStepIndex_ = 0;  // from 1
  bool verbose_ = false;

  // Of the step that runs.
  Value currentReactiveNode_;
  std::vector<Event> sinks_;
  Values expected_;
  bool hasEnded_ = false;
};

/// An older name, which logs that it is one.
Ref<HxAsyncTestCase> LkReactiveTestCase(const Ref<LkLuaTestCase>& test, double timeout);

}  // namespace talvo
