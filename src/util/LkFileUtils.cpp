/*
 * Copies, moves, saves, replaces and trashes files, and gives new contents their final name only
 * when they are complete. They are written to a draft and synced, then `claimName` gives them the
 * name and syncs the folder, so that a name doesn't reach the disk before its contents. `Name`
 * decides whether a taken name is an error or leads to another one from `getUniqueFileName`. The
 * inner helpers throw a DiskError; functions that return an Outcome run them inside `attempt`,
 * which turns it into an error outcome.
 */
#include "util/LkFileUtils.h"

#include <algorithm>
#include <chrono>
#include <cmath>

#include "core/Contains.h"
#include "core/PercentEscapes.h"
#include "core/Universe.h"
#include "platform/Files.h"
#include "platform/HxPlatformInfo.h"
#include "platform/TimeZone.h"
#include "util/LkDate.h"
#include "util/LkPathUtils.h"

namespace talvo::LkFileUtils {

using LkPathUtils::child;
using LkPathUtils::leafName;
using LkPathUtils::parent;

namespace {

Files& files() { return Files::current(); }

/// Calls `work` and returns its outcome. A DiskError becomes an error outcome.
template <class F>
Outcome attempt(F work) {
  // Other exceptions pass through to the caller.
  try {
    return work();
  } catch (const DiskError& error) {
    return Outcome::error(error.message());
  }
}

// A bare filename has no parent, but drafts and syncs need a folder, so it becomes the current
// one.
std::string folderOf(const std::string& path) {
  std::string folder = parent(path);
  return folder.empty() ? "." : folder;
}

/// Similar names for a file that fit on its disk: "a.jpg", "a-2.jpg", "a-3.jpg" and so on.
class Variants {
 public:
  /// `room` is the number of bytes that must be left for a suffix.
  explicit Variants(std::string_view path, size_t room = 0)
      : folder_(path.substr(0, path.rfind('/') + 1)),
        stem_(path.substr(folder_.size())),
        longest_(files().longestName(folder_.empty() ? "." : folder_) - room) {
    // A dot at the start marks a hidden file, not an extension. In both cases of the early return,
    // the whole name stays in `stem_`, and numbers are added at its end.
    size_t dot = stem_.rfind('.');
    // Something that long isn't an extension.
    if (dot == std::string::npos || dot == 0 || stem_.size() - dot > longest_ / 2) return;
    extension_ = stem_.substr(dot);
    stem_.resize(dot);
  }

  std::string operator[](uint64_t number) const {
    std::string ending = number == 1 ? extension_ : "-" + std::to_string(number) + extension_;
    // The stem gives way, never the number or the extension. With a limit of 255 bytes, a stem of
    // 250 and the ending "-2.jpg", 249 bytes of the stem remain.
    size_t length = std::min(stem_.size(), longest_ - ending.size());
    // In UTF-8, the bytes 10xxxxxx continue a character. If the first byte that is cut off is one
    // of them, the cut moves back to the start of that character, so that no half character
    // remains.
    auto isInsideCharacter = [&] { return (static_cast<uint8_t>(stem_[length]) & 0xc0) == 0x80; };
    while (length > 0 && length < stem_.size() && isInsideCharacter()) --length;
    return folder_ + stem_.substr(0, length) + ending;
  }

