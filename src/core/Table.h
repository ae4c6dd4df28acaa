#pragma once

// Tables: keys to values, shared by reference. Keys are booleans, numbers and texts; 1 and "1" are
// two keys. Storing an absent value removes the key.
//
// A table iterates in one fixed order: booleans, then numbers, then texts, each ascending. So what
// is stored, hashed, logged or sent never depends on chance.
//
// Once handed out, a table isn't changed any more: copy it, change the copy, hand that out.
//
//   Table album{{"title", "Norway"}, {"assets", Table::list({"a", "b"})}};
//   album["title"].text();
//   for (auto [key, value] : album) ...

#include <iterator>
#include <span>

#include "core/Value.h"

namespace talvo {

/// A change of a list: values that go, and others that come in their place.
struct Splice {
  size_t first;  // counted from 0, in the list as it was
  size_t removed;
  Args added;
};

/// What a table holds. Most tables are small records or lists made in one go: then all of it is one
/// piece of memory.
class TableStorage final : public Counted {
 public:
  void operator delete(void* memory) { ::operator delete(memory); }

 private:
  friend class Table;
  struct Entry {
    Value key;
    Value value;
  };
  template <class T>
  struct Row {
    T* first = nullptr;
    uint32_t size = 0;
    uint32_t room = 0;
    T* end() const noexcept { return first + size; }
  };

  static Ref<TableStorage> make(size_t places, size_t entries);
  TableStorage() noexcept;
  ~TableStorage() override;
  void unreferenced() noexcept override { takeDown(this); }

  /// A text that is too long to become a value only to be looked up.
  struct TextKey {
    uint64_t head;
    std::string_view text;
  };
  static int compare(const Value& a, const Value& b) noexcept;
  static int compare(const Value& a, const TextKey& b) noexcept;
  static bool isEqual(const Value& a, const Value& b) noexcept { return a == b; }
  static bool isEqual(const Value& a, const TextKey& b) noexcept {
    return a.head_ == b.head && a.textUnchecked() == b.text;
  }
  static bool isBefore(const Entry& a, const Entry& b) noexcept {
    return compare(a.key, b.key) < 0;
  }

  size_t count() const noexcept { return places_.size + entries_.size - absent_; }
  template <class Key>
  Entry* find(const Key& key) const noexcept;
  void set(Value key, Value value);
  void replace(Value& old, Value value) noexcept;
  void append(Value value);
  void splice(std::span<const Splice> changes);
  void addEntry(Value key, Value value, bool isLast);
  void order();
  void tookList(size_t size) noexcept;
  void takeRecord(std::span<Value> keysAndValues);
  void measureList(size_t changed) noexcept;
  void dropAbsentEntries() noexcept;

  bool holdsNodes() noexcept;

  void* behind() noexcept { return this + 1; }
  template <class T>
  void makeRoom(Row<T>& row, size_t room);
  template <class T>
  void free(Row<T>& row) noexcept;

  uint32_t length_ = 0;
  // Where a value was removed, an absent one stays until its place is needed.
  Row<Value> places_;   // the values under 1 to n
  Row<Entry> entries_;  // all others; the first ordered_ of them in order
  uint32_t ordered_ : 29 = 0;
  uint32_t hasRoomBehind_ : 1 = false;  // one of the rows lies behind this object
  uint32_t knowsOfNodes_ : 1 = false;   // since it was last changed
  uint32_t holdsNodes_ : 1 = false;     // then
  uint32_t absent_ = 0;                 // in both rows
};

class Table {
 public:
  struct Entry {
    Value key;
    const Value& value;
  };
  class Iterator;

  Table() : Table(0, 0) {}
  /// The table that a storage belongs to.
  explicit Table(Ref<TableStorage> storage) noexcept : storage_(std::move(storage)) {}
  Table(std::initializer_list<std::pair<Value, Value>> entries);
  /// A table with the values under 1 to n; an absent one leaves its place empty.
  static Table list(Args values);
  static Table list(std::initializer_list<Value> values) {
    return list(Args(values.begin(), values.size()));
  }
  /// The same, but takes the values from where they are.
  static Table takeList(std::span<Value> values);
  /// Takes texts, each followed by the value that it is the key of. Where a key comes twice, the
  /// last one counts.
  static Table takeRecord(std::span<Value> keysAndValues);

