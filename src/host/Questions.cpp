#include "host/Questions.h"

namespace talvo {

Promise<std::string> Questions::askP(const std::string& text, bool isSecret) {
  auto [promise, resolver] = LkPromises::promiseP();
  open_.push_back({text, isSecret, resolver});
  return Promise<std::string>(promise);
}

void Questions::answerNext(Terminal& terminal, Universe& universe) {
  const Question question = std::move(open_.front());
  open_.pop_front();
  if (!terminal.isInteractive()) {
    question.answer->resolve(
        Outcome::error(question.text + " is missing, and there is no terminal to ask for it"));
    return;
  }
  LineEditor editor({.prompt = question.text + ": ", .isHidden = question.isSecret});
  question.answer->resolve(Outcome::data(terminal.readText(universe, editor).value_or("")));
}

}  // namespace talvo
