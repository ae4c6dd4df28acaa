#include "transfers/AppFolders.h"

#include "util/LkFileUtils.h"
#include "util/LkPathUtils.h"

namespace talvo {

std::optional<std::string> AppFolders::placeIn(const char* folder, const std::string& path) {
  const std::string root = LkPathUtils::getStandardFilePath(folder) + "/";
  return path.starts_with(root) ? std::optional(path.substr(root.size())) : std::nullopt;
}

Promise<void> AppFolders::moveP(
    const std::string& path, const char* from, const char* to,
    const std::function<Promise<void>(const std::string& path)>& noteP) {
  const auto place = placeIn(from, path);
  if (!place) return noteP(path);
  const std::string target = LkPathUtils::child(LkPathUtils::getStandardFilePath(to), *place);
  if (Outcome made = LkFileUtils::mkdir(LkPathUtils::parent(target)); !made.isData()) return made;
  Outcome added = LkFileUtils::addUniqueName(path, target);
  if (!added.isData()) return added;
  return noteP(std::string(added[0].text()))
      ->observeP([path](const Outcome& noted) {
        if (noted.isData()) (void)LkFileUtils::remove(path);
      })
      ->runUntilDoneP();
}

}  // namespace talvo
