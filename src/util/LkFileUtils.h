#pragma once

// Files and folders for the logic. Whatever can fail gives an outcome whose error message a user
// could read.
//
// People trust this with the only copy of their photos, so these hold for everything that writes:
// - A file appears under its name when it is whole, and outlasts a power failure from then on.
// - A name that somebody else takes in the meantime is left to them. Nothing replaces a file but
//   `replaceFile`, and `doForAuthorizedPath` when it is told to.
// - What fails leaves nothing behind, and the source of a move where it was.
// - A name that is chosen here fits on the disk: of one that is too long, the end of its stem goes.
//
// Each thread may call this at any time; it waits for the disk.

#include <functional>
#include <optional>
#include <set>
#include <string>

#include "core/Outcome.h"
#include "core/Table.h"

namespace talvo::LkFileUtils {

/// "file", "directory", or nothing when nothing is there. Raises an Error when the disk can't tell,
/// so that nobody takes a photo for lost that is only out of reach.
std::optional<std::string_view> exists(const std::string& path);

// Writing. Each gives the path that was written, where that isn't clear.

/// The path, or when it is taken a variant at which nothing stands: "a.jpg", "a-2.jpg". This
/// reserves nothing; the operations below find and take a name in one step. Numbers below the first
/// are passed over.
std::string getUniqueFileName(const std::string& path, uint64_t first = 1);
/// An error when the destination is taken.
Outcome copy(const std::string& source, const std::string& destination);
Outcome move(const std::string& source, const std::string& destination);

/// Where to write something: at a path, or under a name in a folder.
struct Target {
  enum class Collision : uint8_t { replace, makeUnique, fail };

  Target(std::string_view path);
  Target(const char* path) : Target(std::string_view(path)) {}
  Target(const std::string& path) : Target(std::string_view(path)) {}
  /// A record of `folder`, `filename` (which can't lead out of it) and `collisionBehavior`:
  /// "GenerateUniqueName", "FailIfExists", or any other to replace.
  Target(const Table& record);

  std::string folder;
  std::string filename;
  Collision collision = Collision::replace;
};
/// Copies to a free variant of the destination; fails instead when the target says so.
Outcome copyToUniquelyNamedFile(const std::string& source, const Target& destination);
Outcome moveToUniquelyNamedFile(const std::string& source, const std::string& destination);
/// The file gets another name as well, a free variant of the destination, without taking space
/// twice where the disk can do that; elsewhere it is copied. From then on, deleting or replacing
/// one leaves the other.
Outcome addUniqueName(const std::string& source, const std::string& destination);
/// Writes the bytes to a free variant of the path.
Outcome saveToUniquelyNamedFile(std::string_view bytes, const std::string& path);
/// Calls the function with a path to write to, and gives its outcome. What it has written goes to
/// the target once the function has succeeded.
Outcome doForAuthorizedPath(const Target& target,
                            const std::function<Outcome(const std::string& path)>& write);

/// The whole file, as text.
Outcome readFile(const std::string& path);
/// Writes the whole file. After a crash or a failure at any moment it holds the old bytes or the
/// new ones. For files that one thread writes at a time.
Outcome replaceFile(const std::string& path, std::string_view bytes);

/// Makes the folder and those above it where they are missing.
Outcome mkdir(const std::string& path);
/// Deletes a file or an empty folder. (The name `delete` is taken.)
Outcome remove(const std::string& path);
/// The user finds it there and can restore it. On devices without a trash it is deleted.
Outcome moveToTrash(const std::string& path);

// Facts.

struct FileAttributes {
  uint64_t fileSize;
  // Seconds since 2001-01-01T00:00:00Z, and what to add for the time that clocks showed here.
  double fileModificationDate;
  double fileModificationDateTimezoneOffset;
  std::optional<double> fileCreationDate;
  std::optional<double> fileCreationDateTimezoneOffset;
};
/// Nothing when nothing is there; fails as `exists` does.
std::optional<FileAttributes> fileAttributesAtPath(const std::string& path);
/// Dates in local time, such as "2003-03-08T00:30:00"; what is left out stays.
struct FileDates {
  std::optional<std::string> fileCreationDate = {};
  std::optional<std::string> fileModificationDate = {};
};
Outcome setFileAttributesAtPath(const std::string& path, const FileDates& dates);
Outcome setDoNotBackUpFlag(const std::string& path);

struct Space {
  uint64_t free;
  uint64_t total;
};
/// In bytes, of the volume that holds the path; nothing when it can't be told.
std::optional<Space> checkFreeSpaceAtPath(const std::string& path);

// Paths as texts.

/// Whether the text behind the last dot, in lower case, is the extension or one of the set.
bool pathHasExtension(std::string_view path, std::string_view extension);
bool pathHasExtension(std::string_view path, const std::set<std::string, std::less<>>& extensions);
/// The folder with its "/" (without it when trimmed), and the file's name.
std::pair<std::string_view, std::string_view> splitFolderAndFile(std::string_view path,
                                                                 bool trim = false);

}  // namespace talvo::LkFileUtils
