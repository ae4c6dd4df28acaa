#pragma once

// The documents of a catalog that couldn't be uploaded, and when to retry each of them: first after
// 3 seconds, then each time after a pause half as long again, up to 30 seconds. If the failure is
// likely to last, up to ten minutes: the service may refuse thousands of documents, for example
// when the user's storage is full. Other documents are uploaded meanwhile. All this is only in
// memory: after a restart of the app, every document is tried at once.
//
//   postponed.add(albumId, changeCounter, "Input Validation Error");
//   index->queryP("... WHERE docId NOT IN ( SELECT docId FROM TEMP_ids )", {}, postponed.ids());

#include <map>
#include <string>

#include "core/Table.h"

namespace talvo {

/// Returns the pause, in seconds, that follows `pause` after another failure: half as long again,
/// rounded to half seconds, and at most `longest`.
double nextPause(double pause, double longest);
/// What to pass to `nextPause` after the first failure, so that it returns 3 seconds.
inline constexpr double kNoPause = 2;

class Postponed {
 public:
  /// Records that an upload of the document failed. `changeCounter` is the document's after that.
  /// Any later write to the document ends the pause, also one that has nothing to upload. Returns
  /// whether the document wasn't postponed before.
  bool add(const std::string& id, int64_t changeCounter, std::string failure,
           bool isLasting = false);
  void remove(std::string_view id);
  /// Returns whether the document is postponed, and still has this change counter.
  bool has(std::string_view id, int64_t changeCounter) const;

  bool empty() const noexcept { return entries_.empty(); }
  enum class Which : bool { all, pausing };
  /// Returns the ids of all postponed documents, or only of those that may not be retried yet.
  Table ids(Which which = Which::all) const;
  /// Returns the latest failure, or an empty text if nothing is postponed.
  std::string failure() const;

 private:
  struct Entry {
    int64_t changeCounter = 0;
    double pause = kNoPause;
    double failedAt = 0;
    std::string failure = {};
  };
  std::map<std::string, Entry, std::less<>> entries_;
};

}  // namespace talvo
