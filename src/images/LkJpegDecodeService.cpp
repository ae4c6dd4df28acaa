/*
 * Decodes JPEGs either whole or to fit a given size, and turns an Error about bad bytes into null.
 * Reading the header alone still raises it.
 */
#include "images/LkJpegDecodeService.h"

#include <algorithm>

#include "core/Error.h"

namespace talvo {

Ref<LkImage> LkJpegDecodeService::decode(const DataBlob& data, std::optional<double> size) {
  try {
    Bitmap pixels;
    if (size) {
      const Size whole = Jpeg::readHeader(data.view()).size;
      // For 1024 × 768 and a size of 720, the scale is 0.703. A size of 2000 is clamped to 1, so
      // nothing is enlarged.
      const double scale = std::clamp(*size / std::max(whole.width, whole.height), 0.0, 1.0);
      pixels = kJpegCodec.decode(data.view(), scale).scaledTo(whole.scaledBy(scale));
    } else {
      pixels = kJpegCodec.decode(data.view(), 1);
    }
    // Read before the pixels are moved away below.
    const Size shown = pixels.size();
    return make<LkImage>(shown.width, shown.height, std::move(pixels).share());
  } catch (const Error&) {
    return nullptr;
  }
}

Jpeg::Header LkJpegDecodeService::decodeWidthHeightPlanesReferenceSize(const DataBlob& data) {
  return Jpeg::readHeader(data.view());
}

}  // namespace talvo
