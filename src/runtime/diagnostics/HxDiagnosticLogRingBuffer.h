#pragma once

// The most recent rows of a few measured numbers, each column shown as a chart in the diagnostic
// log:
//
//   HxDiagnosticLogRingBuffer transfers({.size = 200, .titles = {"seconds", "bytes"}});
//   transfers.add({seconds, bytes});
//   ... Table{{"transfers", Table::list(transfers.visualize("boxAndWhisker"))}} ...

#include <deque>
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "core/Table.h"

namespace talvo {

class HxDiagnosticLogRingBuffer {
 public:
  struct Options {
    size_t size = 1000;                      ///< the most rows that are kept
    std::vector<std::string> titles;         ///< of the columns
    bool accumulate = false;                 ///< each row adds the one before, for running totals
    std::function<Values(Args)> mapFn = {};  ///< makes a row of what is added
  };
  explicit HxDiagnosticLogRingBuffer(Options options) : options_(std::move(options)) {}

  /// An absent value leaves a gap in its column.
  void add(Values row);
  /// A row that is worked out when it is first shown.
  void addDeferred(std::function<Values()> row);

  /// An entry for each column: "sparkline" or "boxAndWhisker". Raises an Error for any other kind.
  Values visualize(std::string_view kind);

 private:
  struct Row {
    Values values;
    std::function<Values()> deferred;
  };
  void put(Row row);

  Options options_;
  // The oldest first. Shared, since one that is worked out may add others.
  std::deque<std::shared_ptr<Row>> rows_;
};

}  // namespace talvo
