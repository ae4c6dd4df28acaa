#pragma once

// The next rows of a long list, for work that may fail: the first rows of a query, with a limit on
// how many there are at a time. If the work for a row fails three times in succession, the row is
// left out for an hour, and the next one takes its place. So a photo that can never be uploaded
// doesn't hold up those behind it.

#include <map>

#include "indexstore/HxIndexStore.h"

namespace talvo {

class RowsToTry final : public Closeable {
 public:
  /// `sql` has to end in "LIMIT ?". `maxRows` is the maximum number of rows at a time.
  RowsToTry(HxIndexStore& index, std::string_view sql, int maxRows);

  /// The rows as a list, in which each row is a list of its values. This is what
  /// HxQueryDrivenWorkQueueScheduler needs.
  const Behavior<Table>& rowsB() const noexcept { return rows_; }
  /// Records whether the work for a row has failed.
  void recordResult(const Table& row, bool hasFailed);

  std::string_view className() const noexcept override { return "RowsToTry"; }

 protected:
  void onClose() override { rows_->close(); }

 private:
  Table chosen(const Rows& rows) const;

  const int maxRows_;
  std::map<std::string, int> failures_;  // successive failures, by the row's values
  int setAside_ = 0;
  const Variable<int> limit_;
  Behavior<Table> rows_;
};

}  // namespace talvo
