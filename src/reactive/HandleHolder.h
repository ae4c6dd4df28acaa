#pragma once

// Holds node handles inside the node graph, so that nodes which only refer to one another don't
// live for ever.
//
// A handle (Event or Behavior) keeps its node alive. But a handle that is stored in another node,
// for example captured by its callable, has a *holder*, and only counts while the holder's node is
// alive itself:
//
//   a variable of your code ──handle──▶ node A ◀──handle with a holder── node B
//                                          └────handle with a holder──────▲
//
// Here your variable keeps A alive, and A keeps B alive. When you drop the variable, both are
// destroyed, although each still has a handle of the other, and nobody closed them.
//
// A class that stores callables which may capture handles needs a holder for each of them:
//
//   template <class F>
//   explicit Action(F f) : callable_(holder_, std::move(f)) {}
//   ...
//   holder_.belongTo(object);  // the object destroys the callable when it is destroyed itself
//
//   HandleHolder holder_;
//   HeldCallable<F> callable_;
//
// Handles that are hidden more deeply, such as in a captured container or std::function, have no
// holder, and always keep their node alive.

#include <utility>

#include "core/Ref.h"

namespace talvo {

class GraphNode;

/// Holds the handles that are stored in one callable, one value or the members of a node.
class HandleHolder {
 public:
  HandleHolder() noexcept = default;
  HandleHolder(const HandleHolder&) = delete;
  HandleHolder& operator=(const HandleHolder&) = delete;

  /// Sets the object that this holder is part of. If it isn't a node, or none was set, the holder's
  /// handles always keep their nodes alive.
  void belongTo(const Object* object);
  /// Returns the node that this holder is part of; null if there is none or it no longer exists.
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
