#pragma once

// Stores a value in a node. If the value is or contains other nodes (a behaviour's value is often
// another behaviour, or a table of them), these belong to the node that stores the value, like the
// handles in its callables (see HandleOwner.h).

#include "reactive/LkRPackedValues.h"
#include "reactive/NodeGraph.h"

namespace talvo {

class KeptValue {
 public:
  KeptValue(const HandleOwner& owner, Packed value) : owner_(owner) { set(std::move(value)); }
  ~KeptValue() { clear(); }
  KeptValue(const KeptValue&) = delete;
  KeptValue& operator=(const KeptValue&) = delete;

  /// Returns the value for reading. The reference is valid until the value changes.
  const Packed& peek() const noexcept { return value_; }
  /// Returns a copy of the value that can be given to other code.
  Packed get() const { return holdsNodes_ ? copy() : value_; }
  void set(Packed value) {
    if (holdsNodes_) disownNodes();
    value_ = std::move(value);
    if (value_.mayHoldNodes()) ownNodes();
  }
  void clear() noexcept {
    if (holdsNodes_) disownNodes();
    value_ = {};
  }

 private:
  Packed copy() const;
  void ownNodes();
  void disownNodes() noexcept;

  const HandleOwner& owner_;
  Packed value_;
  bool holdsNodes_ = false;
};

}  // namespace talvo
