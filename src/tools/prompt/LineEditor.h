#pragma once

// What a person types at a terminal, until it is complete. The editor gets the terminal's bytes and
// gives text to send to it; it knows neither files nor signals.
//
//   editor.type("repotr = 5\x1b[D\x1b[D...");
//   terminal.write(editor.draw(80, 24));
//   while (auto text = editor.takeText()) run(*text);
//
// Arrows, Home, End, Delete, Tab, and of the control keys A B D E F K L N P U W work as in a shell.
// A pasted text arrives as it is, with its tabs and line ends. Enter adds a line as long as the
// text is unfinished.

#include <deque>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace talvo {

class LineEditor {
 public:
  /// What can stand in place of the text from `start` to the cursor.
  struct Completion {
    size_t start = 0;
    std::vector<std::string> names;
  };
  struct Rules {
    std::function<Completion(std::string_view beforeCursor)> complete = {};
    std::function<bool(const std::string& text)> isUnfinished = {};
    std::string prompt = "> ";
    /// The text doesn't show, such as a password.
    bool isHidden = false;
    /// What was typed earlier, the oldest first.
    std::vector<std::string> history = {};
  };
  explicit LineEditor(Rules rules)
      : rules_(std::move(rules)), history_(rules_.history), recalled_(history_.size()) {}

  // Sent once, so that the terminal marks what is pasted; and before leaving it.
  static constexpr std::string_view kBegin = "\x1b[?2004h";
  static constexpr std::string_view kEnd = "\x1b[?2004l";

  void type(std::string_view bytes);
  /// The next finished text. What was typed behind it stays until then.
  std::optional<std::string> takeText();
  /// Ctrl-D in an empty line.
  bool hasEnded() const noexcept { return hasEnded_; }
  bool isEmpty() const noexcept { return text_.empty() && typed_.empty(); }
  const std::vector<std::string>& history() const noexcept { return history_; }
  void clear();

  /// Takes from the screen what was drawn last.
  std::string erase();
  /// The text with its prompt and cursor, in place of what was drawn last.
  std::string draw(size_t columns, size_t rows);
  /// The last drawing stays on the screen; the next one begins below it.
  std::string leave();

 private:
  bool takeKey();
  void takeSequence(std::string_view sequence);
  void control(char key);
  void insert(std::string_view text);
  void enter();
  void completeName();
  void recall(int step);
  size_t previous(size_t position) const;
  size_t next(size_t position) const;
  size_t lineStart() const;
  size_t lineEnd() const;

  Rules rules_;
  std::string typed_;  // not yet understood
  std::string text_;
  size_t cursor_ = 0;
  std::vector<std::string> choices_;  // shown below the text
  std::vector<std::string> history_;
  size_t recalled_ = 0;   // which entry is shown; at the end the new text
  std::string newText_;   // while an older one is shown
  size_t cursorRow_ = 0;  // on the screen, from the first row of the drawing
  size_t rowsBelow_ = 0;
  bool willClearScreen_ = false;
  bool isPasting_ = false;
  bool isFinished_ = false;  // the text waits to be taken
  bool hasEnded_ = false;
};

}  // namespace talvo
