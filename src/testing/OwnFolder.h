#pragma once

// A temporary folder on the real disk, for tests and benchmarks that can't use the simulated disk.
// It is deleted with this object.

#include <cstdlib>
#include <filesystem>
#include <string>
#include <system_error>

namespace talvo {

struct OwnFolder {
  /// `pattern` is the path of the folder. It must end in six X, which are replaced by random
  /// characters. A relative path begins at the current folder.
  explicit OwnFolder(std::string pattern = "bench-XXXXXX") {
    if (!mkdtemp(pattern.data())) throw std::system_error(errno, std::generic_category(), pattern);
    path = std::filesystem::absolute(pattern);
  }
  ~OwnFolder() { std::filesystem::remove_all(path); }
  OwnFolder(const OwnFolder&) = delete;

  std::string path;
};

}  // namespace talvo
