#pragma once

// Identifies the device. The host fills this in and provides it to the process before any thread
// starts. What the host doesn't know is absent.

#include <optional>
#include <string>

namespace talvo {

struct LkDeviceUtils {
  /// Returns the information that the host has provided.
  static const LkDeviceUtils& current();

  /// The device's name for the user. It must never change: each photo stores the name of the device
  /// that imported it, and the device recognises its own photos by that.
  std::string deviceName;
  /// The hardware address of the network interface, such as "9c:b6:d0:0f:31:a2".
  std::optional<std::string> macAddress = {};

  // For performance measurements by developers.
  std::optional<std::string> deviceModel = {};
  std::optional<std::string> cpuType = {};
  std::optional<std::string> userName = {};
};

}  // namespace talvo
