#include "reactive/HxTimer_promises.h"

#include <unordered_map>

#include "core/Universe.h"

namespace talvo::HxTimer {

namespace {

/// The promises that wait, by tick.
struct Ticks final : ModuleState {
  std::unordered_map<int64_t, Weak<LkPromise>> promises;
};

/// Resolves the promise of a tick. Lives as long as that waits.
class Tick final : public PromiseResolver {
 public:
  explicit Tick(int64_t tick)
      : tick_(tick), alarm_(tick, [this](End end) {
          resolvePromise(end == End::due ? Outcome::data(true) : Outcome::canceled());
        }) {}
  ~Tick() override { auto& ps = Universe::current().state<Ticks>().promises; if (auto f = ps.find(tick_); f != ps.end() && !f->second) ps.erase(f); }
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
  if (auto found = promises.find(tick); found != promises.end())
    if (AnyPromise p = found->second.lock(); p && !p->isResolved()) return p;
  AnyPromise promise =
      LkPromises::promiseForResolverP(make<Tick>(tick), {.retained = true, .closeTarget = false});
  promises.insert_or_assign(tick, Weak<LkPromise>(promise));
  return promise;
}

}  // namespace talvo::HxTimer
