#pragma once

// Uses the mail program that is set in the desktop.

#include "platform/Mail.h"

namespace talvo {

class LinuxMail final : public Mail {
 public:
  bool compose(const std::string& subject, const std::string& attachmentPath) override;
};

}  // namespace talvo
