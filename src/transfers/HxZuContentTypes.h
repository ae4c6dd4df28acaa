#pragma once

// Numbers for media types, as the catalog's index keeps them: 1000 to 1999 are images, 2000 to 2999
// videos. Stored indexes hold them, so none ever changes.

#include <optional>
#include <string_view>

#include "core/Value.h"

namespace talvo::HxZuContentTypes {

/// Parameters behind a ";" don't count. An image or video of an unknown type has a number too; all
/// else has none.
std::optional<int> getContentTypeNumberForContentType(std::optional<std::string_view> contentType);
/// Nothing for a number that stands for no type; and for that of JPEGs, where those go without
/// saying.
std::optional<std::string_view> contentTypeForContentTypeNumber(int number, bool omitJpeg = false);

struct Range {
  int lowest;
  int highest;
};
/// For "video", "image" and, where they are told from other images, "jpeg" and "png"; without a
/// subtype that of images. Raises an Error for any other.
Range getContentTypeNumberRangeForSubType(std::optional<std::string_view> subtype);

/// Whether a value is the media type of a video.
inline bool isVideo(const Value& contentType) {
  return contentType.isText() && contentType.text().starts_with("video/");
}

}  // namespace talvo::HxZuContentTypes
