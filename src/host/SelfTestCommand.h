#pragma once

// The command `talvo selftest [TEST...]`: checks that this machine has what the app needs, such as
// a disk that works. The script resources/selftests/selftest.lua runs the tests.

#include <optional>
#include <string>
#include <vector>

#include "host/Terminal.h"

namespace talvo::SelfTestCommand {

/// The folder that the program uses as its data folder while it runs self-tests. It lies inside the
/// app's data folder, so that the tests use the same disk. They never touch a library, and the app
/// can run at the same time.
class DataFolder {
 public:
  /// `data` is the app's data folder, if it isn't the default one. The app's configuration files
  /// are copied from there, so that the tests use the same cloud service. Raises an Error if
  /// another program is running self-tests there.
  explicit DataFolder(const std::optional<std::string>& data);
  /// Deletes the folder, with all that the tests have left there.
  ~DataFolder();
  DataFolder(const DataFolder&) = delete;

  const std::string& path() const noexcept { return path_; }

 private:
  std::string path_;
};

/// Runs the tests that the arguments name, or all. Returns false if one failed or Ctrl-C was
/// pressed.
bool run(Terminal& terminal, Universe& universe, const std::vector<std::string>& arguments);

}  // namespace talvo::SelfTestCommand
