#pragma once

// Adds photos and videos to a catalog, after HxImport.h has analysed them. Users delete their own
// copies once the app has a photo. Therefore the whole original is on the disk before an import is
// reported as successful.
//
// A digest is the SHA-256 of an original in hexadecimal.

#include "catalog/ZuCatImport_duplicates.h"

namespace talvo::ZuCatImport {

struct NewPhoto {
  /// The document's fields, from HxImport::convertAnalysisInfo.
  Table imageInfo;
  Ref<DataBlob> thumbData;
  Ref<DataBlob> previewData;
  Ref<DataBlob> thumbnail2xData = {};
  /// A smaller raw file, for editing.
  Ref<DataBlob> proxyData = {};

  // The original. If several of these are given, the first one counts.

  Ref<DataBlob> originalData = {};
  /// A file that is copied into the catalog.
  std::string originalPath = {};
  /// A file that is moved into the catalog, or deleted if it isn't needed.
  std::string alreadyCopiedPath = {};

  /// Whether this is an automatic import. The next automatic import will then skip the photo.
  bool isAutoImported = false;
  /// Whether the caller has already checked that the catalog doesn't have the photo.
  bool isKnownToBeNew = false;
};
/// Adds a photo. Resolves with the id of the new asset, or of the asset that already has the same
/// original. Fails with "LowDiskSpace" if the disk is too full, and with "incompatibleFileSize" for
/// photos of more than 200 MiB. Add one photo at a time: two calls for the same original at the
/// same time would create two assets.
Running<std::string> addPhotoP(Catalog& catalog, NewPhoto photo);

/// Fails with "LowDiskSpace" if there is no room for more photos.
Promise<void> checkSpaceP(Catalog& catalog);

/// Restores the missing original of an asset from this photo. Fails unless both have the same
/// digest.
Running<void> restoreOriginalP(Catalog& catalog, std::string assetId, NewPhoto photo);

/// Resolves with the name of the device that imported the photo. Fails if the photo's document
/// doesn't contain it.
Promise<std::string> getImportDeviceForPhotoP(Catalog& catalog, std::string_view assetId);
/// Resolves with the id of the user who imported the photo. Fails if the photo's document doesn't
/// contain it.
Promise<std::string> getImportedByForPhotoP(Catalog& catalog, std::string_view assetId);

}  // namespace talvo::ZuCatImport
