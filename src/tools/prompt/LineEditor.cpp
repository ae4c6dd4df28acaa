/*
 * Turns the bytes from a terminal into edited text, and the text into codes that draw it. Bytes
 * gather in typed_, from which handleKey() takes one whole key at a time. Enter sets isFinished_,
 * which stops the handling of keys until takeText() has taken the text. draw() breaks the rows
 * itself and remembers where on the screen it left the cursor, because the next erase() or leave()
 * starts from there.
 */
#include "tools/prompt/LineEditor.h"

#include <algorithm>

#include "tools/prompt/ScreenText.h"
#include "util/Icu.h"
#include "util/LkStringUtils.h"

namespace talvo {

namespace {

constexpr std::string_view kIndent = "  ";  // at the beginning of all lines but the first
constexpr std::string_view kPasteEnd = "\x1b[201~";

// In UTF-8, the bytes after the first one of a character have the form 10xxxxxx.
bool isInsideCharacter(char byte) { return (byte & 0xc0) == 0x80; }

/// Returns how many bytes the first key takes. Returns 0 if some of them haven't come yet.
size_t lengthOfKey(std::string_view typed) {
  // After Escape, "[" or "O" begins a sequence that ends with a byte from '@' to '~'. So
  // "\x1b[1;5C" takes 6 bytes: the digits and the semicolon are below '@', and C ends it. Escape
  // with another byte is a key of 2 bytes.
  if (typed[0] == '\x1b') {
    if (typed.size() < 2) return 0;
    if (typed[1] != '[' && typed[1] != 'O') return 2;
    for (size_t i = 2; i < typed.size(); i++)
      if (typed[i] >= '@' && typed[i] <= '~') return i + 1;
    return 0;
  }
  auto first = static_cast<unsigned char>(typed[0]);
  // The first byte of a UTF-8 character tells its length: 0xe5 begins one of 3 bytes.
  size_t length = first >= 0xf0 ? 4 : first >= 0xe0 ? 3 : first >= 0xc0 ? 2 : 1;
  return length <= typed.size() ? length : 0;
}

// Returns the longest start that the names share; there must be at least one name. Two letters can
// share their first byte, such as "é" and "è", so the start is cut back to whole characters at the
// end.
std::string commonStart(const std::vector<std::string>& names) {
  std::string start = names[0];
  for (const std::string& name : names) {
    auto [end, _] = std::ranges::mismatch(start, name);
    start.erase(end, start.end());
  }
  while (!start.empty() && isInsideCharacter(names[0][start.size()])) start.pop_back();
  return start;
}

}  // namespace

void LineEditor::type(std::string_view bytes) {
  typed_ += bytes;
  while (!isFinished_ && !typed_.empty() && handleKey()) {
  }
}

// Inserts the line without handling it as keys, so a tab in it stays text and doesn't complete a
// name.
void LineEditor::typeLine(std::string_view line) {
  insert(line.substr(0, line.find('\n')));
  if (line.ends_with('\n')) enter();
}

std::optional<std::string> LineEditor::takeText() {
  if (!std::exchange(isFinished_, false)) return std::nullopt;
  std::string text = std::move(text_);
  clear();
  // Handles the keys that came after Enter. They may finish the next text at once, so callers take
  // texts until there is none.
  type("");
  return text;
}

/// Handles the next key, or a whole pasted text. Returns false if it isn't complete yet.
bool LineEditor::handleKey() {
  if (isPasting_) {
    // A pasted text can come in several pieces. It stays in typed_ until its end mark has come
    // too.
    size_t end = typed_.find(kPasteEnd);
    if (end == typed_.npos) return false;
    insert(typed_.substr(0, end));
    typed_.erase(0, end + kPasteEnd.size());
    isPasting_ = false;
    return true;
  }
  size_t length = lengthOfKey(typed_);
  if (length == 0) return false;
  std::string key = typed_.substr(0, length);
  typed_.erase(0, length);
  // The choices stay on the screen only until the next key.
  choices_.clear();
  if (key[0] == '\x1b') {
    handleSequence(std::string_view(key).substr(1));
  } else if (key == "\t" && typed_.find_first_not_of('\t') != typed_.npos) {
    insert(key);  // more has come at the same time, so this was pasted
  } else if (static_cast<unsigned char>(key[0]) < 0x20 || key[0] == 0x7f) {
    control(key[0]);
  } else {
    insert(key);
  }
  return true;
}

// Takes the sequence without its Escape. Terminals send arrows, Home and End with "[" or "O",
// depending on their mode. An unknown sequence changes nothing.
void LineEditor::handleSequence(std::string_view sequence) {
  if (sequence == "[200~") isPasting_ = true;
  if (sequence == "[A" || sequence == "OA") recall(-1);
  if (sequence == "[B" || sequence == "OB") recall(1);
  if (sequence == "[C" || sequence == "OC") cursor_ = next(cursor_);
  if (sequence == "[D" || sequence == "OD") cursor_ = previous(cursor_);
  if (sequence == "[H" || sequence == "OH" || sequence == "[1~") cursor_ = lineStart();
  if (sequence == "[F" || sequence == "OF" || sequence == "[4~") cursor_ = lineEnd();
  if (sequence == "[3~") text_.erase(cursor_, next(cursor_) - cursor_);
}

void LineEditor::control(char key) {
  // Ctrl keeps the low five bits of a letter: 'W' is 0x57, so Ctrl-W sends 0x17.
  constexpr auto ctrl = [](char letter) { return static_cast<char>(letter & 0x1f); };
  switch (key) {
    case '\r':
    case '\n':
      return enter();
    case '\t':
      return completeName();
    case ctrl('D'):
      if (text_.empty()) hasEnded_ = true;
      text_.erase(cursor_, next(cursor_) - cursor_);
      return;
    case ctrl('H'):
    case 0x7f: {
      size_t start = previous(cursor_);
      text_.erase(start, cursor_ - start);
      cursor_ = start;
      return;
    }
    case ctrl('W'):
    case ctrl('U'): {
      size_t start = lineStart();
      if (key == ctrl('W') && cursor_ > start) {
        // Skips the blanks before the cursor, then the word before them. With the cursor at the
        // end of "one two  ", word is 6 and blank is 3, so the text is erased from 4 on and "one "
        // is left. The maximum below keeps the erasing within the line.
        size_t word = text_.find_last_not_of(' ', cursor_ - 1);
        size_t blank = word == text_.npos ? word : text_.find_last_of(" \n", word);
        start = std::max(start, blank == text_.npos ? 0 : blank + 1);
      }
      text_.erase(start, cursor_ - start);
      cursor_ = start;
      return;
    }
    case ctrl('K'):
      text_.erase(cursor_, lineEnd() - cursor_);
      return;
    case ctrl('A'):
      cursor_ = lineStart();
      return;
    case ctrl('E'):
      cursor_ = lineEnd();
      return;
    case ctrl('B'):
      cursor_ = previous(cursor_);
      return;
    case ctrl('F'):
      cursor_ = next(cursor_);
      return;
    case ctrl('L'):
      // Only noted here, because the codes are returned by the next erase() or draw().
      willClearScreen_ = true;
      return;
    case ctrl('P'):
      return recall(-1);
    case ctrl('N'):
      return recall(1);
    default:
      return;
  }
}

void LineEditor::insert(std::string_view text) {
  // Terminals send the line ends of pasted text as '\r', but the text is split into lines at '\n'.
  for (char c : text) text_.insert(cursor_++, 1, c == '\r' ? '\n' : c);
}

void LineEditor::enter() {
  if (rules_.isUnfinished && rules_.isUnfinished(text_)) {
    // Enter adds the new line at the end, even if the cursor is in the middle of the text.
    cursor_ = text_.size();
    return insert("\n");
  }
  if (!text_.empty() && (history_.empty() || history_.back() != text_)) history_.push_back(text_);
  isFinished_ = true;
}

// Leaves typed_ alone, because takeText() still needs the keys that came after Enter.
void LineEditor::clear() {
  text_.clear();
  choices_.clear();
  cursor_ = 0;
  recalled_ = history_.size();
}

void LineEditor::completeName() {
  if (!rules_.complete) return;
  auto [start, names] = rules_.complete(std::string_view(text_).substr(0, cursor_));
  if (names.empty()) return;
  std::string common = commonStart(names);
  // The choices are shown only if Tab can't add anything: with "report" and "reportAll", the first
  // Tab turns "re" into "report" and the second shows both.
  if (names.size() > 1 && common.size() <= cursor_ - start) choices_ = std::move(names);
  text_.replace(start, cursor_ - start, common);
  cursor_ = start + common.size();
}

void LineEditor::recall(int step) {
  if (step < 0 ? recalled_ == 0 : recalled_ == history_.size()) return;
  // Keeps the new text before an older one replaces it. Changes to a recalled text aren't kept:
  // the next step overwrites them, and the history stays as it was.
  if (recalled_ == history_.size()) newText_ = text_;
  recalled_ += static_cast<size_t>(step);
  text_ = recalled_ == history_.size() ? newText_ : history_[recalled_];
  cursor_ = text_.size();
}

size_t LineEditor::previous(size_t position) const {
  if (position > 0) position--;
  while (position > 0 && isInsideCharacter(text_[position])) position--;
  return position;
}

size_t LineEditor::next(size_t position) const {
  if (position < text_.size()) position++;
  while (position < text_.size() && isInsideCharacter(text_[position])) position++;
  return position;
}

size_t LineEditor::lineStart() const {
  // Searches from before the cursor, because a line end at the cursor closes this line rather than
  // the one above.
  size_t end = cursor_ == 0 ? text_.npos : text_.rfind('\n', cursor_ - 1);
  return end == text_.npos ? 0 : end + 1;
}

size_t LineEditor::lineEnd() const { return std::min(text_.find('\n', cursor_), text_.size()); }

std::string LineEditor::erase() {
  std::string codes = cursorRow_ > 0 ? "\x1b[" + std::to_string(cursorRow_) + "A" : "";
  if (std::exchange(willClearScreen_, false)) codes = "\x1b[H";
  // The cursor is now in the first row, so a second call must not move it up again.
  cursorRow_ = rowsBelow_ = 0;
  return codes + "\r\x1b[J";
}

std::string LineEditor::leave() {
  // One line end for each row below the cursor, and one more to get past the last row.
  std::string codes(rowsBelow_ + 1, '\n');
  cursorRow_ = rowsBelow_ = 0;
  return "\r" + codes;
}

/// Breaks the prompt and the text into rows here rather than in the terminal, so that the cursor's
/// position is known.
LineEditor::Layout LineEditor::layOut(size_t columns) const {
  Layout layout{.rows = {rules_.prompt}};
  size_t used = ScreenText::columnsOf(rules_.prompt);
  auto breakLine = [&](std::string_view start) {
    layout.rows.emplace_back(start);
    used = start.size();
  };
  const std::string_view text = rules_.isHidden ? "" : std::string_view(text_);
  const size_t cursor = std::min(cursor_, text.size());
  std::string_view rest = text;
  // Runs once more after the last character, with a blank in its place. This gives the cursor a
  // cell of its own: if the text fills a row of 8 columns, the cursor goes to the next row.
  for (bool isAtEnd = false; !isAtEnd;) {
    isAtEnd = rest.empty();
    std::string_view before = rest;
    int32_t character = isAtEnd ? ' ' : Icu::takeCharacter(rest);
    std::string shown = ScreenText::onOneLine(before.substr(0, before.size() - rest.size()));
    size_t width = ScreenText::columnsOf(isAtEnd ? " " : shown);
    if (used + width > columns) breakLine("");
    // The difference is the index of the character's first byte, in the same unit as the cursor.
    if (text.size() - before.size() == cursor) {
      layout.cursorRow = layout.rows.size() - 1;
      layout.cursorColumn = used;
    }
    if (character == '\n') {
      breakLine(kIndent);
    } else {
      layout.rows.back() += shown;
      used += width;
    }
  }
  return layout;
}

/// Returns the rows that show the choices.
std::vector<std::string> LineEditor::rowsOfChoices(size_t columns) const {
  std::vector<std::string> rows;
  for (const std::string& choice : choices_) {
    std::string shown = ScreenText::cut(ScreenText::onOneLine(choice), columns - 1);
    if (rows.empty() || ScreenText::columnsOf(rows.back() + "  " + shown) >= columns) {
      rows.push_back(shown);
    } else {
      rows.back() += "  " + shown;
    }
  }
  return rows;
}

std::string LineEditor::draw(size_t columns, size_t rows) {
  auto [lines, cursorRow, cursorColumn] = layOut(columns);
  std::ranges::move(rowsOfChoices(columns), std::back_inserter(lines));

  // If the text doesn't fit on the screen, only draw the rows around the cursor.
  const size_t room = std::max(rows, size_t{2}) - 1;
  size_t first = 0;
  if (lines.size() > room) {
    // Puts the cursor near the middle, but leaves no room unused at the end. With 6 lines, the
    // cursor in row 5 and room for 3, this is min(5 - 1, 6 - 3) = 3, so rows 3 to 5 are drawn.
    first = std::min(cursorRow - std::min(cursorRow, room / 2), lines.size() - room);
    lines.erase(lines.begin(), lines.begin() + static_cast<std::ptrdiff_t>(first));
    lines.resize(room);
  }

  // erase() has to come before the two fields are set, because it reads those of the last drawing
  // and resets them.
  std::string codes = erase() + LkStringUtils::join(lines, "\r\n");
  cursorRow_ = cursorRow - first;
  rowsBelow_ = lines.size() - 1 - cursorRow_;
  // Terminals take a count of 0 as 1, so a move by nothing must be left out.
  if (rowsBelow_ > 0) codes += "\x1b[" + std::to_string(rowsBelow_) + "A";
  codes += "\r";
  if (cursorColumn > 0) codes += "\x1b[" + std::to_string(cursorColumn) + "C";
  return codes;
}

}  // namespace talvo
