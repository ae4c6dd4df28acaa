#pragma once

// The program's terminal, or the pipes that stand in for it: prints lines, reads what a person
// types, and notices Ctrl-C. While the main thread waits here, its event loop goes on.

#include <termios.h>

#include <atomic>
#include <optional>
#include <string>
#include <thread>
#include <vector>

#include "core/Mutex.h"
#include "core/Universe.h"
#include "tools/prompt/DrawPicture.h"
#include "tools/prompt/LineEditor.h"

namespace talvo {

class Terminal {
 public:
  static constexpr int kInterrupted = 130;  ///< exit status after Ctrl-C, as in shells

  /// Blocks signals for the calling thread and all that it starts, so that only the terminal gets
  /// them. Has to be called before there are other threads.
  Terminal();
  ~Terminal();

  /// Returns whether standard input and standard output are both a terminal.
  bool isInteractive() const noexcept { return isInteractive_; }
  size_t columns() const;
  Colours colours() const;

  // Can be called on any thread.

  /// Wakes the main thread, because there is something for it to do.
  void wake() const;
  /// Prints a line of diagnostic output.
  void report(std::string_view line);

  // Called on the main thread only.

  /// Prints lines above the text that is being typed. At a terminal they replace the lines printed
  /// last if both have the same topic, so that progress doesn't fill the screen.
  void print(const std::vector<std::string>& lines, const std::string& topic = {});
  /// Runs the thread's event loop until the condition holds. Returns false if Ctrl-C was pressed
  /// first, or the program was told to end.
  bool runUntil(Universe& universe, const std::function<bool()>& condition);
  /// Lets the person type a text, and returns it. Returns std::nullopt after Ctrl-C or Ctrl-D at an
  /// empty prompt, or if the program has been told to end.
  std::optional<std::string> readText(Universe& universe, LineEditor& editor);

  /// Restores the terminal's usual mode. From then on, Ctrl-C ends the program at once.
  void restore();

  /// Returns whether Ctrl-C was pressed, or a signal has told the program to end, since `readText`
  /// last began to wait for a text.
  bool isInterrupted();
  /// Returns whether the program has been told to end, by a signal or by the end of its input.
  bool hasEnded() const noexcept { return hasEnded_; }

 private:
  void watch() const;
  void readSignals();
  void readInput();
  void setModeFor(const LineEditor& editor) const;
  void write(std::string_view text) const;
  void draw();

  const int wake_;
  const int signals_;
  const bool isInteractive_;
  const bool isPlain_;  // understands no codes, and lets a person edit each line itself
  termios usualMode_{};
  std::atomic<bool> isOurs_ = true;
  bool isInterrupted_ = false;
  bool hasEnded_ = false;

  LineEditor* editor_ = nullptr;  // null unless a person is typing
  std::string lastTopic_;
  size_t lastRows_ = 0;

  Mutex mutex_;
  std::vector<std::string> reports_ GUARDED_BY(mutex_);

  const int end_;  // an event that ends the watcher thread
  std::thread watcher_;
};

}  // namespace talvo
