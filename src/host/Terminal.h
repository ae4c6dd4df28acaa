#pragma once

// The program's main thread: its universe, Ctrl-C, and lines that a person types.

#include <deque>
#include <functional>
#include <optional>
#include <string>

#include "core/Universe.h"

namespace talvo {

class Terminal {
 public:
  /// Lets Ctrl-C reach nobody but a terminal. Called before any other thread starts.
  static void claimInterruptions();
  explicit Terminal(Process& process);
  ~Terminal();
  Universe& universe() noexcept { return universe_; }

  /// Runs the thread until the condition holds; false when Ctrl-C came before.
  bool runUntil(const std::function<bool()>& condition);

  /// Asks for a line with editing and history; nothing at the end of input or on Ctrl-C.
  std::optional<std::string> readLine();
  /// Prints a line, above the one that is being typed.
  void print(const std::string& line);

 private:
  void receive(char* line);

  const int wake_;
  const int signals_;
  bool isReading_ = false;
  bool hasEnded_ = false;
  std::deque<std::string> lines_;
  Universe universe_;
};

}  // namespace talvo
