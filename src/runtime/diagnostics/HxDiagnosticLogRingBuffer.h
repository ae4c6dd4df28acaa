#pragma once

// Keeps the most recent rows of measured numbers. The diagnostic log shows each column as a chart:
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
    bool accumulate = false;                 ///< adds up the rows, for running totals
    std::function<Values(Args)> mapFn = {};  ///< converts the values passed to `add` into a row
  };
  explicit HxDiagnosticLogRingBuffer(Options options) : options_(std::move(options)) {}

  /// Adds a row. An absent value leaves a gap in its column.
  void add(Values row);
  /// Adds a row that isn't calculated until it is shown for the first time.
  void addDeferred(std::function<Values()> row);

  /// Returns an entry for a section's table for each column. `kind` is "sparkline" or
  /// "boxAndWhisker"; any other raises an Error.
  Values visualize(std::string_view kind);

 private:
  struct Row {
    Values values;
    std::function<Values()> deferred;
  };
  void put(Row row);

  Options options_;
  // The oldest first. Shared pointers, since the calculation of a row may add others.
  std::deque<std::shared_ptr<Row>> rows_;
};

}  // namespace talvo
