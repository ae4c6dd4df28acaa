#pragma once

// Named logs (core/LkLogging.h) that write into files, where HxFileLogger has them:
//
//   LkLogging::makeDefaultLogWithFile("HxImport", "import").setLevel(LkLogging::INFO);
//   LkLogging::makeDatedLogWithFile("HxImport", "import-%s", "%Y-%m-%d");
//
// A line has the time, the level and the message. What the disk refuses is lost.

#include "core/LkLogging.h"

namespace talvo::LkLogging {

/// The log of that name as if it were new, but that it writes into the file.
Log& makeDefaultLogWithFile(std::string_view name, std::string_view fileName);
/// The same with a file for each date. The date stands in place of %s in the file's name; the
/// pattern is that of `strftime`.
Log& makeDatedLogWithFile(std::string_view name, std::string_view fileName,
                          std::string_view datePattern);

}  // namespace talvo::LkLogging
