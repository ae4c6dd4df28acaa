/*
 * Implements a map that doesn't own the objects in it, apart from holding recently used values for
 * a while. A WeakValue stores plain values and tables directly, and other objects through a weak
 * reference. Both find and put pass through keep, which marks the entry with the current
 * generation; hasGone reads that mark for tables, and find and tidy use it to drop dead entries.
 */
#include "core/WeakCache.h"

#include <cmath>

#include "core/HxCloseSupport.h"
#include "core/Universe.h"

namespace talvo {

namespace {

// The kind is checked first, since number() raises an error for other kinds and this function is
// noexcept.
bool isNaN(const Value& value) noexcept { return value.isNumber() && std::isnan(value.number()); }

}  // namespace

WeakValue::WeakValue(const Value& value) : kind_(value.kind()) {
  if (kind_ > Value::Kind::table) {
    object_ = static_cast<Object*>(value.identity());
  } else {
    plain_ = value;
  }
}

std::optional<Value> WeakValue::lock() const {
  if (kind_ <= Value::Kind::table) return plain_;
  if (Object* object = object_.get()) return Value(kind_, object);
  return std::nullopt;
}

// Without the NaN case, a NaN key would never be found again and each put would add another entry.
bool WeakValue::operator==(const WeakValue& other) const noexcept {
  return kind_ == other.kind_ && object_ == other.object_ &&
         (plain_ == other.plain_ || (isNaN(plain_) && isNaN(other.plain_)));
}

size_t WeakValue::Hash::operator()(const WeakValue& value) const noexcept {
  switch (value.kind_) {
    case Value::Kind::absent:
      return 0;
    case Value::Kind::boolean:
      return value.plain_.boolean() ? 1 : 2;
    case Value::Kind::number:
      return isNaN(value.plain_) ? 3 : std::hash<double>()(value.plain_.number());
    case Value::Kind::text:
      return std::hash<std::string_view>()(value.plain_.text());
    case Value::Kind::table:
      return std::hash<const void*>()(value.plain_.identity());
    default:
      return std::hash<const void*>()(value.object_.identity());
  }
}

// A table given in generation 4 has keptIn 5. It stays in generation 5, as 6 < 6 is false, and is
// gone in generation 6, as 6 < 7, unless somebody else holds it.
bool WeakTable::hasGone(const WeakValue& key, const Entry& entry) {
  if (!key.lock() || !entry.value.lock()) return true;
  // Kept through the generation after the one in which it was last given.
  return entry.value.isUnheldTable() && entry.keptIn + 1 < Universe::current().generation() + 1;
}

std::optional<Value> WeakTable::find(const Value& key) {
  auto found = entries_.find(key);
  if (found == entries_.end()) return std::nullopt;
  if (hasGone(found->first, found->second)) {
    entries_.erase(found);
    return std::nullopt;
  }
  std::optional<Value> value = found->second.value.lock();
  auto* closeable = value ? value->as<Closeable>() : nullptr;
  if (!value || (closeable && closeable->hasBeenOrWillBeClosed())) {
    entries_.erase(found);
    return std::nullopt;
  }
  keep(found->second, *value);
  return value;
}

void WeakTable::put(const Value& key, const Value& value) {
  if (entries_.size() >= tidyAt_) tidy();
  auto& entry = entries_.insert_or_assign(key, Entry{value}).first->second;
  keep(entry, value);
}

void WeakTable::keep(Entry& entry, const Value& value) {
  Counted* kept = value.identity();
  if (!kept) return;
  Universe& universe = Universe::current();
  // Adding one leaves 0 to mean "not yet kept". The exchange lets a value be registered once per
  // generation, however often it is found.
  uint64_t now = universe.generation() + 1;
  // The cache holds tables itself.
  if (std::exchange(entry.keptIn, now) != now && !value.isTable())
    universe.keepForAGeneration(Ref<Counted>(kept));
}

void WeakTable::tidy() {
  std::erase_if(entries_, [](const auto& entry) { return hasGone(entry.first, entry.second); });
  // With 30 entries left the limit becomes 60, so the cost of a sweep is spread over many puts.
  tidyAt_ = std::max(tidyAt_, 2 * entries_.size());
}

}  // namespace talvo
