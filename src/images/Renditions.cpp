/*
 * Scales a photo down to its three renditions and encodes them as JPEGs. The same two scale
 * functions predict the sizes and make the pictures. Each use limits the scale to 1, so small
 * photos aren't enlarged.
 */
#include "images/Renditions.h"

#include <algorithm>

#include "images/Jpeg.h"
#include "util/LkData.h"

namespace talvo {

namespace {

double previewScale(Size size) noexcept {
  return static_cast<double>(Renditions::kPreviewSide) / std::max(size.width, size.height);
}
double thumbnailScale(Size size, int times) noexcept {
  return static_cast<double>(Renditions::kThumbnailHeight) * times / size.height;
}

}  // namespace

double Renditions::scaleFor(Size whole) noexcept {
  // The preview usually needs more pixels, but not for panoramas: 10000 x 1000 gives 0.1024 for
  // the preview and 0.288 for the larger thumbnail, so 0.288 wins.
  return std::min(1.0, std::max(previewScale(whole), thumbnailScale(whole, 2)));
}

Renditions::Sizes Renditions::sizesFor(Size whole) noexcept {
  auto scaled = [&](double scale) { return whole.scaledBy(std::min(1.0, scale)); };
  return {.thumbnail = scaled(thumbnailScale(whole, 1)),
          .thumbnail2x = scaled(thumbnailScale(whole, 2)),
          .preview = scaled(previewScale(whole))};
}

Renditions Renditions::of(const Bitmap& pixels, Size whole) {
  auto scaled = [](const Bitmap& from, double scale) {
    return from.scaledTo(from.size().scaledBy(std::min(1.0, scale)));
  };
  auto file = [&](const Bitmap& from) {
    return Jpeg::encode(from, Jpeg::kRenditionQuality, whole);
  };
  // Made first because the small thumbnail is scaled from it, usually by 144 / 288 = 0.5, instead
  // of from all pixels.
  const Bitmap thumbnail2x = scaled(pixels, thumbnailScale(pixels.size(), 2));
  return {.thumbnail = file(scaled(thumbnail2x, thumbnailScale(thumbnail2x.size(), 1))),
          .thumbnail2x = file(thumbnail2x),
          .preview = file(scaled(pixels, previewScale(pixels.size())))};
}

void Renditions::addTo(Table& record) && {
  record.set("thumbData", LkData::make(std::move(thumbnail)));
  record.set("thumbnail2xData", LkData::make(std::move(thumbnail2x)));
  record.set("previewData", LkData::make(std::move(preview)));
}

Renditions Renditions::of(const Picture& photo, const DevelopSettings& settings) {
  // The size after the edits, since the renditions show the edited photo.
  const Size whole = settings.sizeOf(photo.size());
  return of(settings.applyTo(photo.pixels(scaleFor(whole))), whole);
}

}  // namespace talvo
