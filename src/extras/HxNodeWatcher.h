#pragma once

// Remembers which objects are nodes of a graph, and the kind of each node: any value, such as a
// text. It doesn't keep the nodes alive, nor kinds that are tables or objects.
//
// It can also find code that creates too many nodes. With `debugNodeBursts`, it prints every 5
// seconds how many nodes are alive, and after a burst also where the new ones were created. It
// ignores bursts in about the first 2 minutes, since a program creates many nodes when it starts.

#include <string>
#include <vector>

#include "core/HxDebugTraceback.h"
#include "core/HxTimer.h"
#include "core/WeakCache.h"

namespace talvo {

class HxNodeWatcher {
 public:
  /// A burst is a growth by at least `notifyDelta` nodes within 5 seconds. What is printed contains
  /// `nodeTypeName`.
  explicit HxNodeWatcher(std::string nodeTypeName, bool debugNodeBursts, int notifyDelta = 30)
      : nodeTypeName_(std::move(nodeTypeName)),
        debugNodeBursts_(debugNodeBursts),
        notifyDelta_(notifyDelta) {}

  /// Called in the constructors of nodes. A later call for the same node replaces its kind.
  void watchNode(Object* node, const Value& kind = true) {
    spinUpNodeWatcher();
    if (debugNodeBursts_ && !getNodeKind(Value(node))) recordCreation(node);
    kinds_.put(Value(node), kind);
  }
  /// Returns whether the value is a node whose kind isn't false.
  bool isNode(const Value& value) { return getNodeKind(value).value_or(false) != false; }
  std::optional<Value> getNodeKind(const Value& value) { return kinds_.find(value); }

  /// Starts looking for code that creates too many nodes, if `debugNodeBursts` is set. The first
  /// call of `watchNode` does this too.
  void spinUpNodeWatcher();

 private:
  struct Watched {
    Weak<Object> node;
    int epoch;
    Traceback created;
  };
  void recordCreation(Object* node);
  void scheduleReport();
  void report();
  std::string describeNewNodes() const;

  const std::string nodeTypeName_;
  const bool debugNodeBursts_;
  const int notifyDelta_;
  WeakTable kinds_;  // by node
  std::vector<Watched> nodes_;
  int previousCount_ = 0;
  int epoch_ = 0;  // number of reports so far
  bool reports_ = false;
  HxTimer::Alarm alarm_;
};

}  // namespace talvo
