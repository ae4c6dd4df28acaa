#pragma once

// What the program asks the person at its terminal while a script runs. The script waits for the
// answer as for anything else.

#include <deque>

#include "host/Terminal.h"
#include "reactive/LkPromises.h"

namespace talvo {

class Questions {
 public:
  /// The answer; a secret isn't shown while it is typed. Empty if the person gives none, and an
  /// error if there is no person.
  Promise<std::string> askP(const std::string& text, bool isSecret);

  bool isAnyOpen() const noexcept { return !open_.empty(); }
  /// Asks what was asked first.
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
