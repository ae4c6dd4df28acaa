#include "reactive/HxTimer_promises.h"

#include <unordered_map>

#include "core/Universe.h"

namespace talvo::HxTimer {

namespace {

/// The promises that wait, by tick.
struct Ticks final : ModuleState {
  std::unordered_map<int64_t, LkPromise*> promises;
};

/// Resolves the promise of a tick. Lives as long as that waits.
class Tick final : public PromiseResolver {
 public:
  explicit Tick(int64_t tick)
      : tick_(tick), alarm_(tick, [this](End end) {
          resolvePromise(end == End::due ? Outcome::data(true) : Outcome::canceled());
        }) {}
  ~Tick() override { Universe::current().state<Ticks>().promises.erase(tick_); }
  std::string_view className() const noexcept override { return "HxTimer"; }
  /// Time passes whoever waits.
  void stopResolution() override {}

 private:
  const int64_t tick_;
  const Alarm alarm_;
};

}  // namespace

AnyPromise afterDelayP(double seconds) {
  if (!(seconds >= 0)) throw Error("HxTimer.afterDelayP: delay must be a non-negative number");
  int64_t tick = dueTick(seconds);
  auto& promises = Universe::current().state<Ticks>().promises;
  if (auto found = promises.find(tick); found != promises.end()) return AnyPromise(found->second);
  AnyPromise promise =
      LkPromises::promiseForResolverP(make<Tick>(tick), {.retained = true, .closeTarget = false});
  promises.emplace(tick, promise.get());
  return promise;
}

}  // namespace talvo::HxTimer
