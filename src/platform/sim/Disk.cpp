/*
 * Simulates a disk in a temporary folder that can fail on demand and lose power. Each operation
 * first asks `step` whether it works, then goes to the real file system, and records what a power
 * failure would undo until a sync makes it permanent. `losePower` plays these records back. Files
 * that the program writes itself are recorded by their synced length, names by the change made to
 * them, and SQLite's files by the bytes overwritten. SQLite reaches the disk through replaced
 * system calls, which find the disk by the file's path.
 */
#include "platform/sim/Disk.h"

#include <fcntl.h>
#include <sqlite3.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <filesystem>
#include <fstream>
#include <ranges>

namespace talvo::sim {

namespace fs = std::filesystem;

/// Replaces the system calls with which SQLite uses its files, for the whole process. The
/// replacements ask the simulated disk that contains the file whether the call succeeds.
class Disk::SQLiteCalls {
 public:
  // The static variable makes the replacement happen once per process, however many disks are
  // created.
  static void add(Disk* disk) {
    static bool replaced = replace();
    (void)replaced;
    disks_.push_back(disk);
  }
  static void remove(Disk* disk) {
    std::erase(disks_, disk);
    // Databases may still be open when their disk goes. Without their entries, `sync` finds no
    // disk and just calls the original function.
    std::erase_if(locations_, [disk](auto& file) { return file.second.disk == disk; });
  }

 private:
  static bool replace() {
    sqlite3_vfs* system = sqlite3_vfs_find(nullptr);
    // Keeps the original function before setting the replacement, which calls it to do the real
    // work.
    auto replaceCall = [system](const char* name, auto call, auto& original) {
      original = reinterpret_cast<std::remove_reference_t<decltype(original)>>(
          system->xGetSystemCall(system, name));
      system->xSetSystemCall(system, name, reinterpret_cast<sqlite3_syscall_ptr>(call));
    };
    replaceCall("open", open, open_);
    replaceCall("read", read, read_);
    replaceCall("pread", pread, pread_);
    replaceCall("pread64", pread, pread_);
    replaceCall("write", write, write_);
    replaceCall("pwrite", pwrite, pwrite_);
    replaceCall("pwrite64", pwrite, pwrite_);
    replaceCall("ftruncate", ftruncate, ftruncate_);

    // SQLite syncs with a call that can't be replaced, so replace the sync function of each file.
    static sqlite3_vfs own = *system;
    // A copy of the system's VFS with another `xOpen`. It is static because SQLite keeps the
    // pointer after registration.
    own.zName = "simulated";
    own.xOpen = [](sqlite3_vfs*, const char* path, sqlite3_file* file, int flags, int* result) {
      int code = system_->xOpen(system_, path, file, flags, result);
      // SQLite opens temporary files without a path. They belong to no disk and keep their
      // original methods.
      if (code != SQLITE_OK || !path) return code;
      locations_[file] = {diskOf(path), path};
      // The method table is shared by files and constant, so a file gets a pointer to a changed
      // copy. A map keeps its elements in place, so these pointers stay valid when more tables are
      // added.
      auto [methods, isNew] = methods_.try_emplace(file->pMethods, *file->pMethods);
      methods->second.xSync = sync;
      sync_ = file->pMethods->xSync;
      file->pMethods = &methods->second;
      return code;
    };
    system_ = system;
    sqlite3_vfs_register(&own, /*makeDflt=*/1);
    return true;
  }

  // Returns null for files outside the simulated disks; they never fail and aren't recorded.
  static Disk* diskOf(std::string_view path) {
    for (Disk* disk : disks_)
      if (path.starts_with(disk->root())) return disk;
    return nullptr;
  }
  struct Location {
    Disk* disk = nullptr;
    std::string path = {};
  };
  static Location locationOf(int file) {
    char path[4096];
    // The calls get only a file descriptor, so the path comes from the link that Linux keeps for
    // it. `readlink` doesn't terminate the text, hence the explicit size.
    std::string link = "/proc/self/fd/" + std::to_string(file);
    ssize_t size = readlink(link.c_str(), path, sizeof path);
    if (size <= 0) return {};
    std::string_view found(path, static_cast<size_t>(size));
    return {diskOf(found), std::string(found)};
  }
  static bool fails(Disk* disk, bool changes) {
    int code = disk ? disk->step(changes) : 0;
    // SQLite looks at `errno` after a failed call, as it would with the real one.
    if (code != 0) errno = code;
    return code != 0;
  }

