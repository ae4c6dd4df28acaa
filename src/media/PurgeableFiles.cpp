#include "media/PurgeableFiles.h"

#include <limits>

#include "accounts/ZuAccountService.h"
#include "core/HxTimer.h"
#include "core/LkLogging.h"
#include "media/HxZuPurgeSettings.h"
#include "runtime/cache/LkDataCache.h"
#include "transfers/AppFolders.h"
#include "transfers/FileLocks.h"
#include "transfers/ZuCatalogUploadStatus.h"
#include "util/LkFileUtils.h"
#include "util/LkPathUtils.h"

namespace talvo {

namespace {

using Text = std::string_view;

Log& log() { return LkLogging::log("HxZuPurgeAgent"); }
Log& lockLog() { return LkLogging::log("HxZuPurgeAgent :: filePath lock"); }

constexpr const char* kUnconfirmed = "The service doesn't confirm that it has it";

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

std::string victimsSql(bool all) {
  std::string sql =
      "SELECT docId, renditionName, md5, size FROM cacheReferences WHERE hasUploaded"
      " AND docId NOT IN ( SELECT docId FROM TEMP_ids )";
  sql += HxZuPurgeSettings::keepsOriginals()
             ? " AND renditionName == 'preview'"
             : " AND renditionName NOT IN ( 'thumbnail', 'thumbnail2x' )";
  if (all) return sql + " LIMIT 100";
  return sql +
         " AND epoch < ( SELECT max( epoch ) FROM cacheReferences ) ORDER BY epoch, size DESC "
         "LIMIT 10";
}

/// Finds another photo, or another rendition, that uses the same file.
constexpr const char* kOtherUsesSql = R"(
  SELECT docId FROM cacheReferences
  WHERE md5 == ? AND ( docId != ? OR renditionName != ? )
  LIMIT 1)";

constexpr const char* kMovableSql = R"(
  SELECT photoId, originalFilePath, latestOriginalFilePath
  FROM currentOriginalsInDocuments
  WHERE docId NOT IN ( SELECT docId FROM TEMP_ids )
  LIMIT 10)";

/// Keeps a file that does nothing but take up space, and deletes it when the disk is full. The
/// databases need this space to find out what else may be deleted, and to record it.
void keepReserve(double free) {
  constexpr size_t kSize = 8 << 20;
  const std::string path =
      LkPathUtils::child(LkPathUtils::getStandardFilePath("zorvaAppData"), "Reserve");
  if (free < kSize) {
    (void)LkFileUtils::remove(path);
  } else if (free > 4 * kSize && !LkFileUtils::exists(path)) {
    (void)LkFileUtils::replaceFile(path, std::string(kSize, '\0'));
    (void)LkFileUtils::setDoNotBackUpFlag(path);
  }
}

}  // namespace

Promise<std::optional<int64_t>> PurgeableFiles::purgeP(bool all) {
  // The data cache doesn't return the disk space of deleted entries before this call. On a full
  // disk the call fails: then originals have to be deleted first.
  (void)co_await settled(cache_->vacuum());
  const double free = co_await HxZuPurgeSettings::freeSpaceP(cache_);
  keepReserve(free);
  const double spaceNeeded =
      all ? std::numeric_limits<double>::infinity() : HxZuPurgeSettings::purgeThreshold() - free;
  if (spaceNeeded <= 0) co_return std::nullopt;
  const Rows victims = co_await index_->queryP(victimsSql(all), {}, stuck_);
  log().info("potentialVictimsP returned with status = data victims = %s", victims.size());
  if (victims.empty()) {
    const Table stuck = std::exchange(stuck_, Table());
    if (all && !stuck.empty()) co_await Outcome::error("Some files couldn't be deleted");
    co_return std::nullopt;
  }
  co_await confirmP(victims);
  co_return purgeVictimsP(victims, spaceNeeded);
}

Promise<void> PurgeableFiles::confirmP(Rows victims) {
  constexpr double kMostRequests = 10;  // at the same time
  confirmed_.clear();
  Table originals;
  for (auto [photoId, renditionName, path, size] : victims.as<Text, Text, Text, double>())
    if (originalKind(renditionName))
      originals.append(Table{{"photoId", photoId}, {"kind", renditionName}, {"path", path}});
  confirmedAt_ = HxTimer::now();
  co_await LkPromises::allP([this](const Table& original) { return confirmOriginalP(original); },
                            originals, kMostRequests);
}

Promise<void> PurgeableFiles::confirmOriginalP(Table original) {
  const Outcome photo =
      co_await settled(documents_->docValueOnceP(Document::kAsset, original["photoId"].text()));
  if (!photo.isData()) co_return;
  const Outcome isThere = co_await settled(
      isConfirmedP(photo[0].tableOrEmpty(), originalKind(original["kind"].text())));
  if (isThere.isData() && isThere[0].isTrue()) confirmed_.insert(original["path"].toText());
}

Promise<bool> PurgeableFiles::isConfirmedP(Table photo, const OriginalKind* original) {
  const auto userId = ZuAccountService::getCurrentUserId();
  if (!userId) co_return false;
  co_return isOnServiceNowP(ZuUser::make(*userId), documents_, photo, original);
}

Promise<std::optional<int64_t>> PurgeableFiles::purgeVictimsP(Rows victims, double spaceNeeded) {
  constexpr double kRecently = 30;  // seconds
  // A file that can't be deleted doesn't keep the others from being deleted.
  size_t failures = 0;
  int64_t tried = 0;
  for (auto [photoId, renditionName, key, size] : victims.as<Text, Text, Text, double>()) {
    if (spaceNeeded <= 0) break;
    // If one answer took long, the service may have lost the other originals meanwhile.
    if (HxTimer::now() - confirmedAt_ > kRecently) confirmed_.clear();
    std::shared_ptr<void> claim;
    if (originalKind(renditionName) && !(claim = FileLocks::current().claim(std::string(key)))) {
      lockLog().warn("Not purging %s for photo %s (path %s) due to file lock", renditionName,
                     photoId, key);
      continue;
    }
    tried++;
    const Outcome purged = co_await settled(
        purgeFileP(std::string(photoId), std::string(renditionName), std::string(key)));
    if (purged.isData()) {
      if (purged[0].isTrue()) spaceNeeded -= size;
      continue;
    }
    log().warn("%s of photo %s can't be purged: %s", renditionName, photoId, purged.message());
    stuck_.append(photoId);
    if (++failures == victims.size()) co_await purged;
  }
  co_return tried;
}

Promise<bool> PurgeableFiles::purgeFileP(std::string photoId, std::string renditionName,
                                         std::string key) {
  const OriginalKind* original = originalKind(renditionName);
  // The user may have decided to keep all originals since the index was queried.
  if (original && HxZuPurgeSettings::keepsOriginals()) co_return false;
  if (original && !confirmed_.contains(key)) co_await Outcome::error(kUnconfirmed);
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

  // Delete the file before its record: if the app ends between the two, the next call finds the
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

Promise<void> PurgeableFiles::moveToCachesP() {
  if (HxZuPurgeSettings::keepsOriginals()) co_return;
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

Promise<void> PurgeableFiles::moveToCachesP(std::string photoId, const OriginalKind* kind) {
  // If the photo was imported again, another device may have deleted it before. Then this may be
  // the only copy of its original.
  const auto [known, stateBefore] = co_await documents_->docValueOnceP(Document::kAsset, photoId);
  const Table before = known.table();
  if (AssetFields::importedAgain.in(before) && !co_await isConfirmedP(before, kind))
    co_await Outcome::error(kUnconfirmed);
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

}  // namespace talvo
