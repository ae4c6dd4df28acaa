#pragma once

// Which part of the system a file belongs to, for reports: its first two folders.

#include <optional>
#include <string>
#include <string_view>

namespace talvo {

struct CoveredFile {
  std::string subsystem;
  std::string name;
};

/// Nothing for files that reports leave out: tests, and what only helps them.
std::optional<CoveredFile> PartitionCoverage(std::string_view path);

}  // namespace talvo
