#pragma once

// What a video's file says, and how its first picture looks.

#include <functional>
#include <optional>
#include <span>
#include <string>

#include "images/Bitmap.h"

namespace talvo {

struct Video {
  /// Reads from a place on; gives how many bytes there were, 0 at the end.
  using ReadAt = std::function<size_t(uint64_t place, std::span<char> room)>;
  /// Raises an Error when there is no video in the bytes, and whatever `read` raises.
  static Video read(uint64_t size, const ReadAt& read);

  std::string_view contentType;
  uint64_t fileSize = 0;
  /// As one sees it, upright.
  Size size;
  /// In seconds, as a fraction.
  int64_t duration = 0;
  int64_t durationParts = 1;
  std::string videoCodec;
  std::optional<std::string> audioCodec;
  int audioSampleRate = 0;
  int audioChannels = 0;
  /// When it was recorded: with a zone behind it, or with "Z" for UTC.
  std::optional<std::string> recorded;
  /// The first picture, upright and large enough for all renditions.
  Bitmap poster;
};

}  // namespace talvo
