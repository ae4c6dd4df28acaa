#pragma once

// The app's standard folders, and functions for paths.

#include <optional>
#include <string>

#include "core/Outcome.h"

namespace talvo::LkPathUtils {

/// Returns the absolute path of a standard location, or an empty text if this device doesn't have
/// it. The app's own folders exist already. The keys are:
///   "spindaraDocuments"  the user's data on this device, with a folder for each catalog
///   "spindaraCaches"     files that may be deleted: originals that the service has too, exports
///   "caches"             files that can be created again
///   "zorvaAppData"       preferences and configuration
///   "temp" "home" "desktop" "pictures" "applications"
///   "app" "appBuiltInPlugins" "Resources" "testdata"
///   "TranslatedStrings" "MockZStrings"  files; an empty text if they don't exist
std::string getStandardFilePath(std::string_view key);

/// Joins a folder and a name. The name isn't checked and may contain folders, so use this only for
/// names that the app has chosen.
std::string child(std::string_view folder, std::string_view name);
/// Joins a folder and a name that comes from a document, the service or the user. Returns an error
/// if the name would lead out of the folder or into another one.
Outcome checkedChild(std::string_view folder, std::string_view name);
/// Returns the path without its last component: "a/b" gives "a", "a" gives an empty text, and a
/// root gives itself.
std::string parent(std::string_view path);
/// Returns the last component of a path.
std::string leafName(std::string_view path);

/// Returns the contents of a text file; std::nullopt if it can't be read. The path is relative to
/// the folder "Resources".
std::optional<std::string> getTextResourceContent(std::string_view path);

}  // namespace talvo::LkPathUtils
