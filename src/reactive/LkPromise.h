#pragma once

// The object behind the handles of a promise, and what promises and actions have in common. Callers
// use the handles (LkPromises.h).
//
// Promises and actions are linked by demand: a target holds its source, and a source only knows its
// targets. So a chain lives from its consuming end, and what nobody consumes goes.

#include "core/HxCloseSupport.h"
#include "reactive/Resolution.h"

namespace talvo {

class LkPromiseAction;
class PromiseEngine;
class PromiseResolver;

/// What takes its outcome from a promise: another promise, or an action.
class PromiseTarget : public Closeable {
 protected:
  PromiseTarget();
  void unreferenced() noexcept override;

  PromiseEngine& engine_;

 private:
  friend class PromiseEngine;
  friend class LkPromise;
  friend class LkPromiseAction;

  /// The source has resolved, and the target's turn has come.
  virtual void arrive() = 0;
  virtual void failToArrive(const std::string& message) = 0;
  /// Whether it waits with this outcome until somebody wants its own.
  virtual bool canStall(const Outcome&) const noexcept { return false; }
  /// The priority has changed, and there is no source to pass it on to.
  virtual void priorityChanged() {}

  Ref<LkPromise> source_;              // until the target has taken its outcome
  PromiseTarget* previous_ = nullptr;  // among the source's targets, while that waits
  PromiseTarget* next_ = nullptr;
  double priority_;
  const uint64_t sequence_;
  bool isStalled_ = false;
};

class LkPromise : public PromiseTarget {
 public:
  /// What becomes of the source's outcome: it is taken as it is; or transformed, unless it is a
  /// cancel; or only shown.
  enum class Role : uint8_t { follower, transform, observer };
  explicit LkPromise(Role role = Role::follower) noexcept : role_(role) {}
  std::string_view className() const noexcept override { return "LkPromise"; }

  bool isResolved() const noexcept { return isResolved_; }
  /// Raises an Error while unresolved.
  const Outcome& outcome() const;
  double priority() const noexcept { return priority_; }

  // For the handles.

  /// The target takes its outcome from this.
  void leadTo(PromiseTarget& target);
  /// See `usingDoP`. The release gets the outcome of this, after the process has ended.
  Ref<LkPromise> releaseAfter(const Ref<LkPromise>& processed,
                              std::function<Resolution(const Outcome&)> release);
  /// An action that does nothing but want the outcome.
  Ref<LkPromiseAction> wanted();
  /// In debug mode the console tells of promises that were made for nothing.
  void markUsed() noexcept { isUsed_ = true; }

 protected:
  void unreferenced() noexcept override;

 private:
  friend class PromiseEngine;
  friend class PromiseResolver;
  friend class PromiseTarget;

  // For those that have a transform.
  virtual Resolution transform(const Outcome&) { return {}; }
  virtual void dropTransform() {}
  virtual std::string describeTransform() const { return "< unknown >"; }

  void arrive() override;
  void failToArrive(const std::string& message) override;
  bool canStall(const Outcome& outcome) const noexcept override;
  void priorityChanged() override;
  /// What those that wait for this want it for; looks no further once it has found `enough`.
  double highestPriority(double enough) noexcept;

  Role role_;
  bool isResolved_ = false;
  bool isUsed_ = false;
  bool lostTarget_ = false;  // one that went unclosed, and may have wanted this the most
  PromiseTarget* firstTarget_ = nullptr;
  PromiseResolver* resolver_ = nullptr;  // while it may still resolve this
  Ref<Closeable> keptResolver_;          // the same, if the promise keeps it
  Outcome outcome_ = Outcome::canceled();
};

namespace detail {

/// A promise with a transform: any callable from an Outcome to a Resolution.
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
