#pragma once

// Lets nodes refer to one another without keeping one another alive for ever.
//
// A handle (Event or Behavior) normally keeps its node alive. But a handle that is stored in
// another node, for example because that node's callable has captured it, only does so while the
// other node is alive itself:
//
//   your code ──handle──▶ node A ──handle in A's callable──▶ node B
//                           ▲                                   │
//                           └─────handle in B's callable────────┘
//
// Your handle keeps A alive, and A keeps B alive. When you drop your handle, A and B are destroyed
// at the thread's next housekeeping, although nobody has closed them.
//
// For this, the handle has to know where it is stored. A HandleHolder stands for such a place: one
// callable, one value, or the members of a node. A handle gets its holder when it is constructed.
// So a class that stores callables moves each into a HeldCallable, which constructs the captured
// handles anew:
//
//   template <class F>
//   explicit Action(F f) : callable_(holder_, std::move(f)) {}
//   ...
//   holder_.belongTo(node);  // the node that keeps this action
//
//   HandleHolder holder_;  // declared before the callable, so that it is destroyed after it
//   HeldCallable<F> callable_;
//
// Handles in a captured container or std::function aren't constructed anew when that is moved. They
// have no holder, and always keep their node alive.

#include <utility>

#include "core/Ref.h"

namespace talvo {

class GraphNode;

/// A place where node handles are stored. It doesn't contain the handles; they point to it.
class HandleHolder {
 public:
  HandleHolder() noexcept = default;
  HandleHolder(const HandleHolder&) = delete;
  HandleHolder& operator=(const HandleHolder&) = delete;

  /// Sets the object that this place is part of. As long as none is set, and if the object isn't a
  /// node or no longer exists, the handles always keep their nodes alive.
  void belongTo(const Object* object);
  /// Returns the node that this place is part of; null if there is none or it no longer exists.
  const GraphNode* node() const noexcept;

  /// While this object exists, all newly constructed handles have this holder.
  class Scope {
   public:
    explicit Scope(HandleHolder& holder) noexcept;
    ~Scope();
    Scope(const Scope&) = delete;

   private:
    HandleHolder* previous_;
  };

 private:
  friend class GraphNode;
  friend class NodeFunction;
  const GraphNode* node_ = nullptr;  // set if the holder is a member of a node
  Weak<const Object> object_;
};

/// Stores a callable. The handles that the callable has captured get the given holder.
template <class F>
class HeldCallable {
 public:
  HeldCallable(HandleHolder& holder, F callable)
      : HeldCallable(HandleHolder::Scope(holder), std::move(callable)) {}
  F callable;

 private:
  HeldCallable(const HandleHolder::Scope&, F&& callable) : callable(std::move(callable)) {}
};

}  // namespace talvo
