#pragma once

// Where things are: the app's standard folders, and paths as texts.

#include <optional>
#include <string>

#include "core/Outcome.h"

namespace talvo::LkPathUtils {

/// The absolute path of a standard location, or an empty text when this device has none. The app's
/// own folders exist.
///   "spindaraDocuments"  what the device keeps: a folder for each catalog
///   "spindaraCaches"     files that may be purged: originals that the service has, exported photos
///   "caches"             everything that can be made again
///   "zorvaAppData"       preferences and configuration
///   "temp" "home" "desktop" "pictures" "applications"
///   "app" "appBuiltInPlugins" "Resources" "testdata"
///   "TranslatedStrings" "MockZStrings"  files, where there are any
std::string getStandardFilePath(std::string_view key);

/// The two joined as they are; the name may lead through folders. For names that the app has
/// chosen.
std::string child(std::string_view folder, std::string_view name);
/// The path of a file or folder right inside the folder, for names that came from a document, the
/// service or the user. An error for a name that would lead elsewhere.
Outcome checkedChild(std::string_view folder, std::string_view name);
/// Without the last component: "a/b" gives "a", "a" gives "", and a root gives itself.
std::string parent(std::string_view path);
/// The last component.
std::string leafName(std::string_view path);

/// The text of a file among the app's resources.
std::optional<std::string> getTextResourceContent(std::string_view path);

}  // namespace talvo::LkPathUtils
