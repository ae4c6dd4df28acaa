/*
 * Decides by extension or content type alone and never opens a file. The import check first tries
 * the few types with a known content type, then the full list of `LkImageImportUtils`, so a file
 * can be valid although `contentTypeForFilePath` returns nothing, as with "clip.mp4".
 */
#include "images/LkImportUtils.h"

#include "core/Contains.h"
#include "core/LkLogging.h"
#include "core/ModuleRegistry.h"
#include "images/Codec.h"
#include "images/LkImageImportUtils.h"
#include "util/LkFileUtils.h"

namespace talvo::LkImportUtils {

std::optional<std::string_view> contentTypeForFilePath(std::string_view path) {
  const std::string extension = LkFileUtils::extensionOf(path);
  if (extension == "mov") return "video/quicktime";
  for (const Codec* codec : {&kJpegCodec, &kPngCodec})
    if (contains(codec->extensions, extension)) return codec->contentType;
  return std::nullopt;
}

bool isValidFilePath(std::string_view path) {
  if (contentTypeForFilePath(path)) return true;
  const std::vector<std::string> supported = LkImageImportUtils::getSupportedFileExtensions();
  if (contains(supported, LkFileUtils::extensionOf(path))) return true;
  LkLogging::log("LkImportUtils").debug("Invalid path: %s", path);
  return false;
}

bool canDevelopAsset(std::optional<std::string_view> format,
                     std::optional<std::string_view> contentType) {
  // A missing format counts as "jpeg". A missing content type ends the test before it is
  // dereferenced.
  return format.value_or("jpeg") == "jpeg" && contentType &&
         LkImageImportUtils::isSupportedImageContentTypeForDevelop(*contentType);
}

std::function<Module&()> makeLateRequire(std::string_view moduleName) {
  // The name is copied, since the function may outlive the characters behind `moduleName`.
  return [name = std::string(moduleName)]() -> Module& { return ModuleRegistry::load(name); };
}

}  // namespace talvo::LkImportUtils
