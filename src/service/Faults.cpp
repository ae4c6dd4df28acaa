/*
 * Picks the fault that applies to a request. New faults go to the front of the list, so the first
 * match is the latest; one that is used up is erased, and an older match then takes over.
 */
#include "service/Faults.h"

#include <algorithm>

namespace talvo::cloud {

namespace {

// The matched start is cut off the text first, so that it can't serve as the end too: "ab*b"
// matches "abb", but not "ab".
bool matches(std::string_view pattern, std::string_view text) {
  size_t star = pattern.find('*');
  if (star == pattern.npos) return pattern == text;
  if (!text.starts_with(pattern.substr(0, star))) return false;
  text.remove_prefix(star);
  pattern.remove_prefix(star + 1);
  size_t next = pattern.find('*');
  if (next == pattern.npos) return text.ends_with(pattern);
  // The first match between two stars leaves the most text for the rest of the pattern.
  size_t found = text.find(pattern.substr(0, next));
  return found != text.npos && matches(pattern.substr(next), text.substr(found + next));
}

}  // namespace

int Faults::add(Fault fault) {
  faults_.emplace_front(++last_, std::move(fault));
  return last_;
}

void Faults::remove(int number) {
  faults_.remove_if([number](const auto& fault) { return fault.first == number; });
}

std::optional<Fault> Faults::next(std::string_view method, std::string_view path) {
  auto found = std::ranges::find_if(faults_, [&](const auto& entry) {
    return matches(entry.second.method, method) && matches(entry.second.path, path);
  });
  if (found == faults_.end()) return std::nullopt;
  // Copied first, since erasing the entry destroys it.
  Fault fault = found->second;
  if (--found->second.times == 0) faults_.erase(found);
  return fault;
}

}  // namespace talvo::cloud
