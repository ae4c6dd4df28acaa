#pragma once

// Keeps objects alive for a while after their last use, since they are likely to be needed again. A
// cache that doesn't keep its objects alive would otherwise lose them immediately.
//
//   LkBucketBrigade recent{2};
//   return recent(blob);  // returns the blob, and keeps it alive
//
// Time is measured in generations (see core/Universe.h). Objects that were added during one
// generation are in the same bucket. When a new bucket is needed and all are in use, the objects in
// the oldest one are released. So nothing is released as long as nothing is added.

#include <vector>

#include "core/Call.h"

namespace talvo {

class LkBucketBrigade {
 public:
  explicit LkBucketBrigade(size_t buckets = 1);
  ~LkBucketBrigade();
  LkBucketBrigade(const LkBucketBrigade&) = delete;

  /// Keeps a table, a function or an object alive, and returns it. An absent value is returned
  /// without further effect. Raises an Error for any other value.
  template <class T>
  const T& operator()(const T& item) {
    keep(item);
    return item;
  }
  /// Releases all objects.
  void purge() noexcept;
  /// Releases the objects of all brigades on this thread. This also happens when the thread ends.
  static void purgeAllBrigades();

 private:
  void keep(const Value& item);

  std::vector<std::vector<Value>> buckets_;
  size_t current_ = 0;
  uint64_t generation_ = 0;  // in which the current bucket was started
};

}  // namespace talvo
