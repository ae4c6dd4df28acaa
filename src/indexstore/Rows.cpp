/*
 * Packs the result of an SQLite statement into one block, and finds the parts of such a block
 * again. RowsPacker appends each row's cells and values and ends with a trailer, which the
 * constructor of RowsStorage reads backwards from the end, so the two must change together. The
 * block holds positions instead of pointers, because it can move while it grows. Equality rests on
 * the digest in the trailer and on the notes.
 */
#include "indexstore/Rows.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "platform/HxSQLiteDatabase.h"

namespace talvo {

// The layout of the block: all rows, then the position of each row, the number of rows, the number
// of columns, and a hash of all that.

namespace {
/// Memory that grows in place if possible. The system can do that for hundreds of megabytes.
class GrowingBlock {
 public:
  GrowingBlock() = default;
  GrowingBlock(const GrowingBlock&) = delete;
  ~GrowingBlock() { std::free(data_); }

  char* data() noexcept { return data_; }
  size_t size() const noexcept { return size_; }
  /// Adds `count` bytes and returns their address.
  char* add(size_t count) {
    // With 100 bytes of room, 90 used and 20 more needed, the block grows to 200, not 110, so
    // reallocations stay rare. Addresses returned earlier may be invalid afterwards.
    if (size_ + count > room_) resize(std::max(2 * room_, size_ + count));
    return data_ + std::exchange(size_, size_ + count);
  }
  void append(const void* bytes, size_t count) {
    char* target = add(count);
    if (count > 0) std::memcpy(target, bytes, count);
  }
  template <class T>
  void put(T value) {
    append(&value, sizeof value);
  }
  SharedBytes share() {
    // Shrinking comes first, because it may move the block and the view needs the final address.
    // Then the pointer is taken out of this object, so that the destructor doesn't free what the
    // shared pointer now owns.
    resize(size_);
    std::string_view view(data_, size_);
    return {view, std::shared_ptr<const void>(std::exchange(data_, nullptr), &std::free)};
  }

 private:
  void resize(size_t room) {
    auto* data = static_cast<char*>(std::realloc(data_, room));
    if (!data) throw std::bad_alloc();
    data_ = data;
    room_ = room;
  }
  char* data_ = nullptr;
  size_t size_ = 0;
  size_t room_ = 0;
};

}  // namespace

/// Packs rows as SQLite steps through them.
class RowsPacker {
 public:
  explicit RowsPacker(HxSQLiteStatement& statement)
      : statement_(statement), columns_(static_cast<uint32_t>(statement.columns())) {}

  SharedBytes pack() {
    while (statement_.step()) addRow();
    if (starts_.empty()) return {};
    auto size = static_cast<uint32_t>(starts_.size());
    block_.append(starts_.data(), starts_.size() * sizeof(uint32_t));
    block_.put(size);
    block_.put(columns_);
    // The hash is computed before its own bytes are appended, so it covers the rows, their
    // positions and both counts.
    block_.put(std::hash<std::string_view>()({block_.data(), block_.size()}));
    return block_.share();
  }

