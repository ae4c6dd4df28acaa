#pragma once

// Caches that keep nothing alive, for what should be made once and shared by all who use it. Keys
// are plain values, or objects that aren't kept either:
//
//   WeakCache<Ref<Catalog>> catalogs;
//   Ref<Catalog> catalog = catalogs.get(id, [&] { return make<Catalog>(id); });
//
// What a cache has given lives for another generation (core/Universe.h), so that it isn't made
// again for the next caller. An object that has closed, or will be, counts as absent.

#include <optional>
#include <unordered_map>

#include "core/Call.h"

namespace talvo {

/// A value that is remembered but not kept: tables, functions and objects may go. (A table takes
/// its memory until it is looked for or tidied away, but counts as gone once nobody else holds it.)
class WeakValue {
 public:
  WeakValue(const Value& value);
  /// Nothing when the object has gone.
  std::optional<Value> lock() const;
  /// As for values, except that NaN is equal to itself; an object is known also when it has gone.
  bool operator==(const WeakValue& other) const noexcept;
  struct Hash {
    size_t operator()(const WeakValue& value) const noexcept;
  };

 private:
  Value plain_;
  Weak<Object> object_;
  Value::Kind kind_;
};

/// The cache without types. Plain values stay until they are forgotten, absent ones too.
class WeakTable {
 public:
  std::optional<Value> find(const Value& key);
  void put(const Value& key, const Value& value);
  void forget(const Value& key) { entries_.erase(key); }
  /// How many entries there are; some may be waiting to be tidied away.
  size_t count() const noexcept { return entries_.size(); }

 private:
  struct Entry {
    WeakValue value;
    uint64_t keptIn = 0;  // the generation in which the value was last kept
  };
  static void keep(Entry& entry, const Value& value);
  void tidy();

  std::unordered_map<WeakValue, Entry, WeakValue::Hash> entries_;
  size_t tidyAt_ = 32;
};

/// A cache of what T refers to: Ref<...>, Behavior, Table and the like.
template <class T>
class WeakCache {
 public:
  /// Empty when there is none.
  T find(const auto& key) {
    std::optional<Value> found = table_.find(Value(key));
    return found ? Parameter<T>::read(*found) : T();
  }
  void put(const auto& key, const T& object) { table_.put(Value(key), Value(object)); }
  void forget(const auto& key) { table_.forget(Value(key)); }
  /// Makes what isn't there.
  template <class F>
  T get(const auto& key, F&& make) {
    if (std::optional<Value> found = table_.find(Value(key))) return Parameter<T>::read(*found);
    T made = make();
    put(key, made);
    return made;
  }

 private:
  WeakTable table_;
};

}  // namespace talvo
