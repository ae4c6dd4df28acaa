/*
 * Finds the name closest to a mistyped one by edit distance, ignoring case, and falls back to
 * listing all names if there are at most eight.
 */
#include "tools/script/DidYouMean.h"

#include <algorithm>
#include <numeric>

#include "util/LkStringUtils.h"

namespace talvo {

namespace {

constexpr size_t kFew = 8;

/// Returns how many letters have to be added, removed or replaced to turn one text into the other.
size_t distance(std::string_view a, std::string_view b) {
  std::vector<size_t> row(b.size() + 1);
  std::iota(row.begin(), row.end(), 0);
  for (size_t i = 0; i < a.size(); i++) {
    // One row of the table of distances is enough, since `diagonal` keeps the one value of the
    // previous row that is overwritten too early.
    size_t diagonal = std::exchange(row[0], i + 1);
    for (size_t j = 0; j < b.size(); j++) {
      size_t changed = diagonal + (a[i] != b[j]);
      diagonal = row[j + 1];
      row[j + 1] = std::min({changed, row[j] + 1, diagonal + 1});
    }
  }
  return row.back();
}

}  // namespace

std::string didYouMean(std::string_view name, const std::vector<std::string>& names) {
  const std::string typed = LkStringUtils::lower(name);
  const std::string* closest = nullptr;
  // Longer names may have more mistakes: for 6 letters the bound is 3, so at most 2 changes are
  // accepted.
  size_t closestDistance = typed.size() / 4 + 2;
  for (const std::string& candidate : names) {
    std::string lower = LkStringUtils::lower(candidate);
    // One or two letters would be found in too many names to count as a near match.
    size_t difference =
        typed.size() > 2 && lower.find(typed) != lower.npos ? 1 : distance(typed, lower);
    if (difference >= closestDistance) continue;
    closest = &candidate;
    closestDistance = difference;
  }
  if (closest) return "; did you mean " + *closest + "?";
  if (names.empty() || names.size() > kFew) return "";
  std::string list = "; there ";
  list += names.size() == 1 ? "is " : "are ";
  for (const std::string& candidate : names)
    list += (&candidate == &names[0] ? "" : ", ") + candidate;
  return list;
}

}  // namespace talvo
