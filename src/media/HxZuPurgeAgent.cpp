#include "media/HxZuPurgeAgent.h"

#include "accounts/ZuAccountService.h"
#include "core/LkLogging.h"
#include "media/HxZuPurgeSettings.h"
#include "media/OriginalFiles.h"
#include "media/StrayOriginals.h"
#include "runtime/cache/LkDataCache.h"
#include "transfers/AppFolders.h"
#include "transfers/FileLocks.h"
#include "transfers/ZuCatalogUploadStatus.h"
#include "util/LkFileUtils.h"
#include "util/LkPrefs.h"

namespace talvo {

namespace {

using Text = std::string_view;

constexpr double kFirstSession = 20;  // seconds
constexpr double kImmediately = 0.01;

Log& log() { return LkLogging::log("HxZuPurgeAgent"); }
Log& lockLog() { return LkLogging::log("HxZuPurgeAgent :: filePath lock"); }
Log& timerLog() { return LkLogging::log("HxZuPurgeAgent :: timer"); }

bool keepsOriginals() { return LkPrefs::get("DownloadOriginals") == true; }

/// Returns the kind of original that a row of `cacheReferences` is about, or null if the row is
/// about a rendition.
const OriginalKind* originalKind(std::string_view renditionName) {
  for (const OriginalKind* kind : {&kBaseOriginal, &kLatestOriginal})
    if (renditionName == kind->name) return kind;
  return nullptr;
}

/// Whether the service has the photo's original of this kind or, if `original` is null, the photo's
/// preview.
bool isOnService(const Table& photo, const OriginalKind* original) {
  if (original == &kLatestOriginal) return true;  // it came from there
  return original ? AssetPicture::isOriginalSent(photo)
                  : AssetPicture::kPreview.isReplaceable(photo);
}

std::string victimsSql(bool purgesAll) {
  std::string sql =
      "SELECT docId, renditionName, md5, size FROM cacheReferences WHERE hasUploaded"
      " AND docId NOT IN ( SELECT docId FROM TEMP_ids )";
  sql += keepsOriginals() ? " AND renditionName == 'preview'"
                          : " AND renditionName NOT IN ( 'thumbnail', 'thumbnail2x' )";
  if (purgesAll) return sql + " LIMIT 100";
  return sql +
         " AND epoch < ( SELECT max( epoch ) FROM cacheReferences ) ORDER BY epoch, size DESC "
         "LIMIT 10";
}

/// Finds another photo, or another rendition, that uses the same file.
constexpr const char* kOtherUsesSql = R"(
  SELECT docId FROM cacheReferences
  WHERE md5 == ? AND ( docId != ? OR renditionName != ? )
  LIMIT 1)";

constexpr const char* kReferencesSql = R"(
  SELECT md5, docId FROM nonOriginalsCacheReferences
  WHERE md5 > ? AND md5 <= ?)";

constexpr const char* kMovableSql = R"(
  SELECT photoId, originalFilePath, latestOriginalFilePath
  FROM currentOriginalsInDocuments
  WHERE docId NOT IN ( SELECT docId FROM TEMP_ids )
  LIMIT 10)";

}  // namespace

HxZuPurgeAgent::HxZuPurgeAgent(std::string_view catalogId)
    : catalogId_(catalogId),
      documents_(make<ZuDocStore>(catalogId)),
      index_(make<HxIndexStore>(documents_, "ZuCatalogIndexDefinitions")),
      cache_(documents_->dataCache()) {
  log().debug("Creating HxZuPurgeAgent for catalog %s", catalogId_);
  schedulePurgeSession(kFirstSession);
}

void HxZuPurgeAgent::onClose() {
  log().debug("Closing HxZuPurgeAgent for catalog %s", catalogId_);
  nextSession_.cancel();
  session_.clear();
  endPurgeAll(Outcome::error("The purge agent has closed"));
  index_->close();
  documents_->close();
}

// Sessions.