 private:
  std::string folder_;
  std::string stem_;
  std::string extension_;
  // The number of bytes for a whole name, after the room for a suffix has been taken off.
  size_t longest_;
};

/// Returns the path for a new file. "a.jpg/" becomes "a.jpg". Raises a DiskError if the name isn't
/// valid.
std::string nameable(std::string_view path) {
  std::string_view name = path.substr(0, path.find_last_not_of('/') + 1);
  if (!LkPathUtils::checkedChild("", leafName(name)).isData())
    throw DiskError("write", path, EINVAL);
  return std::string(name);
}

/// Escapes a path for a URL, except for its slashes.
std::string escape(std::string_view path) {
  static constexpr std::string_view kPlain =
      "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789-._~/";
  return percentEscaped(path, [](char c) { return contains(kPlain, c); }, HexDigits::upper);
}

/// Returns the offset of local time from UTC at that time, in seconds.
double offsetAt(double time) {
  using namespace std::chrono;
  // `floor` is needed for times before 2001: -0.5 lies in second -1, but a plain cast would give
  // 0.
  auto second = sys_days(2001y / January / 1) + seconds(static_cast<int64_t>(std::floor(time)));
  return static_cast<double>(
      Universe::current().process().platform<TimeZone>().offsetAt(second).count());
}

// With `exact`, a taken name is an error; with `unique`, it leads to the next free one.
enum class Name : uint8_t { exact, unique };

/// Gives a file its name, and returns the path. `publish` returns false if the name is taken. If
/// the disk can't guarantee that the name survives a power failure, `undo` removes it again.
template <class Publish, class Undo>
std::string claimName(const std::string& wanted, Name name, Publish publish, Undo undo) {
  for (;;) {
    // The name is only a proposal, because another program can take it before `publish` does. Then
    // the loop searches again, so `publish` must never overwrite a file.
    std::string path = name == Name::unique ? getUniqueFileName(wanted) : nameable(wanted);
    if (!publish(path)) {
      if (name == Name::unique) continue;
      throw DiskError("write", path, EEXIST);
    }
    // The name is visible by now, but may not be on the disk yet. If the sync fails, the caller
    // gets that error even if `undo` fails too.
    try {
      files().syncFolder(folderOf(path));
    } catch (const DiskError&) {
      (void)attempt([&] { return undo(path), Outcome::data(); });
      throw;
    }
    return path;
  }
}

std::string publish(File& draft, const std::string& wanted, Name name) {
  // The contents go to the disk before the name. In the other order, a power failure could leave a
  // file with its final name but incomplete contents.
  draft.sync();
  return claimName(
      wanted, name, [&](auto& path) { return draft.publish(path); },
      [](auto& path) { files().remove(path); });
}

std::string copyTo(const std::string& source, const std::string& destination, Name name) {
  auto dates = files().attributes(source);
  auto from = files().openToRead(source);
  // The draft is made in the folder of the destination, so that it can get its name there without
  // being copied again.
  auto draft = files().makeDraft(folderOf(destination));
  std::vector<char> buffer(1 << 20);
  // The last part is usually shorter than the buffer, so only `size` bytes are written. A size of
  // 0 means the end.
  for (uint64_t offset = 0; size_t size = from->read(offset, buffer); offset += size)
    draft->write({buffer.data(), size});
  std::string path = publish(*draft, destination, name);

  // Copy the dates too. If a photo contains no date, they show when it was taken.
  if (dates) {
    // The copy is complete at this point, so a failure here doesn't undo it. The dates are set by
    // path, which is why they wait until the name is known.
    try {
      files().setModified(path, dates->modified);
      if (dates->created && dates->created != dates->modified)
        files().setCreated(path, *dates->created);
    } catch (const DiskError&) {
      // Some memory cards can't store these dates.
    }
  }
  return path;
}

std::string moveTo(const std::string& source, const std::string& destination, Name name) {
  auto known = files().attributes(source);
  if (!known) throw DiskError("move", source, ENOENT);
  // The rename may reach the disk before contents that were written shortly before, so these are
  // synced first.
  if (!known->isFolder) files().openToRead(source)->sync();
  try {
    return claimName(
        destination, name, [&](auto& path) { return files().renameIfFree(source, path); },
        [&](auto& path) { files().renameIfFree(path, source); });
  } catch (const DiskError& error) {
    // A rename can't cross volumes, so a file is copied and then deleted instead. Other errors,
    // such as a taken name, are final, and folders aren't moved in this way.
    if (!error.is(std::errc::cross_device_link) || known->isFolder) throw;
  }
  std::string path = copyTo(source, destination, name);
  try {
    // The source is deleted only when the copy is on the disk.
    files().openToRead(path)->sync();  // also writes its dates to the disk
    files().remove(source);
  } catch (const DiskError&) {
    // If the source can still be opened, it wasn't deleted. Then the copy is removed, so that the
    // failed move doesn't leave two files.
    try {
      files().openToRead(source);
    } catch (const DiskError&) {
      return path;  // a network volume may have deleted it although its response was lost
    }
    files().remove(path);
    throw;
  }
  return path;
}

/// Replaces the file at `path` by the complete file `source`. Deletes `source` if that fails.
void replaceBy(const std::string& source, const std::string& path) {
  try {
    // The rename replaces an existing file in one step, so readers find either the old or the new
    // contents. `source` must be synced already and lie on the same volume.
    files().rename(source, path);
  } catch (const DiskError&) {
    (void)LkFileUtils::remove(source);
    throw;
  }
  files().syncFolder(folderOf(path));
}

/// A hidden folder for one temporary file. The destructor deletes both.
class TemporaryFile {
 public:
  // Takes the first number for which `makeFolder` creates a new folder, so two writers can't share
  // one. In a folder of its own, the file can have its wanted name without meeting an existing
  // file.
  TemporaryFile(const std::string& folder, const std::string& filename) {
    for (int number = 1;; number++) {
      folder_ = child(folder, ".talvo-" + std::to_string(number));
      if (files().makeFolder(folder_)) break;
    }
    file_ = child(folder_, filename);
  }
  ~TemporaryFile() {
    // The file goes first, so that the folder is empty when its turn comes. If the file was moved
    // away, removing it fails, and that outcome is ignored.
    for (const std::string& path : {file_, folder_}) (void)LkFileUtils::remove(path);
  }
  TemporaryFile(const TemporaryFile&) = delete;
  const std::string& file() const noexcept { return file_; }

