#include "tools/selftest/HxAsyncTestCase.h"

#include "core/Format.h"
#include "core/LkLogging.h"
#include "core/LkLuaUtils.h"
#include "core/LkTableArchiving.h"
#include "core/LkTableUtils.h"
#include "reactive/HxIdle_promises.h"
#include "reactive/HxTimer_promises.h"
#include "tools/script/ScriptEngine.h"
#include "tools/script/ScriptValues.h"

namespace talvo {

namespace {

constexpr int kDeepest = 20;  // maximum depth of tables that are compared

std::string joined(Args values, std::string_view separator, std::string (*toText)(const Value&)) {
  std::string text;
  for (const Value& value : values) {
    if (&value != values.begin()) text += separator;
    text += toText(value);
  }
  return text;
}

bool isMatch(const Value& actual, const Value& expected) {
  return expected == ":ignore:" || (expected == ":*:" && actual.isText()) ||
         LkTableUtils::deepEquals(actual, expected, kDeepest);
}

/// Destroys objects that are no longer used. A second pass is needed for those that Lua's garbage
/// collector has released.
void reclaim() {
  for (int pass = 0; pass < 2; pass++) {
    ScriptEngine::current().collect();
    Universe::current().runHousekeeping();
  }
}

void print(std::string_view text) { Universe::current().process().print(text); }

}  // namespace

HxAsyncTestCase::HxAsyncTestCase(const Ref<LkLuaTestCase>& test, double timeout)
    : test_(test), baselinePromiseLimboCount_(LkPromises::DEBUG_getLimboCount()) {
  test->waitForTestToFinish(timeout);
  test->keepAndClose(Ref<Closeable>(this));
  HxIdle::onIdleDo([self = Weak(this)] {
    if (Self kept = self.lock()) kept->advance();
  });
}

// Steps.

HxAsyncTestCase::Step& HxAsyncTestCase::lastStep() {
  if (steps_.empty()) throw Error("There is no step yet; add one with waitFor");
  return steps_.back();
}

HxAsyncTestCase::Self HxAsyncTestCase::waitFor(const Value& step) {
  if (!step.isTrue()) throw Error("waitFor was given no step");
  std::string where = step.isFunction() ? ScriptValues::whereDefined(step.function()) : "";
  steps_.push_back({step, where.empty() ? "source unknown" : where});
  if (AnyPromise promise(step.as<LkPromise>()); promise) promise->runUntilDone();
  return Self(this);
}

HxAsyncTestCase::Self HxAsyncTestCase::onDataE(const Function& callback) {
  lastStep().onDataE = callback;
  return Self(this);
}

HxAsyncTestCase::Self HxAsyncTestCase::whenResolvedDo(const Function& callback) {
  lastStep().whenResolvedDo = callback;
  return Self(this);
}

HxAsyncTestCase::Self HxAsyncTestCase::continueWhenValueMatches(Args values) {
  return continueWhenValueMatchesFunction(Function([kept = Values(values)] { return kept; }));
}

HxAsyncTestCase::Self HxAsyncTestCase::continueWhenValueMatchesFunction(const Function& values) {
  lastStep().expectedValue = values;
  return Self(this);
}

HxAsyncTestCase::Self HxAsyncTestCase::continueWhenValueMatchesError(Args values) {
  lastStep().expectError = true;
  return continueWhenValueMatches(values);
}

HxAsyncTestCase::Self HxAsyncTestCase::verbose() {
  verbose_ = true;
  return Self(this);
}

// Running the steps. As soon as anything fails, the test ends and closes this object.

void HxAsyncTestCase::advance() {
  if (hasBeenOrWillBeClosed()) return;
  leaveStep();
  reclaim();
  if (LkPromises::DEBUG_getLimboCount() > baselinePromiseLimboCount_)
    return fail("One or more promises or promise actions were left in limbo: Failing test");

  const bool isLast = ++currentStepIndex_ > steps_.size();
  log({std::string(80, '-') + "\n\nTEST STEP", currentStepIndex_, "(",
       isLast ? "END OF TEST" : currentStep().whereDefined, ")"});
  if (isLast) {
    log({"Test succeeded"});
    return test_.get()->notifyTestDidSucceed();
  }
  try {
    begin(Step(currentStep()));  // a copy, since the test's function may end the test
  } catch (...) {
    fail(currentErrorMessage());
  }
  reclaim();
}

void HxAsyncTestCase::begin(const Step& step) {
  Value node = nodeOf(step);
  if (hasBeenOrWillBeClosed()) return;
  if (node.isNumber()) node = HxTimer::afterDelayP(node.number());
  const bool isEvent = LkReactive::isEventNode(node);
  if (!isEvent && !LkPromises::isPromise(node))
    node = LkPromises::resolvedPromiseP(Outcome::data(node));
  if (isEvent && step.whenResolvedDo)
    throw Error("whenResolvedDo can only operate on Promise nodes");
  if (!isEvent && step.onDataE) throw Error("onDataE can only operate on event nodes");
  currentReactiveNode_ = node;
  if (step.expectedValue) expected_ = (*step.expectedValue)();
  if (isEvent) {
    follow(Event(node.as<Node>()), step);
  } else {
    follow(AnyPromise(node.as<LkPromise>()));
  }
}

Value HxAsyncTestCase::nodeOf(const Step& step) {
  if (!step.eventOrGenFunc.isFunction()) return step.eventOrGenFunc;
  const Outcome made = LkLuaUtils::dpcall(
      formatText("step %d (defined at %s)", currentStepIndex_, step.whereDefined),
      [&] { return step.eventOrGenFunc.function()(); });
  if (made.isData() && made[0].isTrue()) return made[0];
  const std::string reason = made.isData()    ? ":waitFor at this step returned nil"
                             : made.isError() ? made.message()
                                              : made.toText();
  if (made.isData()) print(reason);
  throw Error(
      formatText("step %d failed to generate new node with message %s", currentStepIndex_, reason));
}

void HxAsyncTestCase::follow(const Event& node, const Step& step) {
  auto onData = [this](Args values) {
    if (matches(values)) endStep();
  };
  if (step.onDataE)
    sinks_.push_back(
        node->onDataE([this, callback = *step.onDataE](Args values) { call(callback, values); }));
  if (step.expectError) {
    sinks_.push_back(node->onErrorE(onData));
    return;
  }
  if (step.expectedValue) {
    if (auto* behavior = dynamic_cast<BehaviorNode*>(node.get())) onData(behavior->valuesNow());
    sinks_.push_back(node->onDataE(onData));
  }
  sinks_.push_back(node->onErrorE([this](Value message) {
    fail(formatText("reactive node from step %d failed with message %s", currentStepIndex_,
                    message));
  }));
  if (!step.expectedValue) sinks_.push_back(node->onDoneE([this] { endStep(); }));
}

void HxAsyncTestCase::follow(const AnyPromise& promise) {
  promise
      ->whenResolvedDo([this](const Outcome& outcome) {
        HxIdle::doASAP([self = Weak(this), outcome] {
          if (Self kept = self.lock()) kept->conclude(outcome);
        });
      })
      ->suppressCloseLogging()
      ->attachTo(this);
}

void HxAsyncTestCase::conclude(const Outcome& outcome) {
  if (hasBeenOrWillBeClosed()) return;
  const Step step = currentStep();
  const Args values = outcome.statusAndValues();
  if (step.whenResolvedDo && !call(*step.whenResolvedDo, values)) return;
  if (step.expectedValue && !matches(values)) return;
  if (!step.expectedValue && !step.whenResolvedDo && !outcome.isData())
    return fail(
        formatText("promise node failed with status = %s and message = %s", values[0], values[1]));
  advance();
}

/// Ends the current step. The next one begins later, since the event is still being sent.
void HxAsyncTestCase::endStep() {
  if (std::exchange(hasEnded_, true)) return;
  HxIdle::doASAP([self = Weak(this)] {
    if (Self kept = self.lock()) kept->advance();
  });
}

void HxAsyncTestCase::leaveStep() {
  for (const Event& sink : std::exchange(sinks_, {})) sink->close();
  currentReactiveNode_ = {};
  expected_.clear();
  hasEnded_ = false;
}

void HxAsyncTestCase::onClose() {
  leaveStep();
  steps_.clear();
}

// Comparing values.

/// Calls a function of the test. Returns false if that has ended the test.
bool HxAsyncTestCase::call(const Function& callback, Args values) {
  const Self alive(this);
  try {
    callback(values);
  } catch (...) {
    const std::string message = currentErrorMessage();
    print(message);
    fail(message);
  }
  return !hasBeenOrWillBeClosed();
}

bool HxAsyncTestCase::matches(Args actual) {
  if (hasEnded_) return false;
  log({formatText("Attempting to match output for test step %d", currentStepIndex_)});
  const std::string mismatch = mismatchOf(actual);
  if (mismatch.empty()) return true;
  // A behaviour may still change to the expected values.
  if (LkReactive::isBehavior(currentReactiveNode_)) {
    log({mismatch});
  } else {
    fail(mismatch);
  }
  return false;
}

std::string HxAsyncTestCase::mismatchOf(Args actual) {
  auto logAll = [this](const char* label, Args values) {
    Values all{label};
    all.append(values);
    return log(all);
  };
  const std::string actualLine = logAll("actual", actual);
  const std::string expectedLine = logAll("expected", expected_);
  if (actual.size() != expected_.size())
    return formatText("Wrong number of results: Expected %d got %d : ", expected_.size(),
                      actual.size()) +
           joined(actual, ", ", [](const Value& value) { return value.toText(); });
  for (size_t i = 0; i < actual.size(); i++)
    if (!isMatch(actual[i], expected_[i]))
      return formatText("Result mismatch at position %d: ", i + 1) + actualLine + expectedLine;
  return "";
}

std::string HxAsyncTestCase::log(const Values& values) {
  std::string line = joined(values, " ", LkTableArchiving::textOf) + "\n";
  if (test_) test_.get()->log(line);
  if (verbose_) print(line);
  return line;
}

void HxAsyncTestCase::fail(const std::string& message) {
  log({message});
  if (test_) test_.get()->notifyTestDidFail(message);
}

Ref<HxAsyncTestCase> LkReactiveTestCase(const Ref<LkLuaTestCase>& test, double timeout) {
  LkLogging::log("LkReactiveTestCase")
      .error("Deprecated API LkReactiveTestCase called via " +
             HxDebugTraceback::traceback().toText() + "\n\nPlease use HxAsyncTestCase instead\n\n");
  return make<HxAsyncTestCase>(test, timeout);
}

}  // namespace talvo
