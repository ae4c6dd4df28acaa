#include "core/Table.h"

#include <algorithm>
#include <cmath>
#include <memory>
#include <stdexcept>

#include "core/Error.h"
#include "core/Universe.h"

namespace talvo {

namespace {

constexpr size_t kScanned = 32;  // a shorter row is searched linearly

/// Returns the index in a list that a key stands for, counted from 0. Returns a number beyond every
/// list if the key isn't a position.
size_t indexOf(const Value& key) noexcept {
  if (!key.isNumber()) return SIZE_MAX;
  double number = key.number();
  if (!(number >= 1 && number < 9e15)) return SIZE_MAX;
  auto index = static_cast<size_t>(number);
  return static_cast<double>(index) == number ? index - 1 : SIZE_MAX;
}

uint32_t toSize(size_t size) {
  constexpr size_t kMost = (1 << 29) - 1;
  if (size > kMost) throw std::length_error("A table is too large");
  return static_cast<uint32_t>(size);
}

}  // namespace

int TableStorage::compare(const Value& a, const Value& b) noexcept {
  if (a.kind() != b.kind()) return a.kind() < b.kind() ? -1 : 1;
  if (a.isText()) return compare(a, TextKey{b.head_, b.textUnchecked()});
  double x = a.isNumber() ? a.number() : a.boolean();
  double y = b.isNumber() ? b.number() : b.boolean();
  return x < y ? -1 : x > y;
}

int TableStorage::compare(const Value& a, const TextKey& b) noexcept {
  if (!a.isText()) return -1;
  // Compare the first six bytes of both texts, which are stored in the values themselves.
  uint64_t x = __builtin_bswap64(a.head_) << 16, y = __builtin_bswap64(b.head) << 16;
  if (x != y) return x < y ? -1 : 1;
  return a.textUnchecked().compare(b.text);
}

TableStorage::TableStorage() noexcept { ++Universe::current().tables_; }

TableStorage::~TableStorage() {
  if (Universe::exists()) --Universe::current().tables_;
  std::destroy_n(list_.first, list_.size);
  std::destroy_n(entries_.first, entries_.size);
  free(list_);
  free(entries_);
}

Ref<TableStorage> TableStorage::make(size_t listSize, size_t entries) {
  size_t behind = entries > 0 ? entries * sizeof(Entry) : listSize * sizeof(Value);
  void* memory = ::operator new(sizeof(TableStorage) + behind);
  auto result = Ref<TableStorage>::adopt(new (memory) TableStorage);
  result->hasRoomBehind_ = behind > 0;
  if (entries > 0) {
    result->entries_ = {static_cast<Entry*>(result->behind()), 0, toSize(entries)};
    if (listSize > 0) result->makeRoom(result->list_, listSize);
  } else if (listSize > 0) {
    result->list_ = {static_cast<Value*>(result->behind()), 0, toSize(listSize)};
  }
  return result;
}

template <class T>
void TableStorage::free(Row<T>& row) noexcept {
  if (!hasRoomBehind_ || row.first != behind()) ::operator delete(row.first);
}

template <class T>
void TableStorage::makeRoom(Row<T>& row, size_t room) {
  if (room <= row.room) return;
  uint32_t newRoom = toSize(std::max<size_t>({room, size_t{2} * row.size, 4}));
  auto* larger = static_cast<T*>(::operator new(newRoom * sizeof(T)));
  // Values can be moved by copying their bytes.
  if (row.size > 0) std::memcpy(static_cast<void*>(larger), row.first, row.size * sizeof(T));
  free(row);
  row.first = larger;
  row.room = newRoom;
}

template <class Key>
TableStorage::Entry* TableStorage::find(const Key& key) const noexcept {
  Entry* rest = entries_.first;
  if (entries_.size > kScanned) {
    rest += ordered_;
    Entry* found = std::lower_bound(
        entries_.first, rest, key,
        [](const Entry& entry, const Key& k) { return compare(entry.key, k) < 0; });
    if (found != rest && isEqual(found->key, key)) return found;
  }
  for (; rest != entries_.end(); ++rest)
    if (isEqual(rest->key, key)) return rest;
  return nullptr;
}

void TableStorage::replace(Value& old, Value value) noexcept {
  absent_ += value.isAbsent();
  absent_ -= old.isAbsent();
  old = std::move(value);
}

void TableStorage::set(Value key, Value value) {
  if (knowsOfNodes_) knowsOfNodes_ = false;
  size_t index = indexOf(key);
  if (index < list_.size) {
    replace(list_.first[index], std::move(value));
    measureList(index);
  } else if (index == list_.size) {
    if (!value.isAbsent()) append(std::move(value));
  } else {
    bool isLast =
        ordered_ == entries_.size && (ordered_ == 0 || compare(entries_.end()[-1].key, key) < 0);
    if (Entry* entry = isLast ? nullptr : find(key)) {
      replace(entry->value, std::move(value));
    } else if (!value.isAbsent()) {
      addEntry(std::move(key), std::move(value), isLast);
    }
  }
}

void TableStorage::append(Value value) {
  size_t index = list_.size;
  makeRoom(list_, index + 1);
  new (list_.end()) Value(std::move(value));
  ++list_.size;
  // The values under the next keys may be stored among the entries. Move them to the list.
  while (entries_.size > 0) {
    Entry* next = find(Value(list_.size + 1));
    if (!next || next->value.isAbsent()) break;
    makeRoom(list_, list_.size + 1);
    new (list_.end()) Value(std::move(next->value));
    ++list_.size;
    ++absent_;
  }
  measureList(index);
}

void TableStorage::splice(std::span<const Splice> changes) {
  if (changes.empty()) return;
  size_t added = 0;
  bool addsNodes = false;
  for (const Splice& change : changes) {
    added += change.added.size();
    addsNodes = addsNodes || std::ranges::any_of(change.added, Table::isOrHoldsNode);
  }
  // If the list contained no nodes before, only the added values had to be checked.
  knowsOfNodes_ = knowsOfNodes_ && !holdsNodes_;
  holdsNodes_ = addsNodes;
  makeRoom(list_, list_.size + added);
  // Values can be moved by copying their bytes.
  auto move = [](Value* to, const Value* from, size_t count) {
    if (count > 0) std::memmove(static_cast<void*>(to), from, count * sizeof(Value));
    return to + count;
  };
  // First move everything after the first change back to make room. Then move each part to its
  // final position.
  size_t old = changes.front().first;
  Value* to = list_.first + old;
  Value* const behindGap = list_.first + added;
  move(to + added, to, list_.size - old);
  for (const Splice& change : changes) {
    to = move(to, behindGap + old, change.first - old);
    old = change.first + change.removed;
    std::destroy(behindGap + change.first, behindGap + old);
    to = std::uninitialized_copy(change.added.begin(), change.added.end(), to);
  }
  to = move(to, behindGap + old, list_.size - old);
  length_ = list_.size = toSize(static_cast<size_t>(to - list_.first));
}

void TableStorage::measureList(size_t changed) noexcept {
  while (list_.size > 0 && list_.end()[-1].isAbsent()) {
    --list_.size;
    --absent_;
  }
  if (changed < length_) {
    if (changed >= list_.size || list_.first[changed].isAbsent()) length_ = toSize(changed);
  } else if (changed == length_) {
    while (length_ < list_.size && !list_.first[length_].isAbsent()) ++length_;
  }
}

void TableStorage::addEntry(Value key, Value value, bool isLast) {
  if (entries_.size == entries_.room) {
    dropAbsentEntries();
    makeRoom(entries_, entries_.size + entries_.size / 2 + 1);
  }
  new (entries_.end()) Entry{std::move(key), std::move(value)};
  ++entries_.size;
  if (isLast) {
    ++ordered_;
    return;
  }
  // Sorting costs more than a linear search among few unsorted entries, so wait until there are
  // enough.
  size_t outOfOrder = entries_.size - ordered_;
  if (outOfOrder > kScanned && outOfOrder * outOfOrder > 4 * size_t{entries_.size}) order();
}

void TableStorage::dropAbsentEntries() noexcept {
  Entry* kept = entries_.first;
  Entry* unordered = entries_.first + ordered_;
  for (Entry* entry = entries_.first; entry != entries_.end(); ++entry) {
    if (entry->value.isAbsent()) {
      --absent_;
      if (entry < unordered) --ordered_;
    } else {
      if (kept != entry) *kept = std::move(*entry);
      ++kept;
    }
  }
  std::destroy(kept, entries_.end());
  entries_.size = static_cast<uint32_t>(kept - entries_.first);
}

void TableStorage::order() {
  if (ordered_ == entries_.size) return;
  Entry* middle = entries_.first + ordered_;
  std::sort(middle, entries_.end(), isBefore);
  std::inplace_merge(entries_.first, middle, entries_.end(), isBefore);
  ordered_ = entries_.size;
}

void TableStorage::setListSize(size_t size) noexcept {
  list_.size = toSize(size);
  for (const Value& value : std::span(list_.first, list_.size)) absent_ += value.isAbsent();
  measureList(0);
}

void TableStorage::takeRecord(std::span<Value> keysAndValues) {
  std::memcpy(static_cast<void*>(entries_.first), keysAndValues.data(), keysAndValues.size_bytes());
  std::memset(static_cast<void*>(keysAndValues.data()), 0, keysAndValues.size_bytes());
  entries_.size = toSize(keysAndValues.size() / 2);
  for (const Entry& entry : std::span(entries_.first, entries_.size))
    absent_ += entry.value.isAbsent();
  const Entry* first = entries_.first;
  while (ordered_ < entries_.size &&
         (ordered_ == 0 || isBefore(first[ordered_ - 1], first[ordered_])))
    ++ordered_;
  bool isClear = entries_.size <= kScanned || ordered_ == entries_.size;
  for (Entry* entry = entries_.first + ordered_; entry != entries_.end(); ++entry)
    for (Entry* other = entries_.first; isClear && other != entry; ++other)
      isClear = other->key != entry->key;
  if (isClear) return;
  std::stable_sort(entries_.first, entries_.end(), isBefore);
  Entry* last = entries_.first;
  for (Entry* entry = last + 1; entry < entries_.end(); ++entry) {
    if (last->key == entry->key) {
      absent_ -= last->value.isAbsent();
    } else {
      ++last;
    }
    if (last != entry) *last = std::move(*entry);
  }
  std::destroy(last + 1, entries_.end());
  ordered_ = entries_.size = static_cast<uint32_t>(last + 1 - entries_.first);
}

bool TableStorage::holdsNodes() noexcept {
  if (!knowsOfNodes_) {
    knowsOfNodes_ = true;
    holdsNodes_ = std::any_of(list_.first, list_.end(), Table::isOrHoldsNode) ||
                  std::any_of(entries_.first, entries_.end(),
                              [](const Entry& entry) { return Table::isOrHoldsNode(entry.value); });
  }
  return holdsNodes_;
}

Table::Table(std::initializer_list<std::pair<Value, Value>> entries) : Table(0, entries.size()) {
  for (auto& [key, value] : entries) set(key, value);
}

Table Table::list(Args values) {
  Table result(values.size(), 0);
  TableStorage& storage = *result.storage_;
  std::uninitialized_copy(values.begin(), values.end(), storage.list_.first);
  storage.setListSize(values.size());
  return result;
}

Table Table::takeList(std::span<Value> values) {
  Table result(values.size(), 0);
  TableStorage& storage = *result.storage_;
  std::uninitialized_move(values.begin(), values.end(), storage.list_.first);
  storage.setListSize(values.size());
  return result;
}

Table Table::takeRecord(std::span<Value> keysAndValues) {
  Table result(0, keysAndValues.size() / 2);
  if (!keysAndValues.empty()) result.storage_->takeRecord(keysAndValues);
  return result;
}

Table Table::copy() const {
  const TableStorage& from = *storage_;
  Table result(from.list_.size, from.entries_.size);
  TableStorage& to = *result.storage_;
  std::uninitialized_copy(from.list_.first, from.list_.end(), to.list_.first);
  std::uninitialized_copy(from.entries_.first, from.entries_.end(), to.entries_.first);
  to.list_.size = from.list_.size;
  to.entries_.size = from.entries_.size;
  to.length_ = from.length_;
  to.ordered_ = from.ordered_;
  to.absent_ = from.absent_;
  return result;
}

bool Table::hasKeysOf(const Table& record) const {
  if (storage_->list_.size > 0 || record.storage_->list_.size > 0 || count() != record.count())
    return false;
  storage_->order();
  record.storage_->order();
  const auto& entries = storage_->entries_;
  const TableStorage::Entry* other = record.storage_->entries_.first;
  for (const TableStorage::Entry* entry = entries.first; entry != entries.end(); ++entry) {
    if (entry->value.isAbsent()) continue;
    while (other->value.isAbsent()) ++other;
    if (entry->key != other++->key) return false;
  }
  return true;
}

bool Table::isOrHoldsNode(const Value& value) noexcept {
  if (value.isObject()) return value.objectUnchecked()->isGraphNode();
  return value.isTable() && static_cast<TableStorage*>(value.counted())->holdsNodes();
}

const Value& Table::operator[](const Value& key) const noexcept {
  size_t index = indexOf(key);
  if (index < storage_->list_.size) return storage_->list_.first[index];
  auto* entry = storage_->find(key);
  return entry ? entry->value : Args::kAbsent;
}

const Value& Table::findLongKey(std::string_view key) const noexcept {
  auto* entry = storage_->find(TableStorage::TextKey{Value::headOfLongText(key), key});
  return entry ? entry->value : Args::kAbsent;
}

void Table::set(Value key, Value value) {
  if (key.isAbsent() || key.kind() > Value::Kind::text)
    throw Error("A table's keys are booleans, numbers and texts, not " +
                std::string(key.kindName()));
  if (key.isNumber()) {
    if (std::isnan(key.number())) throw Error("table index is NaN");
    if (key.number() == 0) key = 0;  // -0 and 0 are the same key
  }
  storage_->set(std::move(key), std::move(value));
}

void Table::reserve(size_t length, size_t others) {
  storage_->makeRoom(storage_->list_, length);
  storage_->makeRoom(storage_->entries_, others);
}

Table::Iterator Table::begin() const {
  storage_->order();
  return Iterator(storage_.get());
}

bool Table::Iterator::isListNext() const noexcept {
  return TableStorage::compare(Value(index_ + 1), storage_->entries_.first[entry_].key) < 0;
}

}  // namespace talvo
