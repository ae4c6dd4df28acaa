#pragma once

// Caches values that are expensive to create, and keeps the most recently used ones alive. A value
// that was dropped from the cache can still be found while other code refers to it, and is kept
// again then. Texts can be found until they are removed.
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

  /// `maxEntries` must be at least 3, since the cache keeps three values even if they exceed
  /// `maxBytes`. Only pictures, blobs and texts have a size in bytes.
  explicit LkMemoryCache(size_t maxEntries = kEndless, size_t maxBytes = kEndless);
  LkMemoryCache(const LkMemoryCache&) = delete;

  /// Adds a table, an object or a text, replacing the value under that key. Raises an Error for any
  /// other value.
  void add(const std::string& key, const Value& value);
  /// Returns the value under the key. Returns an absent value if there is none, or if it is an
  /// object that has closed.
  Value getData(const std::string& key);
  void remove(const std::string& key);
  /// Removes all values.
  void flush();

  void adjustMaximumEntries(size_t maxEntries);
  size_t maxEntries() const noexcept { return maxEntries_; }
  /// The number of values that the cache keeps alive.
  size_t count() const noexcept { return recent_.size(); }
  /// The total size of the values that the cache keeps alive.
  size_t bytes() const noexcept { return bytes_; }

 private:
  struct Recent {
    std::string key;
    Value value;
    size_t bytes;
  };
  struct Known {
    WeakValue value;
    /// recent_.end() if the cache doesn't keep the value alive.
    std::list<Recent>::iterator position;
  };
  void evictSurplus();
  void evictOldest();

  size_t maxEntries_;
  const size_t maxBytes_;
  size_t bytes_ = 0;
  std::list<Recent> recent_;  // most recently used first
  std::unordered_map<std::string, Known> known_;
  size_t tidiesAt_ = 0;
};

}  // namespace talvo
