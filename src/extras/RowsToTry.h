#pragma once

// What is next of a long list, for work that may fail: the first rows of a query, as many as there
// are places. A row whose work fails three times in a row leaves its place for an hour, so that a
// photo that never gets through doesn't hold up those behind it; and while nothing gets through,
// no more is tried than there are places.

#include <map>

#include "indexstore/HxIndexStore.h"

namespace talvo {

class RowsToTry final : public Closeable {
 public:
  /// The SQL ends in "LIMIT ?".
  RowsToTry(HxIndexStore& index, std::string_view sql, int places);

  /// As HxQueryDrivenWorkQueueScheduler takes them.
  const Behavior<Table>& rowsB() const noexcept { return rows_; }
  /// How the work for a row has ended.
  void note(const Table& row, bool hasFailed);

  std::string_view className() const noexcept override { return "RowsToTry"; }

 protected:
  void onClose() override { rows_->close(); }

 private:
  Table chosen(const Rows& rows) const;

  const int places_;
  std::map<std::string, int> failures_;  // in a row, by the rows' values
  int setAside_ = 0;
  const Variable<int> limit_;
  Behavior<Table> rows_;
};

}  // namespace talvo
