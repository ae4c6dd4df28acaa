#pragma once

// Information about one photo, and small changes to it.

#include "catalog/ZuCatalogService.h"

namespace talvo::ZuCatPhotoInfo {

/// The photo's document (documents/AssetFields.h). Has no value if the id is empty.
Behavior<Value> photoInfoB(Catalog& catalog, std::string_view photoId);
Promise<Table> photoInfoP(Catalog& catalog, std::string_view photoId);

/// Resolves with true if the photo can be edited on this device, or with false and the reason,
/// "unsupportedFileType".
Promise<bool, Value> canDevelopP(Catalog& catalog, std::string_view photoId);

/// Describes the export of a photo to another service.
struct Export {
  std::string photoId;
  std::string serviceId;
  std::string serviceName;
  std::optional<std::string> remoteId = {};
  std::optional<std::string> url = {};
  // If absent, these are taken from the user, the photo and the present time.
  std::optional<std::string> userId = {};
  std::optional<std::string> sha256 = {};
  std::optional<std::string> exportedAtTime = {};
  std::optional<double> userOrientation = {};
  std::optional<Table> developSettingsDigest = {};
};
/// Records an export in the photo's document, and resolves with the id of this record. Raises an
/// Error if the id of the photo or service, or the service's name, is empty.
Running<std::string> recordExportP(Catalog& catalog, const Export& exported);

/// Sets the photo's caption. An empty text removes it.
Running<void> setAssetCaptionP(Catalog& catalog, std::string_view assetId,
                               std::string_view caption);
inline Running<void> removeAssetCaptionP(Catalog& catalog, std::string_view assetId) {
  return setAssetCaptionP(catalog, assetId, "");
}
Promise<Value> getAssetCaptionP(Catalog& catalog, std::string_view assetId);
Behavior<Value> getAssetCaptionB(Catalog& catalog, std::string_view assetId);

/// Resolves with the address at which the user can report a shared photo as abusive. `rendition`
/// has to be "thumbnail" or "preview"; anything else raises an Error.
Promise<std::string> abuseReportingUrlP(Catalog& catalog, std::string_view photoId,
                                        std::string_view rendition);

}  // namespace talvo::ZuCatPhotoInfo
