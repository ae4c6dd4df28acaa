#pragma once

// Iterates over everything inside a folder, including all folders below it. A folder comes before
// its contents, and names are in ascending order. Links to folders are left out.
//
//   LkDirectoryEnumerator photos(folder, true);
//   while (auto path = photos.nextFile()) import(*path);
//
// The disk is read during the iteration. A folder that can't be read doesn't stop it, but is listed
// in `failures`. Check these, so that a user isn't told that all photos were imported, and then
// deletes them.

#include <optional>
#include <string>
#include <vector>

namespace talvo {

class LkDirectoryEnumerator {
 public:
  /// With `skipsHidden`, files and folders whose names begin with a dot are left out, with
  /// everything inside them.
  explicit LkDirectoryEnumerator(const std::string& folder, bool skipsHidden = false);

  /// Returns the full path of the next file or folder; std::nullopt at the end.
  std::optional<std::string> next();
  /// Returns the full path of the next file, and skips folders; std::nullopt at the end.
  std::optional<std::string> nextFile();
  /// A folder that couldn't be read, and the reason in words for the user.
  struct Failure {
    std::string folder;
    std::string reason;
  };
  const std::vector<Failure>& failures() const noexcept { return failures_; }

 private:
  struct Item {
    std::string path;
    bool isFolder;
  };
  void enter(const std::string& folder);

  bool skipsHidden_;
  std::vector<Item> waiting_;  // in reverse order, so the next one is at the end
  std::vector<Failure> failures_;
};

}  // namespace talvo
