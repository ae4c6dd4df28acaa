#pragma once

// Stores a value in a node. The value may be or contain other nodes: a behaviour's value is often
// another behaviour, or a table of them. The node that stores the value only keeps these alive
// while it is alive itself, as with the handles in its callables (see HandleHolder.h).

#include "reactive/LkRPackedValues.h"
#include "reactive/NodeGraph.h"

namespace talvo {

class KeptValue {
 public:
  KeptValue(const HandleHolder& holder, Packed value) : holder_(holder) { set(std::move(value)); }
  ~KeptValue() { clear(); }
  KeptValue(const KeptValue&) = delete;
  KeptValue& operator=(const KeptValue&) = delete;

  /// Returns the value for reading. The reference is valid until the value changes.
  const Packed& peek() const noexcept { return value_; }
  /// Returns a copy of the value that can be given to other code.
  Packed get() const { return holdsNodes_ ? copy() : value_; }
  void set(Packed value) {
    if (holdsNodes_) releaseNodes();
    value_ = std::move(value);
    if (value_.mayHoldNodes()) holdNodes();
  }
  void clear() noexcept {
    if (holdsNodes_) releaseNodes();
    value_ = {};
  }

 private:
  Packed copy() const;
  void holdNodes();
  void releaseNodes() noexcept;

  const HandleHolder& holder_;
  Packed value_;
  bool holdsNodes_ = false;
};

}  // namespace talvo