void HxZuPurgeAgent::schedulePurgeSession(double delay) {
  if (hasBeenOrWillBeClosed() || std::exchange(isScheduled_, true)) return;
  timerLog().debug("delay timer for purgeCacheForCatalogP launched :: waiting %s seconds", delay);
  nextSession_ = HxTimer::alarmAfter(delay, [this] {
    timerLog().debug("delay timer for purgeCacheForCatalogP fired");
    sessionP()
        ->whenResolvedDo([this](const Outcome& outcome) { endSession(outcome); })
        ->suppressCloseLogging()
        ->attachTo(this, session_);
  });
}

Promise<void> HxZuPurgeAgent::sessionP() {
  purged_ = 0;
  return purgeForSpaceP()
      ->mapDataP([this] { return compareCacheP(); })
      ->mapDataP([this] { return moveToCachesP(); })
      ->mapDataP([this] { return removeStraysP(); });
}

void HxZuPurgeAgent::endSession(const Outcome& outcome) {
  if (!outcome.isData()) {
    log().error("purgeCacheForCatalog failed with status %s and message %s", outcome.status(),
                outcome.message());
    endPurgeAll(Outcome::error(outcome.message()));
  }
  isScheduled_ = false;
  schedulePurgeSession(purgingAll_ && purged_ > 0 ? kImmediately : kPause);
}

void HxZuPurgeAgent::setPurgeAllEnabled() {
  if (purgingAll_) return;
  auto [promise, resolver] = LkPromises::promiseP();
  purgingAll_ = resolver;
  purgeFinished_ = Promise<void>(promise);
  stuck_ = Table();
  schedulePurgeSession(kImmediately);
}

void HxZuPurgeAgent::setPurgeAllDisabled() { endPurgeAll(Outcome::data(true)); }

Promise<void> HxZuPurgeAgent::purgeFinishedP() const {
  return purgingAll_ ? purgeFinished_ : Promise<void>(Outcome::data(true));
}

void HxZuPurgeAgent::endPurgeAll(const Outcome& outcome) {
  if (auto resolver = std::exchange(purgingAll_, nullptr)) resolver->resolve(outcome);
  purgeFinished_ = nullptr;
}

// Freeing disk space.

Promise<void> HxZuPurgeAgent::purgeForSpaceP() {
  // The data cache doesn't return the disk space of deleted entries before this call. On a full
  // disk the call fails: then originals have to be deleted first.
  (void)co_await settled(cache_->vacuum());
  const double free = co_await HxZuPurgeSettings::freeSpaceP(cache_);
  const bool purgesAll = purgingAll_.get();
  double spaceNeeded = static_cast<double>(HxZuPurgeSettings::purgeThreshold());
  if (!purgesAll) spaceNeeded -= free;
  if (spaceNeeded <= 0) co_return;
  const Rows victims = co_await index_->queryP(victimsSql(purgesAll), {}, stuck_);
  log().info("potentialVictimsP returned with status = data victims = %s", victims.size());
  if (victims.empty()) {
    endPurgeAll(stuck_.empty() ? Outcome::data(true)
                               : Outcome::error("Some files couldn't be deleted"));
    stuck_ = Table();
  }
  co_await confirmP(victims);
  co_await purgeVictimsInListP(victims, spaceNeeded);
}

Promise<void> HxZuPurgeAgent::purgeVictimsInListP(Rows victims, double spaceNeeded) {
  // A file that can't be deleted doesn't keep the session from deleting others. If none can be
  // deleted, the session fails.
  size_t failures = 0;
  for (auto [photoId, renditionName, key, size] : victims.as<Text, Text, Text, double>()) {
    if (spaceNeeded <= 0 && !purgingAll_) co_return;
    const Outcome purged = co_await settled(
        purgeP(std::string(photoId), std::string(renditionName), std::string(key)));
    if (purged.isData()) {
      if (purged[0].isTrue()) spaceNeeded -= size;
      continue;
    }
    log().warn("%s of photo %s can't be purged: %s", renditionName, photoId, purged.message());
    stuck_.append(photoId);
    if (++failures == victims.size()) co_await purged;
  }
}

