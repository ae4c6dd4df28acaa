#include "reactive/KeptValue.h"

#include <algorithm>
#include <unordered_map>

#include "core/Table.h"

namespace talvo {

namespace {

/// Stands in the graph for a table that nodes keep and that holds nodes itself. Whether others hold
/// the table too is seen only when somebody looks.
class KeptTable final : public GraphNode {
 public:
  explicit KeptTable(const Value& table) : table_(table.identity()) { mayBeHeldElsewhere(); }
  std::string_view className() const noexcept override { return "KeptTable"; }
  using GraphNode::holder;
  void forget() noexcept { table_ = nullptr; }

 private:
  bool isHeldElsewhere() const noexcept override {
    if (!table_ || table_->references() == NodeGraph::countHolders(*this)) return false;
    NodeGraph::current().doubt(const_cast<KeptTable&>(*this));
    return true;
  }
  const Counted* table_;
};

struct KeptTables final : ModuleState {
  std::unordered_map<const Counted*, KeptTable*> known;
};

/// The holder holds the value, if that is or holds nodes.
void hold(const Value& value, const Holder& holder) {
  if (!Table::isOrHoldsNode(value)) return;
  if (auto* node = value.as<GraphNode>()) return NodeGraph::takeInside(*node, holder);
  KeptTable*& table = Universe::current().state<KeptTables>().known[value.identity()];
  if (!table) {
    table = make<KeptTable>(value).get();  // the graph takes it down
    for (auto [key, element] : value.table()) hold(element, table->holder());
  }
  NodeGraph::addHolder(*table, holder);
}

void letGo(const Value& value, const Holder& holder) noexcept {
  if (!Table::isOrHoldsNode(value)) return;
  if (auto* node = value.as<GraphNode>()) return NodeGraph::takeOutside(*node, holder);
  auto& known = Universe::current().state<KeptTables>().known;
  auto found = known.find(value.identity());
  KeptTable& table = *found->second;
  if (NodeGraph::countHolders(table) == 1) {
    known.erase(found);
    table.forget();
    for (auto [key, element] : value.table()) letGo(element, table.holder());
  }
  NodeGraph::removeHolder(table, holder);
}

}  // namespace

// Among several values, those that are nodes are counted inside this very record, so it is never
// shared.
Packed KeptValue::copy() const {
  Args values = value_.values();
  return values.size() == 1 ? value_ : Packed(values);
}

void KeptValue::takeNodes() {
  holdsNodes_ = std::ranges::any_of(value_.values(), Table::isOrHoldsNode);
  if (!holdsNodes_) return;
  value_ = copy();
  for (const Value& value : value_.values()) hold(value, holder_);
}

void KeptValue::giveUpNodes() noexcept {
  holdsNodes_ = false;
  for (const Value& value : value_.values()) letGo(value, holder_);
}

}  // namespace talvo
