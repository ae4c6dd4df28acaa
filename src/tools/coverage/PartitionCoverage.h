#pragma once

// Finds out for reports to which subsystem a file belongs: this is named by the file's first two
// folders.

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
