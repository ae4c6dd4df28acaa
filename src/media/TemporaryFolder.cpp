#include "media/TemporaryFolder.h"

#include <cmath>
#include <ranges>

#include "util/LkDate.h"
#include "util/LkDirectoryEnumerator.h"
#include "util/LkFileUtils.h"
#include "util/LkPathUtils.h"

namespace talvo {

Outcome temporaryFolder(const char* name) {
  constexpr double kDay = 24 * 60 * 60;
  // Copied files keep their old dates, so each day has its own folder.
  const auto today = static_cast<int64_t>(std::floor(LkDate::timeNow() / kDay));
  const std::string all = LkPathUtils::child(LkPathUtils::getStandardFilePath("caches"), name);
  auto folderOf = [&](int64_t day) { return LkPathUtils::child(all, std::to_string(day)); };
  const std::string folder = folderOf(today), yesterdays = folderOf(today - 1);
  if (Outcome made = LkFileUtils::mkdir(folder); !made.isData()) return made;
  std::vector<std::string> old;
  for (LkDirectoryEnumerator files(all); auto path = files.next();)
    if (!path->starts_with(folder) && !path->starts_with(yesterdays)) old.push_back(*path);
  // The contents of a folder have to be deleted before the folder.
  for (const std::string& path : std::views::reverse(old)) (void)LkFileUtils::remove(path);
  return Outcome::data(folder);
}

}  // namespace talvo
