#pragma once

// Numbers for media types, as the catalog's index stores them: 1000 to 1999 are images, 2000 to
// 2999 videos. Never change a number, because stored indexes contain them.

#include <optional>
#include <string_view>

#include "core/Value.h"

namespace talvo::HxZuContentTypes {

/// Returns the number of a media type. Parameters behind a ";" are ignored. All unknown types of
/// images have one number, and so have those of videos. Any other unknown type has none.
std::optional<int> getContentTypeNumberForContentType(std::optional<std::string_view> contentType);
/// Returns the media type of a number; std::nullopt if there is none. With `omitJpeg`, also returns
/// std::nullopt for JPEGs.
std::optional<std::string_view> contentTypeForContentTypeNumber(int number, bool omitJpeg = false);

struct Range {
  int lowest;
  int highest;
};
/// Returns the numbers of "video", "image", "jpeg" or "png"; without a subtype, those of images.
/// Some platforms don't tell JPEGs from other images: there "jpeg" has the numbers of images.
/// Raises an Error for any other subtype, and for "png" on these platforms.
Range getContentTypeNumberRangeForSubType(std::optional<std::string_view> subtype);

/// Returns whether a value is the media type of a video.
inline bool isVideo(const Value& contentType) {
  return contentType.isText() && contentType.text().starts_with("video/");
}

}  // namespace talvo::HxZuContentTypes
