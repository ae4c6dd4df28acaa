#pragma once

// Finds the app's folders on Linux, by the rules of XDG.

#include <functional>
#include <optional>
#include <string>

#include "platform/StandardFolders.h"

namespace talvo {

struct LinuxFolders {
  /// Returns the value of an environment variable; null if it isn't set.
  std::function<const char*(const char*)> environment;
  /// The folder that contains the program's files and the folder "Resources".
  std::string app;
  /// The language whose translations are used, such as "de".
  std::string language;
  /// If set, everything is stored in this folder instead of the user's folders: the app's data,
  /// pictures and the trash.
  std::optional<std::string> data;

  /// Returns all folders. Creates the app's own folders if they don't exist, and raises an Error if
  /// that fails.
  StandardFolders find() const;
  /// Returns the path of the user's trash folder, which may not exist.
  std::string trash() const;

 private:
  std::string home() const;
  std::string inData(const char* path) const;
  std::string base(const char* variable, const char* otherwise) const;
  std::string userFolder(std::string_view name, const char* otherwise) const;
};

/// Locks a folder for this process until this object is destroyed. If two programs used the same
/// data, each would overwrite the changes of the other.
class OwnedFolder {
 public:
  /// Raises an Error if another program has locked the folder.
  explicit OwnedFolder(const std::string& folder);
  ~OwnedFolder();
  OwnedFolder(const OwnedFolder&) = delete;

 private:
  int folder_;
};

}  // namespace talvo
