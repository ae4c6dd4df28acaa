#pragma once

// The exception for programming errors, and for failures that have to roll back a transaction.
// Expected failures are returned as an Outcome (see Outcome.h). Cancelling has an exception of its
// own, see LkCancelErrors.h.

#include <exception>
#include <string>

namespace talvo {

class Error : public std::exception {
 public:
  explicit Error(std::string message);
  const char* what() const noexcept override { return message_.c_str(); }
  const std::string& message() const noexcept { return message_; }

 private:
  std::string message_;
};

/// Returns the message of the exception that is being handled. Call it inside a `catch` block.
std::string currentErrorMessage();

}  // namespace talvo
