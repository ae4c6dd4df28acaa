#include "platform/TimeZone.h"

namespace talvo {

std::chrono::sys_seconds TimeZone::momentOf(std::chrono::local_seconds time) const {
  using std::chrono::days;
  std::chrono::sys_seconds asUtc(time.time_since_epoch());
  // No time zone differs from UTC by a whole day, and none changes its offset twice in two days.
  auto before = offsetAt(asUtc - days(1));
  auto after = offsetAt(asUtc + days(1));
  if (before == after) return asUtc - before;
  bool isPastChange = offsetAt(asUtc - before) != before && offsetAt(asUtc - after) == after;
  return asUtc - (isPastChange ? after : before);
}

}  // namespace talvo
