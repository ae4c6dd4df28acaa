#pragma once

// The answer to a query on an index: rows, packed into one block of memory that threads share and
// nobody changes. So an answer costs nothing to copy, and fields are read directly from the block.
//
//   for (auto [docId, ratio] : rows.as<std::string_view, double>()) show(docId, ratio);
//   int64_t count = rows[0].integer(0);
//
// Reading never fails. A row or a column that doesn't exist is NULL. A field of another type than
// the requested one reads as an empty text, 0, or std::nullopt. A text is valid as long as somebody
// holds the answer, or a row of it.

#include <cstring>
#include <optional>
#include <tuple>

#include "core/Call.h"
#include "core/PlainValues.h"

namespace talvo {

class HxSQLiteStatement;

/// What a live query adds to an answer.
struct RowsNotes {
  /// Whether documents have changed that aren't in these rows yet. Always false without
  /// LiveOptions::outOfDateNotice.
  bool isOutOfDate = false;
  /// The SQL that was answered, if the client passed the SQL as a behaviour; otherwise empty.
  std::string sql = {};
  /// All arguments that were answered, if the client passed at least one of them as a behaviour;
  /// otherwise empty.
  Values arguments = {};
};

/// The memory that all copies of an answer share.
class RowsStorage final : public Object {
 public:
  RowsStorage(SharedBytes block, RowsNotes notes);
  std::string_view className() const noexcept override { return "Rows"; }
  std::string toText() const override;

 private:
  friend class Row;
  friend class Rows;
  SharedBytes block_;
  const RowsNotes notes_;
  const char* starts_ = nullptr;  // where each row begins
  size_t size_ = 0;
  size_t columns_ = 0;
  size_t digest_ = 0;
};

class Row {
 public:
  /// The number of columns.
  size_t size() const noexcept { return begin_ ? storage_->columns_ : 0; }

  bool isNull(size_t column) const noexcept { return cell(column).kind == Kind::null; }
  std::string_view text(size_t column) const noexcept { return as<std::string_view>(column); }
  double number(size_t column) const noexcept { return as<double>(column); }
  int64_t integer(size_t column) const noexcept { return as<int64_t>(column); }
  /// The field as a Value; absent for NULL.
  Value value(size_t column) const;

  /// The field as any of the types above, another number type, or a std::optional of these. As a
  /// bool, any number but 0 is true, because SQLite has no booleans. A number with a fraction isn't
  /// rounded to an integer: it counts as a field of another type.
  template <class T>
  T as(size_t column) const noexcept {
    if constexpr (requires(T optional) { optional.has_value(); }) {
      return find<typename T::value_type>(column);
    } else {
      return find<T>(column).value_or(T());
    }
  }

 private:
  friend class Rows;
  friend class RowsPacker;
  friend class RowsStorage;
  // A cell has 32 bits: two for the kind, the others for a small whole number, or for the position
  // of the value within the row. A text is stored behind its length.
  enum class Kind : uint8_t { null, whole, number, text };
  static constexpr int kPayloadBits = 30;
  struct Cell {
    Kind kind;
    int32_t payload;
  };

  Row(Ref<RowsStorage> storage, const char* begin) noexcept
      : storage_(std::move(storage)), begin_(begin) {}
  template <class T>
  static T load(const char* from) noexcept {
    T value;
    std::memcpy(&value, from, sizeof value);
    return value;
  }
  Cell cell(size_t column) const noexcept {
    if (column >= size()) return {Kind::null, 0};
    auto bits = load<uint32_t>(begin_ + column * sizeof(uint32_t));
    return {static_cast<Kind>(bits >> kPayloadBits), static_cast<int32_t>(bits << 2) >> 2};
  }
  template <class T>
  std::optional<T> find(size_t column) const noexcept;

  Ref<RowsStorage> storage_;
  const char* begin_;  // null for a row that doesn't exist
};

class Rows {
 public:
  template <class T>
  class Iterator;
  template <class T>
  class Range;

  /// An answer without rows.
  Rows() : Rows(SharedBytes()) {}
  /// Steps through the statement and packs its rows.
  static Rows of(HxSQLiteStatement& statement);
  /// Reads an answer from a block that another thread has packed.
  explicit Rows(SharedBytes block);

  size_t size() const noexcept { return storage_->size_; }
  bool empty() const noexcept { return size() == 0; }
  Row operator[](size_t row) const noexcept;
  /// The packed bytes of an existing row. Equal rows of one query have equal bytes.
  std::string_view bytes(size_t row) const noexcept;
  Iterator<Row> begin() const noexcept;
  Iterator<Row> end() const noexcept;
  /// The rows as tuples of these types (see Row::as), which stand for the first columns. Raises an
  /// Error if there are fewer columns.
  template <class... T>
  Range<std::tuple<T...>> as() const;

