/*
 * Downloads missing originals of a catalog one after the other into the folder for documents.
 * nextPhotoB watches the index and yields the next photo, start begins its download unless one is
 * running, and finish either goes on or sets the photo aside. Photos set aside are in failed_,
 * which the query leaves out. So a failure changes failed_, that changes the query's answer, and
 * the new answer starts the next download. AgentSlots holds the running agents, which messages
 * start and stop.
 */
#include "media/ZuOriginalsAgent.h"

#include "catalog/ZuCatPhotoInfo.h"
#include "core/LkLogging.h"
#include "docstore/overlay/OverlayDatabase.h"
#include "media/AgentSlots.h"
#include "media/HxZuPurgeSettings.h"
#include "media/OriginalFiles.h"
#include "media/ZuCatOriginals.h"
#include "reactive/LkReactiveTimer.h"
#include "runtime/cache/LkDataCache.h"
#include "runtime/diagnostics/HxDiagnosticLog.h"
#include "runtime/workers/HxRequestDispatcher.h"
#include "transfers/WompaMessages.h"
#include "transfers/ZuCatalogUploadStatus.h"
#include "util/LkDate.h"

namespace talvo {

namespace {

// With more than this many entries in the index queue, the index may still change a lot, so
// downloads wait.
constexpr int64_t kLongQueue = 50;
constexpr double kCalmIndex = 10;  // seconds
constexpr double kStartDelay = 12;
constexpr double kRetry = 30;

Log& log() { return LkLogging::log("ZuOriginalsAgent"); }

// TEMP_ids holds the photos that failed. Originals that the service didn't have come last, so they
// don't hold up the others, and docId settles the order of photos with equal dates.
constexpr const char* kNext = R"(
    SELECT photoId FROM missingOriginals
    WHERE docId NOT IN ( SELECT docId FROM TEMP_ids )
    ORDER BY missingInZu, captureDate, docId
    LIMIT 1)";

using Agents = AgentSlots<ZuOriginalsAgent>;

/// Whether the original is in the caches folder. Then it's moved from there, and not downloaded
/// again.
bool isInCaches(const Table& photo, const OriginalKind& kind) {
  return kind.record.isInCacheFolder.in(photo).value_or(false) && existingFileOf(photo, kind);
}

// Brings the base original first and then the latest one, if that is a different file. Either is
// moved if it is in the caches folder, and otherwise requested from ZuCatOriginals.
Promise<Value> fetchP(Catalog& catalog, std::string photoId) {
  const Ref<DocumentStore> documents(&catalog.docStore());
  // This is checked before each photo. The error takes the same way as a failed download, so the
  // agent tries again later by itself.
  if (co_await HxZuPurgeSettings::freeSpaceP(documents->dataCache()) <
      HxZuPurgeSettings::minimumFreeSpace()) {
    log().warn("Not downloading anything: Low on disk space!");
    co_return Outcome::error("ZuOriginalsAgent: Out of space");
  }
  log().info("Will download original for photo ID %s", photoId);
  const Table before = co_await ZuCatPhotoInfo::photoInfoP(catalog, photoId);
  if (isInCaches(before, kBaseOriginal)) {
    co_await moveOriginalP(documents, catalog.indexStore(), before, kBaseOriginal,
                           OriginalsPlace::documents);
  } else {
    co_await ZuCatOriginals::baseOriginalDataPathP(catalog, photoId).pathP;
  }
  // The document is read again, since the step before may have changed its path and validity.
  const Table photo = co_await ZuCatPhotoInfo::photoInfoP(catalog, photoId);
  // A valid base original is the latest one as well, so nothing is left to fetch.
  if (ZuCatalogUploadStatus::assetOriginalIsValid(photo)) co_return true;
  if (!ZuCatalogUploadStatus::assetLatestOriginalIsValid(photo) ||
      !isInCaches(photo, kLatestOriginal))
    co_return ZuCatOriginals::originalDataPathP(catalog, photoId).pathP;
  co_await moveOriginalP(documents, catalog.indexStore(), photo, kLatestOriginal,
                         OriginalsPlace::documents);
  co_return true;
}

}  // namespace

ZuOriginalsAgent::ZuOriginalsAgent(std::string_view catalogId, std::string_view userId)
    : catalog_(Catalog::openDirectly(catalogId, ZuUser::make(userId))),
      nextPhoto_(nextPhotoB()),
      startDelay_(HxTimer::alarmAfter(kStartDelay, [this] {
        nextPhoto_->onDataB([this](Value photoId) {
          // False means that no photo is left besides those that failed. Emptying the list lets
          // them have another turn. If the list is empty already, nothing is missing, and setting
          // it again would only repeat the query.
          if (photoId == false && !failed_->valueNow().table().empty()) failed_.set(Table());
          start(photoId);
        });
      })) {
  log().info("Starting originals agent for catalog %s", catalogId);
  catalog_->addCloseTarget(this);  // when the user signs out
  HxDiagnosticLog::addLogProvider(this, [this] {
    Table errors;
    for (const Table& error : recentErrors_) errors.append(error);
    return LogSection{
        .name = "Download Originals Agent",
        .id = "ZuOriginalsAgent-" + catalog_->getCatalogId(),
        .weight = 650,
        .body = Table{{"catalogId", catalog_->getCatalogId()},
                      {"dataCachePath", catalog_->docStore().dataCache()->pathP()},
                      {"photoToDownload", nextPhoto_},
                      {"recentErrors", errors},
                      {"sizeOfDownloadQueue",
                       catalog_->indexStore()
                           .queryP("SELECT count( photoId ) FROM missingOriginals")
                           ->mapDataP([](const Rows& rows) { return rows[0].integer(0); })}}};
  });
}

