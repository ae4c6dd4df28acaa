#pragma once

// Determines when a photo was taken. Dates have the format of documents, "2013-05-06T12:34:56", and
// are in the local time of the place. A fraction of a second and a time zone may follow.

#include "import/ImportItem.h"

namespace talvo::CaptureDate {

/// Returns the first of these dates that is known: the one that the camera wrote into the file, the
/// creation date of the photo library's asset, the result of `ofFile`. If none is known, returns
/// "0000-00-00T00:00:00". `analysis` is the result of HxImport::analyzeAssetMapper.
std::string of(const ImportItem& item, const Table& analysis);

/// Returns the creation date of the file, or the time of a shot of the app's own camera. Returns
/// std::nullopt if neither is known, as for an asset of the photo library.
std::optional<std::string> ofFile(const ImportItem& item, const Table& analysis);

}  // namespace talvo::CaptureDate
