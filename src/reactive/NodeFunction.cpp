#include "reactive/NodeFunction.h"

#include "core/HxUnknown.h"

namespace talvo {

Reaction::Reaction(const Outcome& outcome) : kind(Kind::value) {
  if (outcome.isCanceled()) {
    kind = Kind::skip;
  } else if (outcome.isError()) {
    value = LkRPackedValues::error(outcome[0]);
  } else {
    value = outcome.values();
  }
}

Reaction NodeFunction::BodyBase::leave(const Value& misfit, size_t position,
                                       std::string_view expected) const {
  if (misfit.isAbsent() || Packed::isError(misfit) || HxUnknown::isUnknown(misfit))
    return {replaceUntaken ? replaceUntaken(misfit) : misfit, Reaction::Kind::untaken};
  throw Error(std::string(operation) + ": bad argument #" + std::to_string(position + 1) + " (" +
              std::string(expected) + " expected, got " + std::string(misfit.kindName()) + ")");
}

}  // namespace talvo