  /// Absent for a key that isn't there.
  const Value& operator[](const Value& key) const noexcept;
  template <std::convertible_to<std::string_view> T>
  const Value& operator[](const T& key) const noexcept {
    std::string_view text = key;
    return text.size() <= Value::kInside ? (*this)[Value(text)] : findLongKey(text);
  }
  /// Raises an Error for a key that a table can't hold (absent, NaN, a table, a function, an
  /// object). While a table is iterated, values may be replaced and removed, but no keys added.
  void set(Value key, Value value);
  /// Puts the value under length() + 1.
  void append(Value value) { set(length() + 1, std::move(value)); }
  /// Carries out changes of a list, given in their order. However many they are, that only moves
  /// the other values. None that comes may be absent.
  void splice(std::span<const Splice> changes) { storage_->splice(changes); }
  /// Makes room for a list of so many values and for so many other keys.
  void reserve(size_t length, size_t others = 0);

  /// The largest n such that 1 to n are all there.
  size_t length() const noexcept { return storage_->length_; }
  /// The values under 1 to length().
  Args items() const noexcept { return {storage_->places_.first, storage_->length_}; }
  /// How many keys there are.
  size_t count() const noexcept { return storage_->count(); }
  bool empty() const noexcept { return count() == 0; }

  /// Whether a value is a node of the reactive graph, or a table with nodes in it, at any depth.
  /// Each table is searched only once.
  static bool isOrHoldsNode(const Value& value) noexcept;

  /// A new table with the same keys and the very same values.
  Table copy() const;

  Iterator begin() const;
  std::default_sentinel_t end() const noexcept { return {}; }

  /// Identity; LkTableUtils::deepEquals compares contents.
  bool operator==(const Table& other) const noexcept { return storage_ == other.storage_; }

 private:
  friend class Value;
  Table(size_t places, size_t entries) : storage_(TableStorage::make(places, entries)) {}
  const Value& findLongKey(std::string_view key) const noexcept;
  Ref<TableStorage> storage_;
};

class Table::Iterator {
 public:
  using value_type = Entry;
  using difference_type = std::ptrdiff_t;
  Entry operator*() const {
    if (atPlace_) return {Value(place_ + 1), storage_->places_.first[place_]};
    const TableStorage::Entry& entry = storage_->entries_.first[entry_];
    return {entry.key, entry.value};
  }
  Iterator& operator++() {
    ++(atPlace_ ? place_ : entry_);
    choose();
    return *this;
  }
  void operator++(int) { ++*this; }
  bool operator==(std::default_sentinel_t) const noexcept {
    return place_ >= storage_->places_.size && entry_ >= storage_->entries_.size;
  }

 private:
  friend class Table;
  explicit Iterator(const TableStorage* storage) noexcept : storage_(storage) { choose(); }

  /// Passes over what was removed, and decides which row comes next.
  void choose() noexcept {
    const auto& places = storage_->places_;
    const auto& entries = storage_->entries_;
    while (place_ < places.size && places.first[place_].isAbsent()) ++place_;
    while (entry_ < entries.size && entries.first[entry_].value.isAbsent()) ++entry_;
    atPlace_ = place_ < places.size && (entry_ >= entries.size || isPlaceFirst());
  }
  bool isPlaceFirst() const noexcept;

  const TableStorage* storage_;
  uint32_t place_ = 0;
  uint32_t entry_ = 0;
  bool atPlace_ = false;
};

inline Value::Value(const Table& table) noexcept : Value(Kind::table, table.storage_.get()) {}
inline Table Value::table() const {
  expect(Kind::table);
  return Table(Ref<TableStorage>(static_cast<TableStorage*>(counted())));
}
inline Table Value::tableOrEmpty() const { return isTable() ? table() : Table(); }

}  // namespace talvo
