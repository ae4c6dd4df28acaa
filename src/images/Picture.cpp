#include "images/Picture.h"

#include <algorithm>

#include "core/Error.h"
#include "images/ColorProfile.h"

namespace talvo {

namespace {

// The raw formats of many cameras are kinds of TIFF, so their codecs come before that of TIFF.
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
      facts_(codec_.readFacts(bytes)),
      metadata_(Metadata::read(bytes, facts_)),
      size_(facts_.size) {
  if (facts_.isUpright) metadata_.orientation = 1;
  size_ = size_.turned(metadata_.orientation);
}

Bitmap Picture::pixels(double scale) const {
  scale = std::min(scale, 1.0);
  // The picture is scaled first: then it takes less time to turn it and to convert its colours.
  Bitmap pixels = codec_.decode(bytes_, scale)
                      .scaledTo(facts_.size.scaledBy(scale))
                      .turned(metadata_.orientation);
  ColorProfile::convertToSrgb(pixels, facts_.profile.empty() && metadata_.hasColorsOfCameras
                                          ? ColorProfile::ofCameras()
                                          : facts_.profile);
  return pixels;
}

}  // namespace talvo
