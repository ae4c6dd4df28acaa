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

#include <memory>
#include <vector>

#include "core/Value.h"

namespace talvo {

class TableStorage final : public Object {
 public:
  std::string_view className() const noexcept override { return "table"; }

 private:
  friend class Table;
  struct Entry {
    Value key;
    Value value;
  };
  static int compare(const Value& a, const Value& b) noexcept;
  Entry* find(const Value& key) const noexcept;
  void set(Value key, Value value);
  void erase(Entry* entry);
  void order() const;

  std::vector<Value> list_;             // the values under 1 to n
  mutable std::vector<Entry> entries_;  // the others; the first ordered_ of them in order
  mutable size_t ordered_ = 0;
};

class Table {
 public:
  struct Entry {
    Value key;
    const Value& value;
  };
  class Iterator;

  Table() : storage_(make<TableStorage>()) {}
  Table(std::initializer_list<std::pair<Value, Value>> entries);
  /// A table with the values under 1 to n; an absent one leaves its place empty.
  static Table list(Args values);
  static Table list(std::initializer_list<Value> values) {
    return list(Args(values.begin(), values.size()));
  }

  /// Absent for a key that isn't there.
  const Value& operator[](const Value& key) const noexcept;
  /// Raises an Error for a key that a table can't hold (absent, NaN, a table, a function, an
  /// object).
  void set(Value key, Value value);
  /// Puts the value under length() + 1.
  void append(Value value) { set(static_cast<double>(length() + 1), std::move(value)); }
  /// Makes room for a list of so many values.
  void reserve(size_t length) { storage_->list_.reserve(length); }

  /// The largest n such that 1 to n are all there.
  size_t length() const noexcept { return storage_->list_.size(); }
  /// The values under 1 to length().
  Args items() const noexcept { return {storage_->list_.data(), storage_->list_.size()}; }
  /// How many keys there are.
  size_t count() const noexcept { return storage_->list_.size() + storage_->entries_.size(); }
  bool empty() const noexcept { return count() == 0; }

  /// A new table with the same keys and the very same values.
  Table copy() const;

  Iterator begin() const;
  Iterator end() const;

  /// Identity; LkTableUtils::deepEquals compares contents.
  bool operator==(const Table& other) const noexcept { return storage_ == other.storage_; }

 private:
  friend class Value;
  explicit Table(Ref<TableStorage> storage) noexcept : storage_(std::move(storage)) {}
  Ref<TableStorage> storage_;
};

class Table::Iterator {
 public:
  using value_type = Entry;
  using difference_type = std::ptrdiff_t;
  Entry operator*() const;
  Iterator& operator++();
  void operator++(int) { ++*this; }
  bool operator==(const Iterator& other) const noexcept {
    return item_ == other.item_ && entry_ == other.entry_;
  }

 private:
  friend class Table;
  Iterator(const TableStorage* storage, size_t item, size_t entry)
      : storage_(storage), item_(item), entry_(entry) {
    choose();
  }
  void choose() noexcept;

  const TableStorage* storage_;
  size_t item_;   // next in the list
  size_t entry_;  // next among the others
  bool takesItem_ = false;
};

inline Value::Value(const Table& table) noexcept : Value(Kind::table, table.storage_.get()) {}
inline Table Value::table() const {
  expect(Kind::table);
  return Table(Ref<TableStorage>(static_cast<TableStorage*>(objectUnchecked())));
}

}  // namespace talvo
