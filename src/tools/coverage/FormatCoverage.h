#pragma once

// A file's source text, with a mark at each line: whether it ran, could have, or holds no code.

#include <string>

#include "tools/coverage/RollupCoverage.h"

namespace talvo::FormatCoverage {

// Both read the file at the chunk's path, and raise an Error when they can't.

std::string formatHtmlReport(const CoverageStatistics::Chunk& chunk);
/// Marks: "*" ran, "-" didn't, "?" ran although nothing is known to be there.
std::string formatPlainTextReport(const CoverageStatistics::Chunk& chunk);

/// The text as HTML shows it.
std::string escaped(std::string_view text);

}  // namespace talvo::FormatCoverage
