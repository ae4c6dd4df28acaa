/*
 * Passes settings and purge requests to a worker thread, and offers the worker's answers as
 * `Behavior` values that callers can follow. The worker handle, the shared answers and the pending
 * purges live in one `Client`, which is state of the current universe. The choice of a catalog for
 * auto-import bypasses the worker: it is read and written in `LkPrefs`, under a key for each user.
 */
#include "sync/Wompa.h"

#include <set>

#include "core/WeakCache.h"
#include "runtime/workers/HxWorkerThread.h"
#include "transfers/WompaMessages.h"
#include "util/LkPrefs.h"

namespace talvo {

namespace {

struct Client final : ModuleState {
  static Client& current() { return Universe::current().state<Client>(); }
  // Functions that reach the worker must not be called after this, as they use the pointer
  // unchecked.
  void releaseObjects() override { worker = nullptr; }

  /// Sends a request to the worker and follows its answers. Equal requests share one.
  template <class R>
  Behavior<Value> answerB(const Asked<R>& message) {
    // Only the first argument enters the key, so messages that differ in a later one would share
    // an answer.
    const std::string key = message.name.name + message.values[0].toText();
    return Behavior<Value>(
        answers.get(key, [&] { return worker->requestB(message.name, message.values, {Value()}); })
            ->relayB(/*autoClose=*/true));
  }

  Ref<HxWorkerThread> worker = make<HxWorkerThread>(WompaMessages::kWorker);
  WeakCache<AnyBehavior> answers;
  std::set<std::string, std::less<>> purgesAskedFor;  // catalogs, until answered
};

std::string autoImportKey(std::string_view userId) {
  return "AutoImportCatalogId" + std::string(userId);
}

}  // namespace

void Wompa::setZuAutoSyncEnabled(bool isEnabled) {
  Client::current()
      .worker->requestP(WompaMessages::setZuAutoSyncEnabled(isEnabled))
      ->runUntilDone();
}
Behavior<Value> Wompa::getZuAutoSyncEnabledB() {
  const auto [message, values] = WompaMessages::getZuAutoSyncEnabled();
  return Behavior<Value>(Client::current().worker->requestB(message, values, {Value()}));
}

void Wompa::setZuDownloadOriginalsEnabled(bool isEnabled) {
  Client::current()
      .worker->requestP(WompaMessages::setZuDownloadOriginalsEnabled(isEnabled))
      ->runUntilDone();
}
Behavior<Value> Wompa::getZuDownloadOriginalsEnabledB() {
  return Client::current().answerB(WompaMessages::getZuDownloadOriginalsEnabled());
}

void Wompa::setAutoImportCatalogForUser(std::string_view userId,
                                        const std::optional<std::string>& catalogId) {
  LkPrefs::set(autoImportKey(userId), catalogId);
}
std::optional<std::string> Wompa::getAutoImportCatalogForUser(std::string_view userId) {
  const Value id = LkPrefs::get(autoImportKey(userId));
  // A value that isn't text counts as no catalog.
  return id.isText() ? std::optional(id.toText()) : std::nullopt;
}
Behavior<Value> Wompa::getAutoImportCatalogForUserB(std::string_view userId) {
  return LkPrefs::prefB(autoImportKey(userId));
}

void Wompa::purgeAllEligible(std::string_view catalogId) {
  Client& client = Client::current();
  // While a purge of this catalog is pending, `emplace` inserts nothing and the repeated call ends
  // here.
  if (!client.purgesAskedFor.emplace(catalogId).second) return;
  client.worker->requestP(WompaMessages::purgeAllEligible(catalogId))
      ->observeP([&client, id = std::string(catalogId)](const Outcome&) {
        // The outcome isn't examined, so a failure also lets the catalog be purged again. The id
        // is a copy because the caller's view may be gone by now.
        client.purgesAskedFor.erase(id);
      })
      ->runUntilDone();
}
Behavior<Value> Wompa::isNowOrWillBePurgingB(std::string_view catalogId) {
  return Client::current().answerB(WompaMessages::isNowOrWillBePurgingB(catalogId));
}

}  // namespace talvo
