#pragma once

// What of a catalog couldn't be sent, and when it may be tried again: after 3 seconds, then half as
// long again as it has waited. Until then everything else goes on without it.
//
//   postponed.add(albumId, changeCounter, "Input Validation Error");
//   index->queryP("... WHERE docId NOT IN ( SELECT docId FROM TEMP_ids )", {}, postponed.ids());

#include <map>
#include <string>

#include "core/Table.h"

namespace talvo {

/// The pause after this one, if it was in vain too; by half seconds. The first is 3.
double nextPause(double pause, double longest);
inline constexpr double kNoPause = 2;

class Postponed {
 public:
  /// Another failure. The number says which edit it was.
  void add(const std::string& id, int64_t changeCounter, std::string failure);
  void remove(std::string_view id);
  /// Whether that edit, and no later one, is postponed.
  bool has(std::string_view id, int64_t changeCounter) const;

  bool empty() const noexcept { return entries_.empty(); }
  enum class Which : bool { all, pausing };
  Table ids(Which which = Which::all) const;
  /// The latest one; empty when nothing is postponed.
  std::string failure() const;

 private:
  struct Entry {
    int64_t changeCounter = 0;
    double pause = 0;
    double failedAt = 0;
    std::string failure = {};
  };
  std::map<std::string, Entry, std::less<>> entries_;
};

}  // namespace talvo
