#pragma once

// A picture from the bytes of a file, in any format that this device can read.
//
//   Picture picture(bytes);
//   Bitmap half = picture.pixels(0.5);

#include "images/Metadata.h"

namespace talvo {

class Picture {
 public:
  /// The bytes have to stay. Raises an Error when they are no picture.
  explicit Picture(std::string_view bytes);

  /// Of all formats.
  static std::span<const Codec* const> codecs();
  /// Whether the bytes begin as a picture of one of them does.
  static bool isPicture(std::string_view bytes);
  std::string_view contentType() const noexcept { return codec_.contentType; }
  /// As one sees the picture, upright.
  Size size() const noexcept { return size_; }
  const Metadata::Facts& metadata() const noexcept { return metadata_; }

  /// The picture upright and in sRGB, in that part of its size. Raises an Error when the pixels
  /// can't be read; of a file that was cut off, there may be the upper part.
  Bitmap pixels(double scale = 1) const;

  /// The JPEG, made of this picture, with all that the file says about the photo.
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
