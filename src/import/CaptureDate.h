#pragma once

// When a photo was taken, as its document has it: "2013-05-06T12:34:56", in the time of the place.

#include "import/ImportItem.h"

namespace talvo::CaptureDate {

/// The first that is known: what the camera wrote into the file, when the photo library's asset was
/// made, or when the file was. Otherwise "0000-00-00T00:00:00". The analysis is that of HxImport.h.
std::string of(const ImportItem& item, const Table& analysis);

/// When the file was made; nothing for an asset of the photo library.
std::optional<std::string> ofFile(const ImportItem& item, const Table& analysis);

}  // namespace talvo::CaptureDate