 private:
  std::string folder_;
  std::string file_;
};

}  // namespace

// The views point to literals and stay valid. Comparing the result with "directory" is also false
// if nothing exists.
std::optional<std::string_view> exists(const std::string& path) {
  auto known = files().attributes(path);
  if (!known) return std::nullopt;
  return known->isFolder ? "directory" : "file";
}

std::string getUniqueFileName(const std::string& path, uint64_t first) {
  const Variants variants(nameable(path));
  if (!exists(variants[first])) return variants[first];
  // Some cameras and apps give all photos the same name. Search in large steps, instead of trying
  // thousands of names one by one.
  uint64_t taken = first;
  // From here on, `taken` exists and `free` is the upper end of the search. If the names 1 to 1000
  // are taken, the doubling stops with 512 and 1024, and nine halvings lead to 1001: 20 lookups
  // instead of 1001. If there are gaps between the numbers, the result is a free name, but not
  // always the lowest.
  uint64_t free = first + 1;
  for (; exists(variants[free]); free *= 2) taken = free;
  while (free - taken > 1) {
    uint64_t middle = taken + (free - taken) / 2;
    (exists(variants[middle]) ? taken : free) = middle;
  }
  return variants[free];
}

Outcome copy(const std::string& source, const std::string& destination) {
  return attempt([&] { return Outcome::data(copyTo(source, destination, Name::exact)); });
}

Outcome move(const std::string& source, const std::string& destination) {
  return attempt([&] { return Outcome::data(moveTo(source, destination, Name::exact)); });
}

Target::Target(std::string_view path)
    : folder(folderOf(std::string(path))), filename(leafName(path)) {}

Target::Target(const Table& record)
    : folder(record["folder"].text()), filename(record["filename"].text()) {
  // Other values keep the default of the class.
  const Value& behavior = record["collisionBehavior"];
  if (behavior == "GenerateUniqueName") collision = Collision::makeUnique;
  if (behavior == "FailIfExists") collision = Collision::fail;
}

Outcome copyToUniquelyNamedFile(const std::string& source, const Target& destination) {
  return attempt([&] {
    Outcome path = LkPathUtils::checkedChild(destination.folder, destination.filename);
    if (!path.isData()) return path;
    // Only `fail` insists on the name. `replace` is treated like `makeUnique` here, so a copy
    // doesn't overwrite a file.
    Name name = destination.collision == Target::Collision::fail ? Name::exact : Name::unique;
    return Outcome::data(copyTo(source, std::string(path[0].text()), name));
  });
}

Outcome moveToUniquelyNamedFile(const std::string& source, const std::string& destination) {
  return attempt([&] { return Outcome::data(moveTo(source, destination, Name::unique)); });
}

Outcome addUniqueName(const std::string& source, const std::string& destination) {
  return attempt([&] {
    try {
      return Outcome::data(claimName(
          destination, Name::unique, [&](auto& path) { return files().addName(source, path); },
          [](auto& path) { files().remove(path); }));
    } catch (const DiskError&) {
      // Not every volume can give a file a second name. A copy takes more space but serves the
      // same purpose, and if it fails too, its error is the one reported.
      return Outcome::data(copyTo(source, destination, Name::unique));
    }
  });
}

Outcome saveToUniquelyNamedFile(std::string_view bytes, const std::string& path) {
  return attempt([&] {
    auto draft = files().makeDraft(folderOf(path));
    draft->write(bytes);
    return Outcome::data(publish(*draft, path, Name::unique));
  });
}

Outcome doForAuthorizedPath(const Target& target,
                            const std::function<Outcome(const std::string& path)>& write) {
  return attempt([&] {
    Outcome checked = LkPathUtils::checkedChild(target.folder, target.filename);
    if (!checked.isData()) return checked;
    std::string path(checked[0].text());
    auto isTaken = Outcome::error("File already exists and collisionBehavior is FailIfExists");
    // Checking before `write` saves useless work. The move below checks again, because the name
    // can be taken in the meantime.
    if (target.collision == Target::Collision::fail && exists(path)) return isTaken;

    // If the name can be changed anyway, it can also be shortened.
    bool isUnique = target.collision == Target::Collision::makeUnique;
    TemporaryFile temporary(target.folder,
                            isUnique ? leafName(Variants(path)[1]) : target.filename);
    // `write` must leave a complete file at this path. If it reports an error, the destructor
    // cleans up, and the target hasn't been touched.
    Outcome result = write(temporary.file());
    if (!result.isData()) return result;
    if (target.collision == Target::Collision::replace) {
      // `replaceBy` doesn't sync the contents, whereas `moveTo` does so itself.
      files().openToRead(temporary.file())->sync();
      replaceBy(temporary.file(), path);
    } else {
      moveTo(temporary.file(), path, isUnique ? Name::unique : Name::exact);
    }
    // The outcome of `write` is passed on unchanged, whatever name the file got.
    return result;
  });
}

Outcome readFile(const std::string& path) {
  return attempt([&] { return Outcome::data(files().read(path)); });
}

Outcome replaceFile(const std::string& path, std::string_view bytes) {
  return attempt([&] {
    auto draft = files().makeDraft(folderOf(path));
    draft->write(bytes);
    draft->sync();
    // The 4 bytes are the room for ".new", so the name still fits if that of the file is as long
    // as the disk allows. The old file stays in place until `replaceBy` renames this one over it.
    std::string next = Variants(path, 4)[1] + ".new";
    // A file of that name may be left from a crash.
    while (!draft->publish(next)) files().remove(next);
    replaceBy(next, path);
    return Outcome::data(true);
  });
}

Outcome mkdir(const std::string& path) {
  return attempt([&] {
    std::vector<std::string> missing;
    std::string above = path;
    // Collects the missing folders from the bottom up: for "/a/b/c" with only "/a" present,
    // "/a/b/c" and then "/a/b". The loop below takes them from the end, so that parents are made
    // first. If the folder exists already, there is nothing to do, and that is a success.
    for (; !exists(above); above = folderOf(above)) missing.push_back(above);
    // What exists must be a folder. A file at the path itself and a file further up give different
    // errors.
    if (exists(above) != "directory")
      throw DiskError("make", path, above == path ? EEXIST : ENOTDIR);
    for (; !missing.empty(); missing.pop_back()) {
      // Another program may create the folder at the same time.
      if (!files().makeFolder(missing.back()) && exists(missing.back()) != "directory")
        throw DiskError("make", path, EEXIST);
      files().syncFolder(folderOf(missing.back()));
    }
    return Outcome::data(true);
  });
}

Outcome remove(const std::string& path) {
  return attempt([&] {
    files().remove(path);
    return Outcome::data(true);
  });
}

Outcome moveToTrash(const std::string& path) {
  const HxPlatformInfo& platform = HxPlatformInfo::current();
  // On these platforms the file is deleted for good.
  if (platform.isiOS || platform.isAndroid || platform.isWin7) return remove(path);
  return attempt([&] {
    if (!exists(path)) return Outcome::error("file does not exist");
    auto trash = files().trash(path);
    if (!trash) return Outcome::error("no trash folder available");
    std::string folder = child(*trash, "files");
    // A file that is in the trash already stays there, and its record isn't changed.
    if (parent(path) == folder) return Outcome::data(true);
    // The desktop needs this record to restore the file. Creating the record also reserves the
    // name.
    std::string text = "[Trash Info]\nPath=" + escape(path) +
                       "\nDeletionDate=" + LkDate::formatDateTimeAsLocal(LkDate::timeNow()) + "\n";
    constexpr std::string_view kEnding = ".trashinfo";
    // The record has the name of the file plus the ending, so the room for the ending is taken off
    // both. The two names must match: "a-2.jpg" belongs to "a-2.jpg.trashinfo".
    const Variants variants(child(folder, leafName(path)), kEnding.size());
    for (uint64_t number = 1;; number++) {
      std::string kept = variants[number];
      std::string record = *trash + "/info/" + leafName(kept).append(kEnding);
      auto draft = files().makeDraft(parent(record));
      draft->write(text);
      if (!draft->publish(record)) continue;
      try {
        // False means that a file without a record has this name. Then the new record is removed,
        // and the next number is tried.
        if (files().renameIfFree(path, kept)) return Outcome::data(true);
      } catch (const DiskError&) {
        files().remove(record);
        throw;
      }
      files().remove(record);
    }
  });
}

std::optional<FileAttributes> fileAttributesAtPath(const std::string& path) {
  auto known = files().attributes(path);
  if (!known) return std::nullopt;
  FileAttributes result{.fileSize = known->size,
                        .fileModificationDate = known->modified,
                        .fileModificationDateTimezoneOffset = offsetAt(known->modified),
                        .fileCreationDate = known->created,
                        .fileCreationDateTimezoneOffset = std::nullopt};
  // Each date needs its own offset: in Berlin, a file created in February and changed in June has
  // 3600 and 7200 seconds.
  if (known->created) result.fileCreationDateTimezoneOffset = offsetAt(*known->created);
  return result;
}

Outcome setFileAttributesAtPath(const std::string& path, const FileDates& dates) {
  return attempt([&] {
    // The modification date comes first, because Linux takes the oldest change as the creation
    // date.
    for (auto& [text, set] : {std::pair(&dates.fileModificationDate, &Files::setModified),
                              std::pair(&dates.fileCreationDate, &Files::setCreated)}) {
      // A date that isn't given stays as it is on the disk.
      if (!*text) continue;
      // Reads the text as local time, by counting from the local stamp of time 0. In Chicago that
      // is 2000-12-31T18:00:00, so a text one second later gives 1.
      auto time = LkDate::differenceInSeconds(LkDate::formatDateTimeAsLocal(0), **text, true);
      if (!time) return Outcome::error("This is no date and time: " + **text);
      (files().*set)(path, *time);
    }
    return Outcome::data(true);
  });
}

Outcome setDoNotBackUpFlag(const std::string& path) {
  return attempt([&] {
    files().excludeFromBackups(path);
    return Outcome::data(true);
  });
}

std::optional<Space> checkFreeSpaceAtPath(const std::string& path) {
  auto volume = files().volume(path);
  if (!volume) return std::nullopt;
  return Space{.free = volume->free, .total = volume->size};
}

std::string extensionOf(std::string_view path) {
  size_t dot = path.rfind('.');
  if (dot == std::string_view::npos) return {};
  std::string extension(path.substr(dot + 1));
  for (char& c : extension) {
    if (c >= 'A' && c <= 'Z') c += 'a' - 'A';
    // A slash also ends up here, so a dot in a folder's name doesn't count: "a.b/c" has no
    // extension. "a.tar.gz" gives "gz", and "a.JPG" gives "jpg".
    if (!(c >= 'a' && c <= 'z') && !(c >= '0' && c <= '9')) return {};
  }
  return extension;
}

bool pathHasExtension(std::string_view path, std::string_view extension) {
  // `extension` must be in small letters and without a dot. An empty one matches paths without an
  // extension.
  return extensionOf(path) == extension;
}

bool pathHasExtension(std::string_view path, const std::set<std::string, std::less<>>& extensions) {
  return extensions.contains(extensionOf(path));
}

std::pair<std::string_view, std::string_view> splitFolderAndFile(std::string_view path, bool trim) {
  // Without a slash, `rfind` returns npos, and adding 1 wraps around to 0, so the folder is empty
  // and the whole path is the name.
  size_t name = path.rfind('/') + 1;
  // "a/b.jpg" gives "a/" and "b.jpg", or "a" with `trim`. Both views point into `path` and are
  // valid only as long as its text.
  return {path.substr(0, trim && name > 0 ? name - 1 : name), path.substr(name)};
}

}  // namespace talvo::LkFileUtils
