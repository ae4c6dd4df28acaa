#include "reactive/HxIdle_promises.h"

#include "core/Universe.h"

namespace talvo::HxIdle {

namespace {

/// The promise that everybody who waits for a batch shares.
struct Batch {
  uint64_t number = 0;
  AnyPromise promise;

  AnyPromise get(uint64_t next, void (*defer)(std::function<void()>)) {
    if (promise && number == next) return promise;
    auto [made, resolver] = LkPromises::promiseP();
    number = next;
    promise = made;
    defer([this, resolver = resolver] {
      promise = nullptr;
      resolver->resolve(Outcome::data(true));
    });
    return made;
  }
};

struct State final : ModuleState {
  void letGo() override { later.promise = asap.promise = nullptr; }
  Batch later;
  Batch asap;
};

}  // namespace

AnyPromise onIdleP() {
  auto [promise, resolver] = LkPromises::promiseP();
  onIdleDo([resolver = resolver] { resolver->resolve(Outcome::data(true)); });
  return promise;
}

AnyPromise laterP() {
  return Universe::current().state<State>().later.get(nextLaterBatch(), doLater);
}

AnyPromise asapP() { return Universe::current().state<State>().asap.get(nextASAPBatch(), doASAP); }

}  // namespace talvo::HxIdle
