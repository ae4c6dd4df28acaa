#pragma once

// The program's terminal, or the pipes in its place: what is printed, what a person types, Ctrl-C.
// It belongs to the main thread, which it keeps going while it waits.

#include <termios.h>

#include <atomic>
#include <mutex>
#include <optional>
#include <string>
#include <thread>
#include <vector>

#include "core/Universe.h"
#include "tools/prompt/DrawPicture.h"
#include "tools/prompt/LineEditor.h"

namespace talvo {

class Terminal {
 public:
  static constexpr int kInterrupted = 130;  ///< what the program exits with, as shells have it

  /// Made before any other thread starts: then signals reach nobody else.
  Terminal();
  ~Terminal();

  /// Whether a person sits at both ends.
  bool isInteractive() const noexcept { return isInteractive_; }
  size_t columns() const;
  Colours colours() const;

  // From any thread.

  /// The main thread has something to do.
  void wake() const;
  /// Prints a line of diagnostic output.
  void report(std::string_view line);

  // On the main thread.

  /// Prints lines above what is being typed. At a terminal they take the place of those printed
  /// last, if both have the same topic.
  void print(const std::vector<std::string>& lines, const std::string& topic = {});
  /// Runs the thread until the condition holds; false when Ctrl-C, or the end, came before.
  bool runUntil(Universe& universe, const std::function<bool()>& condition);
  /// Asks for a text. Nothing once the person has ended the program.
  std::optional<std::string> readText(Universe& universe, LineEditor& editor);

  /// Gives the terminal back, and its usual meaning to Ctrl-C: it ends the program at once.
  void giveBack();

  /// Whether Ctrl-C was pressed since the last text came.
  bool isInterrupted();
  /// Whether the program has been told to end.
  bool hasEnded() const noexcept { return hasEnded_; }

 private:
  void watch() const;
  void takeSignals();
  void takeInput();
  void enterRawMode() const;
  void write(std::string_view text) const;
  void draw();

  const int wake_;
  const int signals_;
  const bool isInteractive_;
  termios usualMode_{};
  std::atomic<bool> isOurs_ = true;
  bool isInterrupted_ = false;
  bool hasEnded_ = false;

  LineEditor* editor_ = nullptr;  // while a person types
  std::string lastTopic_;
  size_t lastRows_ = 0;

  std::mutex mutex_;
  std::vector<std::string> reports_;

  const int end_;  // tells the watcher
  std::thread watcher_;
};

}  // namespace talvo
