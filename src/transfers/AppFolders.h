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

/// A path for a new original, like the given one, where no file is and which no photo names: one
/// whose file has gone may still name its path, and would take another's file for its own. The
/// index is that of the catalog.
Running<std::string> freePathP(HxIndexStore& index, std::string path);
/// Has the function write an original to such a path, and gives where it lies. If somebody has
/// taken the path meanwhile, the function writes beside it. It gives the path that it wrote.
Promise<std::string> writeP(HxIndexStore& index, Promise<std::string> freePath,
                            std::function<Outcome(const std::string& path)> write);

/// Moves a file from one standard folder to the other. It gets its new name first, and loses the
/// old one once `noteP` has written the new one into its photo's document: whenever the app is
/// killed, the photo has its file. One that lies elsewhere stays there, which is noted too.
Running<void> moveP(HxIndexStore& index, std::string path, const char* from, const char* to,
                    std::function<Promise<void>(const std::string& path)> noteP);

}  // namespace talvo::AppFolders
