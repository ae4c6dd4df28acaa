#pragma once

// Decodes renditions, which are JPEGs, for the screen. Decoding a preview takes some milliseconds,
// so threads that draw send a request to the decode worker instead (LkJpegDecodeServiceEPInit.h).

#include <optional>

#include "core/PlainValues.h"
#include "images/Jpeg.h"

namespace talvo::LkJpegDecodeService {

/// Returns the picture, or null if the bytes can't be decoded. With `size`, the picture is scaled
/// down so that no side is longer.
Ref<LkImage> decode(const DataBlob& data, std::optional<double> size = {});

/// Returns the JPEG's header without decoding pixels. Raises an Error if the bytes can't be read.
Jpeg::Header decodeWidthHeightPlanesReferenceSize(const DataBlob& data);

}  // namespace talvo::LkJpegDecodeService
