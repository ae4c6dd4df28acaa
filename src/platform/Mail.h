#pragma once

// The interface to the user's mail program.

#include <string>

namespace talvo {

class Mail {
 public:
  virtual ~Mail() = default;
  /// Opens a new mail with this subject and an attached file, which the user can then send. Returns
  /// false if that fails, for example because there is no mail program. May block for a moment.
  virtual bool compose(const std::string& subject, const std::string& attachmentPath) = 0;
};

}  // namespace talvo
