#pragma once

// Log files: one for each name, in the folder "Logs" of the caches.

#include <string>
#include <string_view>

namespace talvo::HxFileLogger {

/// Adds the line to the file of that name. Any text will do as a name. Raises an Error when the
/// disk refuses.
void writeLine(std::string_view fileName, std::string_view line);

/// Where those lines go. What could lead out of the folder, or has no place in the name of a file,
/// is written as in a URI: "HxSync*" gives "HxSync%2A.log".
std::string pathOf(std::string_view fileName);

}  // namespace talvo::HxFileLogger
