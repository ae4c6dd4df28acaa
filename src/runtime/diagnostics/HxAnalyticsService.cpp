#include "runtime/diagnostics/HxAnalyticsService.h"

#include "core/HxArguments.h"
#include "core/Universe.h"
#include "runtime/diagnostics/HxAnalyticsServiceImp.h"
#include "runtime/diagnostics/HxLogger.h"
#include "runtime/workers/HxWorkerThread.h"

namespace talvo::HxAnalyticsService {

namespace {

class Client final : public ModuleState {
 public:
  static Client& current() { return Universe::current().state<Client>(); }

  Running<void> request(Asked<void> message) {
    if (!worker_) return Outcome::canceled();  // the thread is ending
    return worker_->requestP(std::move(message))->runUntilDoneP(pool_.get());
  }
  void endFeed(std::string_view key) {
    auto found = feeds_.find(key);
    if (found == feeds_.end()) return;
    Behavior feed = std::move(found->second);
    feeds_.erase(found);
    feed->close();
  }
  void addFeed(std::string_view key, AnyBehavior feed) {
    feeds_.insert_or_assign(std::string(key), std::move(feed));
  }

  void releaseObjects() override {
    feeds_.clear();
    worker_ = nullptr;
    pool_ = nullptr;
  }

 private:
  Ref<HxWorkerThread> worker_ = make<HxWorkerThread>("HxAnalyticsServiceImp");
  Ref<Closeable> pool_ = LkPromises::makeRunUntilDonePool();
  std::map<std::string, AnyBehavior, std::less<>> feeds_;  // what feeds the app-state data, by key
};

void warn(std::string_view text) { HxLogger::get("HxAnalyticsService")->warn(text); }

Running<void> store(std::string_view key, const Value& value) {
  return Client::current().request(HxAnalyticsServiceImp::storeAppStateData(key, value));
}

}  // namespace

Running<void> initP(const Table& options) {
  return Client::current().request(HxAnalyticsServiceImp::init(options));
}

Running<void> send(const Value& record) {
  if (record.isText()) {
    warn("Ignoring old style API call to HxAnalyticsService.send");
    return Outcome::data(Value());
  }
  HxArguments::check(record, {"table"});
  return Client::current().request(HxAnalyticsServiceImp::send(record.table()));
}

Running<void> enableTracking(const Value& enable) {
  return Client::current().request(HxAnalyticsServiceImp::enableTracking(enable));
}

Running<void> storeAppStateData(std::string_view key, const Value& value) {
  Client::current().endFeed(key);
  return store(key, value);
}

Running<void> storeAppStateDataB(std::string_view key, const AnyBehavior& value) {
  Promise<void> first = storeAppStateData(key, value->valueNow());
  Behavior feed = value->relayB();
  feed->onDataB([key = std::string(key)](const Value& now) { store(key, now); });
  Client::current().addFeed(key, feed);
  return first;
}

AnyPromise sendAnalyticsP(const AnyPromise& promise, const Table& recordsByStatus) {
  return promise->observeP([recordsByStatus](const Outcome& outcome) {
    const Value& record = recordsByStatus[outcome.isCanceled() ? "canceled" : outcome.status()];
    if (record.isTrue()) send(record);
  });
}

void sendFromNative(Args values) {
  if (values[0].isTable()) {
    send(values[0]);
  } else {
    warn("Ignoring old-style call to sendAnalyticsEvent (native)");
  }
}

}  // namespace talvo::HxAnalyticsService
