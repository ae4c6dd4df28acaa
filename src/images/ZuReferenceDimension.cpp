/*
 * Takes the reference size from the header of a JPEG, or the JPEG's own size if a side of the
 * reference isn't positive, and turns an Error into std::nullopt.
 */
#include "images/ZuReferenceDimension.h"

#include "core/Error.h"
#include "images/LkJpegDecodeService.h"

namespace talvo {

std::optional<Size> ZuReferenceDimension::getReferenceDimensions(const DataBlob& jpeg) {
  try {
    const Jpeg::Header header = LkJpegDecodeService::decodeWidthHeightPlanesReferenceSize(jpeg);
    return header.reference.width > 0 && header.reference.height > 0 ? header.reference
                                                                     : header.size;
  } catch (const Error&) {
    return std::nullopt;
  }
}

}  // namespace talvo
