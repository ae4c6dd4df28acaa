#pragma once

// The interface to the device's files and folders. It has few, simple operations;
// util/LkFileUtils.h builds on them what the rest of the app uses. All files are read and written
// through this interface (or through HxSQLiteDatabase), so that a simulated disk can make any
// operation fail.
//
// All functions can be called on any thread. Failures are thrown as a DiskError. What callers have
// to expect, such as that a name is taken, is returned as a result instead.

#include <memory>
#include <optional>
#include <span>
#include <string>
#include <system_error>
#include <vector>

#include "core/Error.h"
#include "core/PlainValues.h"

namespace talvo {

class DiskError final : public Error {
 public:
  /// `DiskError("write", path, ENOSPC)` has the message "Can't write /home/ann/notes.txt: the disk
  /// is full". `code` is the value of errno.
  DiskError(std::string_view action, std::string_view path, int code);
  bool is(std::errc reason) const noexcept { return code_ == static_cast<int>(reason); }

 private:
  int code_;
};

/// An open file. Destroying this object closes it.
class File {
 public:
  virtual ~File() = default;
  /// Adds the bytes at the end of the file.
  virtual void write(std::string_view bytes) = 0;
  /// Reads bytes that begin at `offset` into `room`. Returns how many were read; 0 at the end of
  /// the file.
  virtual size_t read(uint64_t offset, std::span<char> room) = 0;
  /// Maps the file into memory, so that the disk is only read as the bytes are used. The result
  /// stays valid after this object has been destroyed. See the warning at Files::map.
  virtual SharedBytes map() = 0;
  /// Waits until everything that was written would survive a power failure.
  virtual void sync() = 0;
  /// Changes the file's permissions so that only its owner can read and write it.
  virtual void restrictToOwner() = 0;
  /// Gives a draft (see Files::makeDraft) its name. Returns false if the name is taken. A draft
  /// that never gets a name leaves nothing on the disk.
  virtual bool publish(const std::string& path) = 0;
};

/// The device's files and folders.
class Files {
 public:
  struct Attributes {
    bool isFolder;
    uint64_t size;
    double modified;  // seconds since 2001-01-01T00:00:00Z, as all times
    std::optional<double> created;
  };
  struct Entry {
    enum class Kind : uint8_t { file, folder, other };
    std::string name;
    /// A link to a file is treated as a file. Links to folders are `other`, so that searching
    /// through folders can't run in circles.
    Kind kind;
  };
  struct Volume {
    uint64_t number;
    uint64_t size;
    uint64_t free;
  };

  /// Returns the disks of the current process.
  static Files& current();
  virtual ~Files() = default;

  virtual std::unique_ptr<File> openToRead(const std::string& path) = 0;
  /// Returns the contents of a file.
  std::string read(const std::string& path);
  /// Opens a file for writing at its end. Creates the file if it doesn't exist.
  virtual std::unique_ptr<File> openToAppend(const std::string& path) = 0;
  /// Creates a file without a name. When it is complete, File::publish makes it appear in the
  /// folder.
  virtual std::unique_ptr<File> makeDraft(const std::string& folder) = 0;
  /// Maps a file into memory, so that the disk is only read as the bytes are used. If the file
  /// shrinks or its disk is removed while the result exists, using the result can crash the
  /// process.
  virtual SharedBytes map(const std::string& path) = 0;

  /// Returns std::nullopt if nothing exists at the path.
  virtual std::optional<Attributes> attributes(const std::string& path) = 0;
  virtual void setModified(const std::string& path, double time) = 0;
  virtual void setCreated(const std::string& path, double time) = 0;
  virtual void excludeFromBackups(const std::string& path) = 0;
  /// Returns the volume that contains the file or folder at the path. Returns std::nullopt if
  /// nothing exists there, or if the volume isn't known.
  virtual std::optional<Volume> volume(const std::string& path) = 0;

  /// The maximum length of a file name in this folder, in bytes.
  virtual size_t longestName(const std::string& folder) = 0;

  /// Creates one folder. Returns false if the name is taken.
  virtual bool makeFolder(const std::string& path) = 0;
  /// Returns the files and folders directly in a folder, in any order.
  virtual std::vector<Entry> list(const std::string& folder) = 0;
  /// Deletes a file or an empty folder. Raises a DiskError if nothing exists at the path.
  virtual void remove(const std::string& path) = 0;
  /// Renames a file or folder on the same volume. Replaces a file that has the new name.
  virtual void rename(const std::string& from, const std::string& to) = 0;
  /// Renames a file or folder on the same volume. Returns false if the new name is taken, even if
  /// another program has taken it just now.
  virtual bool renameIfFree(const std::string& from, const std::string& to) = 0;
  /// Gives a file an additional path on the same volume (a hard link). Returns false if that path
  /// is taken. The file is only deleted with its last path. Raises a DiskError on volumes that
  /// don't support this.
  virtual bool addName(const std::string& path, const std::string& newPath) = 0;
  /// Waits until the names in the folder would survive a power failure.
  virtual void syncFolder(const std::string& folder) = 0;

  /// Returns the trash folder for the path's volume, and creates it if it doesn't exist. Returns
  /// std::nullopt if that fails. The trash folder contains the folder "files", and the folder
  /// "info" with a record for each file.
  virtual std::optional<std::string> trash(const std::string& path) = 0;
};

}  // namespace talvo
