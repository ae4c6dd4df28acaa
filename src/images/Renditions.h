#pragma once

// The three smaller JPEGs of a photo, upright and with its edits. The app shows them on screens and
// sends them to the service.

#include "images/DevelopSettings.h"

namespace talvo {

struct Renditions {
  static constexpr int kThumbnailHeight = 144;
  static constexpr int kPreviewSide = 1024;

  std::string thumbnail;    ///< 144 pixels high
  std::string thumbnail2x;  ///< 288 pixels high
  std::string preview;      ///< 1024 pixels on the longer side

  /// Makes the renditions of a photo. None is larger than the photo. Each JPEG contains the size of
  /// the whole photo (Jpeg::Header::reference).
  static Renditions of(const Picture& photo, const DevelopSettings& settings = {});
  /// Makes the renditions from pixels that are already decoded, at least as large as
  /// `scaleFor(whole)` demands. `whole` is the size of the whole photo.
  static Renditions of(const Bitmap& pixels, Size whole);
  struct Sizes {
    Size thumbnail, thumbnail2x, preview;
  };
  /// Returns the sizes that the renditions of a photo of that size have.
  static Sizes sizesFor(Size whole) noexcept;
  /// Stores the JPEGs in the record's fields `thumbData`, `thumbnail2xData` and `previewData`.
  void addTo(Table& record) &&;

  /// Returns the scale at which a photo of that size has to be decoded for its largest rendition.
  static double scaleFor(Size whole) noexcept;
};

}  // namespace talvo
