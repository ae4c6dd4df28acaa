#pragma once

// Determines to which subsystem a file belongs, for the coverage reports. A subsystem is named by
// the first two folders of its files.

#include <optional>
#include <string>
#include <string_view>

namespace talvo {

struct CoveredFile {
  std::string subsystem;
  std::string name;
};

/// Returns the subsystem and the name of the file at `path`. Returns std::nullopt for files that
/// reports leave out, such as tests and their helpers.
std::optional<CoveredFile> PartitionCoverage(std::string_view path);

}  // namespace talvo
