/*
 * Connects a suspended coroutine with the promise engine. A `co_await` asks `isReady`, and only if
 * that returns false does `waitFor` take the promise. Until the first resume, `waitFor` and `end`
 * call the engine directly. From then on `isResumed_` stays true, and they leave their answer in
 * `next_`, which `transform` returns once the coroutine is suspended again.
 */
#include "reactive/Coroutine.h"

#include "reactive/PromiseEngine.h"

namespace talvo::detail {

bool CoroutinePromise::continuesWith(const Outcome& outcome) const noexcept {
  return outcome.isData() || (takes_ == Takes::errorsToo && !outcome.isCanceled());
}

bool CoroutinePromise::isReady(const AnyPromise& awaited, Takes takes) {
  require(bool(awaited), "There is no promise to wait for");
  takes_ = takes;
  Ref<LkPromise>(awaited)->markUsed();
  // A resolved promise isn't ready either if its outcome ends the coroutine. `waitFor` then hands
  // it on like one that is unresolved.
  if (!awaited->isResolved() || !continuesWith(awaited->outcome())) return false;
  received_ = awaited->outcome();
  return true;
}

void CoroutinePromise::waitFor(const AnyPromise& awaited) {
  if (isResumed_) {
    next_ = Resolution::after(awaited);
  } else {
    engine_.connect(*this, *Ref<LkPromise>(awaited));
  }
}

void CoroutinePromise::end(Resolution resolution) noexcept {
  if (isResumed_) {
    next_ = std::move(resolution);
    return;
  }
  try {
    engine_.resolve(*this, std::move(resolution), Outcome::canceled());
  } catch (...) {  // such as for a null promise
    engine_.setOutcome(*this, thrown());
  }
  engine_.drain();  // the promise may already have targets that wait
}

Outcome CoroutinePromise::thrown() noexcept {
  const std::string message = currentErrorMessage();
  engine_.print("Error in " + describeTransform() + ": " + message);
  return Outcome::error(message);
}

std::string CoroutinePromise::describeTransform() const {
  if (position_.line() == 0) return "a coroutine";  // that hasn't waited yet
  return std::string("a coroutine, behind ") + position_.file_name() + ":" +
         std::to_string(position_.line()) + " in " + position_.function_name();
}

Resolution CoroutinePromise::transform(const Outcome& outcome) {
  if (!continuesWith(outcome)) return {};
  received_ = outcome;
  isResumed_ = true;
  frame_.resume();
  return std::exchange(next_, {});
}

void CoroutinePromise::dropTransform() {
  // `frame_` is cleared first, so that a second call, such as the destructor's, doesn't destroy
  // the frame again.
  if (auto frame = std::exchange(frame_, nullptr)) frame.destroy();
}

}  // namespace talvo::detail
