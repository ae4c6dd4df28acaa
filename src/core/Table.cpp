#include "core/Table.h"

#include <algorithm>
#include <cmath>

#include "core/Error.h"

namespace talvo {

namespace {

constexpr size_t kScanned = 8;  // so few entries are faster looked through than searched

/// The place in the list that a key names, from 0; or a number past every list.
size_t placeOf(const Value& key) noexcept {
  if (!key.isNumber()) return SIZE_MAX;
  double number = key.number();
  if (!(number >= 1 && number < 9e15)) return SIZE_MAX;
  auto place = static_cast<size_t>(number);
  return static_cast<double>(place) == number ? place - 1 : SIZE_MAX;
}

}  // namespace

int TableStorage::compare(const Value& a, const Value& b) noexcept {
  if (a.kind() != b.kind()) return a.kind() < b.kind() ? -1 : 1;
  if (a.isText()) return a.textUnchecked().compare(b.textUnchecked());
  double x = a.isNumber() ? a.number() : a.payload_;
  double y = b.isNumber() ? b.number() : b.payload_;
  return x < y ? -1 : x > y;
}

void TableStorage::order() const {
  if (ordered_ == entries_.size()) return;
  auto less = [](const Entry& a, const Entry& b) { return compare(a.key, b.key) < 0; };
  auto middle = entries_.begin() + static_cast<std::ptrdiff_t>(ordered_);
  std::sort(middle, entries_.end(), less);
  std::inplace_merge(entries_.begin(), middle, entries_.end(), less);
  ordered_ = entries_.size();
}

TableStorage::Entry* TableStorage::find(const Value& key) const noexcept {
  auto scan = [&](size_t from) -> Entry* {
    for (size_t i = from; i < entries_.size(); i++)
      if (entries_[i].key == key) return &entries_[i];
    return nullptr;
  };
  if (entries_.size() <= kScanned) return scan(0);
  auto end = entries_.begin() + static_cast<std::ptrdiff_t>(ordered_);
  auto found = std::lower_bound(entries_.begin(), end, key, [](const Entry& entry, const Value& k) {
    return compare(entry.key, k) < 0;
  });
  if (found != end && found->key == key) return &*found;
  return scan(ordered_);
}

Table::Table(std::initializer_list<std::pair<Value, Value>> entries) : Table() {
  storage_->entries_.reserve(entries.size());
  for (auto& [key, value] : entries) set(key, value);
}

Table Table::list(Args values) {
  Table result;
  result.reserve(values.size());
  for (size_t i = 0; i < values.size(); i++) result.set(i + 1, values[i]);
  return result;
}

const Value& Table::operator[](const Value& key) const noexcept {
  size_t place = placeOf(key);
  if (place < length()) return storage_->list_[place];
  auto* entry = storage_->find(key);
  return entry ? entry->value : Args::kAbsent;
}

void TableStorage::set(Value key, Value value) {
  size_t place = placeOf(key);
  if (place < list_.size()) {
    if (!value.isAbsent()) {
      list_[place] = std::move(value);
      return;
    }
    // What lies behind the hole is no longer part of the list.
    for (size_t i = place + 1; i < list_.size(); i++)
      entries_.push_back({Value(i + 1), std::move(list_[i])});
    list_.resize(place);
    return;
  }
  if (place == list_.size() && !value.isAbsent()) {
    list_.push_back(std::move(value));
    while (!entries_.empty()) {
      Entry* next = find(Value(list_.size() + 1));
      if (!next) break;
      list_.push_back(std::move(next->value));
      erase(next);
    }
    return;
  }
  bool inOrder =
      ordered_ == entries_.size() && (entries_.empty() || compare(entries_.back().key, key) < 0);
  if (Entry* entry = inOrder ? nullptr : find(key)) {
    if (value.isAbsent()) {
      erase(entry);
    } else {
      entry->value = std::move(value);
    }
    return;
  }
  if (value.isAbsent()) return;
  entries_.push_back({std::move(key), std::move(value)});
  if (inOrder) {
    ++ordered_;
    return;
  }
  // Balances the time to look through what is out of order against the time to put it in order.
  size_t outOfOrder = entries_.size() - ordered_;
  if (outOfOrder > kScanned && outOfOrder * outOfOrder > 4 * entries_.size()) order();
}

void TableStorage::erase(Entry* entry) {
  auto index = static_cast<size_t>(entry - entries_.data());
  if (index < ordered_) --ordered_;
  entries_.erase(entries_.begin() + static_cast<std::ptrdiff_t>(index));
}

void Table::set(Value key, Value value) {
  if (key.isAbsent() || key.kind() > Value::Kind::text)
    throw Error("A table's keys are booleans, numbers and texts, not " +
                std::string(key.kindName()));
  if (key.isNumber()) {
    if (std::isnan(key.number())) throw Error("table index is NaN");
    if (key.number() == 0) key = 0;  // one zero, whatever its sign
  }
  storage_->set(std::move(key), std::move(value));
}

Table Table::copy() const {
  Table result;
  result.storage_->list_ = storage_->list_;
  storage_->order();
  result.storage_->entries_ = storage_->entries_;
  result.storage_->ordered_ = storage_->ordered_;
  return result;
}

Table::Iterator Table::begin() const {
  storage_->order();
  return {storage_.get(), 0, 0};
}

Table::Iterator Table::end() const {
  return {storage_.get(), storage_->list_.size(), storage_->entries_.size()};
}

void Table::Iterator::choose() noexcept {
  takesItem_ = item_ < storage_->list_.size() &&
               (entry_ == storage_->entries_.size() ||
                TableStorage::compare(Value(item_ + 1), storage_->entries_[entry_].key) < 0);
}

Table::Entry Table::Iterator::operator*() const {
  if (takesItem_) return {Value(item_ + 1), storage_->list_[item_]};
  const TableStorage::Entry& entry = storage_->entries_[entry_];
  return {entry.key, entry.value};
}

Table::Iterator& Table::Iterator::operator++() {
  ++(takesItem_ ? item_ : entry_);
  choose();
  return *this;
}

}  // namespace talvo