  const RowsNotes& notes() const noexcept { return storage_->notes_; }
  /// Returns the same rows with other notes.
  Rows with(RowsNotes notes) const;
  /// Whether rows and notes are equal. This compares digests of the rows, not the rows themselves.
  bool operator==(const Rows& other) const noexcept;

  const SharedBytes& block() const noexcept { return storage_->block_; }
  /// A hash of the rows. Answers with different rows have the same digest only once in 2^64 times.
  size_t digest() const noexcept { return storage_->digest_; }
  /// Converts the answer to a Value, for behaviours and promises.
  operator Value() const noexcept { return storage_; }

 private:
  friend struct Parameter<Rows>;
  explicit Rows(Ref<RowsStorage> storage) noexcept : storage_(std::move(storage)) {}
  void checkColumns(size_t count) const;

  Ref<RowsStorage> storage_;
};

template <>
struct Parameter<Rows> {
  static constexpr std::string_view name = "rows";
  static bool fits(const Value& value) { return value.as<RowsStorage>() != nullptr; }
  static Rows read(const Value& value) { return Rows(Ref(value.as<RowsStorage>())); }
};

// The definitions below are in this header only so that they can be inlined.

template <class T>
std::optional<T> Row::find(size_t column) const noexcept {
  Cell cell = this->cell(column);
  if constexpr (std::same_as<T, std::string_view>) {
    if (cell.kind != Kind::text) return std::nullopt;
    const char* text = begin_ + cell.payload;
    return std::string_view(text + sizeof(uint32_t), load<uint32_t>(text));
  } else {
    static_assert(std::is_arithmetic_v<T>, "a column holds a number, a text or NULL");
    if (cell.kind != Kind::whole && cell.kind != Kind::number) return std::nullopt;
    Value number = cell.kind == Kind::whole ? cell.payload : load<double>(begin_ + cell.payload);
    if constexpr (std::same_as<T, bool>) return number != 0;
    if (!Parameter<T>::fits(number)) return std::nullopt;
    return Parameter<T>::read(number);
  }
}

inline Row Rows::operator[](size_t row) const noexcept {
  if (row >= size()) return {storage_, nullptr};
  auto start = Row::load<uint32_t>(storage_->starts_ + row * sizeof(uint32_t));
  return {storage_, storage_->block_.view().data() + start};
}

inline std::string_view Rows::bytes(size_t row) const noexcept {
  const char* block = storage_->block_.view().data();
  auto startOf = [&](size_t index) {
    return index < size()
               ? block + Row::load<uint32_t>(storage_->starts_ + index * sizeof(uint32_t))
               : storage_->starts_;
  };
  return {startOf(row), startOf(row + 1)};
}

template <class T>
class Rows::Iterator {
 public:
  using value_type = T;
  using difference_type = std::ptrdiff_t;
  Iterator(const Rows& rows, size_t index) noexcept : rows_(&rows), index_(index) {}

  T operator*() const noexcept {
    Row row = (*rows_)[index_];
    if constexpr (std::same_as<T, Row>) {
      return row;
    } else {
      return [&]<size_t... I>(std::index_sequence<I...>) {
        return T(row.as<std::tuple_element_t<I, T>>(I)...);
      }
      (std::make_index_sequence<std::tuple_size_v<T>>());
    }
  }
  Iterator& operator++() noexcept {
    ++index_;
    return *this;
  }
  Iterator operator++(int) noexcept { return {*rows_, index_++}; }
  bool operator==(const Iterator& other) const noexcept { return index_ == other.index_; }

 private:
  const Rows* rows_;
  size_t index_;
};

/// A range over the rows. It holds the rows, because the caller may not.
template <class T>
class Rows::Range {
 public:
  explicit Range(const Rows& rows) : rows_(rows) {}
  Iterator<T> begin() const noexcept { return {rows_, 0}; }
  Iterator<T> end() const noexcept { return {rows_, rows_.size()}; }

 private:
  Rows rows_;
};

inline Rows::Iterator<Row> Rows::begin() const noexcept { return {*this, 0}; }
inline Rows::Iterator<Row> Rows::end() const noexcept { return {*this, size()}; }
template <class... T>
Rows::Range<std::tuple<T...>> Rows::as() const {
  checkColumns(sizeof...(T));
  return Range<std::tuple<T...>>(*this);
}

}  // namespace talvo
