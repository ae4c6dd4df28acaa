#pragma once

// Reports that show a file's source text, with a mark at each line: whether it ran, could have run,
// or has no code.

#include <string>

#include "tools/coverage/RollupCoverage.h"

namespace talvo::FormatCoverage {

// Both read the source file at the chunk's path, and raise an Error if they can't.

std::string formatHtmlReport(const CoverageStatistics::Chunk& chunk);
/// The marks are "*" for a line that ran, "-" for one that didn't, and "?" for one that ran
/// although it isn't known to have code.
std::string formatPlainTextReport(const CoverageStatistics::Chunk& chunk);

}  // namespace talvo::FormatCoverage
