#include "catalog/ZuCatCatalog.h"

#include <charconv>

#include "accounts/ServiceError.h"
#include "catalog/LiveQuery.h"
#include "catalog/ZuCatHelperFns.h"
#include "catalog/ZuCatSyncStatus.h"
#include "catalog/ZuCatUsers.h"
#include "catalog/ZuCatalogIndexDefinitions.h"
#include "catalog/ZuCatalogList.h"
#include "core/LkTableUtils.h"
#include "docstore/slots/HxDocStore.h"
#include "runtime/cache/LkDataCache.h"
#include "transfers/WompaMessages.h"
#include "util/LkFileUtils.h"
#include "util/LkPathUtils.h"

namespace talvo {

namespace {

struct State {
  Behavior<bool, std::optional<std::string>> canAccess;
  bool isDeleting = false;
};

/// Returns the service's error code, which is a number or the text of one.
std::optional<int> codeOf(const Value& error) {
  if (error.isNumber()) return static_cast<int>(error.number());
  int code = 0;
  if (!error.isText() ||
      std::from_chars(error.text().begin(), error.text().end(), code).ec != std::errc())
    return std::nullopt;
  return code;
}

Values mergeResults(const Value& reachable, const Value& syncEnabled, const Value& hasDownloaded,
                    const Value& exists, const Value& accessError, const Value& hasBeenDeleted,
                    const Value& localAccessError, const Value& isStranger) {
  Log& log = LkLogging::log("ZuCatalogService :: canAccessB");
  log.info(
      "mergeResultsB: reachable = %s, syncEnabled = %s, hasDownloaded = %s, exists = %s, accessError = %s, hasBeenDeleted = %s localAccessError = %s",
      reachable, syncEnabled, hasDownloaded, exists, accessError, hasBeenDeleted, localAccessError);
  if (hasBeenDeleted.isTrue()) return {false, "doesNotExist"};
  if (isStranger.isTrue()) {
    log.info("access denied :: the catalog is here only for other users of this device");
    return {false, "noAccess"};
  }
  if (reachable == "unreachable") return {true};
  // Errors of this thread's own requests count even if sync is switched off.
  const auto local = codeOf(localAccessError);
  if (const char* reason = ZuCatCatalog::denialBy(local)) {
    log.info("access denied :: local access error: got 403 with %s on catalog from Zu", *local);
    return {false, reason};
  }
  if (!syncEnabled.isTrue()) {
    log.info("access granted :: sync not enabled");
    return {true};
  }
  if (exists == false) {
    log.info("access denied :: got 404 on catalog from Zu");
    return {false, "doesNotExist"};
  }
  const auto remote = codeOf(accessError);
  if (const char* reason = ZuCatCatalog::denialBy(remote)) {
    log.info("access denied :: got 403 with %s on catalog from Zu", *remote);
    return {false, reason};
  }
  if (!hasDownloaded.isTrue() && !remote) log.info("access granted :: haven't synced yet");
  return {true};
}

/// True if the catalog is on this device only for other users: its list of users, as last synced
/// here, doesn't have this one.
Behavior<bool> isStrangerB(Catalog& catalog) {
  // The documents are closed once the catalog has been deleted from this device.
  if (catalog.docStore().hasBeenOrWillBeClosed())
    return Behavior<bool>(LkReactive::constantB({false}));
  auto isMissingIn = [id = catalog.zuUserId()](const Value& users) {
    return users.isTable() && std::ranges::none_of(users.table().items(), [&](const Value& user) {
             return LkTableUtils::derefOpt(user, "_id") == id;
           });
  };
  return ZuCatUsers::catalogUsersB(catalog)->skipErrorsB()->mapB(isMissingIn);
}

/// Moves a folder to the trash. Ignores errors: files that stay behind take up room, but do no
/// harm.
void trash(const std::string& folder) { (void)LkFileUtils::moveToTrash(folder); }

Promise<void> deleteP(Catalog& catalog) {
  const std::string& id = catalog.getCatalogId();
  // Opens the stores again, because the catalog may close meanwhile: together with its screens, or
  // when the user signs out.
  const DocumentStore::Opened documents = DocumentStore::open(id);
  const Ref<HxIndexStore> index = ZuCatalogIndexDefinitions::indexOver(documents);
  const Ref<LkDataCache> previews = documents.store->dataCache();
  // If no screen shows the library, its index has only just started, and hasn't opened the
  // documents yet. This query makes it do so now. Later it would create them again after they have
  // been deleted.
  if (!catalog.isShared() || catalog.hasBeenOrWillBeClosed())
    (void)co_await settled(index->queryP("SELECT 1"));
  // If the library is opened again from now on, it gets new stores, which wait until these have
  // closed.
  documents.store->retire();
  index->retire();
  previews->retire();
  // If the catalog is opened again, it gets its name and owner from the user's list, which only
  // passes on data that the user's documents don't have.
  ZuCatalogList::forgetCatalogP(catalog.zuUserId(), id);

  // First stops the agents that write into the stores and folders. All are told at once: a moment
  // later, there may be new agents, for the library that was opened again.
  const Ref<HxWorkerThread> wompa(&catalog.wompa());
  std::vector<Promise<void>> ends{wompa->requestP(WompaMessages::stopSync(id))};
  if (!documents.slots) {
    ends.push_back(wompa->requestP(WompaMessages::stopOriginalsAgent(id)));
    ends.push_back(wompa->requestP(WompaMessages::stopPurgeAgent(id)));
  }
  for (const Promise<void>& end : ends) end->runUntilDone();
  for (const Promise<void>& end : ends) co_await end;

  co_await index->haltAndDeleteP();
  co_await previews->haltAndDeleteP();
  if (!documents.slots) co_await documents.store->halt();
  trash(LkPathUtils::parent(catalog.originalsFolderDocuments()));
  trash(LkPathUtils::parent(catalog.originalsFolderCaches()));
  trash(LkPathUtils::child(LkPathUtils::getStandardFilePath("caches"), id));

  // The stores close last: new ones wait for this, and then create the folders again.
  index->close();
  catalog.indexStore().close();
  documents.store->close();
  catalog.docStore().close();
  if (documents.slots) {
    documents.slots->close();
    catalog.docStoreHx()->close();
  }
}

}  // namespace

Behavior<bool, std::optional<std::string>> ZuCatCatalog::canAccessB(Catalog& catalog) {
  Behavior<bool, std::optional<std::string>>& shared = catalog.state<State>().canAccess;
  if (HxCloseSupport::hasBeenOrWillBeClosed(shared.get())) {
    const std::string& id = catalog.getCatalogId();
    HxWorkerThread& wompa = catalog.wompa();
    const Behavior<Value> ownError = catalog.accessErrorB()->relayB();
    // From the next sync on, only the sync's error counts: it ends when there is access again.
    ownError->onDataB([&catalog](const Value& error) {
      if (error.isTrue())
        ZuCatSyncStatus::syncNowP(catalog)
            ->whenResolvedDo([&catalog](const Outcome& synced) {
              if (synced.isData()) catalog.accessErrorB().set(false);
            })
            ->attachTo(&catalog);
    });
    shared = closingCallB<bool, std::optional<std::string>>(
        &mergeResults,
        {catalog.zuHostIsReachableB()->relayB(), ZuCatSyncStatus::syncEnabledB(catalog),
         ZuCatHelperFns::hasDownloadedSuccessfullyB(id),
         wompa.requestB(WompaMessages::existsOnZuB(id), {true}),
         wompa.requestB(WompaMessages::accessErrorB(id), {false}), catalog.hasBeenDeletedB(),
         ownError, isStrangerB(catalog)});
  }
  return shared->relayB(/*autoClose=*/true);
}

const char* ZuCatCatalog::denialBy(std::optional<int> errorCode) {
  if (errorCode == ServiceError::kForceUpdate) return "forceUpdate";
  return errorCode == ServiceError::kNoAccess ? "noAccess" : nullptr;
}

Running<void> ZuCatCatalog::deleteLocalCatalogAndAssetsP(Catalog& catalog) {
  if (std::exchange(catalog.state<State>().isDeleting, true)) {
    LkLogging::log("ZuCatalogService")
        .warn("Received duplicate call to deleteLocalCatalogAndAssetsP from %s", ":traceback:");
    return Promise<void>(LkPromises::canceledPromiseP());
  }
  catalog.setHasBeenDeleted();
  return deleteP(catalog);
}

}  // namespace talvo
