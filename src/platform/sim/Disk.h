#pragma once

// The disk of a simulated device. It is a real temporary folder, which is deleted with this object.
// At any operation it can be full, read-only or disconnected, or lose power. This affects both
// files and databases.
//
//   device.disk().faults = {.worksFor = 3};  // the fourth operation and all later ones fail
//   device.disk().faults = {};               // the disk works again

#include <map>
#include <vector>

#include "platform/linux/LinuxFiles.h"
#include "platform/linux/LinuxFolders.h"

namespace talvo::sim {

class Disk final : public Files {
 public:
  static constexpr uint64_t kEndless = ~uint64_t{0};

  struct Faults {
    bool isReadOnly = false;
    /// A file can't have several names, as on a memory card.
    bool hasNoLinks = false;
    /// Names can't contain ":", as on a memory card.
    bool hasNoColons = false;
    /// The number of bytes that can still be written. If a write doesn't fit completely, only its
    /// beginning is written. Deleting a file makes room for as many bytes as it had.
    uint64_t room = kEndless;
    /// The number of operations (opening, reading, writing, syncing, renaming and so on) that still
    /// succeed.
    uint64_t worksFor = kEndless;
    /// The number of operations that fail after those. Then all operations succeed again. If a
    /// write fails, half of it is written.
    uint64_t failsFor = kEndless;
    /// If deleting a file fails, the file is deleted nevertheless, as on a network volume whose
    /// response is lost.
    bool losesAnswers = false;
  };
  Faults faults;

  Disk();
  ~Disk() override;
  /// The path of the folder that contains everything on the disk.
  const std::string& root() const noexcept { return root_; }
  const StandardFolders& folders() const noexcept { return folders_; }

  /// Simulates a power failure: undoes all writes and renames that weren't synced. (Deleted files
  /// aren't restored.) Databases must be closed first.
  void losePower();

  /// Gives the user's home folder another path, as when a phone is restored from a backup. No
  /// process may be running.
  void moveHome();

  std::unique_ptr<File> openToRead(const std::string& path) override;
  std::unique_ptr<File> openToAppend(const std::string& path) override;
  std::unique_ptr<File> makeDraft(const std::string& folder) override;
  SharedBytes map(const std::string& path) override;
  std::optional<Attributes> attributes(const std::string& path) override;
  void setModified(const std::string& path, double time) override;
  void setCreated(const std::string& path, double time) override;
  void excludeFromBackups(const std::string& path) override;
  std::optional<Volume> volume(const std::string& path) override;
  size_t longestName(const std::string& folder) override;
  bool makeFolder(const std::string& path) override;
  std::vector<Entry> list(const std::string& folder) override;
  void remove(const std::string& path) override;
  void rename(const std::string& from, const std::string& to) override;
  bool renameIfFree(const std::string& from, const std::string& to) override;
  bool addName(const std::string& path, const std::string& newPath) override;
  void syncFolder(const std::string& folder) override;
  std::optional<std::string> trash(const std::string& path) override;

 private:
  class OpenFile;
  class SQLiteCalls;
  struct UnsyncedName {
    std::string folder;
    std::string path;
    /// The previous path; empty for a new file.
    std::string before;
    /// A copy of the file that was replaced; empty if there was none.
    std::string replaced;
  };

  /// Counts an operation. Returns the errno value if it must fail, otherwise 0.
  int step(bool changes);
  void reading(const std::string& path);
  void changing(const std::string& path);
  /// Counts a write operation, and reduces `size` to the number of bytes that are written. Returns
  /// the errno value if it must fail, otherwise 0.
  int writing(size_t& size);
  void renamed(const std::string& from, const std::string& to, const std::string& replaced);

  std::string root_;
  std::string home_ = root_ + "/home";
  LinuxFolders places_;
  StandardFolders folders_;
  LinuxFiles files_;
  std::map<std::string, uint64_t> unsyncedFiles_;  // the size of each after a power failure
  std::vector<UnsyncedName> unsyncedNames_;        // latest last
  /// The part of a database file that a write has replaced, and the size of the file before it.
  struct Overwritten {
    uint64_t offset;
    std::string bytes;
    uint64_t fileSize;
  };
  std::map<std::string, std::vector<Overwritten>> unsyncedWrites_;  // by path, latest last
  unsigned replacedFiles_ = 0;
};

}  // namespace talvo::sim
