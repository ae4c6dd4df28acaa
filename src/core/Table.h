#pragma once

// Tables map keys to values. A key is a boolean, a number or a text; 1 and "1" are different keys.
// Storing an absent value removes the key. Copies of a Table refer to the same contents.
//
// A table is always iterated in the same order: first booleans, then numbers, then texts, each
// ascending. So what is stored, hashed, logged or sent doesn't depend on chance.
//
// Never change a table after handing it to other code. Make a copy, change the copy and hand that
// out.
//
//   Table album{{"title", "Norway"}, {"assets", Table::list({"a", "b"})}};
//   album["title"].text();
//   for (auto [key, value] : album) ...

#include <iterator>
#include <span>

#include "core/Value.h"

namespace talvo {

/// A change to a list: `removed` values, beginning at index `first`, are replaced by the values in
/// `added`.
struct Splice {
  size_t first;  // counted from 0, in the list before any change
  size_t removed;
  Args added;
};

/// The contents of a table. Most tables are small records or lists that are created in one step;
/// their contents are one block of memory.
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

  static Ref<TableStorage> make(size_t listSize, size_t entries);
  TableStorage() noexcept;
  ~TableStorage() override;
  void unreferenced() noexcept override { takeDown(this); }

  /// A key that is too long for a Value without an allocation. Used to look it up without making a
  /// Value.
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

  size_t count() const noexcept { return list_.size + entries_.size - absent_; }
  template <class Key>
  Entry* find(const Key& key) const noexcept;
  void set(Value key, Value value);
  void replace(Value& old, Value value) noexcept;
  void append(Value value);
  void splice(std::span<const Splice> changes);
  void addEntry(Value key, Value value, bool isLast);
  void order();
  void setListSize(size_t size) noexcept;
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
  // Removing a value leaves an absent value in its place until that place is needed.
  Row<Value> list_;     // the values under the keys 1 to n
  Row<Entry> entries_;  // all others; the first `ordered_` of them are sorted
  uint32_t ordered_ : 29 = 0;
  uint32_t hasRoomBehind_ : 1 = false;  // one of the rows is stored directly after this object
  uint32_t knowsOfNodes_ : 1 = false;   // `holdsNodes_` is up to date
  uint32_t holdsNodes_ : 1 = false;     // see `isOrHoldsNode`
  uint32_t absent_ = 0;                 // how many removed values still have a place, in both rows
};

class Table {
 public:
  struct Entry {
    Value key;
    const Value& value;
  };
  class Iterator;

  Table() : Table(0, 0) {}
  /// Makes another reference to a table's contents.
  explicit Table(Ref<TableStorage> storage) noexcept : storage_(std::move(storage)) {}
  Table(std::initializer_list<std::pair<Value, Value>> entries);
  /// Returns a table with the values under the keys 1 to n. An absent value leaves its key empty.
  static Table list(Args values);
  static Table list(std::initializer_list<Value> values) {
    return list(Args(values.begin(), values.size()));
  }
  /// Returns a table with the values under the keys 1 to n. The values are moved out of the span,
  /// not copied.
  static Table takeList(std::span<Value> values);
  /// Returns a table made from alternating text keys and values, which are moved out of the span.
  /// If a key occurs twice, the last value is used.
  static Table takeRecord(std::span<Value> keysAndValues);

  /// Returns the value under a key; an absent value if there is none.
  const Value& operator[](const Value& key) const noexcept;
  template <std::convertible_to<std::string_view> T>
  const Value& operator[](const T& key) const noexcept {
    std::string_view text = key;
    return text.size() <= Value::kInside ? (*this)[Value(text)] : findLongKey(text);
  }
  /// Stores a value under a key. Raises an Error if the key is absent, NaN, a table, a function or
  /// an object. While the table is being iterated, values may be replaced or removed, but no keys
  /// may be added.
  void set(Value key, Value value);
  /// Adds a value at the end of the list, under the key length() + 1.
  void append(Value value) { set(length() + 1, std::move(value)); }
  /// Applies several changes to a list, in one pass. The table must have no other keys than 1 to
  /// length(). The changes must be ordered by position and not overlap, and the added values must
  /// not be absent.
  void splice(std::span<const Splice> changes) { storage_->splice(changes); }
  /// Reserves memory for a list of `length` values and for `others` other keys.
  void reserve(size_t length, size_t others = 0);

