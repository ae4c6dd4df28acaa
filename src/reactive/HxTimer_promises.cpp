#include "reactive/HxTimer_promises.h"

#include "core/Universe.h"
#include "core/WeakRegistry.h"

namespace talvo::HxTimer {

namespace {

/// Resolves the promise for one tick. The promise keeps it alive until then.
class Tick final : public PromiseResolver {
 public:
  explicit Tick(int64_t tick)
      : alarm_(tick, [this](End end) {
          resolvePromise(end == End::due ? Outcome::data(true) : Outcome::canceled());
        }) {}
  std::string_view className() const noexcept override { return "HxTimer"; }
  /// Does nothing, since the time passes whether anybody waits or not.
  void stopResolution() override {}

 private:
  const Alarm alarm_;
};

struct Ticks final : ModuleState {
  WeakRegistry<int64_t, LkPromise> promises;
};

}  // namespace

Promise<bool> afterDelayP(double seconds) {
  if (!(seconds >= 0)) throw Error("HxTimer.afterDelayP: delay must be a non-negative number");
  const int64_t tick = dueTick(seconds);
  auto& promises = Universe::current().state<Ticks>().promises;
  // If the promise of this tick has already resolved, its callbacks have run. A new caller needs a
  // new promise.
  AnyPromise promise = promises.find(tick);
  if (!promise || promise->isResolved()) {
    promise =
        LkPromises::promiseForResolverP(make<Tick>(tick), {.retained = true, .closeTarget = false});
    promises.set(tick, promise.get());
  }
  return Promise<bool>(promise);
}

}  // namespace talvo::HxTimer
