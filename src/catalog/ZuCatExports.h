#pragma once

// Remembers to which other services a photo has been exported.

#include "catalog/ZuCatalogService.h"

namespace talvo::ZuCatExports {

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

}  // namespace talvo::ZuCatExports
