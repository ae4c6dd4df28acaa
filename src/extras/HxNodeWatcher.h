#pragma once

// Knows the nodes of a graph, and of which kind each is. It keeps none alive.
//
// It also finds out who makes too many: while that is switched on, it tells the console every 5
// seconds how many nodes are alive, and after a burst where the new ones were made.

#include <string>
#include <vector>

#include "core/HxDebugTraceback.h"
#include "core/HxTimer.h"
#include "core/WeakCache.h"

namespace talvo {

class HxNodeWatcher {
 public:
  /// A burst is a growth by `notifyDelta` nodes within 5 seconds.
  explicit HxNodeWatcher(std::string nodeTypeName, bool debugNodeBursts, int notifyDelta = 30)
      : nodeTypeName_(std::move(nodeTypeName)),
        debugNodeBursts_(debugNodeBursts),
        notifyDelta_(notifyDelta) {}

  /// For constructors of nodes.
  void watchNode(Object* node, const Value& kind = true) {
    spinUpNodeWatcher();
    kinds_.put(Value(node), kind);
    if (debugNodeBursts_) note(node);
  }
  /// Whether it is a node, and of another kind than false.
  bool isNode(const Value& value) { return getNodeKind(value).value_or(false) != false; }
  std::optional<Value> getNodeKind(const Value& value) { return kinds_.find(value); }

  /// Begins to look for bursts, if that is switched on. The first node does so too.
  void spinUpNodeWatcher();

 private:
  struct Watched {
    Weak<Object> node;
    int epoch;
    Traceback created;
  };
  void note(Object* node);
  void scheduleReport();
  void report();
  std::string describeNewNodes() const;

  const std::string nodeTypeName_;
  const bool debugNodeBursts_;
  const int notifyDelta_;
  WeakTable kinds_;  // by node
  std::vector<Watched> nodes_;
  int previousCount_ = 0;
  int epoch_ = 0;  // how many reports there have been
  bool reports_ = false;
  HxTimer::Alarm alarm_;
};

}  // namespace talvo
