#pragma once

// Decides from its name whether a file may be imported, and from its format whether a photo can be
// edited. LkImageImportUtils.h lists all types that this device supports.

#include <functional>
#include <optional>
#include <string_view>

namespace talvo {
struct Module;
}

namespace talvo::LkImportUtils {

/// Returns "image/jpeg", "image/png" or "video/quicktime", depending on the extension. Returns
/// std::nullopt for all other extensions.
std::optional<std::string_view> contentTypeForFilePath(std::string_view path);
/// Whether a file with this extension can be imported. If not, the path is logged as a debug
/// message.
bool isValidFilePath(std::string_view path);

/// Whether this device can edit a photo. `format` is the photo's subtype at the service, which has
/// to be "jpeg" or missing. `contentType` must not be missing, and has to be one that this device
/// can edit.
bool canDevelopAsset(std::optional<std::string_view> format,
                     std::optional<std::string_view> contentType);

/// Returns a function that returns the module of that name (core/ModuleRegistry.h), and loads it at
/// the first call. Two modules that need each other get each other in this way.
std::function<Module&()> makeLateRequire(std::string_view moduleName);

}  // namespace talvo::LkImportUtils