  static int open(const char* path, int flags, int mode) {
    Disk* disk = diskOf(path);
    if (fails(disk, (flags & (O_RDWR | O_CREAT)) != 0)) return -1;
    // Otherwise `losePower` would write the old file's bytes into the new one.
    if (disk && !fs::exists(path)) disk->unsyncedWrites_.erase(path);  // of an earlier file
    return open_(path, flags, mode);
  }
  static ssize_t read(int file, void* bytes, size_t size) {
    return fails(locationOf(file).disk, false) ? -1 : read_(file, bytes, size);
  }
  static ssize_t pread(int file, void* bytes, size_t size, off_t offset) {
    return fails(locationOf(file).disk, false) ? -1 : pread_(file, bytes, size, offset);
  }
  static int ftruncate(int file, off_t size) {
    Location location = locationOf(file);
    if (fails(location.disk, true)) return -1;
    // Must run before the cut. If 100 bytes are cut to 60, it stores the last 40 bytes and the
    // size 100.
    remember(location, file, size, std::string::npos);
    return ftruncate_(file, size);
  }
  static int sync(sqlite3_file* file, int flags) {
    Location& location = locations_[file];
    if (fails(location.disk, true)) return SQLITE_IOERR_FSYNC;
    int result = sync_(file, flags);
    // What was overwritten before a successful sync can't come back, so its record is dropped.
    // After a failed sync it stays.
    if (location.disk && result == SQLITE_OK) location.disk->unsyncedWrites_.erase(location.path);
    return result;
  }
  /// Stores the bytes that are about to be overwritten, for `losePower`.
  static void remember(const Location& location, int file, off_t offset, size_t size) {
    if (!location.disk) return;
    struct stat status;
    fstat(file, &status);
    // Only bytes that exist can be stored. Writing 20 bytes at offset 90 of a 100-byte file stores
    // 10; appending stores none, and the old size is enough to undo it.
    size_t rest = static_cast<size_t>(std::max<off_t>(status.st_size - offset, 0));
    std::string before(std::min(size, rest), '\0');
    // Uses the original call, so that recording doesn't count as a step of the disk.
    if (pread_(file, before.data(), before.size(), offset) < 0) return;
    location.disk->unsyncedWrites_[location.path].push_back(
        {static_cast<uint64_t>(offset), std::move(before), static_cast<uint64_t>(status.st_size)});
  }
  template <class Write>
  static ssize_t writing(int file, off_t offset, size_t size, Write write) {
    Location location = locationOf(file);
    // `Disk::writing` reduces `size` to what still fits. That part is really written even if the
    // call then reports an error, as on a disk that fails halfway.
    int code = location.disk ? location.disk->writing(size) : 0;
    remember(location, file, offset, size);
    ssize_t written = write(size);
    if (code == 0) return written;
    errno = code;
    return -1;
  }
  static ssize_t write(int file, const void* bytes, size_t size) {
    // Seeking by 0 from the current position only tells the offset at which `write` will start.
    return writing(file, lseek(file, 0, SEEK_CUR), size,
                   [&](size_t fitting) { return write_(file, bytes, fitting); });
  }
  static ssize_t pwrite(int file, const void* bytes, size_t size, off_t offset) {
    return writing(file, offset, size,
                   [&](size_t fitting) { return pwrite_(file, bytes, fitting, offset); });
  }

