#include "reactive/HxIdle_promises.h"

#include "core/Universe.h"

namespace talvo::HxIdle {

namespace {

/// Returns a promise that resolves when `defer` runs its function.
Promise<bool> deferredP(void (*defer)(std::function<void()>)) {
  auto [promise, resolver] = LkPromises::promiseP();
  defer([resolver] { resolver->resolve(Outcome::data(true)); });
  return Promise<bool>(promise);
}

/// The promise that all callers share until the next batch runs.
struct Batch {
  uint64_t number = 0;
  Promise<bool> promise;

  Promise<bool> get(uint64_t next, void (*defer)(std::function<void()>)) {
    if (!promise || number != next) promise = deferredP(defer);
    number = next;
    return promise;
  }
};

struct State final : ModuleState {
  void releaseObjects() override { later.promise = asap.promise = nullptr; }
  Batch later;
  Batch asap;
};

}  // namespace

Promise<bool> onIdleP() { return deferredP(onIdleDo); }

Promise<bool> laterP() {
  return Universe::current().state<State>().later.get(nextLaterBatch(), doLater);
}

Promise<bool> asapP() {
  return Universe::current().state<State>().asap.get(nextASAPBatch(), doASAP);
}

}  // namespace talvo::HxIdle
