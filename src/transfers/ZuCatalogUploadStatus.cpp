#include "transfers/ZuCatalogUploadStatus.h"

#include <regex>

#include "core/LkLogging.h"
#include "platform/HxPlatformInfo.h"
#include "platform/LkDeviceUtils.h"
#include "transfers/HxZuSyncConstants.h"

namespace talvo {

using namespace AssetFields;
using HxZuSyncConstants::isNotUploaded;

namespace {

/// Where a rendition's link names its revision: it ends in "{revision}/renditions/{rendition}".
constexpr size_t kRevisionFromEnd = 32 + 12 + 32;

bool isUploadable(std::string_view type) {
  return type == Document::kAsset || type == Document::kAlbum || type == Document::kAlbumAsset ||
         type == Document::kSpace || type == Document::kComment;
}

/// An asset whose original never got to this device's folders, although it was imported here.
bool lostItsOriginal(const Table& asset) {
  if (auto effort = recoveryEffort.in(asset)) return *effort == "original";
  return importedOnDevice.in(asset) == LkDeviceUtils::current().deviceName && !localUrl.in(asset) &&
         !originalFilePath.in(asset);
}

/// The status of an asset whose fields the service has.
std::string statusOfBinaries(const Table& asset, std::string status) {
  using ZuCatalogUploadStatus::shouldUploadRendition;
  Log& log = LkLogging::log("ZuCatalogUploadStatus");
  const auto revision = devSettingsLastSetAtRev.in(asset);
  const std::string_view id = Document::idOf(asset);
  auto lacks = [&](const Rendition& rendition, const Link& link, const char* name) {
    if (!shouldUploadRendition(asset, revision, rendition, link)) return false;
    log.info("setting back to notUploaded for photo %s because %s isn't uploaded", id, name);
    return true;
  };
  if (lacks(thumbnail, thumbnailLink, "thumbnail") ||
      (thumbnail2x.all.in(asset) && lacks(thumbnail2x, thumbnail2xLink, "2x thumbnail")) ||
      lacks(preview, previewLink, "preview"))
    return "notUploaded";

  const auto path = originalFilePath.in(asset);
  const bool hasOriginal = (path && path != "missing") || copyMasterFrom.in(asset);
  if (hasOriginal && (!masterLink.href.in(asset) || assemblyUrl.in(asset))) {
    if (!centralRevisionId.in(asset))
      log.warn(
          "setting photo ID %s to upload stage 2 (original), but localOnly._zuCentralRevisionId is "
          "empty",
          id);
    return "notUploadedStage2-original";
  }
  const auto effort = recoveryEffort.in(asset);
  if (path == "missing" && (!effort || effort == "original")) return "recoveryEffort_original";
  return status;
}

std::string roll(const Table& document, std::string status) {
  const std::string_view type = Document::typeOf(document);
  if (Document::isDeleted(document))
    return isUploadable(type) && isNotUploaded(status) ? "deleted" : status;
  if (const Value& conflict = document["_conflict"]; !conflict.isAbsent()) {
    LkLogging::log("ZuCatalogUploadStatus :: conflict")
        .info("detected conflict on %s %s :: _conflict = %s", type, Document::idOf(document),
              conflict);
    return "_conflict";
  }
  if (type != Document::kAsset) return status;
  if ((isNotUploaded(status) || status == "uploaded") && !masterLink.href.in(document) &&
      lostItsOriginal(document))
    return "recoveryEffort_original";
  return isNotUploaded(status) ? status : statusOfBinaries(document, std::move(status));
}

}  // namespace

std::string ZuCatalogUploadStatus::calculateUploadStatus(const Table& document) {
  const auto stored = Document::metadataUploadStatus.in(document);
  const bool waitsForService = Document::uploadedValues.in(document).has_value();
  const std::string first(waitsForService ? "uploaded" : stored.value_or("notUploaded"));
  std::string status = roll(document, first);
  const bool isMetadataOnly =
      !waitsForService && !stored && Document::typeOf(document) == Document::kAsset;
  if (status == "notUploaded" && isMetadataOnly) status = "notUploaded_metadataOnly";

  LkLogging::log("ZuCatalogUploadStatus").debug("zuUploadStatus rollup: %s %s", first, status);
  LkLogging::log("ZuCatalogUploadStatusDetails").debug("%s", document);
  return status;
}

bool ZuCatalogUploadStatus::shouldUploadRendition(const Table& asset,
                                                  std::optional<std::string_view> revisionId,
                                                  const Rendition& rendition, const Link& link) {
  const bool hasLink = link.all.in(asset).has_value();
  const auto revId = rendition.revId.in(asset);
  const auto md5 = rendition.md5.in(asset);
  if (revId == "pending" && !hasLink) return true;
  if (!revId || revId != revisionId || !md5 || md5 == "missing") return false;
  if (!hasLink || link.invalid.in(asset) == true) return true;
  const auto href = link.href.in(asset);
  if (!href) return false;
  return href->size() < kRevisionFromEnd ||
         href->substr(href->size() - kRevisionFromEnd, revId->size()) != *revId;
}

bool ZuCatalogUploadStatus::assetOriginalIsValid(const Table& asset) {
  const auto masterHref = masterLink.href.in(asset);
  if (!masterHref) return true;
  if (auto uploaded = original.zuUrl.in(asset)) return uploaded == masterHref;
  const auto first = firstMasterLink.href.in(asset);
  return !first || first == masterHref;
}

bool ZuCatalogUploadStatus::assetLatestOriginalIsValid(const Table& asset) {
  return latestOriginal.zuUrl.in(asset) == masterLink.href.in(asset);
}

bool ZuCatalogUploadStatus::assetProxyIsValid(const Table& asset) {
  const auto link = proxyLink.href.in(asset);
  if (!link && proxyFilePath.in(asset)) return true;
  const auto url = proxyZuUrl.in(asset);
  return !url || url == link;
}

std::string ZuCatalogUploadStatus::checkAndCorrectLocalPath(std::string path) {
  if (!HxPlatformInfo::current().isMac) return path;
  for (auto [old, current] :
       {std::pair{"Zorva Spindara Library.sp", "Zorva Talvo/Zorva Talvo Library.tlv"},
        {"Zorva Talvo Library.sp", "Zorva Talvo/Zorva Talvo Library.tlv"},
        {"Zorva Spindara", "Zorva Talvo"}}) {
    const std::regex pattern(old);
    if (std::regex_search(path, pattern)) return std::regex_replace(path, pattern, current);
  }
  return path;
}

}  // namespace talvo
