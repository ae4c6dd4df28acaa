#pragma once

// The time that the device's clocks show. The zone may change while the program runs, when the user
// travels. From any thread.

#include <chrono>

namespace talvo {

class TimeZone {
 public:
  virtual ~TimeZone() = default;
  /// How far the clocks are ahead of UTC at that moment.
  virtual std::chrono::seconds offsetAt(std::chrono::sys_seconds moment) const = 0;

  /// The moment at which the clocks show that time: the first of two where they were set back; and
  /// where they skipped it, the moment as if they had gone on.
  std::chrono::sys_seconds momentOf(std::chrono::local_seconds time) const;
};

}  // namespace talvo
