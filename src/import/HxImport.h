#pragma once

// Looks at what is to be imported, and turns what it finds into the fields of an asset's document
// (documents/AssetFields.h). It brings nothing in: ZuCatImport.h does.

#include "import/ImportItem.h"
#include "reactive/LkPromises.h"

namespace talvo::HxImport {

/// What the file says, and its renditions, as images/LkImportJpegService.h gives them. Besides:
///   sha256Hash         of the original
///   originalData       its bytes, of a photo
///   fileCreationDate   of a file
///   alreadyCopiedPath  a copy of its file that nobody else needs, where the photo library made one
/// An error for a file that can't be read or shown. For ImportReader.h, whose thread it keeps busy.
Promise<Table> analyzeAssetMapper(ImportItem item);

/// The document's fields. CaptureDate.h decides when the photo was taken.
Table convertAnalysisInfo(const ImportItem& item, const Table& analysis);

}  // namespace talvo::HxImport
