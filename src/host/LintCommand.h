#pragma once

// The command `talvo lint FILE...`: finds faults in scripts without running them.

#include <string>
#include <vector>

#include "host/Terminal.h"

namespace talvo::LintCommand {

/// The app's data while scripts are checked: none. So the app itself may run meanwhile.
class Folder {
 public:
  Folder();
  ~Folder();
  Folder(const Folder&) = delete;

  const std::string& path() const noexcept { return path_; }

 private:
  std::string path_;
};

/// Prints a line for each fault; true when there is none. Scripts may use whatever is a global now.
bool run(Terminal& terminal, const std::vector<std::string>& files);

}  // namespace talvo::LintCommand
