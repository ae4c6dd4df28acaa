/*
 * Implements Files with Linux system calls. A name that is already taken is reported as false;
 * other failures mostly raise a DiskError with the path and errno. New contents can go into a
 * draft, which gets its final name only when it is published: the draft is a nameless file where
 * the volume supports that, otherwise a hidden one that renameIfFree moves. Hidden drafts refer
 * back to the LinuxFiles object, so it must outlive them. The own folders decide which rights new
 * files and folders get.
 */
#include "platform/linux/LinuxFiles.h"

#include <dirent.h>
#include <fcntl.h>
#include <linux/fs.h>
#include <sys/ioctl.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <sys/statvfs.h>
#include <sys/xattr.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <climits>
#include <cmath>
#include <cstdio>
#include <filesystem>

#include "platform/linux/LinuxThreads.h"

namespace talvo {

namespace {

constexpr double kUnixTimeOf2001 = SystemClock::kUnixTimeOf2001;
// Linux stores when a file was created, but programs can't set it. So it is stored in this
// attribute.
constexpr const char* kCreatedAttribute = "user.talvo.created";

// Gives seconds since 2001, negative before that. The nanoseconds count forward in either case:
// one second before 2001 plus 500000000 ns is -0.5.
double timeOf(const statx_timestamp& time) {
  return static_cast<double>(time.tv_sec) - kUnixTimeOf2001 + time.tv_nsec * 1e-9;
}

/// Returns the path for system calls. Raises a DiskError if it contains a zero byte, where the
/// system would cut it off.
const char* native(const std::string& path) {
  if (path.find('\0') != std::string::npos) throw DiskError("use", path, EINVAL);
  return path.c_str();
}

// Owns a file descriptor and closes it at the end. Moving leaves -1 behind, because a number
// closed twice might by then belong to another file.
class Descriptor {
 public:
  Descriptor(const char* action, const std::string& path, int flags, mode_t rights = 0)
      : number_(open(native(path), flags | O_CLOEXEC, rights)) {
    if (number_ < 0) throw DiskError(action, path, errno);
  }
  explicit Descriptor(int number) noexcept : number_(number) {}
  Descriptor(Descriptor&& other) noexcept : number_(std::exchange(other.number_, -1)) {}
  ~Descriptor() {
    if (number_ >= 0) close(number_);
  }
  operator int() const noexcept { return number_; }

 private:
  int number_;
};

void syncToDisk(int descriptor, const std::string& path) {
  // Some network volumes write everything immediately and don't support this call.
  if (fsync(descriptor) != 0 && errno != EINVAL) throw DiskError("write", path, errno);
}

class LinuxFile : public File {
 public:
  LinuxFile(Descriptor descriptor, std::string path)
      : descriptor_(std::move(descriptor)), path_(std::move(path)) {}

  void write(std::string_view bytes) override {
    // The system may write only a part, or be interrupted by a signal before it writes anything,
    // so go on until nothing is left.
    while (!bytes.empty()) {
      ssize_t written = ::write(descriptor_, bytes.data(), bytes.size());
      if (written < 0 && errno != EINTR) throw DiskError("write", path_, errno);
      if (written > 0) bytes.remove_prefix(static_cast<size_t>(written));
    }
  }
  size_t read(uint64_t offset, std::span<char> room) override {
    for (;;) {
      // pread leaves the file's position alone, so reading doesn't change where a draft writes
      // next. It may fill only a part of the room, and returns 0 at the end of the file.
      ssize_t got = pread(descriptor_, room.data(), room.size(), static_cast<off_t>(offset));
      if (got >= 0) return static_cast<size_t>(got);
      if (errno != EINTR) throw DiskError("read", path_, errno);
    }
  }
  SharedBytes map() override {
    struct stat status;
    if (fstat(descriptor_, &status) != 0) throw DiskError("read", path_, errno);
    auto size = static_cast<size_t>(status.st_size);
    // mmap refuses a length of 0.
    if (size == 0) return {};
    void* start = mmap(nullptr, size, PROT_READ, MAP_PRIVATE, descriptor_, 0);
    if (start == MAP_FAILED) throw DiskError("read", path_, errno);
    // The mapping outlasts the descriptor, so the bytes stay valid after this object is gone,
    // until their last owner releases them.
    std::shared_ptr<void> owner(start, [size](void* start) { munmap(start, size); });
    return {{static_cast<const char*>(start), size}, std::move(owner)};
  }
  void sync() override { syncToDisk(descriptor_, path_); }
  void restrictToOwner() override {
    if (fchmod(descriptor_, 0600) != 0) throw DiskError("protect", path_, errno);
  }
  bool publish(const std::string& path) override {
    throw Error("Only a draft can be published, not " + path_ + " as " + path);
  }

