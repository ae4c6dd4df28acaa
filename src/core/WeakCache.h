#pragma once

// Caches that don't keep their objects alive. They serve objects that should be created once and
// then shared by everyone who uses them. Keys are plain values or objects; objects used as keys
// aren't kept alive either:
//
//   WeakCache<Ref<Catalog>> catalogs;
//   Ref<Catalog> catalog = catalogs.get(id, [&] { return make<Catalog>(id); });
//
// An object that was put in or found stays alive for at least one more generation (see
// core/Universe.h), so it isn't created again for the next caller. An object that has closed counts
// as missing.

#include <optional>
#include <unordered_map>

#include "core/Call.h"

namespace talvo {

/// Remembers a value without keeping it alive, if it is a table, a function or an object. (A
/// table's memory is only freed when the WeakValue is destroyed, but the table counts as gone as
/// soon as nobody else refers to it.)
class WeakValue {
 public:
  WeakValue(const Value& value);
  /// Returns the value; std::nullopt if it no longer exists.
  std::optional<Value> lock() const;
  /// Compares like `Value`, except that NaN equals NaN. An object remains equal to itself after it
  /// has gone.
  bool operator==(const WeakValue& other) const noexcept;
  struct Hash {
    size_t operator()(const WeakValue& value) const noexcept;
  };

 private:
  Value plain_;
  Weak<Object> object_;
  Value::Kind kind_;
};

/// The untyped cache that WeakCache is based on. Plain values, including absent ones, stay until
/// `forget` is called.
class WeakTable {
 public:
  std::optional<Value> find(const Value& key);
  void put(const Value& key, const Value& value);
  void forget(const Value& key) { entries_.erase(key); }
  /// The number of entries, including some whose values no longer exist.
  size_t count() const noexcept { return entries_.size(); }

 private:
  struct Entry {
    WeakValue value;
    uint64_t keptIn = 0;  // the last generation in which the value was kept alive
  };
  static void keep(Entry& entry, const Value& value);
  void tidy();

  std::unordered_map<WeakValue, Entry, WeakValue::Hash> entries_;
  size_t tidyAt_ = 32;
};

/// A cache of references of type T, such as Ref<...>, Behavior or Table.
template <class T>
class WeakCache {
 public:
  /// Returns the cached reference; an empty one if there is none.
  T find(const auto& key) {
    std::optional<Value> found = table_.find(Value(key));
    return found ? Parameter<T>::read(*found) : T();
  }
  void put(const auto& key, const T& object) { table_.put(Value(key), Value(object)); }
  void forget(const auto& key) { table_.forget(Value(key)); }
  /// Returns the cached reference. If there is none, calls `make`, and caches its result, even an
  /// empty reference.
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
