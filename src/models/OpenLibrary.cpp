/*
 * Opens a library for a screen model and stops its background work when the last such model
 * closes. openLibrary gets a handle to the shared catalog, switches on sync, purging and automatic
 * import, and merges five behaviours of the catalog into the model's table. Models of one library
 * share a count in the module state, which decides whether a closing model also switches the work
 * off. failOnceClosed is applied to a finished model and puts a check before its events and
 * sub-models.
 */
#include "models/OpenLibrary.h"

#include "accounts/TalZuSetup.h"
#include "accounts/ZuAccountService.h"
#include "catalog/ZuCatCache.h"
#include "catalog/ZuCatCatalog.h"
#include "catalog/ZuCatCollections.h"
#include "catalog/ZuCatSyncStatus.h"
#include "catalog/ZuCatUsers.h"
#include "core/HxTimer.h"
#include "core/LkLogging.h"
#include "models/Combine.h"
#include "models/ImportUnknownOriginals.h"
#include "models/TalAutoImport.h"
#include "models/TalZuImportService.h"
#include "platform/HxPlatformInfo.h"
#include "runtime/HxZString.h"
#include "transfers/WompaMessages.h"
#include "util/LkPrefs.h"
#include "util/LkSystemNotifications.h"

namespace talvo {

namespace {

/// The number of open models for each library. When the last one closes, the library's sync and
/// imports stop.
struct OpenLibraries final : ModuleState {
  OpenLibraries() { TalZuSetup::setupCredentials(); }
  std::map<std::string, int> counts;
};

// The model's value.

/// True during a download, and for half a second afterwards: by then the photos are in the grid.
Behavior<bool> isDownloadingB(Catalog& catalog) {
  constexpr double kUntilShown = 0.5;
  // The lambda keeps hasDownloaded from one value to the next. The input false, true, false gives
  // false, then true, then true for another 0.5 seconds until the timer ends it. A library that
  // opens without a download thus never claims one.
  return ZuCatSyncStatus::isDownloadingFromZuB(catalog)->closingMapSwitchB(
      [hasDownloaded = false](Value isDownloading) mutable -> Behavior<bool> {
        if (isDownloading.isTrue()) hasDownloaded = true;
        // Each change gets a variable of its own. If another download begins within the half
        // second, the late timer sets the old variable, which is no longer shown.
        const Variable<bool> shown(hasDownloaded);
        if (!isDownloading.isTrue() && hasDownloaded)
          HxTimer::afterDelayDo(kUntilShown, [shown] { shown.set(false); });
        return shown;
      });
}

/// "doesNotExist", "noAccess" or "forceUpdate"; absent if the user can open the library.
Behavior<std::optional<std::string>> cantAccessReasonB(Catalog& catalog) {
  const Behavior<Value, Value> access(ZuCatCatalog::canAccessB(catalog));
  // Only an explicit false counts as a refusal. An absent canAccess gives no reason, so the
  // library isn't refused before the answer is known.
  return access->closingMapB(
      [](Value canAccess, Value reason) { return canAccess == false ? reason : Value(); });
}

Behavior<Table> libraryB(const Ref<Catalog>& catalog) {
  struct Source {
    Value catalogName;
    bool isEmpty, isDownloading;
    Value cantAccessReason, users;
  };
  return combineB(
      [](const Source& now) {
        Table shown{{"catalogName", now.catalogName},
                    {"hasAnyAssets", !now.isEmpty || now.isDownloading},
                    {"cantAccessReason", now.cantAccessReason}};
        // The list includes the user, so 3 users give 2. The lower limit of 1 makes an empty list
        // give 0 instead of -1.
        if (now.users.isTable())
          shown.set("sharedUserCount", std::max(1.0, double(now.users.table().length())) - 1);
        return shown;
      },
      {{&Source::catalogName, catalog->nameB()},
       {&Source::isEmpty, ZuCatCollections::catalogIsEmptyB(*catalog)},
       {&Source::isDownloading, isDownloadingB(*catalog)},
       {&Source::cantAccessReason, cantAccessReasonB(*catalog)},
       {&Source::users, ZuCatUsers::catalogUsersB(*catalog)}});
}

// Automatic import. Starts when the library opens, and again whenever there may be new photos.

void enableAutoImport(const Ref<Catalog>& catalog) {
  if (HxPlatformInfo::current().isDesktop) return;
  // Holds a plain pointer, since the catalog's own close action holds the triggers and they hold
  // this function. A Ref here would make the catalog keep itself alive.
  auto begin = [catalog = catalog.get()] {
    TalZuImportService::startAutoImportIfPossible(*catalog);
  };
  begin();
  constexpr double kUntilSettled = 7.5;
  auto choices = TalAutoImport::getAutoImportCatalogForUserB(catalog->zuUserId());
  auto videos = LkPrefs::prefB("autoImport_includeVideos");
  const Behavior<bool> wantsVideos = videos->toBooleanB();
  // Another choice of library, a return to the app, or the wish for videos once it has stayed
  // unchanged for 7.5 seconds. Switching videos off is filtered out, as it adds nothing to import.
  const Event causes[] = {
      choices->mapE([](Value) { return true; }),
      LkSystemNotifications::notificationStreamE("didBecomeActive"),
      (*wantsVideos).calmE(kUntilSettled, /*startsQuiet=*/true)->filterE([](bool wants) {
        return wants;
      })};
  auto triggers = LkReactive::anyE(causes)->onDataE([begin](Value) { begin(); });
  catalog->addCloseAction([=] {
    triggers->close();
    choices->close();
    videos->close();
  });
}

}  // namespace

OpenLibrary openLibrary(const std::string& libraryId) {
  if (!ZuAccountService::getCurrentUserId())
    LkLogging::log("TalLibraryService")
        .error("no current user in TalLibraryService.makeCatalogModel");
  auto handle = make<ZuCatalogService>(libraryId, ZuAccountService::neededUser());
  const Ref<Catalog> catalog = handle->shared();
  Catalog::wompa().requestP(WompaMessages::setZuAutoSyncEnabled(true))->runUntilDone();
  ZuCatSyncStatus::setSyncEnabled(*catalog, true);
  ZuCatCache::setPurgeEnabled(*catalog, true);
  // If the catalog object was open already, it doesn't start the downloads again by itself.
  if (const Value wanted = catalog->downloadOriginalsB()->valueNow(); wanted.isBoolean())
    ZuCatCache::setDownloadOriginalsEnabled(*catalog, wanted.boolean());
  ZuCatUsers::watchCatalogOwnerUserStatus(*catalog);
  enableAutoImport(catalog);
  importUnknownOriginals(catalog);

  auto model = make<HxModel>(libraryB(catalog));
  auto& counts = Universe::current().state<OpenLibraries>().counts;
  counts[libraryId]++;
  model->addCloseAction([=, &counts] {
    // With two models of the same library the count is 2: the first to close leaves 1 and sync
    // goes on, the second leaves 0 and stops it.
    if (--counts[libraryId] == 0) {
      ZuCatCache::setDownloadOriginalsEnabled(*catalog, false);
      ZuCatCache::setPurgeEnabled(*catalog, false);
      ZuCatSyncStatus::setSyncEnabled(*catalog, false);
      TalZuImportService::cancelImports(libraryId);
    }
    handle->close();
  });
  return {model, catalog};
}

void failOnceClosed(HxModel& model, const Ref<Catalog>& catalog) {
  auto check = [catalog] {
    if (catalog->hasBeenOrWillBeClosed())
      throw Error(HxZString::fromZString(
          "$$$/Library/Closed=This library has been closed. Please open it again."));
  };
  for (auto& [name, handler] : model.events)
    handler = EventHandler(handler.usage, [check, handle = handler](Args arguments) {
      check();
      return handle(arguments);
    });
  // A sub-model's own events exist only once it is opened, so they are wrapped then, by recursion.
  // This covers sub-models at any depth.
  for (auto& [name, maker] : model.models)
    maker = ModelMaker(maker.usage, [check, catalog, open = maker](Args arguments) {
      check();
      ModelSource source = open(arguments);
      if (source.model) failOnceClosed(*source.model, catalog);
      return source;
    });
}

}  // namespace talvo
