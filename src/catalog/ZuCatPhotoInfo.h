#pragma once

// What a catalog knows of one photo, and small things that can be done with it.

#include "catalog/ZuCatalogService.h"

namespace talvo::ZuCatPhotoInfo {

/// The photo's document (documents/AssetFields.h). Without an id it has no value.
Behavior<Value> photoInfoB(Catalog& catalog, std::string_view photoId);
Promise<Table> photoInfoP(Catalog& catalog, std::string_view photoId);

/// Whether the photo can be edited here; if not, why: "unsupportedFileType".
Promise<bool, Value> canDevelopP(Catalog& catalog, std::string_view photoId);

/// That a photo was exported, and to where.
struct Export {
  std::string photoId;
  std::string serviceId;
  std::string serviceName;
  std::optional<std::string> remoteId = {};
  std::optional<std::string> url = {};
  // By default what is known of the user and of the photo.
  std::optional<std::string> userId = {};
  std::optional<std::string> sha256 = {};
  std::optional<std::string> exportedAtTime = {};
  std::optional<double> userOrientation = {};
  std::optional<Table> developSettingsDigest = {};
};
/// Adds it to the photo's document, and gives the export's id. Raises an Error when an id or the
/// service's name is empty.
Running<std::string> recordExportP(Catalog& catalog, const Export& exported);

/// An empty caption removes it.
Running<void> setAssetCaptionP(Catalog& catalog, std::string_view assetId,
                               std::string_view caption);
inline Running<void> removeAssetCaptionP(Catalog& catalog, std::string_view assetId) {
  return setAssetCaptionP(catalog, assetId, "");
}
Promise<Value> getAssetCaptionP(Catalog& catalog, std::string_view assetId);
Behavior<Value> getAssetCaptionB(Catalog& catalog, std::string_view assetId);

/// Where the user can report a photo that somebody shares as abusive. The rendition is "thumbnail"
/// or "preview"; another one raises an Error.
Promise<std::string> abuseReportingUrlP(Catalog& catalog, std::string_view photoId,
                                        std::string_view rendition);

}  // namespace talvo::ZuCatPhotoInfo
