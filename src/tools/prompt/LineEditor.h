#pragma once

// An editor for the text that a person types at a terminal. It gets the bytes that the terminal
// sends, and returns the text that has to be printed there. It doesn't use files or signals.
//
//   editor.type("repotr = 5\x1b[D\x1b[D...");
//   terminal.write(editor.draw(80, 24));
//   while (auto text = editor.takeText()) run(*text);
//
// Arrows, Home, End, Delete, Tab, and of the control keys A B D E F K L N P U W work as in a shell.
// Pasted text is inserted unchanged, with its tabs and line ends. As long as a text is unfinished,
// Enter adds a line to it.

#include <deque>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace talvo {

class LineEditor {
 public:
  /// The names that can replace the text from `start` to the cursor.
  struct Completion {
    size_t start = 0;
    std::vector<std::string> names;
  };
  struct Rules {
    std::function<Completion(std::string_view beforeCursor)> complete = {};
    std::function<bool(const std::string& text)> isUnfinished = {};
    std::string prompt = "> ";
    /// Hides the text while it is typed, for example a password.
    bool isHidden = false;
    /// Texts that were typed earlier, oldest first.
    std::vector<std::string> history = {};
  };
  explicit LineEditor(Rules rules)
      : rules_(std::move(rules)), history_(rules_.history), recalled_(history_.size()) {}

  // Sent to the terminal before the first text, and after the last: in between, it marks pasted
  // text.
  static constexpr std::string_view kBegin = "\x1b[?2004h";
  static constexpr std::string_view kEnd = "\x1b[?2004l";

  /// Handles the bytes that the terminal has sent.
  void type(std::string_view bytes);
  /// Adds a line that the person has edited elsewhere. Without a line end, more of it follows.
  void typeLine(std::string_view line);
  /// Returns the next finished text, or std::nullopt if there is none. Keys that were typed after
  /// it belong to the text that follows.
  std::optional<std::string> takeText();
  /// Returns whether Ctrl-D was pressed when the text was empty.
  bool hasEnded() const noexcept { return hasEnded_; }
  bool isEmpty() const noexcept { return text_.empty() && typed_.empty(); }
  const Rules& rules() const noexcept { return rules_; }
  const std::vector<std::string>& history() const noexcept { return history_; }
  void clear();

  /// Returns what to print to remove the last drawing from the screen.
  std::string erase();
  /// Returns what to print to show the prompt, the text and the cursor, in place of the last
  /// drawing.
  std::string draw(size_t columns, size_t rows);
  /// Returns what to print to leave the last drawing on the screen. The next one begins below it.
  std::string leave();

 private:
  bool handleKey();
  void handleSequence(std::string_view sequence);
  void control(char key);
  void insert(std::string_view text);
  void enter();
  void completeName();
  void recall(int step);
  size_t previous(size_t position) const;
  size_t next(size_t position) const;
  size_t lineStart() const;
  size_t lineEnd() const;
  struct Layout {
    std::vector<std::string> rows;
    size_t cursorRow = 0;
    size_t cursorColumn = 0;
  };
  Layout layOut(size_t columns) const;
  std::vector<std::string> rowsOfChoices(size_t columns) const;

  Rules rules_;
  std::string typed_;  // bytes that haven't been handled yet
  std::string text_;
  size_t cursor_ = 0;
  std::vector<std::string> choices_;  // shown below the text
  std::vector<std::string> history_;
  size_t recalled_ = 0;   // index of the text shown; the history's size for the new one
  std::string newText_;   // kept while an older one is shown
  size_t cursorRow_ = 0;  // on the screen, from the first row of the drawing
  size_t rowsBelow_ = 0;
  bool willClearScreen_ = false;
  bool isPasting_ = false;
  bool isFinished_ = false;  // the text waits to be taken
  bool hasEnded_ = false;
};

}  // namespace talvo
