/*
 * Walks a tree depth first with a stack instead of recursion: `enter` lists one folder and pushes
 * its entries, and `next` pops one and enters it if it is a folder.
 */
#include "util/LkDirectoryEnumerator.h"

#include <algorithm>

#include "platform/Files.h"
#include "util/LkPathUtils.h"

namespace talvo {

LkDirectoryEnumerator::LkDirectoryEnumerator(const std::string& folder, bool skipsHidden)
    : skipsHidden_(skipsHidden) {
  enter(folder);
}

void LkDirectoryEnumerator::enter(const std::string& folder) {
  std::vector<Files::Entry> entries;
  try {
    entries = Files::current().list(folder);
  } catch (const DiskError& error) {
    failures_.push_back({folder, error.message()});
    return;
  }
  std::ranges::sort(entries, std::ranges::greater(), &Files::Entry::name);
  for (auto& [name, kind] : entries) {
    if (kind == Files::Entry::Kind::other || (skipsHidden_ && name.starts_with('.'))) continue;
    waiting_.push_back({LkPathUtils::child(folder, name), kind == Files::Entry::Kind::folder});
  }
}

std::optional<std::string> LkDirectoryEnumerator::next() {
  if (waiting_.empty()) return std::nullopt;
  Item item = std::move(waiting_.back());
  waiting_.pop_back();
  // Puts the contents on top of the stack, ahead of the folder's siblings. The path is still
  // needed here, so it is moved out afterwards.
  if (item.isFolder) enter(item.path);
  return std::move(item.path);
}

std::optional<std::string> LkDirectoryEnumerator::nextFile() {
  while (!waiting_.empty()) {
    // `next` removes the item, so its kind must be read first.
    bool isFile = !waiting_.back().isFolder;
    auto path = next();
    if (isFile) return path;
  }
  return std::nullopt;
}

}  // namespace talvo
