#pragma once

// A cache in memory that keeps the values used last, for what is dear to make again. What it has
// let go of is still found, and kept again, as long as somebody else holds it; a text stays until
// it is removed.
//
//   LkMemoryCache images(200, 64 << 20);
//   images.add(md5, image);
//   Value image = images.getData(md5);

#include <limits>
#include <list>
#include <string>
#include <unordered_map>

#include "core/WeakCache.h"

namespace talvo {

class LkMemoryCache {
 public:
  static constexpr size_t kEndless = std::numeric_limits<size_t>::max();

  /// It keeps at least three, however few bytes it is given. Only pictures, blobs and texts have a
  /// weight in bytes.
  explicit LkMemoryCache(size_t maxEntries = kEndless, size_t maxBytes = kEndless);
  LkMemoryCache(const LkMemoryCache&) = delete;

  /// For tables, objects and texts; raises an Error for any other value.
  void add(const std::string& key, const Value& value);
  /// Absent when it isn't there, or has been or will be closed.
  Value getData(const std::string& key);
  void remove(const std::string& key);
  void flush();

  void adjustMaximumEntries(size_t maxEntries);
  size_t maxEntries() const noexcept { return maxEntries_; }
  /// How many values it keeps, and what they weigh.
  size_t count() const noexcept { return recent_.size(); }
  size_t bytes() const noexcept { return bytes_; }

 private:
  struct Recent {
    std::string key;
    Value value;
    size_t bytes;
  };
  struct Known {
    WeakValue value;
    std::list<Recent>::iterator place;  // the end of recent_ when the value isn't kept
  };
  void letGoOfSurplus();
  void letGoOfOldest();

  size_t maxEntries_;
  const size_t maxBytes_;
  size_t bytes_ = 0;
  std::list<Recent> recent_;  // the latest first
  std::unordered_map<std::string, Known> known_;
  size_t tidiesAt_ = 0;
};

}  // namespace talvo
