#include "util/LkPathUtils.h"

#include "core/Universe.h"
#include "platform/StandardFolders.h"
#include "util/LkFileUtils.h"

namespace talvo::LkPathUtils {

namespace {

/// Returns where the last component of a path begins and ends. Separators at the end are ignored.
std::pair<size_t, size_t> lastComponent(std::string_view path) {
  size_t end = path.find_last_not_of('/') + 1;
  size_t slash = path.substr(0, end).rfind('/');
  return {slash == std::string_view::npos ? 0 : slash + 1, end};
}

}  // namespace

std::string getStandardFilePath(std::string_view key) {
  const auto& paths = Universe::current().process().platform<StandardFolders>().paths;
  auto found = paths.find(key);
  if (found == paths.end()) return {};
  bool isFile = key == "TranslatedStrings" || key == "MockZStrings";
  return isFile && !LkFileUtils::exists(found->second) ? "" : found->second;
}

std::string child(std::string_view folder, std::string_view name) {
  return std::string(folder) + "/" + std::string(name);
}

Outcome checkedChild(std::string_view folder, std::string_view name) {
  constexpr std::string_view kForbidden("/\0", 2);
  if (name.empty() || name == "." || name == ".." ||
      name.find_first_of(kForbidden) != std::string_view::npos)
    return Outcome::error("\"" + std::string(name) + "\" can't be the name of a file or folder");
  return Outcome::data(child(folder, name));
}

std::string parent(std::string_view path) {
  auto [begin, end] = lastComponent(path);
  if (begin == 0) return path.starts_with('/') ? "/" : "";
  size_t last = path.substr(0, begin).find_last_not_of('/');
  return last == std::string_view::npos ? "/" : std::string(path.substr(0, last + 1));
}

std::string leafName(std::string_view path) {
  auto [begin, end] = lastComponent(path);
  return std::string(path.substr(begin, end - begin));
}

std::optional<std::string> getTextResourceContent(std::string_view path) {
  std::string found = getStandardFilePath("Resources");
  while (!path.empty()) {
    std::string_view part = path.substr(0, path.find('/'));
    path.remove_prefix(std::min(path.size(), part.size() + 1));
    if (part.empty()) continue;
    Outcome next = checkedChild(found, part);
    if (!next.isData()) return std::nullopt;
    found = next[0].text();
  }
  Outcome content = LkFileUtils::readFile(found);
  if (!content.isData()) return std::nullopt;
  return std::string(content[0].text());
}

}  // namespace talvo::LkPathUtils
