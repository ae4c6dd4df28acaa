#pragma once

// The size of the photo that a rendition shows, for layouts that have to know it before the photo
// itself is on this device.

#include <optional>

#include "core/PlainValues.h"
#include "images/Bitmap.h"

namespace talvo::ZuReferenceDimension {

/// The whole photo's size, or else that of the JPEG. Nothing when the bytes can't be read.
std::optional<Size> getReferenceDimensions(const DataBlob& jpeg);

}  // namespace talvo::ZuReferenceDimension