Promise<void> HxZuPurgeAgent::confirmP(Rows victims) {
  constexpr double kMostRequests = 10;  // at the same time
  confirmed_.clear();
  Table originals;
  for (auto [photoId, renditionName, path, size] : victims.as<Text, Text, Text, double>())
    if (originalKind(renditionName))
      originals.append(Table{{"photoId", photoId}, {"kind", renditionName}, {"path", path}});
  co_await LkPromises::allP([this](const Table& original) { return confirmOriginalP(original); },
                            originals, kMostRequests);
}

Promise<void> HxZuPurgeAgent::confirmOriginalP(Table original) {
  const auto userId = ZuAccountService::getCurrentUserId();
  const Outcome photo =
      co_await settled(documents_->docValueOnceP(Document::kAsset, original["photoId"].text()));
  if (!userId || !photo.isData()) co_return;
  const Outcome isThere =
      co_await settled(isOnServiceNowP(ZuUser::make(*userId), documents_, photo[0].tableOrEmpty(),
                                       originalKind(original["kind"].text())));
  if (isThere.isData() && isThere[0].isTrue()) confirmed_.insert(original["path"].toText());
}

Promise<bool> HxZuPurgeAgent::purgeP(std::string photoId, std::string renditionName,
                                     std::string key) {
  const OriginalKind* original = originalKind(renditionName);
  std::shared_ptr<void> claim;
  if (original && !(claim = FileLocks::current().claim(key))) {
    lockLog().warn("Not purging %s for photo %s (path %s) due to file lock", renditionName, photoId,
                   key);
    co_return false;
  }
  if (original && !confirmed_.contains(key))
    co_await Outcome::error("The service doesn't confirm that it has it");
  purged_++;
  // Copies of a photo may share a file.
  const Rows others = co_await index_->queryP(kOtherUsesSql, {key, photoId, renditionName});
  const auto [document, state] = co_await documents_->docValueOnceP(Document::kAsset, photoId);
  const Table photo = document.tableOrEmpty();
  const auto& field = original ? original->path : AssetFields::preview.md5;
  const auto stored = field.in(photo);
  // The index assumes that the service has every newer master, since it came from there.
  if (original == &kLatestOriginal && AssetFields::masterLink.invalid.in(photo) == true)
    co_await Outcome::error("The service has lost it");
  // The document may have changed since the index was queried.
  if (!stored || ZuCatalogUploadStatus::checkAndCorrectLocalPath(std::string(*stored)) != key ||
      !isOnService(photo, original))
    co_return false;

  // Delete the file before its record: if the app ends between the two, the next session finds the
  // record. Nobody would find a file without a record.
  if (others.empty() && !original) co_await cache_->removeP(key);
  if (others.empty() && original && AppFolders::isOwn(key) && existingFileOf(photo, *original))
    co_await LkFileUtils::remove(key);
  Table overlay;
  (original ? original->record : AssetFields::OriginalFile("preview")).all.remove(overlay);
  if (original == &kBaseOriginal) original->path.remove(overlay);
  co_await documents_->applyOverlayToDocumentP(
      {{"docType", Document::kAsset},
       {"docId", photoId},
       {"overlay", overlay},
       {"onlyWhile", Table{{"field", field.path()}, {"value", *stored}}}});
  co_return true;
}

// Comparing the data cache with the documents.

Promise<void> HxZuPurgeAgent::compareCacheP() {
  const Table keys = co_await cache_->enumerateKeysP(comparedUpTo_);
  // After the last key, compare the remaining documents. The next session begins again.
  const Value from = comparedUpTo_.value_or("");
  const Value upTo = keys.empty() ? Value("~") : keys[keys.length()];
  if (!keys.empty()) {
    log().info("hadKeys == true; comparing from %s to %s", from, upTo);
  } else if (comparedUpTo_) {
    log().info("hadKeys == false; finishing range from %s", from);
  } else {
    log().info("looks like cache was completely empty");
  }
  compare(keys, co_await index_->queryP(kReferencesSql, {from, upTo}));
}

