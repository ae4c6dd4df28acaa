#pragma once

// Errors that are thrown: programming errors with their documented text, and whatever has to undo a
// transaction. Expected failures are outcomes (see Outcome.h). Cancelling is neither, see
// LkCancelErrors.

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

/// The text of the exception that is being handled right now.
std::string currentErrorMessage();

}  // namespace talvo
