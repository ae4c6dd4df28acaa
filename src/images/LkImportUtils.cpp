#include "images/LkImportUtils.h"

#include <algorithm>

#include "core/ModuleRegistry.h"
#include "core/Universe.h"
#include "images/Codec.h"
#include "images/LkImageImportUtils.h"
#include "util/LkStringUtils.h"

namespace talvo::LkImportUtils {

namespace {

/// Returns the extension in lower case. Returns std::nullopt if the path has none, or if it
/// contains other characters than letters and digits.
std::optional<std::string> extensionOf(std::string_view path) {
  const size_t dot = path.rfind('.');
  if (dot == std::string_view::npos) return std::nullopt;
  std::string extension = LkStringUtils::lower(path.substr(dot + 1));
  auto isPlain = [](char c) { return (c >= 'a' && c <= 'z') || (c >= '0' && c <= '9'); };
  if (!std::ranges::all_of(extension, isPlain)) return std::nullopt;
  return extension;
}

}  // namespace

std::optional<std::string_view> contentTypeForFilePath(std::string_view path) {
  const std::optional<std::string> extension = extensionOf(path);
  if (!extension) return std::nullopt;
  if (*extension == "mov") return "video/quicktime";
  for (const Codec* codec : {&kJpegCodec, &kPngCodec})
    if (std::ranges::find(codec->extensions, *extension) != codec->extensions.end())
      return codec->contentType;
  return std::nullopt;
}

bool isValidFilePath(std::string_view path) {
  if (contentTypeForFilePath(path)) return true;
  const std::optional<std::string> extension = extensionOf(path);
  const std::vector<std::string> supported = LkImageImportUtils::getSupportedFileExtensions();
  if (extension && std::ranges::find(supported, *extension) != supported.end()) return true;
  Universe::current().process().print("Invalid path: " + std::string(path));
  return false;
}

bool canDevelopAsset(std::optional<std::string_view> format,
                     std::optional<std::string_view> contentType) {
  return format.value_or("jpeg") == "jpeg" && contentType &&
         LkImageImportUtils::isSupportedImageContentTypeForDevelop(*contentType);
}

std::function<Module&()> makeLateRequire(std::string_view moduleName) {
  return [name = std::string(moduleName)]() -> Module& { return ModuleRegistry::load(name); };
}

}  // namespace talvo::LkImportUtils
