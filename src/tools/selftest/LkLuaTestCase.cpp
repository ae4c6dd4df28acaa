#include "tools/selftest/LkLuaTestCase.h"

#include "tools/script/ScriptEngine.h"

namespace talvo {

void LkLuaTestCase::startResolution(double) {
  if (!function_) return;
  endAfter(kTimeout);
  // Also end functions that never return.
  ScriptEngine::current().stopWhen([test = Weak(this)] { return test && test.get()->isLate(); });
  Values arguments{*function_};
  if (const Value given = argument_.value_or(Value(this)); !given.isAbsent()) arguments.push(given);
  // Call the function from a script, so that it can wait.
  AnyPromise call = ScriptEngine::current().runP(
      {.text = "return wait((...)(select(2, ...)))", .arguments = arguments});
  function_.reset();
  call->whenResolvedDo([this](const Outcome& outcome) {
        if (isLate()) {
          finish(tooLate());
        } else if (!outcome.isData()) {
          finish(expectsFailure_ ? Outcome::data(true) : outcome);
        } else if (!waits_) {
          finish(Outcome::data(true));
        }
      })
      ->suppressCloseLogging()
      ->attachTo(running_);
}

void LkLuaTestCase::waitForTestToFinish(double seconds) {
  waits_ = true;
  endAfter(seconds);
}

void LkLuaTestCase::endAfter(double seconds) {
  seconds_ = seconds;
  end_ = HxTimer::now() + seconds;
  alarm_ = HxTimer::alarmAfter(seconds, [this] { finish(tooLate()); });
}

Outcome LkLuaTestCase::tooLate() const {
  return Outcome::error("The test didn't finish within " + Value(seconds_).toText() + " seconds");
}

/// Ends the test. Does nothing if it has ended already.
void LkLuaTestCase::finish(const Outcome& outcome) {
  if (canResolvePromise()) resolvePromise(outcome);
}

void LkLuaTestCase::onClose() {
  alarm_.cancel();
  running_.clear();
}

}  // namespace talvo
