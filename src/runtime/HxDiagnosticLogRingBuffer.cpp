#include "runtime/HxDiagnosticLogRingBuffer.h"

#include "core/Error.h"
#include "runtime/HxDiagnosticLog.h"

namespace talvo {

void HxDiagnosticLogRingBuffer::add(Values row) {
  if (options_.accumulate && !rows_.empty()) {
    const Row& newest = rows_[(oldest_ + rows_.size() - 1) % rows_.size()];
    Values sums;
    for (size_t column = 0; column < options_.titles.size(); column++) {
      const Value& before = newest.values[column];
      if (!before.isNumber()) {
        sums.push(row[column]);
      } else {
        sums.push((row[column].isNumber() ? row[column].number() : 0) + before.number());
      }
    }
    row = std::move(sums);
  }
  put({std::move(row), nullptr});
}

void HxDiagnosticLogRingBuffer::addDeferred(std::function<Values()> row) {
  put({{}, std::move(row)});
}

void HxDiagnosticLogRingBuffer::put(Row row) {
  if (rows_.size() < options_.size) {
    rows_.push_back(std::move(row));
  } else {
    rows_[oldest_] = std::move(row);
    oldest_ = (oldest_ + 1) % rows_.size();
  }
}

Values HxDiagnosticLogRingBuffer::visualize(std::string_view kind) {
  bool isSparkline = kind == "sparkline";
  if (!isSparkline && kind != "boxAndWhisker")
    throw Error("The diagnostic log has no chart of the kind " + std::string(kind));
  Values entries;
  for (size_t column = 0; column < options_.titles.size(); column++) {
    Table numbers;
    for (size_t i = 0; i < rows_.size(); i++) {
      Row& row = rows_[(oldest_ + i) % rows_.size()];
      if (row.deferred) row.values = std::exchange(row.deferred, nullptr)();
      if (row.values[column].isTrue()) numbers.append(row.values[column]);
    }
    const std::string& title = options_.titles[column];
    entries.push(isSparkline ? HxDiagnosticLog::sparkline(title, numbers)
                             : HxDiagnosticLog::boxAndWhisker(title, numbers));
  }
  return entries;
}

}  // namespace talvo
