#include "extras/RowsToTry.h"

#include "core/HxTimer.h"

namespace talvo {

namespace {

constexpr int kMostFailures = 3;    // in succession
constexpr double kSetAside = 3600;  // seconds

std::string keyOf(const Table& row) {
  std::string key;
  for (const Value& value : row.items()) key += value.toText() + "\t";
  return key;
}

}  // namespace

RowsToTry::RowsToTry(HxIndexStore& index, std::string_view sql, int maxRows)
    : maxRows_(maxRows), limit_(maxRows) {
  rows_ =
      index.queryB(sql, {limit_})->closingMapB([this](const Rows& rows) { return chosen(rows); });
}

Table RowsToTry::chosen(const Rows& rows) const {
  Table list;
  for (Row row : rows) {
    // The query returns one row more for each that was set aside. If such a row no longer exists,
    // another one has taken its place, and there is one too many.
    if (list.length() == static_cast<size_t>(maxRows_)) break;
    Table values;
    for (size_t i = 0; i < row.size(); i++) values.set(i + 1, row.value(i));
    auto failures = failures_.find(keyOf(values));
    if (failures == failures_.end() || failures->second < kMostFailures) list.append(values);
  }
  return list;
}

void RowsToTry::recordResult(const Table& row, bool hasFailed) {
  const std::string key = keyOf(row);
  if (!hasFailed) {
    failures_.erase(key);
  } else if (++failures_[key] == kMostFailures) {
    limit_.set(maxRows_ + ++setAside_);
    HxTimer::afterDelayDo(kSetAside, [weak = Weak(this), key] {
      Ref<RowsToTry> self = weak.lock();
      if (!self || self->hasBeenOrWillBeClosed()) return;
      self->failures_.erase(key);
      self->limit_.set(self->maxRows_ + --self->setAside_);
    });
  }
}

}  // namespace talvo
