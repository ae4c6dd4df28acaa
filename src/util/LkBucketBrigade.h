#pragma once

// Keeps objects alive for a while after their last user has let go, since they are likely to be
// asked for again: caches otherwise only know what somebody holds.
//
//   LkBucketBrigade recent{2};
//   return recent(blob);  // gives the blob, and keeps it
//
// Time is counted in generations (see Universe.h). What was kept during one generation shares a
// bucket; a brigade has a few, and lets go of the oldest when a further one is started. So while
// nothing more is kept, nothing is dropped.

#include <vector>

#include "core/Call.h"

namespace talvo {

class LkBucketBrigade {
 public:
  explicit LkBucketBrigade(size_t buckets = 1);
  ~LkBucketBrigade();
  LkBucketBrigade(const LkBucketBrigade&) = delete;

  /// Keeps a table, a function or an object; an absent value is passed through. Raises an Error for
  /// any other value.
  template <class T>
  const T& operator()(const T& item) {
    keep(item);
    return item;
  }
  void purge() noexcept;
  /// Purges every brigade of the thread, for when memory runs low.
  static void purgeAllBrigades();

 private:
  void keep(const Value& item);

  std::vector<std::vector<Value>> buckets_;
  size_t current_ = 0;
  uint64_t generation_ = 0;  // when the current bucket was started
};

}  // namespace talvo