  /// The length of the list in this table: the largest n for which all keys from 1 to n exist.
  size_t length() const noexcept { return storage_->length_; }
  /// The values under the keys 1 to length().
  Args items() const noexcept { return {storage_->list_.first, storage_->length_}; }
  /// The number of keys.
  size_t count() const noexcept { return storage_->count(); }
  bool empty() const noexcept { return count() == 0; }

  // Most records of a list have the same keys. These functions copy such records quickly.

  /// Whether both tables have the same keys, and no list.
  bool hasKeysOf(const Table& record) const;
  /// Returns a new table with the same keys as this one, which must have no list. Calls `next` for
  /// each value, in the order of the keys. It must not return absent values.
  template <class F>
  Table withValuesFrom(F next) const;

  /// Returns whether a value is a node of the reactive graph, or a table that contains one at any
  /// depth. Remembers the result for each table until the table changes.
  static bool isOrHoldsNode(const Value& value) noexcept;

  /// Returns a new table with the same keys and values. Tables inside it are shared, not copied.
  Table copy() const;

  Iterator begin() const;
  std::default_sentinel_t end() const noexcept { return {}; }

  /// Whether both refer to the same table. To compare contents, use LkTableUtils::deepEquals.
  bool operator==(const Table& other) const noexcept { return storage_ == other.storage_; }

 private:
  friend class Value;
  Table(size_t listSize, size_t entries) : storage_(TableStorage::make(listSize, entries)) {}
  const Value& findLongKey(std::string_view key) const noexcept;
  Ref<TableStorage> storage_;
};

class Table::Iterator {
 public:
  using value_type = Entry;
  using difference_type = std::ptrdiff_t;
  Entry operator*() const {
    if (inList_) return {Value(index_ + 1), storage_->list_.first[index_]};
    const TableStorage::Entry& entry = storage_->entries_.first[entry_];
    return {entry.key, entry.value};
  }
  Iterator& operator++() {
    ++(inList_ ? index_ : entry_);
    choose();
    return *this;
  }
  void operator++(int) { ++*this; }
  bool operator==(std::default_sentinel_t) const noexcept {
    return index_ >= storage_->list_.size && entry_ >= storage_->entries_.size;
  }

 private:
  friend class Table;
  explicit Iterator(const TableStorage* storage) noexcept : storage_(storage) { choose(); }

  /// Skips removed values, and chooses the row that has the next key.
  void choose() noexcept {
    const auto& list = storage_->list_;
    const auto& entries = storage_->entries_;
    while (index_ < list.size && list.first[index_].isAbsent()) ++index_;
    while (entry_ < entries.size && entries.first[entry_].value.isAbsent()) ++entry_;
    inList_ = index_ < list.size && (entry_ >= entries.size || isListNext());
  }
  bool isListNext() const noexcept;

  const TableStorage* storage_;
  uint32_t index_ = 0;
  uint32_t entry_ = 0;
  bool inList_ = false;
};

template <class F>
Table Table::withValuesFrom(F next) const {
  Table result(0, count());
  storage_->order();
  const auto& entries = storage_->entries_;
  for (const TableStorage::Entry* entry = entries.first; entry != entries.end(); ++entry)
    if (!entry->value.isAbsent()) result.storage_->addEntry(entry->key, next(), /*isLast=*/true);
  return result;
}

inline Value::Value(const Table& table) noexcept : Value(Kind::table, table.storage_.get()) {}
inline Table Value::table() const {
  expect(Kind::table);
  return Table(Ref<TableStorage>(static_cast<TableStorage*>(counted())));
}
inline Table Value::tableOrEmpty() const { return isTable() ? table() : Table(); }

}  // namespace talvo
