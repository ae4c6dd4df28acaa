#pragma once

// A walk over everything below a folder, at every depth: a folder comes before what lies in it,
// names ascend. Links to folders aren't followed.
//
//   LkDirectoryEnumerator photos(folder, true);
//   while (auto path = photos.nextFile()) import(*path);
//
// The disk is read while the walk goes on. What can't be read doesn't end it, but is told: nobody
// should believe that all photos were imported, and delete them.

#include <optional>
#include <string>
#include <vector>

namespace talvo {

class LkDirectoryEnumerator {
 public:
  /// `skipsHidden` leaves out whatever has a name with a dot in front, with all that lies in it.
  explicit LkDirectoryEnumerator(const std::string& folder, bool skipsHidden = false);

  /// The full path of the next file or folder; nothing at the end.
  std::optional<std::string> next();
  /// The same without the folders.
  std::optional<std::string> nextFile();
  /// The folders that couldn't be read so far, and why, in words for the user.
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
  std::vector<Item> waiting_;  // the next one last
  std::vector<Failure> failures_;
};

}  // namespace talvo
