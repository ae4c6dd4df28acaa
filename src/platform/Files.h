#pragma once

// The device's files and folders, as the host gives them: few small steps, from which
// util/LkFileUtils.h builds what the logic uses. Everything that the system reads or writes goes
// through here (or through HxSQLiteDatabase), so that a simulated disk can fail at every step.
//
// May be called from any thread. Every failure is thrown as a DiskError; what callers must expect
// to happen, such as a name that is taken, is a result.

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
  /// "Can't write /home/ann/notes.txt: the disk is full": what was to be done, with what, and why
  /// it failed as errno says it.
  DiskError(std::string_view action, std::string_view path, int code);
  bool is(std::errc reason) const noexcept { return code_ == static_cast<int>(reason); }

 private:
  int code_;
};

/// An open file. It is closed when it goes.
class File {
 public:
  virtual ~File() = default;
  /// Adds the bytes at the end.
  virtual void write(std::string_view bytes) = 0;
  /// Reads from that place on; gives how many bytes there were, 0 at the end.
  virtual size_t read(uint64_t offset, std::span<char> room) = 0;
  /// The contents, read from the disk as they are touched. They outlast this.
  virtual SharedBytes map() = 0;
  /// Returns when what was written will outlast a power failure.
  virtual void sync() = 0;
  /// Nobody but the user can read it from now on.
  virtual void keepToUser() = 0;
  /// Gives a draft its name; false when the name is taken. A draft that never gets a name leaves
  /// nothing behind.
  virtual bool publish(const std::string& path) = 0;
};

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
    /// A link to a file is a file. Links to folders are others, so that no walk runs in circles.
    Kind kind;
  };
  struct Volume {
    uint64_t number;
    uint64_t size;
    uint64_t free;
  };

  virtual ~Files() = default;

  virtual std::unique_ptr<File> openToRead(const std::string& path) = 0;
  /// The whole file.
  std::string read(const std::string& path);
  /// Makes the file if it is missing.
  virtual std::unique_ptr<File> openToAppend(const std::string& path) = 0;
  /// A new file without a name, to be published in that folder once it is whole.
  virtual std::unique_ptr<File> makeDraft(const std::string& folder) = 0;
  /// The contents, read from the disk as they are touched. A file that shrinks or whose disk is
  /// pulled out while it is mapped ends the process.
  virtual SharedBytes map(const std::string& path) = 0;

  /// Nothing when nothing is there.
  virtual std::optional<Attributes> attributes(const std::string& path) = 0;
  virtual void setModified(const std::string& path, double time) = 0;
  virtual void setCreated(const std::string& path, double time) = 0;
  virtual void excludeFromBackups(const std::string& path) = 0;
  /// The volume that holds the path; nothing when it can't be told.
  virtual std::optional<Volume> volume(const std::string& path) = 0;

  /// How many bytes a name in the folder may have.
  virtual size_t longestName(const std::string& folder) = 0;

  /// Makes one folder; false when the name is taken.
  virtual bool makeFolder(const std::string& path) = 0;
  /// What lies in the folder, in no order.
  virtual std::vector<Entry> list(const std::string& folder) = 0;
  /// Deletes a file or an empty folder.
  virtual void remove(const std::string& path) = 0;
  /// Renames within a volume, and replaces a file of the new name.
  virtual void rename(const std::string& from, const std::string& to) = 0;
  /// Renames within a volume; false when the new name is taken, if only since a moment ago.
  virtual bool renameIfFree(const std::string& from, const std::string& to) = 0;
  /// Gives a file one more name on its volume; false when the name is taken. The file stays until
  /// its last name is removed. Some volumes can't do this.
  virtual bool addName(const std::string& path, const std::string& name) = 0;
  /// Returns when the names in the folder will outlast a power failure.
  virtual void syncFolder(const std::string& folder) = 0;

  /// The trash folder of the path's volume: "files" lies in it, and "info" with a record for each.
  /// Nothing when there is none.
  virtual std::optional<std::string> trash(const std::string& path) = 0;
};

}  // namespace talvo
