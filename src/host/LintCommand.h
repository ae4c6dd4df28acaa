#pragma once

// The command `talvo lint FILE...`: finds faults in scripts without running them.

#include <string>
#include <vector>

#include "host/Terminal.h"

namespace talvo::LintCommand {

/// An empty temporary folder, which the program uses as its data folder while it checks scripts. So
/// the app itself can run at the same time. The destructor deletes the folder.
class DataFolder {
 public:
  DataFolder();
  ~DataFolder();
  DataFolder(const DataFolder&) = delete;

  const std::string& path() const noexcept { return path_; }

 private:
  std::string path_;
};

/// Prints a line for each fault and for each file that can't be read. Returns true if there is
/// none. Scripts may use all globals that exist when this is called. Raises an Error if `files` is
/// empty.
bool run(Terminal& terminal, const std::vector<std::string>& files);

}  // namespace talvo::LintCommand
