#pragma once

// The object that the handles of a promise refer to, and the base class that it shares with
// actions. Other code uses the handles (see LkPromises.h).
//
// A promise or action that takes its outcome from a promise is called that promise's target. A
// target keeps its source alive, but a source doesn't keep its targets alive. So a chain of
// promises lives as long as somebody uses its last one.

#include "core/HxCloseSupport.h"
#include "reactive/Resolution.h"

namespace talvo {

class LkPromiseAction;
class PromiseEngine;
class PromiseResolver;

/// Base class of promises and actions, which can take their outcome from a promise.
class PromiseTarget : public Closeable {
 protected:
  PromiseTarget();
  void unreferenced() noexcept override;

  PromiseEngine& engine_;

 private:
  friend class PromiseEngine;
  friend class LkPromise;
  friend class LkPromiseAction;

  /// Called when the source has resolved and it is this target's turn.
  virtual void processOutcome() = 0;
  /// Called when `processOutcome` has thrown an exception.
  virtual void processingFailed(const std::string& message) = 0;
  /// Whether this target doesn't process the outcome until somebody needs its own outcome.
  virtual bool canStall(const Outcome&) const noexcept { return false; }
  /// Called when the priority has changed and there is no unresolved source to pass it on to.
  virtual void priorityChanged() {}

  Ref<LkPromise> source_;              // null after the target has taken the outcome
  PromiseTarget* previous_ = nullptr;  // links of the source's list of targets
  PromiseTarget* next_ = nullptr;
  double priority_;
  const uint64_t sequence_;
  bool isStalled_ = false;
};

class LkPromise : public PromiseTarget {
 public:
  /// What happens to the source's outcome. A follower takes it unchanged. A transform maps it,
  /// unless it is a cancel. An observer looks at it and passes it on unchanged.
  enum class Role : uint8_t { follower, transform, observer };
  explicit LkPromise(Role role = Role::follower) noexcept : role_(role) {}
  std::string_view className() const noexcept override { return "LkPromise"; }

  bool isResolved() const noexcept { return isResolved_; }
  /// Raises an Error if the promise hasn't resolved yet.
  const Outcome& outcome() const;
  double priority() const noexcept { return priority_; }

  // For the handles.

  /// Makes `target` take its outcome from this promise.
  void addTarget(PromiseTarget& target);
  /// Implements `usingDoP`. Calls `release` with this promise's outcome after `processed` has
  /// resolved.
  Ref<LkPromise> releaseAfter(const Ref<LkPromise>& processed,
                              std::function<Resolution(const Outcome&)> release);
  /// Returns an action without a callback. Owning it is a way to request the outcome.
  Ref<LkPromiseAction> actionWithoutCallback();
  /// Marks the promise as used. In debug mode the console reports promises that were created and
  /// never used.
  void markUsed() noexcept { isUsed_ = true; }

 protected:
  void unreferenced() noexcept override;

 private:
  friend class PromiseEngine;
  friend class PromiseResolver;
  friend class PromiseTarget;

  // Overridden by promises with a transform.
  virtual Resolution transform(const Outcome&) { return {}; }
  virtual void dropTransform() {}
  virtual std::string describeTransform() const { return "< unknown >"; }

  void processOutcome() override;
  void processingFailed(const std::string& message) override;
  bool canStall(const Outcome& outcome) const noexcept override;
  void priorityChanged() override;
  /// Returns the highest priority among the targets. Stops searching when it finds one of at least
  /// `enough`.
  double highestPriority(double enough) noexcept;

  Role role_;
  bool isResolved_ = false;
  bool isUsed_ = false;
  bool lostTarget_ = false;  // a target was dropped unclosed; perhaps it had the highest priority
  PromiseTarget* firstTarget_ = nullptr;
  PromiseResolver* resolver_ = nullptr;  // null once it can no longer resolve this promise
  Ref<Closeable> keptResolver_;          // the same resolver, if the promise keeps it alive
  Outcome outcome_ = Outcome::canceled();
};

namespace detail {

/// A promise with a transform, which is any callable that maps an Outcome to a Resolution.
template <class F>
class MappedPromise final : public LkPromise {
 public:
  MappedPromise(Role role, F transform) : LkPromise(role), transform_(std::move(transform)) {}

 private:
  Resolution transform(const Outcome& outcome) override { return (*transform_)(outcome); }
  void dropTransform() override { transform_.reset(); }
  std::string describeTransform() const override {
    return HxDebugTraceback::describeFunction(typeid(F));
  }
  std::optional<F> transform_;
};

}  // namespace detail

}  // namespace talvo
