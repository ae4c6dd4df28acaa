#pragma once

// Renditions, which are JPEGs, for the screen. Decoding a preview takes some milliseconds: a thread
// that draws asks the decode worker (LkJpegDecodeServiceEPInit.h).

#include <optional>

#include "core/PlainValues.h"
#include "images/Jpeg.h"

namespace talvo::LkJpegDecodeService {

/// Null for bytes that can't be decoded. No side of the picture is longer than `size`, if given.
Ref<LkImage> decode(const DataBlob& data, std::optional<double> size = {});

/// What the file says, without its pixels. Raises an Error for bytes that can't be read.
Jpeg::Header decodeWidthHeightPlanesReferenceSize(const DataBlob& data);

}  // namespace talvo::LkJpegDecodeService
