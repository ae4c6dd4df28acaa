#pragma once

// Named logs (core/LkLogging.h) that write to log files (HxFileLogger.h):
//
//   LkLogging::makeDefaultLogWithFile("HxImport", "import").setLevel(LkLogging::INFO);
//   LkLogging::makeDatedLogWithFile("HxImport", "import-%s", "%Y-%m-%d");
//
// Each line has the time, the level and the message. Lines that can't be written are lost.

#include "core/LkLogging.h"

namespace talvo::LkLogging {

/// Returns the log with this name, which now writes to the file. Resets the log's level.
Log& makeDefaultLogWithFile(std::string_view name, std::string_view fileName);
/// Returns the log with this name, which now writes to a new file for each date. The date replaces
/// the %s in `fileName`; `datePattern` is its format, as for `strftime`. Resets the log's level.
Log& makeDatedLogWithFile(std::string_view name, std::string_view fileName,
                          std::string_view datePattern);

}  // namespace talvo::LkLogging
