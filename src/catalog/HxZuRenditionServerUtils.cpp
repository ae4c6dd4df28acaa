/*
 * Decides in which epoch cached renditions are counted, and marks a rendition as used by writing
 * the current epoch into its photo's document. It also maps rendition names to link names and
 * kinds. `touchRendition` filters out thumbnails and closed catalogs, then leaves the reading and
 * writing to `touchP`.
 */
#include "catalog/HxZuRenditionServerUtils.h"

#include "catalog/CatalogDocuments.h"
#include "catalog/LiveQuery.h"
#include "catalog/ZuEpoch.h"
#include "core/LkTableUtils.h"
#include "documents/Document.h"
#include "platform/HxPlatformInfo.h"
#include "transfers/AssetPicture.h"

namespace talvo {

namespace {

constexpr double kMegabyte = 1 << 20;

Log& log() { return LkLogging::log("HxZuRenditionServerUtils"); }

// Takes the texts by value, since views could dangle once the coroutine has been suspended.
Promise<void> touchP(Catalog& catalog, std::string assetId, std::string renditionName) {
  const Table asset = co_await CatalogDocuments::documentP(catalog, Document::kAsset, assetId);
  // The catalog may have begun to close while the document was being read.
  if (catalog.hasBeenOrWillBeClosed()) co_return;
  const auto epoch = ZuEpoch::currentEpoch(catalog);
  if (!epoch) co_return log().warn("cacheEpochB had no value ... not touching rendition");
  // Repeated use within one epoch causes no further write.
  if (LkTableUtils::derefOpt(asset, "_localOnly", renditionName, "epoch") == *epoch) co_return;
  CatalogDocuments::editP(catalog, Document::kAsset, assetId,
                          {{"_localOnly", Table{{renditionName, Table{{"epoch", *epoch}}}}}});
}

constexpr const char* kLatestEpoch = R"(
    SELECT epoch, sum( size )
    FROM cacheReferences
    WHERE epoch == ( SELECT max( epoch ) FROM cacheReferences ))";

}  // namespace

Behavior<std::optional<int64_t>> HxZuRenditionServerUtils::cacheEpochB(HxIndexStore& index) {
  const double limit = (HxPlatformInfo::current().isDesktop ? 50 : 20) * kMegabyte;
  Behavior<Rows> latest = index.queryB(kLatestEpoch, {}, {.calm = 10});
  return mapRowsB<std::optional<int64_t>>(
      latest, [limit](const std::optional<Rows>& rows) -> std::optional<int64_t> {
        if (!rows) return {};
        // An aggregate without GROUP BY gives one row even for an empty table. Its epoch is then
        // null, and counting starts at 1.
        const Row row = (*rows)[0];
        const int64_t epoch = row.isNull(0) ? 1 : row.integer(0);
        const double size = row.number(1);
        // On a desktop, epoch 7 stays current below 50 megabytes; from there on the result is 8.
        if (size < limit) {
          log().info("Epoch %s size %s OK", epoch, size);
          return epoch;
        }
        log().info("Epoch %s too large (size = %s), starting new epoch %s", epoch, size, epoch + 1);
        return epoch + 1;
      });
}

std::optional<std::string> HxZuRenditionServerUtils::zuLinkNameForRenditionName(
    std::string_view renditionName) {
  for (const AssetPicture* picture : AssetPicture::kRenditions)
    if (renditionName == picture->name) return std::string("/rels/rendition_type/") + picture->type;
  return renditionName == "master" ? std::optional("/rels/master") : std::nullopt;
}

std::optional<std::string_view> HxZuRenditionServerUtils::renditionKindForRenditionName(
    std::string_view renditionName) {
  if (renditionName == "thumbnail2x") return "thumbnail";
  for (const std::string_view kind : {"thumbnail", "preview", "master"})
    if (renditionName == kind) return kind;
  return std::nullopt;
}

bool HxZuRenditionServerUtils::shouldTouchRendition(std::string_view renditionName) {
  // Names without a known kind count as touchable too, because an absent kind differs from
  // "thumbnail".
  return renditionKindForRenditionName(renditionName) != "thumbnail";
}

void HxZuRenditionServerUtils::touchRendition(Catalog& catalog, std::string_view assetId,
                                              std::string_view renditionName) {
  if (catalog.hasBeenOrWillBeClosed() || !shouldTouchRendition(renditionName)) return;
  touchP(catalog, std::string(assetId), std::string(renditionName))->runUntilDone();
}

}  // namespace talvo
