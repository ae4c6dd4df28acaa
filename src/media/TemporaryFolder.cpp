#include "media/TemporaryFolder.h"

#include <algorithm>
#include <cmath>
#include <ranges>

#include "util/LkDate.h"
#include "util/LkDirectoryEnumerator.h"
#include "util/LkFileUtils.h"
#include "util/LkPathUtils.h"

namespace talvo {

namespace {

std::string parentOf(const char* name) {
  return LkPathUtils::child(LkPathUtils::getStandardFilePath("caches"), name);
}

/// Deletes everything in a folder, except for the folders `kept` and their contents.
void deleteContents(const std::string& folder, const std::vector<std::string>& kept = {}) {
  std::vector<std::string> old;
  for (LkDirectoryEnumerator files(folder); auto path = files.next();)
    if (std::ranges::none_of(kept, [&](const auto& start) { return path->starts_with(start); }))
      old.push_back(*path);
  // The contents of a folder have to be deleted before the folder.
  for (const std::string& path : std::views::reverse(old)) (void)LkFileUtils::remove(path);
}

}  // namespace

Outcome temporaryFolder(const char* name) {
  constexpr double kDay = 24 * 60 * 60;
  // Copied files keep their old dates, so each day has its own folder.
  const auto today = static_cast<int64_t>(std::floor(LkDate::timeNow() / kDay));
  const std::string all = parentOf(name);
  auto folderOf = [&](int64_t day) { return LkPathUtils::child(all, std::to_string(day)); };
  const std::string folder = folderOf(today);
  if (Outcome made = LkFileUtils::mkdir(folder); !made.isData()) return made;
  deleteContents(all, {folder, folderOf(today - 1)});
  return Outcome::data(folder);
}

void removeTemporaryFolders(const char* name) { deleteContents(parentOf(name)); }

}  // namespace talvo
