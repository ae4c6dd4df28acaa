/*
 * Cleans texts for a terminal one character at a time, and measures, cuts and pads them by the
 * columns that their characters take rather than by bytes.
 */
#include "tools/prompt/ScreenText.h"

#include "util/Icu.h"

namespace talvo {

std::string ScreenText::onOneLine(std::string_view text) {
  std::string line;
  while (!text.empty()) {
    std::string_view rest = text;
    int32_t character = Icu::takeCharacter(rest);
    if (character < 0) {
      line += '?';
    } else if (character < 0x20 || (character >= 0x7f && character < 0xa0)) {
      line += ' ';
    } else {
      line += text.substr(0, text.size() - rest.size());
    }
    text = rest;
  }
  return line;
}

std::vector<std::string> ScreenText::linesOf(std::string_view text) {
  std::vector<std::string> lines;
  // The loop ends only after the piece behind the last line end is added, so an empty text gives
  // one empty line.
  for (size_t end = 0; end != text.npos; text.remove_prefix(end == text.npos ? 0 : end + 1)) {
    end = text.find('\n');
    lines.push_back(onOneLine(text.substr(0, end)));
  }
  return lines;
}

size_t ScreenText::columnsOf(std::string_view line) {
  size_t columns = 0;
  while (!line.empty()) {
    // Without an "m", `find` returns `npos`, and the whole rest is removed.
    while (line.starts_with('\x1b'))
      line.remove_prefix(std::min(line.find('m'), line.size() - 1) + 1);
    if (!line.empty()) columns += static_cast<size_t>(Icu::columnsOf(Icu::takeCharacter(line)));
  }
  return columns;
}

std::string ScreenText::cut(std::string_view line, size_t columns) {
  size_t used = 0, fits = 0;  // columns so far; bytes after which "…" still fits
  for (std::string_view rest = line; !rest.empty();) {
    // For "北京北京" in 6 columns, the last place with room for "…" is after 4 columns, which gives
    // "北京…".
    if (used + 1 <= columns) fits = line.size() - rest.size();
    used += static_cast<size_t>(Icu::columnsOf(Icu::takeCharacter(rest)));
    if (used > columns) return std::string(line.substr(0, fits)) + "…";
  }
  return std::string(line);
}

std::string ScreenText::pad(std::string line, size_t columns) {
  size_t used = columnsOf(line);
  if (used < columns) line.append(columns - used, ' ');
  return line;
}

}  // namespace talvo
