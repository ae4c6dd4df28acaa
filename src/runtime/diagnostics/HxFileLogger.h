#pragma once

// Log files: one for each name, in the folder "Logs" of the caches.

#include <string>
#include <string_view>

namespace talvo::HxFileLogger {

/// Adds a line to the log file with this name, which can be any text. Raises an Error if writing
/// fails.
void writeLine(std::string_view fileName, std::string_view line);

/// Returns the path of the log file with this name. Characters that could lead out of the folder,
/// or that file names can't contain, are escaped as in a URI: "HxSync*" gives "HxSync%2A.log".
std::string pathOf(std::string_view fileName);

}  // namespace talvo::HxFileLogger
