#pragma once

// Reads coverage logs. Their format is described in DumpCoverage.h.

#include "tools/coverage/LuaCoverage.h"

namespace talvo::LoadCoverage {

/// Reads a log. Its first record decides which kind of records it has. Lines that aren't of this
/// kind, such as a header that begins with "#", are skipped. Raises an Error if the file can't be
/// read.
///
/// `progress` is called at the end, with the number of bytes read and the file's size. For progress
/// in between, pass `perLine`: it is called after each line with a function that calls `progress`.
CoverageResults loadCoverageFile(
    const std::string& path, const CoverageProgress& progress = {},
    const std::function<void(const std::function<void()>& report)>& perLine = {});

}  // namespace talvo::LoadCoverage