 protected:
  Descriptor descriptor_;
  std::string path_;
};

/// A file without a name until it is published. The system deletes it if it is never published.
class NamelessDraft final : public LinuxFile {
 public:
  using LinuxFile::LinuxFile;
  bool publish(const std::string& path) override {
    // Only the descriptor leads to a file without a name. Its entry in /proc is a link, which
    // linkat must follow to reach the file itself.
    std::string self = "/proc/self/fd/" + std::to_string(descriptor_);
    if (linkat(AT_FDCWD, self.c_str(), AT_FDCWD, native(path), AT_SYMLINK_FOLLOW) == 0) return true;
    if (errno == EEXIST) return false;
    throw DiskError("write", path, errno);
  }
};

/// For volumes that don't support files without a name, such as memory cards.
class HiddenDraft final : public LinuxFile {
 public:
  HiddenDraft(Descriptor descriptor, std::string path, Files& files)
      : LinuxFile(std::move(descriptor), std::move(path)), files_(files) {}
  ~HiddenDraft() override {
    if (!isPublished_) unlink(native(path_));
  }
  bool publish(const std::string& path) override {
    // If this returns false or throws, isPublished_ stays false, so the caller can try another
    // name and the destructor removes the hidden file.
    return isPublished_ = files_.renameIfFree(path_, path);
  }

