#pragma once

// Originals lie among the app's documents as long as only this device has them, or wants to keep
// them, and else among its caches, where they may be purged. They keep their place in there.

#include <functional>
#include <optional>

#include "reactive/LkPromises.h"

namespace talvo::AppFolders {

/// What stands behind the standard folder (util/LkPathUtils.h) in a path; nothing for a path that
/// leads elsewhere.
std::optional<std::string> placeIn(const char* folder, const std::string& path);

/// Moves a file from one standard folder to the other. It gets its new name first, and loses the
/// old one once `noteP` has written the new one into its photo's document: whenever the app is
/// killed, the photo has its file. One that lies elsewhere stays there, which is noted too.
Promise<void> moveP(const std::string& path, const char* from, const char* to,
                    const std::function<Promise<void>(const std::string& path)>& noteP);

}  // namespace talvo::AppFolders
