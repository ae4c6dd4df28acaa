#pragma once

// The paths of a catalog's originals on this device. There are two folders: one among the
// documents, for originals that only this device may have, and one among the caches, for originals
// that may be purged. Both have a subfolder for each day, such as 2012/2012-09/2012-09-19.
//
// An original has the same bytes as the file that was imported, and a similar name. The photo's
// document has its absolute path in `_localOnly.originalFilePath`, and the SHA-256 of its bytes in
// `importSource.sha256` (documents/AssetFields.h also lists newer originals and proxies).
//
// A file is always complete, and is there before the document names it. If the app is killed in
// between, the file is left over. While an original is moved between the two folders, it has both
// names.

#include <string>

namespace talvo::ZuFilePaths {

std::string getStandardOriginalFolderDocumentsPath(std::string_view catalogId);
std::string getStandardOriginalFolderCachesPath(std::string_view catalogId);

/// The folder where shots of a camera wait to be imported. Each user has a subfolder.
std::string shotsFolder(std::string_view catalogId);
/// Whether shots of other users are waiting in `shotsFolder`.
bool hasShotsOfOthers(std::string_view catalogId, std::string_view userId);

/// Returns the subfolder for the day of a capture date. It may not exist yet. An invalid date
/// counts as 0000-00-00, since dates come from outside.
std::string originalsFolderForDate(std::string_view folder, std::string_view captureDate);

}  // namespace talvo::ZuFilePaths