 private:
  Files& files_;
  bool isPublished_ = false;
};

}  // namespace

bool LinuxFiles::isOwn(const std::string& path) const {
  // A slash must follow the folder's name: for the own folder /data/app, /data/app/x counts but
  // /data/apple doesn't.
  return std::ranges::any_of(own_, [&](const std::string& folder) {
    return path.starts_with(folder) &&
           (path.size() == folder.size() || folder.ends_with('/') || path[folder.size()] == '/');
  });
}

std::unique_ptr<File> LinuxFiles::openToRead(const std::string& path) {
  // Opening a pipe would block, and reading a device might never end.
  struct stat status;
  if (stat(native(path), &status) == 0 && !S_ISREG(status.st_mode) && !S_ISDIR(status.st_mode))
    throw DiskError("read", path, EINVAL);
  return std::make_unique<LinuxFile>(Descriptor("read", path, O_RDONLY), path);
}

std::unique_ptr<File> LinuxFiles::openToAppend(const std::string& path) {
  // The system takes the user's umask away from these rights: 0666 becomes 0640 with a umask of
  // 027.
  const mode_t rights = isOwn(path) ? 0600 : 0666;
  return std::make_unique<LinuxFile>(Descriptor("write", path, O_RDWR | O_APPEND | O_CREAT, rights),
                                     path);
}

std::unique_ptr<File> LinuxFiles::makeDraft(const std::string& folder) {
  const bool isOurs = isOwn(folder);
  int nameless = open(native(folder), O_TMPFILE | O_RDWR | O_CLOEXEC, isOurs ? 0600 : 0666);
  if (nameless >= 0)
    return std::make_unique<NamelessDraft>(Descriptor(nameless), "a new file in " + folder);
  // These two codes mean that the volume doesn't support O_TMPFILE, or that the kernel doesn't
  // know it and sees only a folder opened for writing.
  if (errno != EOPNOTSUPP && errno != EISDIR) throw DiskError("write in", folder, errno);
  std::string path = folder + "/.talvo-XXXXXX";
  int hidden = mkostemp(path.data(), O_CLOEXEC);
  if (hidden >= 0 && !isOurs) {
    // Create it again, with the rights that the user gives to new files.
    close(hidden);
    unlink(path.c_str());
    // O_EXCL makes this fail if somebody has taken the name since it was removed.
    hidden = open(path.c_str(), O_RDWR | O_CREAT | O_EXCL | O_CLOEXEC, 0666);
  }
  if (hidden < 0) throw DiskError("write in", folder, errno);
  return std::make_unique<HiddenDraft>(Descriptor(hidden), path, *this);
}

SharedBytes LinuxFiles::map(const std::string& path) { return openToRead(path)->map(); }

std::optional<Files::Attributes> LinuxFiles::attributes(const std::string& path) {
  // No file can have such a name, so this is an answer here, not an error as in native.
  if (path.find('\0') != std::string::npos) return std::nullopt;
  struct statx status;
  unsigned wanted = STATX_BASIC_STATS | STATX_BTIME;
  // A link whose target doesn't exist counts too, since it takes the name.
  if (statx(AT_FDCWD, native(path), 0, wanted, &status) != 0 &&
      statx(AT_FDCWD, native(path), AT_SYMLINK_NOFOLLOW, wanted, &status) != 0) {
    // This is the error of the second call. ENOTDIR means that a file stands where the path needs
    // a folder.
    if (errno == ENOENT || errno == ENOTDIR || errno == ENAMETOOLONG) return std::nullopt;
    throw DiskError("find out about", path, errno);
  }
  Attributes result{.isFolder = S_ISDIR(status.stx_mode),
                    .size = status.stx_size,
                    .modified = timeOf(status.stx_mtime),
                    .created = std::nullopt};
  double created;
  // The attribute holds the bytes of the double as setCreated stored them. A value of another size
  // is ignored.
  if (getxattr(native(path), kCreatedAttribute, &created, sizeof created) == sizeof created) {
    result.created = created;
  } else if (status.stx_mask & STATX_BTIME) {
    // A file that was copied to this disk has a new creation date, which may be after its last
    // change.
    result.created = std::min(timeOf(status.stx_btime), result.modified);
  }
  return result;
}

void LinuxFiles::setModified(const std::string& path, double time) {
  // Rounds down, so that the nanoseconds stay positive before 2001: -0.25 becomes the second -1
  // and 750000000 ns.
  double seconds = std::floor(time);
  timespec times[2] = {{.tv_sec = 0, .tv_nsec = UTIME_OMIT},
                       {.tv_sec = static_cast<time_t>(seconds + kUnixTimeOf2001),
                        .tv_nsec = static_cast<long>((time - seconds) * 1e9)}};
  if (utimensat(AT_FDCWD, native(path), times, 0) != 0)
    throw DiskError("change the date of", path, errno);
}

void LinuxFiles::setCreated(const std::string& path, double time) {
  if (setxattr(native(path), kCreatedAttribute, &time, sizeof time, 0) != 0)
    throw DiskError("change the date of", path, errno);
}

void LinuxFiles::excludeFromBackups(const std::string& path) {
  Descriptor file("exclude from backups", path, O_RDONLY);
  int flags = 0;
  if (ioctl(file, FS_IOC_GETFLAGS, &flags) == 0) {
    // Setting replaces the whole set of flags, so the new one is added to those just read.
    flags |= FS_NODUMP_FL;
    if (ioctl(file, FS_IOC_SETFLAGS, &flags) == 0) return;
  }
  throw DiskError("exclude from backups", path, errno);
}

std::optional<Files::Volume> LinuxFiles::volume(const std::string& path) {
  struct stat status;
  struct statvfs space;
  if (stat(native(path), &status) != 0 || statvfs(native(path), &space) != 0) return std::nullopt;
  return Volume{.number = status.st_dev,
                .size = space.f_blocks * space.f_frsize,
                .free = space.f_bavail * space.f_frsize};
}

size_t LinuxFiles::longestName(const std::string& folder) {
  long length = pathconf(native(folder), _PC_NAME_MAX);
  return length > 0 ? static_cast<size_t>(length) : NAME_MAX;
}

bool LinuxFiles::makeFolder(const std::string& path) {
  if (mkdir(native(path), isOwn(path) ? 0700 : 0777) == 0) return true;
  if (errno == EEXIST) return false;
  throw DiskError("make", path, errno);
}

std::vector<Files::Entry> LinuxFiles::list(const std::string& folder) {
  std::unique_ptr<DIR, decltype([](DIR* stream) { closedir(stream); })> stream(
      opendir(native(folder)));
  if (!stream) throw DiskError("read", folder, errno);
  std::vector<Entry> entries;
  for (;;) {
    // readdir returns null at the end as well as on failure, and only errno tells them apart. It
    // doesn't reset errno, so that must happen before each call.
    errno = 0;
    dirent* found = readdir(stream.get());
    if (!found && errno != 0) throw DiskError("read", folder, errno);
    if (!found) return entries;
    std::string name = found->d_name;
    if (name == "." || name == "..") continue;
    struct stat status;
    auto kind = Entry::Kind::other;
    // The first look follows links, so a link to a file counts as a file. The second doesn't, so a
    // link to a folder stays `other`, and so does an entry that has vanished meanwhile.
    if (fstatat(dirfd(stream.get()), found->d_name, &status, 0) == 0 && S_ISREG(status.st_mode)) {
      kind = Entry::Kind::file;
    } else if (fstatat(dirfd(stream.get()), found->d_name, &status, AT_SYMLINK_NOFOLLOW) == 0) {
      if (S_ISDIR(status.st_mode)) kind = Entry::Kind::folder;
    } else if (errno != ENOENT) {
      // The disk may be damaged. Whoever reads the file gets the error.
      kind = Entry::Kind::file;
    }
    entries.push_back({std::move(name), kind});
  }
}

void LinuxFiles::remove(const std::string& path) {
  if (std::remove(native(path)) != 0) throw DiskError("delete", path, errno);
}

void LinuxFiles::rename(const std::string& from, const std::string& to) {
  if (::rename(native(from), native(to)) != 0) throw DiskError("write", to, errno);
}

bool LinuxFiles::renameIfFree(const std::string& from, const std::string& to) {
  if (renameat2(AT_FDCWD, native(from), AT_FDCWD, native(to), RENAME_NOREPLACE) == 0) return true;
  if (errno == EEXIST) return false;
  if (errno != EINVAL && errno != ENOSYS) throw DiskError("move to", to, errno);

  // Some network volumes don't support this call. Instead, give a file a second name and remove the
  // first one. For folders, and if that isn't supported either, create an empty file or folder with
  // the new name and replace it.
  auto known = attributes(from);
  // If `from` doesn't exist, known is empty; the rename at the end then fails and the placeholder
  // is removed.
  bool isFolder = known && known->isFolder;
  if (!isFolder) {
    if (link(native(from), native(to)) == 0) return remove(from), true;
    if (errno == EEXIST) return false;
  }
  // Both calls fail if the name is taken, so success reserves it. The placeholder has the same
  // kind as the source because a folder can't replace a file, nor a file a folder.
  int taken = isFolder ? mkdir(native(to), 0777) : mknod(native(to), S_IFREG | 0666, 0);
  if (taken != 0 && errno == EEXIST) return false;
  if (taken != 0) throw DiskError("move to", to, errno);
  if (::rename(native(from), native(to)) == 0) return true;
  // The calls below may change errno.
  int code = errno;
  // The volume may have renamed it although its response was lost.
  if (known && !attributes(from)) return true;
  std::remove(native(to));
  throw DiskError("move to", to, code);
}

bool LinuxFiles::addName(const std::string& path, const std::string& newPath) {
  if (linkat(AT_FDCWD, native(path), AT_FDCWD, native(newPath), AT_SYMLINK_FOLLOW) == 0)
    return true;
  if (errno == EEXIST) return false;
  throw DiskError("write", newPath, errno);
}

void LinuxFiles::syncFolder(const std::string& folder) {
  // A name is stored in its folder, so syncing the file alone might not keep a new name through a
  // power cut.
  syncToDisk(Descriptor("write", folder, O_RDONLY | O_DIRECTORY), folder);
}

std::optional<std::string> LinuxFiles::trash(const std::string& path) {
  // Failures of mkdir are ignored, since the folders often exist already; access has the last
  // word.
  auto ready = [](const std::string& trash) {
    mkdir(trash.c_str(), 0700);
    mkdir((trash + "/files").c_str(), 0700);
    mkdir((trash + "/info").c_str(), 0700);
    return access((trash + "/files").c_str(), W_OK) == 0 &&
           access((trash + "/info").c_str(), W_OK) == 0;
  };
  auto volumeOf = [](const std::filesystem::path& path) {
    struct stat status;
    return stat(path.c_str(), &status) == 0 ? std::optional(status.st_dev) : std::nullopt;
  };
  // The folder's volume counts, because the path may itself be a link to another volume.
  auto top = std::filesystem::path(path).parent_path();
  auto wanted = volumeOf(top);
  if (!wanted) return std::nullopt;
  // ready must come first: it may create the folder whose volume is then compared.
  if (ready(trash_) && volumeOf(trash_) == wanted) return trash_;
  while (top != top.parent_path() && volumeOf(top.parent_path()) == wanted) top = top.parent_path();
  // top is now the highest folder on this volume. For /media/card/a/b.jpg, with a card mounted at
  // /media/card and the user number 1000, this gives /media/card/.Trash-1000.
  std::string trash = top / (".Trash-" + std::to_string(getuid()));
  return ready(trash) ? std::optional(trash) : std::nullopt;
}

}  // namespace talvo
