#pragma once

// The user's mail program.

#include <string>

namespace talvo {

class Mail {
 public:
  virtual ~Mail() = default;
  /// Opens a new mail with that subject and file, for the user to send; false when there is no
  /// program for it. May take a moment.
  virtual bool compose(const std::string& subject, const std::string& attachment) = 0;
};

}  // namespace talvo
