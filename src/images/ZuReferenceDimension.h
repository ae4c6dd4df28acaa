#pragma once

// Reads from a rendition how large its photo is in full size. Layouts need this before the photo
// itself is on this device.

#include <optional>

#include "core/PlainValues.h"
#include "images/Bitmap.h"

namespace talvo::ZuReferenceDimension {

/// Returns the full size of the photo that the JPEG is a rendition of. If the JPEG doesn't say,
/// returns its own size. Returns std::nullopt if the bytes can't be read.
std::optional<Size> getReferenceDimensions(const DataBlob& jpeg);

}  // namespace talvo::ZuReferenceDimension
