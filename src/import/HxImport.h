#pragma once

// Analyses an item that is about to be imported, and converts the result to the fields of an
// asset's document (documents/AssetFields.h). ZuCatImport.h then adds the photo to the catalog.

#include "import/ImportItem.h"
#include "reactive/LkPromises.h"

namespace talvo::HxImport {

/// Resolves with the item's metadata and renditions, as in images/LkImportJpegService.h, and with:
///   sha256Hash         the digest of the original
///   originalData       the original's bytes, for a photo
///   fileCreationDate   for a file, in seconds as in util/LkDate.h
///   alreadyCopiedPath  the path of a copy, if the photo library made one. The caller has to
///                      move or delete it
/// Fails if the file can't be read or decoded. If the reason is the disk, the memory card or a lack
/// of memory, the second value of the error is `kUnreadable`. Blocks its thread: use ImportReader.h
/// instead.
Promise<Table> analyzeAssetMapper(ImportItem item);
inline constexpr const char* kUnreadable = "unreadable";

/// Returns the document's fields for an item and the result of `analyzeAssetMapper`.
Table convertAnalysisInfo(const ImportItem& item, const Table& analysis);

}  // namespace talvo::HxImport
