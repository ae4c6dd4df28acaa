/*
 * Keeps the time of each original's latest refusal, and a pause that grows with every further one
 * until the entry is removed.
 */
#include "transfers/RefusedOriginals.h"

#include <algorithm>

#include "core/HxTimer.h"

namespace talvo {

namespace {

constexpr double kSecondPause = 60;  // seconds; the first retry has no pause
constexpr double kLongestPause = 3600;

}  // namespace

void RefusedOriginals::add(const std::string& original) {
  auto [found, isNew] = entries_.try_emplace(original);
  Entry& entry = found->second;
  entry.refusedAt = HxTimer::now();
  // Successive refusals give 0, 60, 120, 240 and so on to 1920, then 3600, because 3840 is capped.
  if (!isNew) entry.pause = std::clamp(2 * entry.pause, kSecondPause, kLongestPause);
}

bool RefusedOriginals::isPausing(const std::string& original) const {
  auto found = entries_.find(original);
  return found != entries_.end() && HxTimer::now() < found->second.refusedAt + found->second.pause;
}

}  // namespace talvo
