/*
 * Works out the next upload step of a document in three stages. calculateUploadStatus takes a
 * first status from the stored fields, refineStatus lets a deletion, a conflict or a lost original
 * override it, and statusOfBinaries looks at an asset's files once its fields are sent. Each stage
 * returns at its first match, so the order of the checks is the order of the upload: fields,
 * renditions, original. The other functions compare local addresses with the service's links,
 * translate old paths, and copy or discard what belongs to an asset.
 */
#include "transfers/ZuCatalogUploadStatus.h"

#include <regex>

#include "core/LkLogging.h"
#include "platform/HxPlatformInfo.h"
#include "platform/LkDeviceUtils.h"
#include "transfers/AppFolders.h"
#include "transfers/HxZuSyncConstants.h"
#include "util/LkFileUtils.h"

namespace talvo {

using namespace AssetFields;
using HxZuSyncConstants::isNotUploaded;

namespace {

bool isUploadable(std::string_view type) {
  return type == Document::kAsset || type == Document::kAlbum || type == Document::kAlbumAsset ||
         type == Document::kSpace || type == Document::kComment;
}

/// Returns whether an asset was imported on this device, but its original never got to the device's
/// folders. The service has the original of a copy that was made without it.
bool lostItsOriginal(const Table& asset) {
  // A recorded effort decides alone. "original" means lost, and any other text, such as
  // "hopeless", means not lost, whatever the fields below say.
  if (auto effort = recoveryEffort.in(asset)) return *effort == "original";
  // Any one of the three local fields is enough to show that there is something to take the
  // original from.
  return importedOnDevice.in(asset) == LkDeviceUtils::current().deviceName && !localUrl.in(asset) &&
         !originalFilePath.in(asset) && !copyMasterFrom.in(asset);
}

/// Returns the status of an asset whose fields the service has already.
std::string statusOfBinaries(const Table& asset, std::string status) {
  Log& log = LkLogging::log("ZuCatalogUploadStatus");
  const std::string_view id = Document::idOf(asset);
  // The first rendition that still needs work ends the loop, so the original isn't named while a
  // rendition is waiting.
  for (const AssetPicture* picture : AssetPicture::kRenditions) {
    if (picture->state(asset) != AssetPicture::State::toBeSent && !picture->isToBeRequested(asset))
      continue;
    log.info("setting back to notUploaded for photo %s because %s isn't uploaded", id,
             picture == &AssetPicture::kThumbnail2x ? "2x thumbnail" : picture->name);
    return "notUploaded";
  }

  if (AssetPicture::isOriginalToBeSent(asset)) {
    // A missing revision is only logged. The status stays the same.
    if (!centralRevisionId.in(asset))
      log.warn(
          "setting photo ID %s to upload stage 2 (original), but localOnly._zuCentralRevisionId is "
          "empty",
          id);
    return "notUploadedStage2-original";
  }
  const auto effort = recoveryEffort.in(asset);
  // An effort with another value, such as "hopeless", falls through, so the asset keeps its status
  // and isn't searched for again.
  if (originalFilePath.in(asset) == "missing" && (!effort || effort == "original"))
    return "recoveryEffort_original";
  return status;
}

std::string refineStatus(const Table& document, std::string status) {
  const std::string_view type = Document::typeOf(document);
  // This comes before the conflict check, so a deleted document never reports a conflict. A
  // deletion counts as work only for the uploadable types: a deleted "space_user" stays
  // "notUploaded", and a deleted asset that is "uploaded" stays so.
  if (Document::isDeleted(document))
    return isUploadable(type) && isNotUploaded(status) ? "deleted" : status;
  // Presence counts, not content: an empty table is a conflict too.
  if (const Value& conflict = document["_conflict"]; !conflict.isAbsent()) {
    LkLogging::log("ZuCatalogUploadStatus :: conflict")
        .info("detected conflict on %s %s :: _conflict = %s", type, Document::idOf(document),
              conflict);
    return "_conflict";
  }
  if (type != Document::kAsset) return status;
  // This has to precede the return below. Otherwise an asset whose fields aren't sent yet would
  // never be reported as lacking its original.
  if ((isNotUploaded(status) || status == "uploaded") && !masterLink.href.in(document) &&
      lostItsOriginal(document))
    return "recoveryEffort_original";
  return isNotUploaded(status) ? status : statusOfBinaries(document, std::move(status));
}

}  // namespace

std::string ZuCatalogUploadStatus::calculateUploadStatus(const Table& document) {
  const auto stored = Document::metadataUploadStatus.in(document);
  // Values that were sent but not yet confirmed count as "uploaded" and outrank the stored status,
  // so that they aren't sent twice.
  const bool waitsForService = Document::uploadedValues.in(document).has_value();
  const std::string first(waitsForService ? "uploaded" : stored.value_or("notUploaded"));
  std::string status = refineStatus(document, first);
  // Only an asset with neither a stored status nor values under way gets the metadata-only status.
  // A stored "notUploaded" stays as it is.
  const bool isMetadataOnly =
      !waitsForService && !stored && Document::typeOf(document) == Document::kAsset;
  if (status == "notUploaded" && isMetadataOnly) status = "notUploaded_metadataOnly";

  LkLogging::log("ZuCatalogUploadStatus").debug("zuUploadStatus rollup: %s %s", first, status);
  LkLogging::log("ZuCatalogUploadStatusDetails").debug("%s", document);
  return status;
}

bool ZuCatalogUploadStatus::assetOriginalIsValid(const Table& asset) {
  const auto masterHref = masterLink.href.in(asset);
  if (!masterHref) return true;
  // A known upload address decides alone: "/f" against a master link "/m" is invalid even without
  // a first link. The first link is asked only when there is no such address.
  if (auto uploaded = original.zuUrl.in(asset)) return uploaded == masterHref;
  const auto first = firstMasterLink.href.in(asset);
  return !first || first == masterHref;
}

bool ZuCatalogUploadStatus::assetLatestOriginalIsValid(const Table& asset) {
  // Two absent values are equal, so an asset with neither is valid, while a link without a local
  // address is not.
  return latestOriginal.zuUrl.in(asset) == masterLink.href.in(asset);
}

bool ZuCatalogUploadStatus::assetProxyIsValid(const Table& asset) {
  const auto link = proxyLink.href.in(asset);
  // Without a link a file is enough. With no file either, a remaining address differs from the
  // absent link and makes the proxy invalid.
  if (!link && proxyFilePath.in(asset)) return true;
  const auto url = proxyZuUrl.in(asset);
  return !url || url == link;
}

std::string ZuCatalogUploadStatus::checkAndCorrectLocalPath(std::string path) {
  if (!HxPlatformInfo::current().isMac) return path;
  // The longer names must come first. The last one is part of the first, and would turn only the
  // folder's name in "Zorva Spindara Library.sp" and leave the old ending. The first match
  // returns, so the replacements don't add up.
  for (auto [old, current] :
       {std::pair{"Zorva Spindara Library.sp", "Zorva Talvo/Zorva Talvo Library.tlv"},
        {"Zorva Talvo Library.sp", "Zorva Talvo/Zorva Talvo Library.tlv"},
        {"Zorva Spindara", "Zorva Talvo"}}) {
    const std::regex pattern(old);
    if (std::regex_search(path, pattern)) return std::regex_replace(path, pattern, current);
  }
  return path;
}

Table ZuCatalogUploadStatus::contentForNewAsset(const Table& asset) {
  Table content = asset.copy();
  for (const char* key :
       {"_changeCounter", "_conflict", "_docId", "_docType", "_id", "_zuMetadataUploadStatus",
        "_zuCentralRevisionId", "_serverProvidedMetadata", "favorites"})
    content.set(key, {});
  // The nested table gets its own copy before fields are cleared, so that the first asset keeps
  // its local state.
  Table local = asset["_localOnly"].tableOrEmpty().copy();
  for (const char* key :
       {"_uploadedValues", "_unansweredValues", "chunkedUpload", "localUrl", "importedAgain",
        "latestOriginal", "originalFilePath", "original", "selected", "uploadWave", "proxy"})
    local.set(key, {});
  content.set("_localOnly", local);
  AssetPicture::markLookAsNew(content);
  // A rendition that the device doesn't have, or only of another look, is made later.
  for (const AssetPicture* picture : AssetPicture::kRenditions) {
    // The question goes to the first asset, because the content has already lost the service's
    // metadata and the upload fields.
    if (!picture->isUpToDate(asset)) {
      picture->fields.all.set(content, {});
      picture->markAsUnmade(content);
    } else if (picture->fields.all.in(content)) {
      picture->markAsNew(content);
    }
  }
  return content;
}

void ZuCatalogUploadStatus::discardFiles(const Table& asset) {
  // Corrects the path before testing it, since a file stored under an old folder name is found
  // only under the present one. Files outside the app's own folders yield nothing and are left
  // alone.
  auto ownFileIn = [&](const auto& field) -> std::optional<std::string> {
    const std::string path = checkAndCorrectLocalPath(std::string(field.in(asset).value_or("")));
    return AppFolders::isOwn(path) ? std::optional(path) : std::nullopt;
  };
  // A failed move is logged and the loop goes on with the other original.
  for (const auto& field : {AssetFields::originalFilePath, AssetFields::latestOriginalFilePath})
    if (auto path = ownFileIn(field))
      if (Outcome moved = LkFileUtils::moveToTrash(*path); !moved.isData())
        LkLogging::log("ZuCatalogUploadStatus")
            .warn("the file of a deleted photo stays: %s", moved.message());
  if (auto path = ownFileIn(AssetFields::proxyFilePath)) (void)LkFileUtils::remove(*path);
}

}  // namespace talvo
