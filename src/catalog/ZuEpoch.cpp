#include "catalog/ZuEpoch.h"

#include "catalog/HxZuRenditionServerUtils.h"

namespace talvo {

namespace {

struct State {
  explicit State(Catalog& catalog)
      : epoch(HxZuRenditionServerUtils::cacheEpochB(catalog.indexStore())) {}
  ~State() { epoch->close(); }
  Behavior<std::optional<int64_t>> epoch;
};

}  // namespace

Behavior<std::optional<int64_t>> ZuEpoch::cacheEpochB(Catalog& catalog) {
  return catalog.state<State>().epoch->relayB();
}

std::optional<int64_t> ZuEpoch::currentEpoch(Catalog& catalog) {
  const Value epoch = catalog.state<State>().epoch->valueNow();
  return epoch.isNumber() ? std::optional(static_cast<int64_t>(epoch.number())) : std::nullopt;
}

}  // namespace talvo
