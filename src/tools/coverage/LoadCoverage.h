#pragma once

// Reads coverage logs; what they hold is told in DumpCoverage.h.

#include "tools/coverage/LuaCoverage.h"

namespace talvo::LoadCoverage {

/// The first record decides of which kind the log's records are. Lines that are none of that kind
/// are passed over, such as a header that begins with "#". Raises an Error when the file can't be
/// read.
CoverageResults loadCoverageFile(const std::string& path);

}  // namespace talvo::LoadCoverage
