#pragma once

// Tells the node graph who owns the handles that a stored callable has captured.
//
// A handle (Event or Behavior) normally keeps its node alive. There is one exception: a handle that
// was captured by a callable which belongs to a node. It only counts as long as that node is alive
// itself. So nodes whose callables refer to one another are destroyed when nothing else uses them,
// even if nobody closes them.
//
// A class that stores callables which may capture handles needs a HandleOwner for each of them:
//
//   template <class F>
//   explicit Action(F f) : callable_(handleOwner_, std::move(f)) {}
//   ...
//   handleOwner_.setOwner(owner);  // from now on the callable is destroyed together with its owner
//
//   HandleOwner handleOwner_;
//   OwnedCallable<F> callable_;
//
// Handles that are hidden more deeply, such as in a captured container or std::function, always
// keep their node alive.

#include <utility>

#include "core/Ref.h"

namespace talvo {

class GraphNode;

/// Represents the owner of captured handles in the node graph.
class HandleOwner {
 public:
  HandleOwner() noexcept = default;
  HandleOwner(const HandleOwner&) = delete;
  HandleOwner& operator=(const HandleOwner&) = delete;

  /// Sets the object that owns the callable. If it isn't a node, or none was set, the callable's
  /// handles keep their nodes alive.
  void setOwner(const Object* owner);
  /// Returns the node that owns the callable; null if there is none or it no longer exists.
  const GraphNode* owner() const noexcept;

  /// While this object exists, all newly constructed handles belong to the owner.
  class Scope {
   public:
    explicit Scope(HandleOwner& owner) noexcept;
    ~Scope();
    Scope(const Scope&) = delete;

   private:
    HandleOwner* previous_;
  };

 private:
  friend class GraphNode;
  friend class NodeFunction;
  const GraphNode* node_ = nullptr;  // the node that this object is a member of
  Weak<const Object> owner_;
};

/// Stores a callable. The handles (Event and Behavior) that it has captured belong to the
/// HandleOwner, so they only keep their nodes alive as long as that one's own owner is in use.
template <class F>
class OwnedCallable {
 public:
  OwnedCallable(HandleOwner& owner, F callable)
      : OwnedCallable(HandleOwner::Scope(owner), std::move(callable)) {}
  F callable;

 private:
  OwnedCallable(const HandleOwner::Scope&, F&& callable) : callable(std::move(callable)) {}
};

}  // namespace talvo
