#pragma once

// Reads image files in any format that this device supports.
//
//   Picture picture(bytes);
//   Bitmap half = picture.pixels(0.5);

#include "images/Metadata.h"

namespace talvo {

class Picture {
 public:
  /// The bytes aren't copied, and have to outlive the Picture. Raises an Error if they aren't a
  /// picture in a supported format.
  explicit Picture(std::string_view bytes);

  /// The codecs of all supported formats.
  static std::span<const Codec* const> codecs();
  /// Whether the bytes begin like a picture in a supported format. The rest may still be damaged.
  static bool isPicture(std::string_view bytes);
  std::string_view contentType() const noexcept { return codec_.contentType; }
  /// The size of the upright picture.
  Size size() const noexcept { return size_; }
  const Metadata::Facts& metadata() const noexcept { return metadata_; }

  /// Decodes the picture, upright and in sRGB, with both sides scaled by `scale`. Never enlarges
  /// it. Raises an Error if the pixels can't be read. In the bitmap of a truncated JPEG, the part
  /// that is missing in the file is white.
  Bitmap pixels(double scale = 1) const;

  /// Returns `jpeg`, which was made from this picture, with the metadata of this file and the
  /// changes; see Metadata::addTo.
  std::string withMetadata(const std::string& jpeg, const Metadata::Changes& changes) const {
    return Metadata::addTo(jpeg, bytes_, facts_, changes);
  }

 private:
  const std::string_view bytes_;
  const Codec& codec_;
  PictureFacts facts_;
  Metadata::Facts metadata_;
  Size size_;
};

}  // namespace talvo
