#include "reactive/KeptValue.h"

#include <algorithm>

namespace talvo {

// Among several values, those that are nodes are counted inside this very record, so it is never
// shared.
Packed KeptValue::copy() const {
  Args values = value_.values();
  return values.size() == 1 ? value_ : Packed(values);
}

void KeptValue::takeNodes() {
  auto isNode = [](const Value& value) { return value.as<GraphNode>() != nullptr; };
  holdsNodes_ = std::ranges::any_of(value_.values(), isNode);
  if (!holdsNodes_) return;
  value_ = copy();
  for (const Value& value : value_.values())
    if (auto* node = value.as<GraphNode>()) NodeGraph::takeInside(*node, holder_);
}

void KeptValue::giveUpNodes() noexcept {
  holdsNodes_ = false;
  for (const Value& value : value_.values())
    if (auto* node = value.as<GraphNode>()) NodeGraph::takeOutside(*node, holder_);
}

}  // namespace talvo
