#include "util/LkBucketBrigade.h"

#include "core/Universe.h"

namespace talvo {

namespace {

struct Brigades final : ModuleState {
  std::vector<LkBucketBrigade*> all;
  void releaseObjects() override { LkBucketBrigade::purgeAllBrigades(); }
};
std::vector<LkBucketBrigade*>& brigades() { return Universe::current().state<Brigades>().all; }

/// Something that waits for the end of the generation, since the universe only counts generations
/// then.
class Waiting final : public Counted {};

}  // namespace

LkBucketBrigade::LkBucketBrigade(size_t buckets) : buckets_(buckets) {
  if (buckets == 0) throw Error("A bucket brigade needs at least one bucket");
  brigades().push_back(this);
}

LkBucketBrigade::~LkBucketBrigade() { std::erase(brigades(), this); }

void LkBucketBrigade::keep(const Value& item) {
  if (item.isAbsent()) return;
  if (!item.isTable() && !item.isFunction() && !item.isObject())
    throw Error("Brigades only work with collectable items.");
  Universe& universe = Universe::current();
  if (generation_ != universe.generation() || buckets_[current_].empty()) {
    generation_ = universe.generation();
    current_ = (current_ + 1) % buckets_.size();
    // Release the old objects last, since their destructors may add others.
    auto dropped = std::exchange(buckets_[current_], {item});
    universe.keepForAGeneration(make<Waiting>());
    return;
  }
  buckets_[current_].push_back(item);
}

void LkBucketBrigade::purge() noexcept {
  // Release the objects last, since they may own this brigade.
  auto dropped = std::exchange(buckets_, std::vector<std::vector<Value>>(buckets_.size()));
}

void LkBucketBrigade::purgeAllBrigades() {
  auto& all = brigades();
  // In reverse order, since the objects released may own other brigades, which disappear from the
  // list.
  for (size_t i = all.size(); i-- > 0;)
    if (i < all.size()) all[i]->purge();
}

}  // namespace talvo
