/*
 * Supplies ZuSyncManager with agents for the slot store. An Agent joins the document store of a
 * catalog, its index and a peer for the service, and leaves the syncing itself to an HxSyncAgent.
 * Idle holds the fixed answers, both as the base class of Agent and for catalogs without an agent.
 */
#include "sync/slots/HxZuSyncManager.h"

#include "accounts/ZuCatalogUrls.h"
#include "docstore/slots/HxSyncAgent.h"
#include "indexstore/HxIndexStore.h"
#include "sync/slots/HxZuSyncPeer.h"
#include "transfers/slots/HxZuSyncStatus.h"

namespace talvo {

namespace {

/// The answers that are the same with and without an agent. This class itself answers for catalogs
/// that have no agent.
class Idle : public SyncAgent {
 public:
  Behavior<Value, Value> downloadingFromZuProgressB() override { return constantB(1); }
  Behavior<bool> hasDownloadedSuccessfullyB() override { return constantB(true); }
};

class Agent final : public Idle {
 public:
  // The sync starts last, when all parts exist and the close targets are registered.
  Agent(const std::string& catalogId, const Ref<ZuUser>& user)
      : peer_(make<HxZuSyncPeer>(HxZuCatalog(ZuCatalogUrls::baseServerUrl(), catalogId, user))),
        store_(HxDocStore::ofCatalog(catalogId)),
        agent_(make<HxSyncAgent>(store_, peer_, "zu")),
        index_(make<HxIndexStore>(store_, "ZuCatalogIndexDefinitions")) {
    addCloseTarget(index_);
    addCloseTarget(store_);  // closing the store closes the agent
    mustClose();
    agent_->startAutomaticSync();
  }
  std::string_view className() const noexcept override { return "Zu sync agent"; }

  // A count of 0 gives false and a count of 3 gives true. Anything but a number gives an absent
  // value, as the answer isn't known yet.
  Behavior<Value> isUploadingToZuB() override {
    return HxZuSyncStatus::countEditsToBeUploadedB(*index_)->closingMapB(
        [](const Value& count) { return count.isNumber() ? Value(count.number() > 0) : Value(); });
  }
  std::string DEBUG_statusReport(std::string_view) override {
    return "(no status report for this photo)";
  }
  Promise<Value, Value> syncNowP() override {
    return Promise<Value, Value>(AnyPromise(agent_->syncUntilDoneP()));
  }

 private:
  // The order matters: members are initialised as declared here, and agent_ and index_ are made
  // from the ones before them.
  const Ref<HxZuSyncPeer> peer_;
  const Ref<HxDocStore> store_;
  const Ref<HxSyncAgent> agent_;
  const Ref<HxIndexStore> index_;
};

}  // namespace

void HxZuSyncManager::installMessageHandlers() {
  ZuSyncManager::installMessageHandlers(
      [](const std::string& catalogId, const Ref<ZuUser>& user) {
        return make<Agent>(catalogId, user);
      },
      make<Idle>());
}

}  // namespace talvo
