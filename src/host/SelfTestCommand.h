#pragma once

// The command `talvo selftest [TEST...]`: tries what the app needs of this machine. What it does is
// told in resources/selftests/selftest.lua.

#include <optional>
#include <string>
#include <vector>

#include "host/Terminal.h"

namespace talvo::SelfTestCommand {

/// Where it works: a folder of its own among the user's data. So the tests try the user's disk, but
/// never touch a library, and the app may be running meanwhile.
class Folder {
 public:
  /// `data` is where the app keeps everything, if that isn't the user's folder. The app's settings
  /// hold for the tests too, so that they look for the same cloud service.
  explicit Folder(const std::optional<std::string>& data);
  /// Deletes all that the tests have left.
  ~Folder();
  Folder(const Folder&) = delete;

  const std::string& path() const noexcept { return path_; }

 private:
  std::string path_;
};

/// Runs the tests; false when one has failed, or Ctrl-C came.
bool run(Terminal& terminal, Universe& universe, const std::vector<std::string>& arguments);

}  // namespace talvo::SelfTestCommand
