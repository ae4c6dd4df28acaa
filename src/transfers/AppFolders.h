#pragma once

// Originals lie among the app's documents as long as only this device has them, or wants to keep
// them, and else among its caches, where they may be purged. They keep their place in there.

#include <functional>
#include <optional>

#include "indexstore/HxIndexStore.h"

namespace talvo::AppFolders {

/// What stands behind the standard folder (util/LkPathUtils.h) in a path; nothing for a path that
/// leads elsewhere.
std::optional<std::string> placeIn(const char* folder, const std::string& path);

/// For an original that was just written, before its photo names it. A photo whose file has gone
/// may still name that path, and would take this one for its own: then the file moves beside it.
/// Gives its path; after an error the file has gone. The index is that of the catalog.
Promise<std::string> ownPathP(HxIndexStore& index, std::string path);

/// Moves a file from one standard folder to the other. It gets its new name first, and loses the
/// old one once `noteP` has written the new one into its photo's document: whenever the app is
/// killed, the photo has its file. One that lies elsewhere stays there, which is noted too.
Running<void> moveP(HxIndexStore& index, std::string path, const char* from, const char* to,
                    std::function<Promise<void>(const std::string& path)> noteP);

}  // namespace talvo::AppFolders
