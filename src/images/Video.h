#pragma once

// Reads the metadata of a video file, and its first frame.

#include <functional>
#include <optional>
#include <span>
#include <string>

#include "images/Bitmap.h"

namespace talvo {

struct Video {
  /// A callback that reads bytes of the file into `buffer`, beginning at the offset `position`. It
  /// returns the number of bytes that it has read, and 0 at the end of the file.
  using ReadAt = std::function<size_t(uint64_t position, std::span<char> buffer)>;
  /// Reads a video file, whose length in bytes is `size`. Raises an Error if the file isn't a video
  /// that can be read. Passes on whatever `read` raises.
  static Video read(uint64_t size, const ReadAt& read);

  std::string_view contentType;
  uint64_t fileSize = 0;
  /// The size of the upright picture.
  Size size;
  /// The video takes `duration / durationParts` seconds.
  int64_t duration = 0;
  int64_t durationParts = 1;
  std::string videoCodec;
  std::optional<std::string> audioCodec;
  int audioSampleRate = 0;
  int audioChannels = 0;
  /// When the video was recorded, in ISO 8601 with a time zone, or with "Z" for UTC.
  std::optional<std::string> recorded;
  /// The first frame, upright, and large enough to make all renditions from it.
  Bitmap poster;
};

}  // namespace talvo
