#pragma once

// Where the app's folders lie under Linux, by the rules of XDG.

#include <functional>
#include <optional>
#include <string>

#include "platform/StandardFolders.h"

namespace talvo {

struct LinuxFolders {
  /// Reads a variable of the environment.
  std::function<const char*(const char*)> environment;
  /// Holds the program's files; "Resources" lies in it.
  std::string app;
  /// Such as "de": which translations to use.
  std::string language;
  /// Keeps everything in this folder instead of the user's: the app's data, pictures, the trash.
  std::optional<std::string> data;

  /// Makes the app's own folders where they are missing. Raises an Error when that fails.
  StandardFolders find() const;
  /// Where the user's trash is, whether or not it exists.
  std::string trash() const;

 private:
  std::string home() const;
  std::string inData(const char* path) const;
  std::string base(const char* variable, const char* otherwise) const;
  std::string userFolder(std::string_view name, const char* otherwise) const;
};

/// Keeps a folder to this process for as long as it exists. Of two programs that work with the same
/// data, each would lose what the other writes.
class OwnedFolder {
 public:
  /// Raises an Error when another program has the folder.
  explicit OwnedFolder(const std::string& folder);
  ~OwnedFolder();
  OwnedFolder(const OwnedFolder&) = delete;

 private:
  int folder_;
};

}  // namespace talvo
