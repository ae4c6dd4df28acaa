#pragma once

// The error that ends running code because nobody wants its result any more. It is neither a
// failure nor an outcome: whoever catches errors lets it pass, or ends quietly, and never logs it.

#include "core/Error.h"

namespace talvo {

class CancelError final : public std::exception {
 public:
  const char* what() const noexcept override { return "canceled"; }
};

namespace LkCancelErrors {

[[noreturn]] inline void throwCancelError() { throw CancelError(); }

/// For a handler of all errors: whether the one being handled is the cancel error.
bool isCancelError();

}  // namespace LkCancelErrors

}  // namespace talvo
