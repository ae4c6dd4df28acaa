/*
 * Keeps a slot for each catalog that a request has named, and routes the requests to the agent in
 * that slot. Starting the sync puts an agent made by `makeAgent` into the slot, stopping puts
 * `idle` back, and a change of user stops all agents and drops the slots. Behaviours follow their
 * slot, so they carry on when the agent is replaced, while syncNowP and the status report use the
 * agent of the moment.
 */
#include "sync/ZuSyncManager.h"

#include "accounts/ZuAccountService.h"
#include "core/LkLogging.h"
#include "runtime/workers/HxRequestDispatcher.h"
#include "transfers/WompaMessages.h"

namespace talvo {

namespace {

using Text = std::string_view;

Log& log() { return LkLogging::log("ZuSyncManager"); }

struct Manager final : ModuleState {
  explicit Manager(Universe& universe) {
    universe.addTerminateHandler([this] { setUser({}); });
  }
  // Only drops references. The agents are closed by the terminate handler, through setUser without
  // a user.
  void releaseObjects() override {
    currentUser = nullptr;
    slots.clear();
    user = nullptr;
    idle = nullptr;
    makeAgent = nullptr;
  }

  /// The catalog's agent, or `idle` if it has none.
  Variable<Ref<SyncAgent>>& slot(Text catalogId) {
    // A mere query makes a slot too, so a behaviour requested before the sync starts turns to the
    // agent once there is one. The returned reference stays valid when other slots are added,
    // because a std::map doesn't move its entries.
    auto found = slots.find(catalogId);
    if (found == slots.end()) {
      log().debug("Creating new syncAgentB for catalog ID %s", catalogId);
      found = slots.emplace(catalogId, Variable<Ref<SyncAgent>>(idle)).first;
    }
    return found->second;
  }
  Ref<SyncAgent> agentOf(Text catalogId) {
    return Parameter<Ref<SyncAgent>>::read(slot(catalogId)->valueNow());
  }

  void start(Text catalogId) {
    // A second start keeps the running agent, which would otherwise be replaced without being
    // closed.
    if (agentOf(catalogId) != idle) return;
    if (!user) throw Error("startSync: nobody is signed in");
    const Ref<SyncAgent> agent = makeAgent(std::string(catalogId), user);
    log().debug("Creating %s for catalog %s", agent->className(), catalogId);
    slot(catalogId).set(agent);
  }
  void stop(Text catalogId) {
    Ref<SyncAgent> agent = agentOf(catalogId);
    if (agent == idle) return;
    log().debug("Closing %s for catalog %s", agent->className(), catalogId);
    // The slot changes first, so that behaviours go over to `idle` before the agent closes. The
    // local reference keeps the agent alive until then.
    slot(catalogId).set(idle);
    agent->close();
  }

  /// Closes all agents if the user has changed. Behaviours that were requested for the previous
  /// user's catalogs stay open, and report that these catalogs aren't syncing.
  void setUser(const std::optional<Ref<ZuUser>>& now) {
    // Compared before lastUserId is overwritten. If u1 is signed in and a new object for u1
    // arrives, it replaces `user`, but the agents go on. A sign-out has no `now`, so it counts as
    // a change.
    const bool isSame = now && (*now)->id() == lastUserId;
    user = now.value_or(nullptr);
    if (user) lastUserId = user->id();
    if (isSame) return;
    if (!slots.empty()) log().debug("Closing all existing sync agents due to user ID change");
    while (!slots.empty()) {
      // The key belongs to the slot, so the slot can be erased only after stop() has used it.
      stop(slots.begin()->first);
      slots.erase(slots.begin());
    }
  }

  ZuSyncManager::AgentMaker makeAgent;
  // Means "no agent" and is recognised by identity, not by its class.
  Ref<SyncAgent> idle;
  Ref<ZuUser> user;
  std::string lastUserId;  // also after a sign-out
  Behavior<std::optional<Ref<ZuUser>>> currentUser;
  std::map<std::string, Variable<Ref<SyncAgent>>, std::less<>> slots;
};

Manager& manager() { return Universe::current().state<Manager>(); }

Text checkedId(const Value& catalogId, const char* message) {
  if (!catalogId.isText()) throw Error(std::string(message) + ": catalogId was not a string");
  return catalogId.text();
}

/// Answers a request with the behaviour of the catalog's agent, also when another agent takes over.
template <class... T>
void answerWith(const Ask<Behavior<T...>(Text)>& message, Behavior<T...> (SyncAgent::*method)()) {
  HxRequestDispatcher::onMessage(message, [method](Text catalogId) {
    return manager().slot(catalogId)->mapSwitchB(
        [method](const Ref<SyncAgent>& agent) { return ((*agent).*method)(); });
  });
}

}  // namespace

void ZuSyncManager::installMessageHandlers(AgentMaker makeAgent, const Ref<SyncAgent>& idle) {
  using namespace WompaMessages;
  using HxRequestDispatcher::onMessage;
  using HxRequestDispatcher::onMessageNoCancel;

  // Both have to be set before the subscription and the handlers below, which lead to slot() and
  // start().
  manager().makeAgent = std::move(makeAgent);
  manager().idle = idle;
  manager().currentUser = ZuAccountService::currentUserB();
  manager().currentUser->onDataB([](std::optional<Ref<ZuUser>> user) { manager().setUser(user); });

  onMessageNoCancel(startSync, [](const Value& catalogId) {
    manager().start(checkedId(catalogId, startSync.name));
  });
  onMessageNoCancel(stopSync, [](const Value& catalogId) {
    manager().stop(checkedId(catalogId, stopSync.name));
  });
  // True from the start of the sync until it is stopped or the user changes, whatever the agent is
  // doing.
  onMessage(syncEnabledB, [](Text catalogId) {
    return manager().slot(catalogId)->mapB(
        [](const Ref<SyncAgent>& agent) { return agent != manager().idle; });
  });
  onMessage(syncNowP, [](const Value& catalogId) {
    return manager().agentOf(checkedId(catalogId, syncNowP.name))->syncNowP();
  });
  onMessage(DEBUG_statusReport, [](Text catalogId, Text assetId) {
    return manager().agentOf(catalogId)->DEBUG_statusReport(assetId);
  });
  answerWith(isUploadingToZuB, &SyncAgent::isUploadingToZuB);
  answerWith(isDownloadingFromZuB, &SyncAgent::isDownloadingFromZuB);
  answerWith(downloadingFromZuProgressB, &SyncAgent::downloadingFromZuProgressB);
  answerWith(hasDownloadedSuccessfullyB, &SyncAgent::hasDownloadedSuccessfullyB);
  answerWith(uploadErrorB, &SyncAgent::uploadErrorB);
  answerWith(downloadErrorB, &SyncAgent::downloadErrorB);
  answerWith(existsOnZuB, &SyncAgent::existsOnZuB);
  answerWith(storeLinkB, &SyncAgent::storeLinkB);
  answerWith(accessErrorB, &SyncAgent::accessErrorB);
  answerWith(serviceAvailableB, &SyncAgent::serviceAvailableB);
}

}  // namespace talvo
