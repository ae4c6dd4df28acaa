#pragma once

// A packed value that a node keeps. The value may be, or contain, other nodes (a behaviour's value
// often is a behaviour, or a table of some); these then belong to the node, as the handles in its
// callables do.

#include "reactive/LkRPackedValues.h"
#include "reactive/NodeGraph.h"

namespace talvo {

class KeptValue {
 public:
  KeptValue(const Holder& holder, Packed value) : holder_(holder) { set(std::move(value)); }
  ~KeptValue() { clear(); }
  KeptValue(const KeptValue&) = delete;
  KeptValue& operator=(const KeptValue&) = delete;

  /// To look at, until the next change.
  const Packed& look() const noexcept { return value_; }
  /// To hand out.
  Packed get() const { return holdsNodes_ ? copy() : value_; }
  void set(Packed value) {
    if (holdsNodes_) giveUpNodes();
    value_ = std::move(value);
    if (value_.mayHoldNodes()) takeNodes();
  }
  void clear() noexcept {
    if (holdsNodes_) giveUpNodes();
    value_ = {};
  }

 private:
  Packed copy() const;
  void takeNodes();
  void giveUpNodes() noexcept;

  const Holder& holder_;
  Packed value_;
  bool holdsNodes_ = false;
};

}  // namespace talvo
