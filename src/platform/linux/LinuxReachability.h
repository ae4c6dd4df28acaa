#pragma once

// Reachability as the kernel's routes tell it; nothing is sent. A server that is named, not
// numbered, counts as one on the internet.

#include <thread>

#include "platform/HxReachabilityImp.h"

namespace talvo {

class LinuxReachability final : public HxReachabilityImp {
 public:
  /// Starts a thread that listens for changes of addresses and routes.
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
