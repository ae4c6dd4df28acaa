#include "reactive/NodeFunction.h"

#include "core/HxUnknown.h"
#include "core/Universe.h"

namespace talvo {

Reaction::Reaction(const Outcome& outcome) : kind(Kind::value) {
  if (outcome.isData()) {
    value = outcome.values();
  } else if (outcome.isError()) {
    value = LkRPackedValues::error(outcome[0]);
  } else {
    kind = Kind::skip;
    if (!outcome.isCanceled())
      Universe::current().process().print("Bad status for rawMap: " +
                                          std::string(outcome.status()));
  }
}

Reaction NodeFunction::BodyBase::handleMisfit(const detail::ParameterCheck* checks, size_t count,
                                              Args values) const {
  size_t first = 0;
  while (checks[first].fits(values[first])) ++first;
  const Value& misfit = values[first];
  if (misfit.isAbsent() || Packed::isError(misfit) || HxUnknown::isUnknown(misfit))
    return {replaceMisfit ? replaceMisfit(misfit) : misfit, Reaction::Kind::notCalled};
  throw Error(std::string(operation) + ": " + detail::describeMisfit(checks, count, values));
}

}  // namespace talvo
