/*
 * Turns messages into calls on the purge agents and the file locks. Requests to purge everything
 * share one queue: purgeAll adds a catalog, purgeNext turns its agent to the task, and finish goes
 * on to the next catalog once the agent's promise has resolved. So they run one after the other,
 * and isPurging is true for the waiting catalogs, too.
 */
#include "media/HxZuPurgeAgentManager.h"

#include "accounts/ZuAccountService.h"
#include "core/Contains.h"
#include "core/LkLogging.h"
#include "media/AgentSlots.h"
#include "media/HxZuPurgeAgent.h"
#include "runtime/workers/HxRequestDispatcher.h"
#include "transfers/FileLocks.h"
#include "transfers/WompaMessages.h"
#include "util/LkPrefs.h"

namespace talvo {

namespace {

using Text = std::string_view;

Log& log() { return LkLogging::log("HxZuPurgeAgentLog"); }

// Is false without a current user, so finish then stops the agent.
bool isCurrentCatalog(const std::string& catalogId) {
  const auto user = ZuAccountService::getCurrentUserId();
  return user && LkPrefs::get("CurrentCatalogFor" + *user) == catalogId;
}

using Agents = AgentSlots<HxZuPurgeAgent>;

struct Manager final : ModuleState {
  static Manager& current() { return Universe::current().state<Manager>(); }
  void releaseObjects() override {
    isPurging.clear();
    queue.clear();
  }

  // Creates the flag as false on first use, so a catalog can be watched before anybody purges it.
  // The reference stays valid when other catalogs are added to the map.
  Variable<bool>& purgingFlag(Text catalogId) {
    return isPurging.try_emplace(std::string(catalogId), false).first->second;
  }
  void purgeAll(Text catalogId) {
    log().debug("Adding a purge all request for catalog %s", catalogId);
    queue.emplace_back(catalogId);
    purgingFlag(catalogId).set(true);
    if (!isBusy) purgeNext();
  }
  /// Purges the next catalog in the queue.
  void purgeNext() {
    isBusy = !queue.empty();
    if (!isBusy) return;
    const std::string catalogId = queue.front();
    queue.pop_front();
    log().debug("Purging all eligible originals/previews for catalog %s", catalogId);
    const Ref<HxZuPurgeAgent> agent = Agents::current().start(catalogId);
    // Must come before purgeFinishedP, which otherwise resolves at once.
    agent->setPurgeAllEnabled();
    agent->purgeFinishedP()
        ->whenResolvedDo([this, catalogId](const Outcome& outcome) { finish(catalogId, outcome); })
        ->runUntilDone();
  }
  // A failure is only printed, and the queue goes on.
  void finish(const std::string& catalogId, const Outcome& outcome) {
    if (!outcome.isData())
      Universe::current().process().print(" Purge all failed for catalog" + catalogId);
    log().debug("Completed a purge all for catalog %s", catalogId);
    // If a catalog is requested again during its purge, the first finish leaves the flag true and
    // the second clears it.
    if (!contains(queue, catalogId)) purgingFlag(catalogId).set(false);
    // Must come before purgeNext, which may start an agent for the same catalog; stopping later
    // would close that one.
    if (!isCurrentCatalog(catalogId)) Agents::current().stop(catalogId);
    purgeNext();
  }

  std::map<std::string, Variable<bool>, std::less<>> isPurging;
  std::deque<std::string> queue;
  bool isBusy = false;
};

}  // namespace

void HxZuPurgeAgentManager::installMessageHandlers() {
  using namespace WompaMessages;
  using HxRequestDispatcher::onMessage;
  using HxRequestDispatcher::onMessageNoCancel;

  onMessageNoCancel(startPurgeAgent, [](Text catalogId) { Agents::current().start(catalogId); });
  onMessageNoCancel(stopPurgeAgent, [](Text catalogId) { Agents::current().stop(catalogId); });
  // Tells whether the catalog has an agent, not whether everything is being purged.
  onMessage(purgeEnabledB, [](Text catalogId) { return Agents::current().isRunningB(catalogId); });
  onMessageNoCancel(purgeAllEligible,
                    [](Text catalogId) { Manager::current().purgeAll(catalogId); });
  onMessage(isNowOrWillBePurgingB, [](Text catalogId) -> Behavior<bool> {
    return Manager::current().purgingFlag(catalogId)->relayB();
  });
  installFileLocks();
}

void HxZuPurgeAgentManager::installFileLocks() {
  using namespace WompaMessages;
  using HxRequestDispatcher::onMessageNoCancel;
  // The catalog isn't used, as a lock is identified by path and lock ID. HxZuFileLock takes a
  // result of false to mean that the file no longer exists.
  onMessageNoCancel(lockFileAtPath, [](Text, const std::string& path, Text lockId) {
    return FileLocks::current().lock(path, lockId);
  });
  onMessageNoCancel(unlockFileAtPath, [](Text, const std::string& path, Text lockId) {
    FileLocks::current().unlock(path, lockId);
  });
}

}  // namespace talvo
