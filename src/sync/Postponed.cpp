/*
 * Keeps one entry per failed document, with its change counter, pause, time of failure and
 * message. Each `add` derives the new pause from the stored one, so pauses grow until `remove`
 * deletes the entry. The end of a pause deletes nothing: the document merely drops out of the
 * `pausing` ids.
 */
#include "sync/Postponed.h"

#include <algorithm>
#include <cmath>

#include "core/HxTimer.h"

namespace talvo {

namespace {

constexpr double kLongest = 30;
constexpr double kLongestIfLasting = 600;

}  // namespace

// Up to 30, the pauses run 3, 4.5, 7, 10.5, 16, 24, 30. For example, 1.5 * 4.5 is 6.75, which
// rounds to 7.
double nextPause(double pause, double longest) {
  return std::min(longest, std::floor(2 * 1.5 * pause + 0.5) / 2);
}

bool Postponed::add(const std::string& id, int64_t changeCounter, std::string failure,
                    bool isLasting) {
  // A new entry holds `kNoPause`, so the same formula serves first and later failures.
  auto [found, isNew] = entries_.try_emplace(id);
  Entry& entry = found->second;
  const double pause = nextPause(entry.pause, isLasting ? kLongestIfLasting : kLongest);
  entry = {changeCounter, pause, HxTimer::now(), std::move(failure)};
  return isNew;
}

void Postponed::remove(std::string_view id) {
  if (auto found = entries_.find(id); found != entries_.end()) entries_.erase(found);
}

bool Postponed::has(std::string_view id, int64_t changeCounter) const {
  auto found = entries_.find(id);
  return found != entries_.end() && found->second.changeCounter == changeCounter;
}

Table Postponed::ids(Which which) const {
  Table ids;
  for (const auto& [id, entry] : entries_)
    if (which == Which::all || HxTimer::now() < entry.failedAt + entry.pause) ids.append(id);
  return ids;
}

std::string Postponed::failure() const {
  const Entry* latest = nullptr;
  for (const auto& [id, entry] : entries_)
    if (!latest || entry.failedAt > latest->failedAt) latest = &entry;
  return latest ? latest->failure : "";
}

}  // namespace talvo
