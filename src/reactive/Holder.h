#pragma once

// Tells the node graph who owns the handles that a stored callable has captured.
//
// A handle (Event or Behavior) normally keeps its node alive. There is one exception: a handle that
// was captured by a callable which belongs to a node. It only counts as long as that node is alive
// itself. So nodes whose callables refer to one another are destroyed when nothing else uses them,
// even if nobody closes them.
//
// A class that stores callables which may capture handles needs a holder for each of them:
//
//   template <class F>
//   explicit Action(F f) : callable_(holder_, std::move(f)) {}
//   ...
//   holder_.setKeeper(owner);  // from now on the callable is destroyed together with its owner
//
//   Holder holder_;
//   Held<F> callable_;
//
// Handles that are hidden more deeply, such as in a captured container or std::function, always
// keep their node alive.

#include <utility>

#include "core/Ref.h"

namespace talvo {

class GraphNode;

/// Represents the owner of captured handles in the node graph.
class Holder {
 public:
  Holder() noexcept = default;
  Holder(const Holder&) = delete;
  Holder& operator=(const Holder&) = delete;

  /// Sets the object that owns the callable. If it isn't a node, or none was set, the callable's
  /// handles keep their nodes alive.
  void setKeeper(const Object* keeper);
  /// Returns the node that owns the callable; null if there is none or it no longer exists.
  const GraphNode* keeper() const noexcept;

  /// While this object exists, all newly constructed handles belong to the holder.
  class Storing {
   public:
    explicit Storing(Holder& holder) noexcept;
    ~Storing();
    Storing(const Storing&) = delete;

   private:
    Holder* previous_;
  };

 private:
  friend class GraphNode;
  friend class NodeFunction;
  const GraphNode* around_ = nullptr;  // the node that this holder is a member of
  Weak<const Object> keeper_;
};

/// Stores a callable. The handles (Event and Behavior) that it has captured belong to the holder,
/// so they only keep their nodes alive as long as the callable's owner is in use.
template <class F>
class Held {
 public:
  Held(Holder& holder, F callable) : Held(Holder::Storing(holder), std::move(callable)) {}
  F callable;

 private:
  Held(const Holder::Storing&, F&& callable) : callable(std::move(callable)) {}
};

}  // namespace talvo
