#pragma once

// Reads coverage logs; what they hold is told in DumpCoverage.h.

#include "tools/coverage/LuaCoverage.h"

namespace talvo::LoadCoverage {

/// The first record decides of which kind the log's records are. Lines that are none of that kind
/// are passed over, such as a header that begins with "#". Raises an Error when the file can't be
/// read.
///
/// `progress` is told at the end how many bytes have been read, of how many. Who wants to know
/// before gives `perLine`, which is called after each line with what tells it.
CoverageResults loadCoverageFile(
    const std::string& path, const CoverageProgress& progress = {},
    const std::function<void(const std::function<void()>& report)>& perLine = {});

}  // namespace talvo::LoadCoverage
