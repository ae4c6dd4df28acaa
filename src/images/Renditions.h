#pragma once

// The three JPEGs in which a photo is shown and sent, upright and with its edits.

#include "images/DevelopSettings.h"

namespace talvo {

struct Renditions {
  static constexpr int kThumbnailHeight = 144;
  static constexpr int kPreviewSide = 1024;

  std::string thumbnail;    ///< 144 pixels high
  std::string thumbnail2x;  ///< twice as high
  std::string preview;      ///< 1024 pixels on the longer side

  /// None is larger than the photo. Each tells the photo's own size (Jpeg::Header::reference).
  static Renditions of(const Picture& photo, const DevelopSettings& settings = {});
  /// From pixels that are as large as the largest of the three, or as the photo. `whole` is the
  /// photo's own size.
  static Renditions of(const Bitmap& pixels, Size whole);
  /// As the data blobs `thumbData`, `thumbnail2xData` and `previewData` of a record.
  void addTo(Table& record) &&;

  /// Which part of a photo of that size the largest of the three takes.
  static double scaleFor(Size whole) noexcept;
};

}  // namespace talvo
