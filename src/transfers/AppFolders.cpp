#include "transfers/AppFolders.h"

#include "transfers/FileLocks.h"
#include "util/LkFileUtils.h"
#include "util/LkPathUtils.h"

namespace talvo {

std::optional<std::string> AppFolders::relativePathIn(const char* folder, const std::string& path) {
  const std::string root = LkPathUtils::getStandardFilePath(folder) + "/";
  return path.starts_with(root) ? std::optional(path.substr(root.size())) : std::nullopt;
}

bool AppFolders::isOwn(const std::string& path) {
  return relativePathIn("spindaraDocuments", path) || relativePathIn("spindaraCaches", path);
}

namespace {

/// Resolves with whether a photo names this path.
Promise<bool> isNamedP(HxIndexStore& index, std::string path) {
  // An original may arrive while its catalog closes.
  if (index.hasBeenOrWillBeClosed()) co_return Outcome::error("The library has closed");
  const Rows photos =
      co_await index.queryP("SELECT 1 FROM cacheReferences WHERE md5 == ? LIMIT 1", {path});
  co_return !photos.empty();
}

/// Renames a new original until no other photo names its path, and returns the path. If this fails,
/// the file is deleted.
Promise<std::string> ownPathP(HxIndexStore& index, std::string path) {
  while (true) {
    const Outcome isNamed = co_await settled(isNamedP(index, path));
    if (isNamed == Outcome::data(false)) co_return path;
    const Outcome moved =
        isNamed.isData() ? LkFileUtils::moveToUniquelyNamedFile(path, path) : isNamed;
    if (!moved.isData()) {
      (void)LkFileUtils::remove(path);
      co_await moved;
    }
    path = moved[0].toText();
  }
}

}  // namespace

Promise<std::string> AppFolders::freePathP(HxIndexStore& index, std::string path) {
  for (uint64_t first = 1;; first *= 2) {
    const std::string free = LkFileUtils::getUniqueFileName(path, first);
    if (!co_await isNamedP(index, free)) co_return free;
  }
}

Promise<std::string> AppFolders::writeP(HxIndexStore& index, std::string path,
                                        std::function<Outcome(const std::string& path)> write) {
  const std::string free = co_await freePathP(index, path);
  const Value written = co_await write(free);
  if (written == free) co_return free;
  co_return ownPathP(index, written.toText());
}

namespace {

/// Records the new name that a file has got beside its old one, and then removes the old name. If
/// the new name can't be recorded, removes that one instead.
Running<void> replaceNameP(std::string path, std::string newPath, AppFolders::RecordPath recordP) {
  const Outcome recorded = co_await settled(recordP(newPath));
  (void)LkFileUtils::remove(recorded.isData() ? path : newPath);
  co_await recorded;
}

}  // namespace

Promise<void> AppFolders::moveP(HxIndexStore& index, std::string path, const char* from,
                                const char* to, RecordPath recordP) {
  const auto relativePath = relativePathIn(from, path);
  if (!relativePath) co_return co_await recordP(path);
  const std::string target =
      LkPathUtils::child(LkPathUtils::getStandardFilePath(to), *relativePath);
  co_await LkFileUtils::mkdir(LkPathUtils::parent(target));
  while (true) {
    const std::string free = co_await freePathP(index, target);
    const Value added = co_await LkFileUtils::addUniqueName(path, free);
    // There must be no waiting between this and `recordP`, because the catalog may close meanwhile.
    if (added == free) co_return co_await replaceNameP(path, free, recordP);
    co_await LkFileUtils::remove(added.toText());  // somebody has just taken the free path
  }
}

Promise<void> AppFolders::moveUnlessLockedP(HxIndexStore& index, const std::string& path,
                                            const char* from, const char* to,
                                            const RecordPath& recordP) {
  const auto claim = FileLocks::current().claim(path);
  if (!claim) return recordP(path);
  return moveP(index, path, from, to,
               [claim, recordP](const std::string& newPath) { return recordP(newPath); });
}

}  // namespace talvo
