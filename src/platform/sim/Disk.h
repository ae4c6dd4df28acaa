#pragma once

// The disk of a simulated device: a real temporary folder that goes with the disk. It can be full,
// read-only or unplugged at any step, and lose its power, both for files and for databases.
//
//   device.disk().faults = {.worksFor = 3};  // the fourth step fails, and all that follow
//   device.disk().faults = {};               // plugged in again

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
    /// Files have one name each, as on a memory card.
    bool hasNoLinks = false;
    /// How many more bytes fit. Of a write that no longer fits, the beginning is written.
    uint64_t room = kEndless;
    /// How many more steps work (opening, reading, writing, syncing, renaming and so on), and how
    /// many fail after them. Of a write that fails, half is written.
    uint64_t worksFor = kEndless;
    uint64_t failsFor = kEndless;
    /// What fails to be deleted is gone all the same, as on a network volume whose answer is lost.
    bool losesAnswers = false;
  };
  Faults faults;

  Disk();
  ~Disk() override;
  /// All that is on the disk.
  const std::string& root() const noexcept { return root_; }
  const StandardFolders& folders() const noexcept { return folders_; }

  /// Forgets what was written without being synced, as a power failure may: contents, and names in
  /// folders. (What was deleted stays deleted.) Databases have to be closed.
  void losePower();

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
  bool addName(const std::string& path, const std::string& name) override;
  void syncFolder(const std::string& folder) override;
  std::optional<std::string> trash(const std::string& path) override;

 private:
  class OpenFile;
  class SQLiteCalls;
  struct UnsyncedName {
    std::string folder;
    std::string path;
    /// Where it was before, if anywhere, and what it replaced.
    std::string before;
    std::string replaced;
  };

  /// Takes a step; gives the reason why it fails, as errno says it, or 0.
  int step(bool changes);
  void reading(const std::string& path);
  void changing(const std::string& path);
  /// Takes a step that writes; lowers `size` to what is written, and gives the reason if that is
  /// less.
  int writing(size_t& size);
  void renamed(const std::string& from, const std::string& to, const std::string& replaced);

  std::string root_;
  LinuxFolders places_;
  StandardFolders folders_;
  LinuxFiles files_;
  std::map<std::string, uint64_t> unsyncedFiles_;  // how much of each would be left
  std::vector<UnsyncedName> unsyncedNames_;        // the latest last
  /// What a database's file held before each write, the latest last.
  struct Overwritten {
    uint64_t offset;
    std::string bytes;
    uint64_t fileSize;
  };
  std::map<std::string, std::vector<Overwritten>> unsyncedWrites_;
  unsigned replacedFiles_ = 0;
};

}  // namespace talvo::sim