  static inline std::vector<Disk*> disks_;
  static inline int (*open_)(const char*, int, int);
  static inline ssize_t (*read_)(int, void*, size_t);
  static inline ssize_t (*pread_)(int, void*, size_t, off_t);
  static inline ssize_t (*write_)(int, const void*, size_t);
  static inline ssize_t (*pwrite_)(int, const void*, size_t, off_t);
  static inline int (*ftruncate_)(int, off_t);

  static inline sqlite3_vfs* system_;
  static inline std::map<sqlite3_file*, Location> locations_;
  static inline std::map<const sqlite3_io_methods*, sqlite3_io_methods> methods_;
  static inline int (*sync_)(sqlite3_file*, int);
};

// Wraps a real file, so that each read, write and sync can fail and unsynced contents are known to
// the disk. A draft has no path, so its contents are first recorded when it is published.
class Disk::OpenFile final : public File {
 public:
  /// `path` is empty for a draft.
  OpenFile(Disk& disk, std::unique_ptr<File> file, std::string path = {})
      : disk_(disk), file_(std::move(file)), path_(std::move(path)) {}

  void write(std::string_view bytes) override {
    size_t size = bytes.size();
    int code = disk_.writing(size);
    if (!path_.empty()) {
      auto known = disk_.files_.attributes(path_);
      // `emplace` keeps an existing entry, so the size stays that of the last sync. After two
      // writes of 5 bytes to a synced file of 10, it is still 10.
      disk_.unsyncedFiles_.emplace(path_, known ? known->size : 0);
    }
    isSynced_ = false;
    file_->write(bytes.substr(0, size));
    if (code != 0) throw DiskError("write", path_, code);
  }
  size_t read(uint64_t offset, std::span<char> room) override {
    disk_.reading(path_);
    return file_->read(offset, room);
  }
  SharedBytes map() override {
    disk_.reading(path_);
    return file_->map();
  }
  void sync() override {
    disk_.changing(path_);
    file_->sync();
    disk_.unsyncedFiles_.erase(path_);
    isSynced_ = true;
  }
  void restrictToOwner() override { file_->restrictToOwner(); }
  bool publish(const std::string& path) override {
    disk_.changing(path);
    if (!file_->publish(path)) return false;
    path_ = path;
    disk_.renamed("", path, "");
    // Must follow `renamed`, which drops the entry of this path. With size 0, a power failure
    // leaves an empty file if only the name was synced.
    if (!isSynced_) disk_.unsyncedFiles_[path] = 0;
    return true;
  }