// The timers are cancelled before the catalog closes, since their functions use the agent and its
// query.
void ZuOriginalsAgent::onClose() {
  startDelay_.cancel();
  retry_.cancel();
  fetching_.clear();
  nextPhoto_->close();
  catalog_->close();
}

// Yields the id of a photo to download, false if the query finds none, or an absent value while
// the agent has to wait or the query has no rows to offer yet.
Behavior<Value> ZuOriginalsAgent::nextPhotoB() const {
  // After documents were lost, or the app has moved, most originals are still here. They are given
  // back to their photos first (StrayOriginals.h).
  const Behavior<bool> isBusy(LkReactive::callB(
      [](Value size, Value unknown) {
        const bool areBeingGivenBack = unknown.isTrue() && !unknown.isTable();
        // An unknown queue size counts as busy. For the unknown originals, only a true value that
        // isn't a table makes the agent wait.
        return !size.isNumber() || size.number() > kLongQueue || areBeingGivenBack;
      },
      {catalog_->sizeOfIndexQueueB(),
       catalog_->docStore().localStateB(OverlayDatabase::kUnknownOriginals)}));
  // Each time the index stops being busy, the wait of 10 seconds starts anew, so a short pause in
  // the sync doesn't start a download.
  auto mustWait = isBusy->mapSwitchB([](bool isBusy) {
    return isBusy ? Behavior<bool>(LkReactive::constantB({true}))
                  : LkReactiveTimer::trueThenFalseB(kCalmIndex);
  });
  auto nextButB = [catalog = catalog_](const Table& failed) {
    return catalog->indexStore()
        .queryB(kNext, {}, {.calm = 2, .tempIds = failed})
        ->mapB([](Value answer) -> Value {
          if (!Parameter<Rows>::fits(answer)) return {};
          const Rows rows = Parameter<Rows>::read(answer);
          return rows.empty() ? Value(false) : rows[0].value(0);
        });
  };
  return mustWait
      ->mapSwitchB([nextButB, failed = failed_](bool mustWait) {
        // A change of failed_ runs the query again with the new list.
        return mustWait ? Behavior<Value>(LkReactive::constantB()) : failed->mapSwitchB(nextButB);
      })
      ->mapB([](Value photoId) {
        log().info("photoToDownloadB updated to %s", photoId);
        return photoId;
      });
}

// An id that arrives during a download is dropped here. finish makes up for that by looking at the
// current value of nextPhoto_.
void ZuOriginalsAgent::start(const Value& photoId) {
  if (hasBeenOrWillBeClosed() || !photoId.isText()) return;
  if (fetching_.get()) {
    log().info("skipping startNewDownload because there's a download in progress");
    return;
  }
  const std::string id = photoId.toText();
  downloadOriginalP(id)
      ->whenResolvedDo([this, id](const Outcome& outcome) { finish(id, outcome); })
      ->attachTo(this, fetching_);
}

Promise<Value> ZuOriginalsAgent::downloadOriginalP(std::string_view photoId) const {
  return fetchP(*catalog_, std::string(photoId));
}

void ZuOriginalsAgent::finish(const std::string& photoId, const Outcome& outcome) {
  if (outcome.isData()) {
    log().info("downloadOriginalP finished with message %s", outcome[0]);
    // If the value is still this photo, the index hasn't caught up with the download yet. Starting
    // now would fetch the same photo again, and the next change of the value calls start anyway.
    if (nextPhoto_->valueNow() != photoId) start(nextPhoto_->valueNow());
    return;
  }
  log().error("downloadOriginalP failed with status %s and message %s", outcome.status(),
              outcome.message());
  recordError(photoId, outcome.message());
  // The failed photo stays next in line for 30 seconds, which also spaces out attempts when every
  // download fails. If A fails and B is missing too, the list then becomes A and the query yields
  // B. Once only A is left, the query yields false, the list is emptied and A is tried again.
  retry_ = HxTimer::alarmAfter(kRetry, [this, photoId] {
    Table failed = failed_->valueNow().table().copy();
    failed.append(photoId);
    failed_.set(failed);
  });
}

void ZuOriginalsAgent::recordError(const std::string& photoId, const std::string& message) {
  constexpr size_t kMost = 10;
  // The oldest error makes room, so the diagnostic log shows at most the last ten.
  if (recentErrors_.size() == kMost) recentErrors_.pop_front();
  Table record = recentErrors_.emplace_back(
      Table{{"error", message}, {"time", LkDate::timeInIso8601Format()}, {"photoId", photoId}});
  // The error is in the list before the photo's document has been read, and stays there if reading
  // fails.
  ZuCatPhotoInfo::photoInfoP(*catalog_, photoId)
      ->whenResolvedDo([record](const Outcome& photo) {
        Table updated = record;
        if (photo.isData()) updated.set("docValue", photo[0]);
      })
      ->attachTo(this);
}

void ZuOriginalsAgentManager::installMessageHandlers() {
  using namespace WompaMessages;
  // The handlers look up the current slots when a message arrives, not when they are installed.
  HxRequestDispatcher::onMessageNoCancel(startOriginalsAgent,
                                         [](std::string_view catalogId, std::string_view userId) {
                                           Agents::current().start(catalogId, userId);
                                         });
  HxRequestDispatcher::onMessageNoCancel(
      stopOriginalsAgent, [](std::string_view catalogId) { Agents::current().stop(catalogId); });
  HxRequestDispatcher::onMessage(originalsEnabledB, [](std::string_view catalogId) {
    return Agents::current().isRunningB(catalogId);
  });
}

}  // namespace talvo
