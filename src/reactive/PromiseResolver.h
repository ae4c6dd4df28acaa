#pragma once

// The producing end of a promise, for objects that work on demand: derive from PromiseResolver,
// link it to a promise, and resolve that once.
//
//   class Download final : public PromiseResolver {
//     void startResolution(double priority) override { ... }  // and later resolvePromise(...)
//   };
//   return LkPromises::promiseForResolverP(make<Download>(url),
//                                          {.retained = true, .closeTarget = true});
//
// Closing a resolver cancels a promise that still waits. For results that come from elsewhere
// `LkPromises::promiseP` gives a plain promise with a resolver to call.

#include "reactive/LkPromise.h"

namespace talvo {

class PromiseResolver : public Closeable {
 public:
  /// Somebody wants the outcome this much; called again whenever the priority changes.
  virtual void startResolution(double priority) { (void)priority; }
  /// Nobody wants it any longer.
  virtual void stopResolution() { close(); }

  /// Settles the promise, or makes it follow another, then closes this. Raises an Error when that
  /// is no longer possible, and for a promise that would wait for itself.
  void resolvePromise(Resolution resolution);
  /// False once the promise has resolved, has gone, or this has closed.
  bool canResolvePromise() const noexcept;

 protected:
  /// Raises an Error for a resolution that the promise can't have.
  void check(const Resolution& resolution) const;
  void beginClosing() override;
  void unreferenced() noexcept override;

 private:
  friend class PromiseEngine;
  friend class LkPromise;
  void recalculate();
  void stop();
  /// Neither knows the other any more; gives the promise.
  Ref<LkPromise> disconnect();

  LkPromise* promise_ = nullptr;
  double startedWith_ = 0;
  bool isStarted_ = false;
  bool wasLinked_ = false;
  bool closesWithPromise_ = false;
};

/// The plain resolver: whoever has the result calls it.
class LkPromiseResolver final : public PromiseResolver {
 public:
  explicit LkPromiseResolver(bool obeysStop) : obeysStop_(obeysStop) {}
  std::string_view className() const noexcept override { return "LkPromiseResolver"; }
  /// Settles the promise if it can still be; raises an Error when called twice.
  void resolve(Resolution resolution);
  void stopResolution() override;

 private:
  bool obeysStop_;
  bool wasCalled_ = false;
};

}  // namespace talvo
