#pragma once

// For objects that produce the outcome of a promise on demand: derive from PromiseResolver, link
// the object to a promise, and resolve that once.
//
//   class Download final : public PromiseResolver {
//     void startResolution(double priority) override { ... }  // and later resolvePromise(...)
//   };
//   return LkPromises::promiseForResolverP(make<Download>(url),
//                                          {.retained = true, .closeTarget = true});
//
// Closing a resolver cancels its promise, if that hasn't resolved yet. If the result comes from
// other code, such as a callback, use `LkPromises::promiseP`, which returns a promise and a simple
// resolver.

#include "reactive/LkPromise.h"

namespace talvo {

class PromiseResolver : public Closeable {
 public:
  /// Called when somebody requests the outcome, and again whenever the priority changes.
  virtual void startResolution(double priority) { (void)priority; }
  /// Called when nobody requests the outcome any more. By default it closes this resolver, which
  /// cancels the promise.
  virtual void stopResolution() { close(); }

  /// Resolves the promise, or makes it follow another promise, and then closes this resolver. If
  /// the promise no longer exists, only closes this resolver. Raises an Error if this resolver has
  /// already closed or was never linked to a promise, or if the promise would wait for itself.
  void resolvePromise(Resolution resolution);
  /// Returns false if the promise has resolved or no longer exists, or if this resolver has closed.
  bool canResolvePromise() const noexcept;

 protected:
  /// Raises an Error if the promise can't be resolved this way, such as with itself.
  void check(const Resolution& resolution) const;
  void beginClosing() override;
  void unreferenced() noexcept override;

 private:
  friend class PromiseEngine;
  friend class LkPromise;
  void recalculate();
  void stop();
  /// Removes the link between this resolver and its promise, and returns the promise.
  Ref<LkPromise> disconnect();

  LkPromise* promise_ = nullptr;
  double startedWith_ = 0;
  bool isStarted_ = false;
  bool wasLinked_ = false;
  bool closesWithPromise_ = false;
};

/// A simple resolver, which `LkPromises::promiseP` creates. The code that gets the result calls
/// `resolve`.
class LkPromiseResolver final : public PromiseResolver {
 public:
  explicit LkPromiseResolver(bool obeysStop) : obeysStop_(obeysStop) {}
  std::string_view className() const noexcept override { return "LkPromiseResolver"; }
  /// Resolves the promise, unless that is no longer possible. Raises an Error if it is called
  /// twice.
  void resolve(Resolution resolution);
  void stopResolution() override;

 private:
  bool obeysStop_;
  bool wasCalled_ = false;
};

}  // namespace talvo
