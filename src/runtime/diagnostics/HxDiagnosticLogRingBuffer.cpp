#include "runtime/diagnostics/HxDiagnosticLogRingBuffer.h"

#include "core/Error.h"
#include "runtime/diagnostics/HxDiagnosticLog.h"

namespace talvo {

void HxDiagnosticLogRingBuffer::add(Values row) {
  if (options_.mapFn) row = options_.mapFn(row);
  if (options_.accumulate && !rows_.empty()) {
    Values sums;
    for (size_t column = 0; column < options_.titles.size(); column++) {
      const Value& before = rows_.back()->values[column];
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
  rows_.push_back(std::make_shared<Row>(std::move(row)));
  if (rows_.size() > options_.size) rows_.pop_front();
}

Values HxDiagnosticLogRingBuffer::visualize(std::string_view kind) {
  bool isSparkline = kind == "sparkline";
  if (!isSparkline && kind != "boxAndWhisker")
    throw Error("The diagnostic log has no chart of the kind " + std::string(kind));
  const auto rows = rows_;
  for (const auto& row : rows)
    if (row->deferred) row->values = std::exchange(row->deferred, nullptr)();
  Values entries;
  for (size_t column = 0; column < options_.titles.size(); column++) {
    Table numbers;
    for (const auto& row : rows)
      if (row->values[column].isTrue()) numbers.append(row->values[column]);
    const std::string& title = options_.titles[column];
    entries.push(isSparkline ? HxDiagnosticLog::sparkline(title, numbers)
                             : HxDiagnosticLog::boxAndWhisker(title, numbers));
  }
  return entries;
}

}  // namespace talvo