 private:
  Disk& disk_;
  std::unique_ptr<File> file_;
  std::string path_;
  bool isSynced_ = true;
};

Disk::Disk()
    : root_([] {
        // Use memory if possible, since a test may sync thousands of times.
        fs::path memory = "/dev/shm";
        std::string pattern =
            (fs::exists(memory) ? memory : fs::temp_directory_path()) / "talvo-disk-XXXXXX";
        if (!mkdtemp(pattern.data())) throw DiskError("make", pattern, errno);
        return pattern;
      }()),
      places_{.environment = [this, temp = root_ + "/temp"](const char* name) -> const char* {
                if (std::string_view(name) == "HOME") return home_.c_str();
                if (std::string_view(name) == "TMPDIR") return temp.c_str();
                return nullptr;
              },
              .app = root_ + "/app",
              .language = "en",
              .data = std::nullopt},
      folders_(places_.find()),
      files_(places_.trash()) {
  SQLiteCalls::add(this);
}

Disk::~Disk() {
  SQLiteCalls::remove(this);
  std::error_code ignored;
  fs::remove_all(root_, ignored);
}

// Returns 0 or the error code for the next operation. With `worksFor` 2 and `failsFor` 1, two
// operations succeed, the third gets EIO and later ones succeed again. A read-only disk rejects
// changes without using up these counts.
int Disk::step(bool changes) {
  if (changes && faults.isReadOnly) return EROFS;
  if (faults.worksFor == kEndless) return 0;
  if (faults.worksFor > 0) return --faults.worksFor, 0;
  if (faults.failsFor == 0) return 0;
  if (faults.failsFor != kEndless) --faults.failsFor;
  return EIO;
}

void Disk::reading(const std::string& path) {
  if (int code = step(false)) throw DiskError("read", path, code);
}

void Disk::changing(const std::string& path) {
  if (int code = step(true)) throw DiskError("write", path, code);
  if (faults.hasNoColons && path.find(':') != path.npos) throw DiskError("write", path, EINVAL);
}

// Lowers `size` to the bytes that reach the disk and returns the error code. With room for 10
// bytes, a write of 25 stores 10, leaves no room and gets ENOSPC. On EIO half of the bytes are
// stored, and the room stays as it was.
int Disk::writing(size_t& size) {
  if (int code = step(true)) {
    size = code == EROFS ? 0 : size / 2;
    return code;
  }
  if (faults.room == kEndless) return 0;
  int code = size > faults.room ? ENOSPC : 0;
  size = std::min<uint64_t>(size, faults.room);
  faults.room -= size;
  return code;
}

// Records a name that isn't permanent yet. An empty `from` means that the name is new, an empty
// `replaced` that nothing had it before.
void Disk::renamed(const std::string& from, const std::string& to, const std::string& replaced) {
  // This entry belongs to the file that was replaced. It has to go first, or the insertion below
  // would keep it instead of the moved file's size.
  unsyncedFiles_.erase(to);
  if (auto contents = unsyncedFiles_.extract(from)) {
    contents.key() = to;
    unsyncedFiles_.insert(std::move(contents));
  }
  unsyncedNames_.push_back({fs::path(to).parent_path(), to, from, replaced});
}

void Disk::losePower() {
  // Comes before the names are undone, because the sizes are stored under the current paths.
  for (auto& [path, size] : unsyncedFiles_) fs::resize_file(path, size);
  // The newest change is undone first: a file renamed from a to b and then to c has to go back to
  // b before a.
  for (; !unsyncedNames_.empty(); unsyncedNames_.pop_back()) {
    UnsyncedName& name = unsyncedNames_.back();
    // The original folder may have been deleted meanwhile, with everything in it.
    if (name.before.empty() || !fs::exists(fs::path(name.before).parent_path())) {
      fs::remove_all(name.path);
    } else {
      fs::rename(name.path, name.before);
    }
    if (!name.replaced.empty()) fs::rename(name.replaced, name.path);
  }
  unsyncedFiles_.clear();
  for (auto& [path, writes] : std::exchange(unsyncedWrites_, {})) {
    if (!fs::exists(path)) continue;
    // The oldest record is written last, so it wins. If "a" was overwritten by "b" and then by
    // "c", the records are "a" and "b", and "a" remains.
    for (const Overwritten& write : std::views::reverse(writes)) {
      std::fstream file(path, std::ios::in | std::ios::out | std::ios::binary);
      file.seekp(static_cast<std::streamoff>(write.offset));
      file.write(write.bytes.data(), static_cast<std::streamsize>(write.bytes.size()));
      // Closing writes the buffered bytes. If that happened after the resize, they could lengthen
      // the file again.
      file.close();
      fs::resize_file(path, write.fileSize);
    }
  }
}

void Disk::moveHome() {
  losePower();  // what isn't synced has the old paths
  const std::string before = std::exchange(home_, home_ + "'");
  fs::rename(before, home_);
  folders_ = places_.find();
  files_ = LinuxFiles(places_.trash());
}

std::unique_ptr<File> Disk::openToRead(const std::string& path) {
  reading(path);
  return std::make_unique<OpenFile>(*this, files_.openToRead(path), path);
}

std::unique_ptr<File> Disk::openToAppend(const std::string& path) {
  changing(path);
  // Has to be asked before opening, which creates the file. It asks `files_` directly, so that it
  // doesn't count as another step.
  bool isNew = !files_.attributes(path);
  auto file = files_.openToAppend(path);
  if (isNew) renamed("", path, "");
  return std::make_unique<OpenFile>(*this, std::move(file), path);
}

std::unique_ptr<File> Disk::makeDraft(const std::string& folder) {
  changing(folder);
  return std::make_unique<OpenFile>(*this, files_.makeDraft(folder));
}

SharedBytes Disk::map(const std::string& path) {
  reading(path);
  return files_.map(path);
}

std::optional<Files::Attributes> Disk::attributes(const std::string& path) {
  reading(path);
  return files_.attributes(path);
}

void Disk::setModified(const std::string& path, double time) {
  changing(path);
  files_.setModified(path, time);
}

void Disk::setCreated(const std::string& path, double time) {
  changing(path);
  files_.setCreated(path, time);
}

void Disk::excludeFromBackups(const std::string& path) {
  changing(path);
  files_.excludeFromBackups(path);
}

std::optional<Files::Volume> Disk::volume(const std::string& path) {
  auto volume = files_.volume(path);
  // Agrees with `writing`, which grants no more than this room.
  if (volume) volume->free = std::min(volume->free, faults.room);
  return volume;
}

size_t Disk::longestName(const std::string& folder) { return files_.longestName(folder); }

bool Disk::makeFolder(const std::string& path) {
  changing(path);
  if (!files_.makeFolder(path)) return false;
  renamed("", path, "");
  return true;
}

std::vector<Files::Entry> Disk::list(const std::string& folder) {
  reading(folder);
  return files_.list(folder);
}

void Disk::remove(const std::string& path) {
  const int code = step(true);
  // With `losesAnswers` the file is removed although the caller gets an error, as when a network
  // volume's reply is lost.
  if (code == 0 || faults.losesAnswers) {
    std::error_code ignored;
    // Room is freed only with a file's last name, since another hard link would keep the contents.
    // Size and link count must be read before the removal.
    const bool freesRoom = faults.room != kEndless && fs::is_regular_file(path, ignored) &&
                           fs::hard_link_count(path, ignored) == 1;
    const uint64_t size = freesRoom ? fs::file_size(path, ignored) : 0;
    files_.remove(path);
    faults.room += size;
    unsyncedFiles_.erase(path);
    // The removal counts as permanent at once. A remaining record would make `losePower` look for
    // a file that is gone.
    std::erase_if(unsyncedNames_, [&](const UnsyncedName& name) { return name.path == path; });
  }
  if (code != 0) throw DiskError("write", path, code);
}

void Disk::rename(const std::string& from, const std::string& to) {
  changing(to);
  std::string replaced;
  if (files_.attributes(to)) {
    // Processes that a test has forked use the same folder.
    replaced =
        root_ + "/replaced-" + std::to_string(getpid()) + "-" + std::to_string(++replacedFiles_);
    // The second name keeps the replaced file's contents alive, so that `losePower` can move them
    // back to `to`.
    fs::create_hard_link(to, replaced);
  }
  files_.rename(from, to);
  renamed(from, to, replaced);
}

bool Disk::renameIfFree(const std::string& from, const std::string& to) {
  changing(to);
  if (!files_.renameIfFree(from, to)) return false;
  renamed(from, to, "");
  return true;
}

bool Disk::addName(const std::string& path, const std::string& newPath) {
  changing(newPath);
  if (faults.hasNoLinks) throw DiskError("write", newPath, EPERM);
  if (!files_.addName(path, newPath)) return false;
  // Recorded as new rather than moved, so a power failure removes just this name and leaves `path`
  // alone.
  renamed("", newPath, "");
  return true;
}

void Disk::syncFolder(const std::string& folder) {
  // Makes only names permanent. Contents that weren't synced stay in `unsyncedFiles_` and can
  // still be lost.
  changing(folder);
  files_.syncFolder(folder);
  // Syncing the old or the new folder of a moved file makes the whole move permanent. So after a
  // power failure the file has exactly one of the two names.
  std::erase_if(unsyncedNames_, [&](const UnsyncedName& name) {
    return name.folder == folder || fs::path(name.before).parent_path() == folder;
  });
}

std::optional<std::string> Disk::trash(const std::string& path) { return files_.trash(path); }

}  // namespace talvo::sim
