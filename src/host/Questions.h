#pragma once

// Questions that a script asks the person at the terminal, such as for a password. The script waits
// until its question has been answered.

#include <deque>

#include "host/Terminal.h"
#include "reactive/LkPromises.h"

namespace talvo {

class Questions {
 public:
  /// Adds a question. The promise resolves with the answer, which is empty if the person gives
  /// none. The promise fails if the program isn't used at a terminal. If `isSecret`, the answer
  /// isn't shown while the person types it.
  Promise<std::string> askP(const std::string& text, bool isSecret);

  /// Returns whether a question waits for `answerNext`.
  bool isAnyOpen() const noexcept { return !open_.empty(); }
  /// Shows the oldest open question, waits until the person has answered, and resolves its promise.
  /// Only call this if `isAnyOpen` returns true.
  void answerNext(Terminal& terminal, Universe& universe);

 private:
  struct Question {
    std::string text;
    bool isSecret;
    Ref<LkPromiseResolver> answer;
  };
  std::deque<Question> open_;
};

}  // namespace talvo
