#pragma once

// The mail program that the desktop names.

#include "platform/Mail.h"

namespace talvo {

class LinuxMail final : public Mail {
 public:
  bool compose(const std::string& subject, const std::string& attachment) override;
};

}  // namespace talvo
