#pragma once

// The folders for originals. As long as only this device has an original, or wants to keep it, it
// is among the app's documents. Otherwise it is among the caches, where it may be purged. Its path
// within the folder stays the same.

#include <functional>
#include <optional>

#include "indexstore/HxIndexStore.h"

namespace talvo::AppFolders {

/// Returns a path relative to a standard folder, without a "/" at the beginning; std::nullopt if
/// the path isn't in that folder. `folder` is a key of LkPathUtils::getStandardFilePath.
std::optional<std::string> relativePathIn(const char* folder, const std::string& path);

/// Whether the file is in one of these folders. If the user has copied them from another place,
/// photos still name the files there. Such a file may only be read: it belongs to whoever uses the
/// other place, and may disappear at any time.
bool isOwn(const std::string& path);

/// Returns a path for a new original, similar to the given one. No file has this path, and no photo
/// names it: a photo whose file is lost may still name its path, and would take another photo's
/// file for its own. `index` is the catalog's index.
Promise<std::string> freePathP(HxIndexStore& index, std::string path);
/// Writes an original by calling `write` with a free path similar to the given one, and returns the
/// path of the file. `write` returns the path that it has used. If somebody has taken the free path
/// meanwhile, it has to use another one beside it.
Promise<std::string> writeP(HxIndexStore& index, std::string path,
                            std::function<Outcome(const std::string& path)> write);

/// Writes the path of a file into its photo's document.
using RecordPath = std::function<Promise<void>(const std::string& path)>;

/// Moves a file from one standard folder to another. The file gets its new name first. Then
/// `recordP` has to write the new path into the photo's document, and only after that is the
/// old name removed. So the photo has its file whenever the app is killed. A file outside the
/// folder `from` stays where it is, and `recordP` gets its old path.
///
/// If the promise is dropped, for example because the catalog closes, the file either stays where
/// it is, or is moved completely. `recordP` is kept until then.
Promise<void> moveP(HxIndexStore& index, std::string path, const char* from, const char* to,
                    RecordPath recordP);
/// Moves a file in the same way, unless somebody is reading it. Then it stays where it is, and
/// `recordP` gets its old path. Only for the sync worker's thread (FileLocks.h).
Promise<void> moveUnlessLockedP(HxIndexStore& index, const std::string& path, const char* from,
                                const char* to, const RecordPath& recordP);

}  // namespace talvo::AppFolders
