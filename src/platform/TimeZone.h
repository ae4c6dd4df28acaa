#pragma once

// The device's time zone. It can change while the program runs, when the user travels. All
// functions can be called on any thread.

#include <chrono>

namespace talvo {

class TimeZone {
 public:
  virtual ~TimeZone() = default;
  /// Returns the offset of local time from UTC at that moment.
  virtual std::chrono::seconds offsetAt(std::chrono::sys_seconds moment) const = 0;

  /// Returns the moment at which the device's clock shows this time. If the clock shows it twice,
  /// because it was set back, returns the first one. If the clock was set forward and skipped the
  /// time, calculates as if it hadn't been.
  std::chrono::sys_seconds momentOf(std::chrono::local_seconds time) const;
};

}  // namespace talvo
