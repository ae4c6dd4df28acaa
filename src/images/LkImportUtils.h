#pragma once

// Whether one file may be imported, by its name, and whether one photo can be edited, by its
// format. (What this device can read at all is in LkImageImportUtils.h.)

#include <functional>
#include <optional>
#include <string_view>

namespace talvo {
struct Module;
}

namespace talvo::LkImportUtils {

/// "image/jpeg", "image/png" or "video/quicktime" by the extension; nothing for any other.
std::optional<std::string_view> contentTypeForFilePath(std::string_view path);
/// Whether the file may be imported. The console tells of each that may not.
bool isValidFilePath(std::string_view path);

/// Whether a photo can be edited here. The format is what the service calls its subtype; without
/// one it is "jpeg".
bool canDevelopAsset(std::optional<std::string_view> format,
                     std::optional<std::string_view> contentType);

/// Gives the module of that name (core/ModuleRegistry.h), which is loaded when it is first asked
/// for: for modules that need each other.
std::function<Module&()> makeLateRequire(std::string_view moduleName);

}  // namespace talvo::LkImportUtils
