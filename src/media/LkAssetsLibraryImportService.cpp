/*
 * Lists the photo library's folder, and turns files into asset URLs and back. `urlOf` and `pathIn`
 * are counterparts: the one builds a URL from a path and a time, the other takes the path out
 * again for `isVideo` and `fileOf`. `makeAssetDataRequestP` finds the file through `fileOf`, then
 * reads a photo into memory or copies a video.
 */
#include "media/LkAssetsLibraryImportService.h"

#include <algorithm>
#include <mutex>

#include "images/LkImageImportUtils.h"
#include "images/LkImportUtils.h"
#include "media/TemporaryFolder.h"
#include "platform/PhotoLibrary.h"
#include "util/LkData.h"
#include "util/LkDirectoryEnumerator.h"
#include "util/LkFileUtils.h"
#include "util/LkPathUtils.h"
#include "util/LkStringUtils.h"

namespace talvo {

namespace {

// A URL contains the asset's path in the library and the time when the file was written, since
// cameras use the same names again: "assets-library://asset/DCIM/IMG_0042.JPG?820484542.403".
constexpr std::string_view kScheme = "assets-library://asset/";
// Expects a URL that begins with `kScheme`, so callers check that first. The last '?' is cut off
// only if nothing but a number follows: "a?b.JPG?12.5" gives "a?b.JPG", while "a?b.JPG" without a
// time stays whole.
std::string_view pathIn(std::string_view url) {
  const size_t end = url.rfind('?');
  const bool isTime = end != url.npos && url.find_first_not_of("-0123456789.", end + 1) == url.npos;
  return url.substr(kScheme.size(), isTime ? end - kScheme.size() : url.npos);
}

const std::string& folder() {
  return Universe::current().process().platform<PhotoLibrary>().folder;
}

/// Returns the folder for copies of videos. The first call deletes the copies that are still there
/// because the app was killed during an import.
Outcome folderForCopies() {
  constexpr const char* kName = "FromPhotoLibrary";
  struct FirstCall {
    std::once_flag flag;
  };
  // The flag belongs to the process, and later calls must not delete anything, since their callers
  // may still be using earlier copies. A simultaneous call waits until the deletion is done.
  std::call_once(Universe::current().process().shared<FirstCall>().flag,
                 [] { removeTemporaryFolders(kName); });
  return temporaryFolder(kName);
}

// The modification date serves as the creation date, as in `urlOf`. If the attributes can't be
// read, the record has no date.
Table recordOf(const std::string& path, const char* nameKey) {
  auto attributes = LkFileUtils::fileAttributesAtPath(path);
  Table record{{nameKey, LkPathUtils::leafName(path)}};
  if (attributes) record.set("creationDate", attributes->fileModificationDate);
  return record;
}

}  // namespace

Promise<Table, std::optional<std::string>> LkAssetsLibraryImportService::getAssetsListP(
    const Options& options) {
  const std::string& library = folder();
  LkDirectoryEnumerator files(library, /*skipsHidden=*/true);
  std::vector<Table> assets;
  std::optional<std::string> failure;
  while (auto path = files.nextFile()) {
    if (!LkImportUtils::isValidFilePath(*path)) continue;
    if (!options.includeVideos && LkImageImportUtils::isVideoFilePath(*path)) continue;
    if (!options.includeRaws && LkImageImportUtils::isRawFilePath(*path)) continue;
    // One unreadable asset doesn't end the list. It is left out, and its message is kept for the
    // second value.
    try {
      Table asset = recordOf(*path, "filename");
      asset.set("url", urlOf(*path));
      assets.push_back(asset);
    } catch (const Error& error) {
      failure = error.message();
    }
  }
  // A folder that couldn't be read outweighs the message of a single asset, since it may hide
  // many.
  if (!files.failures().empty()) failure = files.failures().front().reason;
  // Files with the same date stay in the order in which they were found.
  std::ranges::stable_sort(assets, [](const Table& a, const Table& b) {
    return a["creationDate"].number() > b["creationDate"].number();
  });
  Table list;
  for (const Table& asset : assets) list.append(asset);
  return Outcome::data(list, failure);
}

bool LkAssetsLibraryImportService::isVideo(std::string_view url) {
  return url.starts_with(kScheme) && LkImageImportUtils::isVideoFilePath(pathIn(url));
}

// The path has to lie in the library's folder, which is cut off with its slash:
// "/library/DCIM/a.JPG" becomes "DCIM/a.JPG" for the folder "/library". A file that is written
// again gets a new URL through its time.
std::string LkAssetsLibraryImportService::urlOf(const std::string& path) {
  const auto attributes = LkFileUtils::fileAttributesAtPath(path);
  return std::string(kScheme) + path.substr(folder().size() + 1) +
         (attributes ? "?" + Value(attributes->fileModificationDate).toText() : "");
}

// Goes down from the library's folder name by name and stops at the first one that `checkedChild`
// refuses. The time in the URL isn't compared with the file's.
Outcome LkAssetsLibraryImportService::fileOf(std::string_view url) {
  if (!url.starts_with(kScheme)) return Outcome::error("This is no asset of the photo library");
  std::string path = folder();
  for (const std::string& name : LkStringUtils::split(pathIn(url), "/")) {
    Outcome next = LkPathUtils::checkedChild(path, name);
    if (!next.isData()) return next;
    path = next[0].toText();
  }
  return Outcome::data(path);
}

Promise<Table> LkAssetsLibraryImportService::makeAssetDataRequestP(std::string_view url) {
  const Outcome found = fileOf(url);
  if (!found.isData()) return found;
  const std::string file = found[0].toText();
  Table asset = recordOf(file, "originalFilename");
  if (LkImageImportUtils::isVideoFilePath(file)) {
    Outcome folder = folderForCopies();
    if (!folder.isData()) return folder;
    // Videos from different folders may share a name, so the copy gets a free one, and the caller
    // has to use the returned path.
    Outcome copy = LkFileUtils::copyToUniquelyNamedFile(
        file, LkPathUtils::child(folder[0].text(), LkPathUtils::leafName(file)));
    if (!copy.isData()) return copy;
    asset.set("alreadyCopiedPath", copy[0]);
  } else {
    // A photo is small enough to be read into memory.
    Outcome bytes = LkFileUtils::readFile(file);
    if (!bytes.isData()) return bytes;
    asset.set("originalData", LkData::make(bytes[0].toText()));
  }
  return Outcome::data(asset);
}

}  // namespace talvo
