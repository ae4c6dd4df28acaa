#include "images/Picture.h"

#include <algorithm>

#include "core/Error.h"
#include "images/ColorProfile.h"

namespace talvo {

namespace {

// Cameras write TIFF files of their own kinds, so these come before the plain ones.
constexpr const Codec* kCodecs[] = {&kJpegCodec, &kHeifCodec, &kPngCodec,
                                    &kDngCodec,  &kRawCodec,  &kTiffCodec};

const Codec* findCodec(std::string_view bytes) {
  for (const Codec* codec : kCodecs)
    if (codec->recognises(bytes)) return codec;
  return nullptr;
}

const Codec& codecFor(std::string_view bytes) {
  if (const Codec* codec = findCodec(bytes)) return *codec;
  throw Error("The file is no picture, or of a format that this device can't read");
}

}  // namespace

std::span<const Codec* const> Picture::codecs() { return kCodecs; }

bool Picture::isPicture(std::string_view bytes) { return findCodec(bytes) != nullptr; }

Picture::Picture(std::string_view bytes)
    : bytes_(bytes),
      codec_(codecFor(bytes)),
      facts_(codec_.look(bytes)),
      metadata_(Metadata::read(bytes, facts_)),
      size_(facts_.size) {
  if (facts_.isUpright) metadata_.orientation = 1;
  size_ = size_.turned(metadata_.orientation);
}

Bitmap Picture::pixels(double scale) const {
  scale = std::min(scale, 1.0);
  // Turning and colours cost less once the picture is small.
  Bitmap pixels = codec_.decode(bytes_, scale)
                      .scaledTo(facts_.size.scaledBy(scale))
                      .turned(metadata_.orientation);
  ColorProfile::convertToSrgb(pixels, facts_.profile.empty() && metadata_.hasColorsOfCameras
                                          ? ColorProfile::ofCameras()
                                          : facts_.profile);
  return pixels;
}

}  // namespace talvo
