#pragma once

// Finds out who makes too many nodes of a graph. While it is switched on, it tells the console
// every 5 seconds how many of the nodes are alive, and after a burst where the new ones were made.
// It keeps no node alive. Switched off, it costs nothing.

#include <string>
#include <vector>

#include "core/HxDebugTraceback.h"
#include "core/HxTimer.h"

namespace talvo {

class HxNodeWatcher {
 public:
  /// A burst is a growth by `notifyDelta` nodes within 5 seconds.
  explicit HxNodeWatcher(std::string nodeTypeName, bool debugNodeBursts, int notifyDelta = 30)
      : nodeTypeName_(std::move(nodeTypeName)),
        debugNodeBursts_(debugNodeBursts),
        notifyDelta_(notifyDelta) {}

  /// For constructors of nodes.
  void watchNode(Object* node) {
    if (debugNodeBursts_) note(node);
  }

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
  std::vector<Watched> nodes_;
  int previousCount_ = 0;
  int epoch_ = -1;  // how many reports there have been; none is due before the first node
  HxTimer::Alarm alarm_;
};

}  // namespace talvo
