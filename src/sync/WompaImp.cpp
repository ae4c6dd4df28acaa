/*
 * Installs the request handlers of the sync worker once the registry runs that worker's module.
 * Requests then end in one of three places: the settings in LkPrefs, a single upload with stores
 * of its own, or the sync, purge and originals managers that are installed here. A capability
 * decides which set of managers serves the app. The handlers for auto-sync and for the photo bin
 * share one ScreenState per Universe, so whatever one request sets there the next one sees.
 */
#include "sync/WompaImp.h"

#include "accounts/ZuAccountService.h"
#include "media/HxZuPurgeAgentManager.h"
#include "media/ZuOriginalsAgent.h"
#include "media/ZuOriginalsRecovery.h"
#include "platform/HxPlatformInfo.h"
#include "runtime/HxCapabilities.h"
#include "runtime/workers/HxRequestDispatcher.h"
#include "sync/ZuCentralSyncAgent.h"
#include "sync/slots/HxZuSyncManager.h"
#include "transfers/WompaMessages.h"
#include "transfers/ZuCentralUploadTask.h"
#include "util/LkPrefs.h"

namespace talvo {

namespace {

constexpr const char* kAutoSync = "ZuAutoSyncEnabled";
constexpr const char* kDownloadOriginals = "DownloadOriginals";

/// What the worker keeps for the screens.
struct ScreenState final : ModuleState {
  static ScreenState& current() { return Universe::current().state<ScreenState>(); }
  ScreenState() {
    // Whoever signs in next must not see the bin of the user before, so each value of the user
    // behaviour empties it.
    userId->onDataB([this](const std::optional<std::string>&) { photoBin->set(Table()); });
  }
  void releaseObjects() override {
    // The callback in the constructor writes to the photo bin, so the behaviour that calls it is
    // let go first.
    userId = nullptr;
    photoBin.reset();
  }

  // Only a stored false switches this off. A device on which nothing was ever stored counts as
  // enabled.
  bool isAutoSyncEnabled = LkPrefs::get(kAutoSync) != false;
  std::optional<Variable<Table>> photoBin{Table()};  // of whoever is signed in
  Behavior<std::optional<std::string>> userId = ZuAccountService::currentUserIdB();
};

Promise<void> uploadOneP(const Table& upload) {
  auto textOf = [&](const char* key) { return std::string(upload[key].text()); };
  auto store = make<ZuDocStore>(textOf("catalogId"));
  auto index = make<HxIndexStore>(store, "ZuCatalogIndexDefinitions");
  return ZuCentralUploadTask::uploadP(
             {.docStore = store,
              .indexStore = index,
              .docType = textOf("docType"),
              .docId = textOf("docId"),
              .uploadStatus = textOf("uploadStatus"),
              .zuUser = ZuUser::make(textOf("zuUserId")),
              .catalogUrl = textOf("catalogUrl"),
              .recoveryEffortOriginalP = ZuOriginalsRecovery::recoveryEffortOriginalP})
      ->observeP([store, index](const Outcome&) {
        // Capturing both stores keeps them alive until the upload has its outcome. The index was
        // made on top of the document store, so it closes first.
        index->close();
        store->close();
      });
}

void serve() {
  using namespace WompaMessages;
  using HxRequestDispatcher::onMessage;
  using HxRequestDispatcher::onMessageNoCancel;

  // With this capability the app gets no handlers for purging, only the file locks, and none for
  // originals.
  if (HxCapabilities::getCapability("ZuDocStore.disable")) {
    HxZuSyncManager::installMessageHandlers();
    HxZuPurgeAgentManager::installFileLocks();
  } else {
    ZuSyncManager::installMessageHandlers(
        [](const std::string& catalogId, const Ref<ZuUser>& user) {
          return make<ZuCentralSyncAgent>(catalogId, user);
        });
    HxZuPurgeAgentManager::installMessageHandlers();
    ZuOriginalsAgentManager::installMessageHandlers();
  }

  // Stores a default only where there is no value yet, so a choice made earlier survives a
  // restart. Later reads then find true on a Mac and false elsewhere.
  if (LkPrefs::get(kDownloadOriginals).isAbsent())
    LkPrefs::set(kDownloadOriginals, HxPlatformInfo::current().isMac);
  onMessageNoCancel(setZuDownloadOriginalsEnabled,
                    [](bool isEnabled) { LkPrefs::set(kDownloadOriginals, isEnabled); });
  onMessage(getZuDownloadOriginalsEnabled, [] { return LkPrefs::prefB(kDownloadOriginals); });
  onMessageNoCancel(setZuAutoSyncEnabled, [](bool isEnabled) {
    // The getter below answers from this copy and not from LkPrefs, so both have to change
    // together.
    ScreenState::current().isAutoSyncEnabled = isEnabled;
    LkPrefs::set(kAutoSync, isEnabled);
  });
  // Answers with a plain bool, so whoever asked before a change keeps the old value. The downloads
  // setting above is answered with a behaviour that follows the preference.
  onMessage(getZuAutoSyncEnabled, [] { return ScreenState::current().isAutoSyncEnabled; });
  onMessage(uploadP, [](const Table& upload) { return uploadOneP(upload); });
  onMessage(photoBinContentsE,
            []() -> Behavior<Table> { return (*ScreenState::current().photoBin)->relayB(); });
  onMessageNoCancel(setPhotoBinContents, [](const Value& contents) {
    ScreenState::current().photoBin->set(contents.tableOrEmpty());
  });
}

}  // namespace

void WompaImp::addTo(ModuleRegistry& registry) {
  registry.add(WompaMessages::kWorker, [](Module&) { serve(); });
}

}  // namespace talvo
