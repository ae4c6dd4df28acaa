#pragma once

// Takes photos and videos into a catalog, once HxImport.h has looked at them. People delete them
// elsewhere when the app has them: what is added has its original, whole and on the disk, before
// anybody hears of it.
//
// A digest is the SHA-256 of an original in hexadecimal.

#include "catalog/ZuCatImport_duplicates.h"

namespace talvo::ZuCatImport {

struct NewPhoto {
  /// The document's fields, as HxImport::convertAnalysisInfo gives them.
  Table imageInfo;
  Ref<DataBlob> thumbData;
  Ref<DataBlob> previewData;
  Ref<DataBlob> thumbnail2xData = {};
  /// A smaller raw file, for editing.
  Ref<DataBlob> proxyData = {};

  // The original: the first that is given counts.

  Ref<DataBlob> originalData = {};
  /// It is copied.
  std::string originalPath = {};
  /// It is moved into the catalog. If it isn't needed, it is deleted.
  std::string alreadyCopiedPath = {};

  /// The next automatic import passes it over.
  bool isAutoImported = false;
  /// The caller has looked whether the catalog has it.
  bool isKnownToBeNew = false;
  /// `placeP`, if the caller has asked ahead.
  Promise<std::string> place = {};
};
/// Where the original of a photo with that `imageInfo` will lie.
Running<std::string> placeP(Catalog& catalog, const Table& imageInfo);
/// Gives the id of the new asset, or of the one that has the same original. ("error",
/// "LowDiskSpace"), and ("error", "incompatibleFileSize") for photos of more than 200 MiB. Add one
/// at a time: two of the same original would become two assets.
Running<std::string> addPhotoP(Catalog& catalog, NewPhoto photo);

/// ("error", "LowDiskSpace") when there is no room for more photos.
Promise<void> checkSpaceP(Catalog& catalog);

/// Gives an asset without an original that of this item, which has the same digest.
Running<void> restoreOriginalP(Catalog& catalog, std::string assetId, NewPhoto photo);

/// The device that imported the photo, and the id of the user.
Promise<std::string> getImportDeviceForPhotoP(Catalog& catalog, std::string_view assetId);
Promise<std::string> getImportedByForPhotoP(Catalog& catalog, std::string_view assetId);

}  // namespace talvo::ZuCatImport