void HxZuPurgeAgent::compare(const Table& keys, const Rows& references) {
  std::set<std::string> stored;
  for (const Value& key : keys.items()) stored.insert(key.toText());
  std::set<std::string> unreferenced = stored;
  for (Row reference : references) {
    const std::string md5(reference.text(0)), photoId(reference.text(1));
    unreferenced.erase(md5);
    if (stored.contains(md5) || knownMissing_.contains(md5)) continue;
    cache_->getP(md5)
        ->whenResolvedDo([this, md5, photoId](const Outcome& entry) {
          if (entry.isData() && entry[0].isTrue()) {
            log().info("checked cache entry %s for photo %s and it was OK", md5, photoId);
          } else {
            log().warn("checked cache entry %s for photo %s and it was missing with status = %s",
                       md5, photoId, entry.status());
            knownMissing_.insert(md5);
          }
        })
        ->attachTo(this);
  }
  // Entries that a photo refers to again, and those that are gone, no longer count as unreferenced.
  const auto upTo = [&](const auto& key) {
    return key.isText() ? unreferencedSince_.upper_bound(key.toText()) : unreferencedSince_.end();
  };
  auto known = comparedUpTo_ ? upTo(Value(*comparedUpTo_)) : unreferencedSince_.begin();
  for (const auto end = upTo(keys[keys.length()]); known != end;)
    known =
        unreferenced.contains(known->first) ? std::next(known) : unreferencedSince_.erase(known);
  // Renditions are stored before their photo, so an entry is deleted only after it has been
  // unreferenced for this long.
  for (const std::string& key : unreferenced) {
    const auto [since, isNew] = unreferencedSince_.try_emplace(key, HxTimer::now());
    if (isNew) log().debug("flagging cache entry %s for deletion", key);
    if (HxTimer::now() - since->second < kPause) continue;
    unreferencedSince_.erase(since);
    cache_->removeP(key);
  }
  comparedUpTo_ = keys.empty() ? std::nullopt : std::optional(keys[keys.length()].toText());
}

// Moving originals to the caches folder.

Promise<void> HxZuPurgeAgent::moveToCachesP() {
  if (keepsOriginals()) co_return;
  const Rows photos = co_await index_->queryP(kMovableSql, {}, unmovable_);
  log().debug("Query returned %s candidates for moving to caches", photos.size());
  if (photos.empty()) unmovable_ = Table();
  for (Row row : photos)
    for (const auto& [column, kind] : {std::pair(1, &kBaseOriginal), {2, &kLatestOriginal}}) {
      if (row.isNull(column)) continue;
      const std::string photoId(row.text(0));
      const Outcome moved = co_await settled(moveToCachesP(photoId, kind));
      if (moved.isData()) continue;
      log().warn("%s of photo %s can't be moved to caches: %s", kind->name, photoId,
                 moved.message());
      unmovable_.append(photoId);
    }
}

Promise<void> HxZuPurgeAgent::moveToCachesP(std::string photoId, const OriginalKind* kind) {
  const auto [document, state] = co_await documents_->docValueOnceP(Document::kAsset, photoId);
  const Table photo = document.table();
  const auto path = existingFileOf(photo, *kind);
  std::shared_ptr<void> claim;
  if (path && !(claim = FileLocks::current().claim(*path))) {
    lockLog().info("Not moving %s original for photo %s (path %s) to caches due to file lock",
                   kind == &kBaseOriginal ? "base" : "latest", photoId, *path);
    co_return;
  }
  co_await moveOriginalP(documents_, *index_, photo, *kind, OriginalsPlace::caches, claim);
}

Promise<void> HxZuPurgeAgent::removeStraysP() {
  constexpr double kGracePeriod = 5 * 60;
  if (!strays_) {
    strays_ = co_await StrayOriginals::findP(*documents_, *index_);
    straysFound_ = HxTimer::now();
  } else if (HxTimer::now() - straysFound_ >= kGracePeriod) {
    co_await StrayOriginals::removeP(*documents_, *index_, std::exchange(*strays_, Table()));
  }
}

}  // namespace talvo
