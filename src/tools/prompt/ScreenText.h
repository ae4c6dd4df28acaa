#pragma once

// Texts as a terminal shows them. Letters may be two columns wide, or none; and what comes from
// elsewhere, such as a photo's name, must not steer the terminal.

#include <string>
#include <string_view>
#include <vector>

namespace talvo::ScreenText {

/// The text on one line: line ends and control characters become blanks, and bytes that are no
/// UTF-8 question marks.
std::string onOneLine(std::string_view text);
/// Its lines, each made harmless in the same way.
std::vector<std::string> linesOf(std::string_view text);

// For a line that is harmless. Codes for colours in it take no room.

size_t columnsOf(std::string_view line);
/// What fits, with "…" at its end if something is missing.
std::string cut(std::string_view line, size_t columns);
/// Filled up with blanks.
std::string pad(std::string line, size_t columns);

}  // namespace talvo::ScreenText
