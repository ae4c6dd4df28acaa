#pragma once

// Prepares texts for a terminal. A character can be two columns wide, or none. Texts from outside,
// such as a photo's name, must not control the terminal.

#include <string>
#include <string_view>
#include <vector>

namespace talvo::ScreenText {

/// Returns the text on one line. Line ends and control characters become blanks, and invalid UTF-8
/// becomes question marks.
std::string onOneLine(std::string_view text);
/// Returns the lines of a text, each changed as `onOneLine` does.
std::vector<std::string> linesOf(std::string_view text);

// These take a line from `onOneLine` or `linesOf`. Colour codes in it have no width, but `cut`
// can't handle them.

size_t columnsOf(std::string_view line);
/// Returns as much of the line as fits. If anything is cut off, it ends with "…".
std::string cut(std::string_view line, size_t columns);
/// Adds blanks to the end of a line until it is this wide.
std::string pad(std::string line, size_t columns);

}  // namespace talvo::ScreenText
