#pragma once

// A folder on the real disk, for tests and benchmarks that can't use the simulated one. It goes
// with whoever has it.

#include <cstdlib>
#include <filesystem>
#include <string>
#include <system_error>

namespace talvo {

struct OwnFolder {
  /// The place ends in six X, which are replaced.
  explicit OwnFolder(std::string place = "bench-XXXXXX") {
    if (!mkdtemp(place.data())) throw std::system_error(errno, std::generic_category(), place);
    path = std::filesystem::absolute(place);
  }
  ~OwnFolder() { std::filesystem::remove_all(path); }
  OwnFolder(const OwnFolder&) = delete;

  std::string path;
};

}  // namespace talvo
