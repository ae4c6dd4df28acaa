#pragma once

// The exception that stops running code because nobody needs its result any more. It is neither a
// failure nor an outcome. Code that catches all exceptions must rethrow this one or end quietly,
// and must never log it.

#include "core/Error.h"

namespace talvo {

class CancelError final : public std::exception {
 public:
  const char* what() const noexcept override { return "canceled"; }
};

namespace LkCancelErrors {

[[noreturn]] inline void throwCancelError() { throw CancelError(); }

/// Returns whether the exception that is being handled is a CancelError. Call it inside a `catch`
/// block.
bool isCancelError();

}  // namespace LkCancelErrors

}  // namespace talvo
