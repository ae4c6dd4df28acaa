#pragma once

// Finds out from the kernel's routes whether servers can be reached, without sending anything. A
// host given by name instead of an IP address is assumed to be on the internet.

#include <thread>

#include "platform/HxReachabilityImp.h"

namespace talvo {

class LinuxReachability final : public HxReachabilityImp {
 public:
  /// Starts a thread that waits for changes of addresses and routes.
  LinuxReachability();
  ~LinuxReachability() override;
  std::string statusOf(const std::string& host) override;

 private:
  void listen();

  const int changes_;  // a netlink socket; -1 where the system refuses one
  const int stop_;
  std::thread thread_;
};

}  // namespace talvo
