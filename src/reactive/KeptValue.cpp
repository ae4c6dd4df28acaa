#include "reactive/KeptValue.h"

#include <algorithm>
#include <unordered_map>

#include "core/Table.h"

namespace talvo {

namespace {

/// Represents, in the graph, a table that contains nodes and is stored in nodes. Whether other code
/// refers to the table too is only checked when the graph asks.
class KeptTable final : public GraphNode {
 public:
  explicit KeptTable(const Value& table) : table_(table.identity()) { mayBeHeldElsewhere(); }
  std::string_view className() const noexcept override { return "KeptTable"; }
  using GraphNode::handleHolder;
  void forget() noexcept { table_ = nullptr; }

 private:
  bool isHeldElsewhere() const noexcept override {
    if (!table_ || table_->references() == NodeGraph::countHolders(*this)) return false;
    NodeGraph::current().checkAgainLater(const_cast<KeptTable&>(*this));
    return true;
  }
  const Counted* table_;
};

struct KeptTables final : ModuleState {
  std::unordered_map<const Counted*, KeptTable*> known;
};

/// Makes the holder keep the value's nodes alive. Does nothing if the value is no node and contains
/// none.
void hold(const Value& value, const HandleHolder& holder) {
  if (!Table::isOrHoldsNode(value)) return;
  if (auto* node = value.as<GraphNode>()) return NodeGraph::convertToHeld(*node, holder);
  KeptTable*& table = Universe::current().state<KeptTables>().known[value.identity()];
  if (!table) {
    table = make<KeptTable>(value).get();  // the graph destroys it
    for (auto [key, element] : value.table()) hold(element, table->handleHolder());
  }
  NodeGraph::addHolder(*table, holder);
}

void release(const Value& value, const HandleHolder& holder) noexcept {
  if (!Table::isOrHoldsNode(value)) return;
  if (auto* node = value.as<GraphNode>()) return NodeGraph::convertToCounted(*node, holder);
  auto& known = Universe::current().state<KeptTables>().known;
  auto found = known.find(value.identity());
  KeptTable& table = *found->second;
  if (NodeGraph::countHolders(table) == 1) {
    known.erase(found);
    table.forget();
    for (auto [key, element] : value.table()) release(element, table.handleHolder());
  }
  NodeGraph::removeHolder(table, holder);
}

}  // namespace

// A record of several values counts which of its values are nodes, so it must belong to this object
// alone and can't be shared.
Packed KeptValue::copy() const {
  Args values = value_.values();
  return values.size() == 1 ? value_ : Packed(values);
}

void KeptValue::holdNodes() {
  holdsNodes_ = std::ranges::any_of(value_.values(), Table::isOrHoldsNode);
  if (!holdsNodes_) return;
  value_ = copy();
  for (const Value& value : value_.values()) hold(value, holder_);
}

void KeptValue::releaseNodes() noexcept {
  holdsNodes_ = false;
  for (const Value& value : value_.values()) release(value, holder_);
}

}  // namespace talvo
