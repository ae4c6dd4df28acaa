#include "transfers/AppFolders.h"

#include "reactive/Coroutine.h"
#include "util/LkFileUtils.h"
#include "util/LkPathUtils.h"

namespace talvo {

std::optional<std::string> AppFolders::placeIn(const char* folder, const std::string& path) {
  const std::string root = LkPathUtils::getStandardFilePath(folder) + "/";
  return path.starts_with(root) ? std::optional(path.substr(root.size())) : std::nullopt;
}

Promise<std::string> AppFolders::ownPathP(HxIndexStore& index, std::string path) {
  constexpr const char* kNamesPath = "SELECT 1 FROM cacheReferences WHERE md5 == ? LIMIT 1";
  while (true) {
    const Rows photos = co_await index.queryP(kNamesPath, {path});
    if (photos.empty()) co_return path;
    const Value moved = co_await LkFileUtils::moveToUniquelyNamedFile(path, path);
    path = moved.toText();
  }
}

Running<void> AppFolders::moveP(HxIndexStore& index, std::string path, const char* from,
                                const char* to,
                                std::function<Promise<void>(const std::string& path)> noteP) {
  const auto place = placeIn(from, path);
  if (!place) co_return co_await noteP(path);
  const std::string target = LkPathUtils::child(LkPathUtils::getStandardFilePath(to), *place);
  co_await LkFileUtils::mkdir(LkPathUtils::parent(target));
  const Value added = co_await LkFileUtils::addUniqueName(path, target);
  co_await noteP(co_await ownPathP(index, added.toText()));
  (void)LkFileUtils::remove(path);
}

}  // namespace talvo