 private:
  void addRow() {
    row_ = block_.size();
    if (row_ > std::numeric_limits<uint32_t>::max()) throw Error("The answer is too large");
    starts_.push_back(static_cast<uint32_t>(row_));
    block_.add(columns_ * sizeof(uint32_t));
    for (uint32_t column = 0; column < columns_; column++) {
      uint32_t cell = addField(static_cast<int>(column));
      // The address is computed again for each cell, because addField may have moved the block.
      std::memcpy(block_.data() + row_ + column * sizeof cell, &cell, sizeof cell);
    }
  }
  uint32_t addField(int column) {
    switch (statement_.kind(column)) {
      case Value::Kind::absent:
        return cell(Row::Kind::null, 0);
      case Value::Kind::number:
        return addNumber(statement_.number(column));
      default: {
        std::string_view text = statement_.text(column);
        // This must come before the appends, since the cell holds the position where the length
        // will begin.
        uint32_t packed = cellAtEnd(Row::Kind::text);
        block_.put(static_cast<uint32_t>(text.size()));
        block_.append(text.data(), text.size());
        return packed;
      }
    }
  }
  uint32_t addNumber(double number) {
    // The payload is read back with its sign, which leaves 29 bits for the size: 536870911 fits
    // into the cell, while 536870912, 1.5 and NaN are stored behind the cells as a double. 1 and
    // 1.0 give the same cell.
    constexpr int32_t kLimit = 1 << (Row::kPayloadBits - 1);
    bool isSmall = std::abs(number) < kLimit && std::trunc(number) == number;
    if (isSmall) return cell(Row::Kind::whole, static_cast<int32_t>(number));
    uint32_t packed = cellAtEnd(Row::Kind::number);
    block_.put(number);
    return packed;
  }

  static uint32_t cell(Row::Kind kind, int32_t payload) {
    constexpr uint32_t kPayloadMask = (1U << Row::kPayloadBits) - 1;
    return static_cast<uint32_t>(kind) << Row::kPayloadBits |
           (static_cast<uint32_t>(payload) & kPayloadMask);
  }
  /// Returns the cell of a value that will be appended next.
  uint32_t cellAtEnd(Row::Kind kind) const {
    size_t position = block_.size() - row_;
    // Positions also have 29 bits, or they would be read as negative: a value must begin less than
    // 512 MiB after the start of its row.
    if (position >> (Row::kPayloadBits - 1)) throw Error("A row of the answer is too large");
    return cell(kind, static_cast<int32_t>(position));
  }

  HxSQLiteStatement& statement_;
  const uint32_t columns_;
  GrowingBlock block_;
  std::vector<uint32_t> starts_;
  size_t row_ = 0;
};

Rows Rows::of(HxSQLiteStatement& statement) { return Rows(RowsPacker(statement).pack()); }

Rows::Rows(SharedBytes block) : storage_(make<RowsStorage>(std::move(block), RowsNotes())) {}

RowsStorage::RowsStorage(SharedBytes block, RowsNotes notes)
    : block_(std::move(block)), notes_(std::move(notes)) {
  std::string_view view = block_.view();
  if (view.empty()) return;
  // With two rows and a size_t of 8 bytes, the last 24 bytes are two positions, two counts and the
  // digest. Texts of any length precede them, so they may be unaligned and are read with load.
  const char* digest = view.data() + view.size() - sizeof digest_;
  digest_ = Row::load<size_t>(digest);
  const char* counts = digest - 2 * sizeof(uint32_t);
  size_ = Row::load<uint32_t>(counts);
  columns_ = Row::load<uint32_t>(counts + sizeof(uint32_t));
  starts_ = counts - size_ * sizeof(uint32_t);
}

std::string RowsStorage::toText() const { return std::to_string(size_) + " rows"; }

Rows Rows::with(RowsNotes notes) const {
  return Rows(make<RowsStorage>(block(), std::move(notes)));
}

bool Rows::operator==(const Rows& other) const noexcept {
  const RowsNotes& mine = notes();
  const RowsNotes& theirs = other.notes();
  return digest() == other.digest() && mine.isOutOfDate == theirs.isOutOfDate &&
         mine.sql == theirs.sql && std::ranges::equal(mine.arguments, theirs.arguments);
}

void Rows::checkColumns(size_t count) const {
  // An answer without rows is an empty block and has no column count, so any number of types
  // passes.
  if (!empty() && count > storage_->columns_)
    throw Error("The answer has " + std::to_string(storage_->columns_) + " columns, not " +
                std::to_string(count));
}

Value Row::value(size_t column) const {
  if (cell(column).kind == Kind::text) return text(column);
  return as<std::optional<double>>(column);
}

}  // namespace talvo
