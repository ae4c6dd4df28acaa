#pragma once

// Functions for files and folders. A function that can fail returns an Outcome, whose error message
// can be shown to the user.
//
// Some users' photos exist nowhere else. Therefore all functions that write have these properties:
// - A file only appears under its name when it is complete, and then survives a power failure.
// - If another program takes the name meanwhile, its file is never overwritten. The only functions
//   that replace a file are `replaceFile`, and `doForAuthorizedPath` if it is told to.
// - A function that fails leaves no files behind, and a file that should have been moved is still
//   in its old place.
// - Names that are chosen here fit on the disk. If a name is too long, it is shortened before the
//   extension.
//
// All functions can be called on any thread, and block until the disk has finished.

#include <functional>
#include <optional>
#include <set>
#include <string>

#include "core/Outcome.h"
#include "core/Table.h"

namespace talvo::LkFileUtils {

/// Returns "file", "directory", or std::nullopt if nothing exists at the path. Raises an Error if
/// the disk can't be read, so that a photo isn't treated as lost when its disk is only
/// disconnected.
std::optional<std::string_view> exists(const std::string& path);

// Writing. If the name may change, the functions return the path that was used.

/// Returns the path if it is unused, otherwise a similar unused one: "a.jpg", "a-2.jpg", "a-3.jpg".
/// `first` is the first number to try; 1 means the path itself. The name isn't reserved. The
/// functions below choose and take a name in one step.
std::string getUniqueFileName(const std::string& path, uint64_t first = 1);
/// Copies a file. Returns an error if the destination exists.
Outcome copy(const std::string& source, const std::string& destination);
/// Moves a file or folder. Returns an error if the destination exists, or if a folder would have to
/// move to another volume.
Outcome move(const std::string& source, const std::string& destination);

/// Where to write a file: a path, or a name in a folder.
struct Target {
  enum class Collision : uint8_t { replace, makeUnique, fail };

  Target(std::string_view path);
  Target(const char* path) : Target(std::string_view(path)) {}
  Target(const std::string& path) : Target(std::string_view(path)) {}
  /// Reads the fields `folder`, `filename` and `collisionBehavior`: "GenerateUniqueName",
  /// "FailIfExists", or anything else to replace an existing file. If `filename` isn't a plain
  /// name, for example because it contains a "/", writing returns an error.
  Target(const Table& record);

  std::string folder;
  std::string filename;
  Collision collision = Collision::replace;
};
/// Copies a file. If the destination exists, returns an error for Collision::fail. Otherwise uses a
/// similar unused name, even for Collision::replace.
Outcome copyToUniquelyNamedFile(const std::string& source, const Target& destination);
Outcome moveToUniquelyNamedFile(const std::string& source, const std::string& destination);
/// Gives a file a second path: the destination, or a similar unused path. Returns the second path.
/// If the disk supports it, the file takes no additional space; otherwise it is copied. Deleting or
/// replacing one of the two files doesn't affect the other.
Outcome addUniqueName(const std::string& source, const std::string& destination);
/// Writes the bytes to a new file at the path, or under a similar unused name. Returns the path of
/// the file.
Outcome saveToUniquelyNamedFile(std::string_view bytes, const std::string& path);
/// Calls `write` with a temporary path, where `write` must create a file. If `write` succeeds,
/// moves this file to the target. Returns the outcome of `write` (not the path that was used), or
/// an error if the file can't be moved.
Outcome doForAuthorizedPath(const Target& target,
                            const std::function<Outcome(const std::string& path)>& write);

/// Returns the contents of a file as text.
Outcome readFile(const std::string& path);
/// Replaces the contents of a file, or creates it. After a crash or an error, the file contains
/// either the old or the new bytes, never a mixture. Only one thread at a time may replace the same
/// file.
Outcome replaceFile(const std::string& path, std::string_view bytes);

/// Creates a folder, and the folders above it if they don't exist. Succeeds if the folder exists
/// already.
Outcome mkdir(const std::string& path);
/// Deletes a file or an empty folder. Returns an error if nothing exists at the path. (It can't be
/// called `delete`, which is a keyword.)
Outcome remove(const std::string& path);
/// Moves a file or folder to the trash, where the user can restore it. On systems that have no
/// trash, it is deleted instead. Returns an error if this disk has no trash folder.
Outcome moveToTrash(const std::string& path);

// Information about files and disks.

struct FileAttributes {
  uint64_t fileSize;
  // Dates are seconds since 2001-01-01T00:00:00Z. Adding the offset gives the device's local time.
  double fileModificationDate;
  double fileModificationDateTimezoneOffset;
  std::optional<double> fileCreationDate;
  std::optional<double> fileCreationDateTimezoneOffset;
};
/// Returns std::nullopt if nothing exists at the path. Raises an Error if the disk can't be read.
std::optional<FileAttributes> fileAttributesAtPath(const std::string& path);
/// Dates in local time, such as "2003-03-08T00:30:00". A date that isn't given is left unchanged.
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
/// Returns the space on the volume that contains the file or folder at the path, in bytes. Returns
/// std::nullopt if nothing exists there, or if the space isn't known.
std::optional<Space> checkFreeSpaceAtPath(const std::string& path);

// Working with paths, without using the disk.

/// Returns the path's extension in lower case and without the dot. Returns an empty text if there
/// is none, or if it contains anything but letters and digits.
std::string extensionOf(std::string_view path);
/// Whether the path has this extension, or one of these. Extensions are given in lower case and
/// without a dot. The case of the path doesn't matter.
bool pathHasExtension(std::string_view path, std::string_view extension);
bool pathHasExtension(std::string_view path, const std::set<std::string, std::less<>>& extensions);
/// Splits a path into the folder with its final "/" (without it if `trim` is true) and the file
/// name.
std::pair<std::string_view, std::string_view> splitFolderAndFile(std::string_view path,
                                                                 bool trim = false);

}  // namespace talvo::LkFileUtils
