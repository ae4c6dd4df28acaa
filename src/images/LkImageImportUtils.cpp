/*
 * Answers questions about types from two sources: a fixed list of video extensions, and the
 * codecs, which name their own extensions and content type. A codec added to `Picture::codecs()`
 * thus becomes importable and editable without a change here.
 */
#include "images/LkImageImportUtils.h"

#include <algorithm>
#include <array>
#include <set>

#include "core/Contains.h"
#include "images/Picture.h"
#include "util/LkFileUtils.h"
#include "util/LkStringUtils.h"

namespace talvo::LkImageImportUtils {

namespace {
const std::set<std::string, std::less<>> kVideos{"3gp",  "m2ts", "m4v", "mkv", "mov", "mp4",
                                                 "mpeg", "mpg",  "mts", "ts",  "webm"};
}

std::vector<std::string> getSupportedFileExtensions() {
  std::vector<std::string> extensions(kVideos.begin(), kVideos.end());
  // Duplicates aren't removed: an extension that two codecs name appears twice.
  for (const Codec* codec : Picture::codecs())
    extensions.insert(extensions.end(), codec->extensions.begin(), codec->extensions.end());
  return extensions;
}

bool isVideoFilePath(std::string_view path) { return LkFileUtils::pathHasExtension(path, kVideos); }

bool isRawFilePath(std::string_view path) {
  const std::string extension = LkFileUtils::extensionOf(path);
  // Asks the two raw codecs directly, so the answer doesn't depend on what `Picture::codecs()`
  // lists.
  return std::ranges::any_of(std::array{&kDngCodec, &kRawCodec}, [&](const Codec* codec) {
    return contains(codec->extensions, extension);
  });
}

bool isSupportedImageContentTypeForDevelop(std::string_view contentType) {
  // Codecs have bare types, so "image/jpeg;foo=bar" must become "image/jpeg" before the
  // comparison.
  const std::string type = LkStringUtils::getBaseContentType(contentType);
  return std::ranges::any_of(Picture::codecs(),
                             [&](const Codec* codec) { return codec->contentType == type; });
}

}  // namespace talvo::LkImageImportUtils
