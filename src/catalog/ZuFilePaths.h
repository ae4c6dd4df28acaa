#pragma once

// Where a catalog's originals lie on this device. There are two folders: what only this device may
// have lies among its documents, what may be purged among its caches. In both, each day has a
// folder: 2012/2012-09/2012-09-19.

#include <string>

namespace talvo::ZuFilePaths {

std::string getStandardOriginalFolderDocumentsPath(std::string_view catalogId);
std::string getStandardOriginalFolderCachesPath(std::string_view catalogId);

/// Where the shots of cameras wait until they are imported, in a folder for each user.
std::string shotsFolder(std::string_view catalogId);
/// Whether some of other users wait there.
bool hasShotsOfOthers(std::string_view catalogId, std::string_view userId);

/// The folder of a capture date's day, which may not exist. A date comes from outside: one without
/// a day counts as 0000-00-00.
std::string originalsFolderForDate(std::string_view folder, std::string_view captureDate);

}  // namespace talvo::ZuFilePaths
