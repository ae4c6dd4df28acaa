#include "util/LkMemoryCache.h"

#include "core/HxCloseSupport.h"

namespace talvo {

LkMemoryCache::LkMemoryCache(size_t maxEntries) { adjustMaximumEntries(maxEntries); }

void LkMemoryCache::add(const std::string& key, const Value& value) {
  if (!value.isTable() && !value.isObject() && !value.isText())
    throw Error("Only cache tables, userdata and strings.");
  Known& known = known_.try_emplace(key, Known{value, recent_.end()}).first->second;
  known.value = value;
  if (known.place == recent_.end()) {
    known.place = recent_.insert(recent_.begin(), {key, {}});
  } else {
    recent_.splice(recent_.begin(), recent_, known.place);
  }
  Value replaced = std::exchange(known.place->value, value);
  if (count() > maxEntries_) letGoOfOldest();
}

Value LkMemoryCache::getData(const std::string& key) {
  auto found = known_.find(key);
  if (found == known_.end()) return {};
  std::optional<Value> value = found->second.value.lock();
  auto* closeable = value ? value->as<Closeable>() : nullptr;
  if (!value || (closeable && closeable->hasBeenOrWillBeClosed())) {
    remove(key);
    return {};
  }
  add(key, *value);
  return *value;
}

void LkMemoryCache::remove(const std::string& key) {
  auto found = known_.find(key);
  if (found == known_.end()) return;
  // Destroying the value may run code that uses this cache.
  std::list<Recent> removed;
  if (found->second.place != recent_.end())
    removed.splice(removed.begin(), recent_, found->second.place);
  known_.erase(found);
}

void LkMemoryCache::flush() {
  known_.clear();
  auto removed = std::exchange(recent_, {});
}

void LkMemoryCache::adjustMaximumEntries(size_t maxEntries) {
  if (maxEntries < 3) throw Error("A memory cache keeps at least three entries");
  maxEntries_ = maxEntries;
  while (count() > maxEntries_) letGoOfOldest();
}

void LkMemoryCache::letGoOfOldest() {
  {
    std::list<Recent> oldest;
    oldest.splice(oldest.begin(), recent_, std::prev(recent_.end()));
    known_.at(oldest.front().key).place = recent_.end();
  }
  // Values that nobody held any longer leave their keys behind.
  if (known_.size() < tidiesAt_) return;
  std::erase_if(known_, [](const auto& entry) { return !entry.second.value.lock(); });
  tidiesAt_ = 2 * known_.size();
}

}  // namespace talvo
