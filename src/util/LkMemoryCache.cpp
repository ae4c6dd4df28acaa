#include "util/LkMemoryCache.h"

#include "core/HxCloseSupport.h"
#include "core/PlainValues.h"

namespace talvo {

namespace {

constexpr size_t kFewest = 3;

size_t weightOf(const Value& value) {
  if (value.isText()) return value.text().size();
  if (auto* image = value.as<LkImage>()) return image->pixels().view().size();
  auto* blob = value.as<DataBlob>();
  return blob && !blob->hasBeenOrWillBeClosed() ? blob->view().size() : 0;
}

}  // namespace

LkMemoryCache::LkMemoryCache(size_t maxEntries, size_t maxBytes) : maxBytes_(maxBytes) {
  adjustMaximumEntries(maxEntries);
}

void LkMemoryCache::add(const std::string& key, const Value& value) {
  if (!value.isTable() && !value.isObject() && !value.isText())
    throw Error("Only cache tables, userdata and strings.");
  Known& known = known_.try_emplace(key, Known{value, recent_.end()}).first->second;
  known.value = value;
  if (known.position == recent_.end()) {
    known.position = recent_.insert(recent_.begin(), {key, {}, 0});
  } else {
    recent_.splice(recent_.begin(), recent_, known.position);
  }
  const size_t bytes = weightOf(value);
  bytes_ += bytes - std::exchange(known.position->bytes, bytes);
  Value replaced = std::exchange(known.position->value, value);
  evictSurplus();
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
  // Destroy the value last, since its destructor may use this cache.
  std::list<Recent> removed;
  if (found->second.position != recent_.end()) {
    bytes_ -= found->second.position->bytes;
    removed.splice(removed.begin(), recent_, found->second.position);
  }
  known_.erase(found);
}

void LkMemoryCache::flush() {
  known_.clear();
  bytes_ = 0;
  auto removed = std::exchange(recent_, {});
}

void LkMemoryCache::adjustMaximumEntries(size_t maxEntries) {
  if (maxEntries < kFewest) throw Error("A memory cache keeps at least three entries");
  maxEntries_ = maxEntries;
  evictSurplus();
}

void LkMemoryCache::evictSurplus() {
  while (count() > maxEntries_ || (bytes_ > maxBytes_ && count() > kFewest)) evictOldest();
}

void LkMemoryCache::evictOldest() {
  {
    std::list<Recent> oldest;
    oldest.splice(oldest.begin(), recent_, std::prev(recent_.end()));
    bytes_ -= oldest.front().bytes;
    known_.at(oldest.front().key).position = recent_.end();
  }
  // Remove the keys of values that no longer exist.
  if (known_.size() < tidiesAt_) return;
  std::erase_if(known_, [](const auto& entry) { return !entry.second.value.lock(); });
  tidiesAt_ = 2 * known_.size();
}

}  // namespace talvo
