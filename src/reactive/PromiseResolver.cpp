#include "reactive/PromiseResolver.h"

#include "reactive/PromiseEngine.h"

namespace talvo {

Ref<LkPromise> PromiseEngine::forResolver(Ref<PromiseResolver> resolver,
                                          LkPromises::ResolverLink link) {
  require(bool(resolver), "No resolver");
  require(!resolver->wasLinked_, "Resolver is already connected to promise");
  auto promise = make<LkPromise>();
  resolver->wasLinked_ = true;
  resolver->closesWithPromise_ = link.closeTarget;
  resolver->promise_ = promise.get();
  promise->resolver_ = resolver.get();
  if (link.retained) promise->keptResolver_ = std::move(resolver);
  return promise;
}

void PromiseResolver::check(const Resolution& resolution) const {
  if (promise_) PromiseEngine::check(*promise_, resolution);
}

void PromiseResolver::resolvePromise(Resolution resolution) {
  require(wasLinked_ && !hasBeenOrWillBeClosed(),
          "No promise source for resolver. Already resolved or type error?");
  check(resolution);
  Ref<PromiseResolver> alive(this);
  if (const Ref<LkPromise> promise = disconnect()) {
    PromiseEngine& engine = PromiseEngine::current();
    engine.resolve(*promise, std::move(resolution), Outcome::canceled());
    engine.drain();
    if (!closesWithPromise_) stop();
  }
  close();
}

bool PromiseResolver::canResolvePromise() const noexcept {
  return promise_ && !promise_->isResolved() && !hasBeenOrWillBeClosed();
}

Ref<LkPromise> PromiseResolver::disconnect() {
  Ref<LkPromise> promise(std::exchange(promise_, nullptr));
  if (promise) promise->resolver_ = nullptr;
  return promise;
}

void PromiseResolver::beginClosing() {
  isStarted_ = false;
  if (const Ref<LkPromise> promise = disconnect(); promise && !promise->isResolved())
    PromiseEngine::current().cancel(*promise);
}

void PromiseResolver::unreferenced() noexcept {
  if (promise_ && !outlivesItsReferences()) {
    PromiseEngine::current().cancelWhenIdle(promise_);
    promise_->resolver_ = nullptr;
    promise_ = nullptr;
  }
  Closeable::unreferenced();
}

void PromiseResolver::recalculate() {
  const double priority = promise_->priority();
  if (priority < LkPromises::kResolutionThreshold) {
    stop();
  } else if (!isStarted_ || startedWith_ != priority) {
    isStarted_ = true;
    startedWith_ = priority;
    Ref<PromiseResolver> alive(this);
    try {
      startResolution(priority);
    } catch (...) {  // the promise can still be started again or resolved otherwise
    }
  }
}

void PromiseResolver::stop() {
  if (hasBeenOrWillBeClosed() || !std::exchange(isStarted_, false)) return;
  Ref<PromiseResolver> alive(this);
  try {
    stopResolution();
  } catch (...) {
    close();
  }
}

void LkPromiseResolver::resolve(Resolution resolution) {
  require(!wasCalled_, "Promise has already been resolved.");
  check(resolution);
  wasCalled_ = true;
  if (canResolvePromise()) resolvePromise(std::move(resolution));
  close();
}

void LkPromiseResolver::stopResolution() {
  if (obeysStop_) close();
}

}  // namespace talvo
