#include "reactive/LkPromises.h"

#include "reactive/PromiseEngine.h"

namespace talvo {

// Callbacks.

Handlers&& Handlers::on(std::string_view status, Ref<LkPromise> promise) && {
  promise->markUsed();
  byStatus_.emplace_back(status,
                         [promise = std::move(promise)](const Outcome&) { return promise; });
  return std::move(*this);
}

Resolution Handlers::operator()(const Outcome& outcome) const {
  std::string_view status = outcome.isCanceled() ? "canceled" : outcome.status();
  for (auto& [handled, callback] : byStatus_)
    if (handled == status) return callback(outcome);
  return {};
}

detail::Following::Following(Ref<LkPromise> promise) : promise(std::move(promise)) {
  this->promise->markUsed();
}

Resolution detail::Printing::operator()(const Outcome& outcome) const {
  PromiseEngine::current().print(outcome.isCanceled()
                                     ? "Canceled promise: " + name
                                     : "Resolved promise: " + name + " " + outcome.toText());
  return {};
}

void detail::closeResource(const Value& resource) {
  if (auto* closeable = resource.as<Closeable>()) closeable->close();
}

Ref<LkPromise> LkPromise::releaseAfter(const Ref<LkPromise>& processed,
                                       std::function<Resolution(const Outcome&)> release) {
  // The release step starts as soon as the process has an outcome, even if nobody requests the
  // result.
  auto released = std::make_shared<AnyPromise>();
  AnyPromise observed = AnyPromise(processed)->observeP(
      [resource = AnyPromise(this), release = std::move(release), released](const Outcome&) {
        *released = resource->mapP(release);
        (*released)->runUntilDone();
      });
  observed->whenResolvedDo([] {})->setPriority(LkPromises::kVeryLowPriority)->runUntilDone();
  return observed->waitForP([released](const Outcome&) { return *released; });
}

// The module's functions.

namespace {

class RunUntilDonePool final : public Closeable {
 public:
  std::string_view className() const noexcept override { return "LkPromisesRunUntilDonePool"; }
};

}  // namespace

Closeable* PromiseEngine::defaultPool() {
  if (!defaultPool_) defaultPool_ = make<RunUntilDonePool>();
  return defaultPool_.get();
}

namespace LkPromises {

AnyPromise resolvedPromiseP(Outcome outcome) { return PromiseEngine::resolved(std::move(outcome)); }

AnyPromise canceledPromiseP() { return resolvedPromiseP(Outcome::canceled()); }

PromiseAndResolver promiseP(bool obeysStop) {
  auto resolver = make<LkPromiseResolver>(obeysStop);
  AnyPromise promise = promiseForResolverP(resolver, {.retained = false, .closeTarget = obeysStop});
  return {std::move(promise), std::move(resolver)};
}

AnyPromise promiseForResolverP(Ref<PromiseResolver> resolver, ResolverLink link) {
  return PromiseEngine::forResolver(std::move(resolver), link);
}

Ref<Closeable> makeRunUntilDonePool() { return make<RunUntilDonePool>(); }

bool runUntilDoneIsEmpty(const std::function<void(std::string_view)>& report) {
  PromiseEngine& engine = PromiseEngine::current();
  if (engine.defaultPool()->keptCount() == 0) return true;
  if (report && engine.debug())
    report("Unexpected entry in the run until done pool: " + engine.describeOldestPooled());
  return false;
}

size_t DEBUG_getLimboCount() { return PromiseEngine::current().limboCount(); }

}  // namespace LkPromises

detail::LimboSuspension::LimboSuspension() noexcept { ++PromiseEngine::current().limboSuspensions; }
detail::LimboSuspension::~LimboSuspension() { --PromiseEngine::current().limboSuspensions; }

}  // namespace talvo
