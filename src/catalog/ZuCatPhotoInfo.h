#pragma once

// Information about one photo.

#include "catalog/ZuCatalogService.h"

namespace talvo::ZuCatPhotoInfo {

/// The photo's document (documents/AssetFields.h). If there is none, the record only has `_docId`
/// and `_docType`. Absent until the document has been read, and for an empty id.
Behavior<std::optional<Table>> photoInfoB(Catalog& catalog, std::string_view photoId);
Promise<Table> photoInfoP(Catalog& catalog, std::string_view photoId);

/// Resolves with true if the photo can be edited on this device, or with false and the reason,
/// "unsupportedFileType".
Promise<bool, Value> canDevelopP(Catalog& catalog, std::string_view photoId);

}  // namespace talvo::ZuCatPhotoInfo
