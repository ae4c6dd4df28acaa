#pragma once

// Which device this is. The host fills this in before any thread starts and provides it to the
// process; what it can't tell is absent.

#include <optional>
#include <string>

namespace talvo {

struct LkDeviceUtils {
  /// What the calling thread's process was given.
  static const LkDeviceUtils& current();

  /// Names the device to the user, and never changes: photos carry the name of the device that
  /// imported them, by which it later knows its own.
  std::string deviceName;
  /// The hardware address of its network interface, such as "9c:b6:d0:0f:31:a2".
  std::optional<std::string> macAddress = {};

  // For the measurements of developers.
  std::optional<std::string> deviceModel = {};
  std::optional<std::string> cpuType = {};
  std::optional<std::string> userName = {};
};

}  // namespace talvo
