#pragma once

// Who keeps the nodes that a stored callable refers to.
//
// A handle of a node (Event, Behavior) holds its node from outside wherever the handle lies, with
// one exception: in a callable that lives and dies with a node, it is a link of the node graph. So
// nodes that only refer to one another go, though none of them is ever closed.
//
// Whoever stores callables that may capture handles keeps a holder beside each:
//
//   template <class F>
//   explicit Action(F f) : callable_(holder_, std::move(f)) {}
//   ...
//   holder_.setKeeper(owner);  // from now on the callable lives and dies with its owner
//
//   Holder holder_;
//   Held<F> callable_;
//
// Handles hidden deeper, in a captured container or std::function, still hold from outside.

#include <utility>

#include "core/Ref.h"

namespace talvo {

class GraphNode;

class Holder {
 public:
  Holder() noexcept = default;
  Holder(const Holder&) = delete;
  Holder& operator=(const Holder&) = delete;

  /// The object that the callable lives and dies with. Unless that is a node, the callable's
  /// handles hold from outside, as they do at first.
  void setKeeper(const Object* keeper);
  /// Null once it has gone.
  const GraphNode* keeper() const noexcept;

  /// Handles constructed while this exists belong to the holder.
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
  const GraphNode* around_ = nullptr;  // the node that this is a part of
  Weak<const Object> keeper_;
};

/// A callable whose captured handles belong to a holder.
template <class F>
class Held {
 public:
  Held(Holder& holder, F callable) : Held(Holder::Storing(holder), std::move(callable)) {}
  F callable;

 private:
  Held(const Holder::Storing&, F&& callable) : callable(std::move(callable)) {}
};

}  // namespace talvo
