#pragma once

// Detects that a store's file was replaced by a backup. A follower of the store, such as its index,
// has then seen changes that the file no longer contains. Later changes will get the same numbers,
// so the follower has to compare itself with the file.
//
// For this, the file records the number of its first change after it was opened. The record is
// deleted when the follower has compared itself with the file. A follower that has already seen the
// recorded number, or a later one, has it from another file.

#include <algorithm>
#include <cstdint>
#include <functional>
#include <limits>
#include <string>

#include "database/LkDatabase.h"

namespace talvo {

class FileLineage {
 public:
  explicit FileLineage(LkDatabase& database) : database_(database) {}

  /// Runs the work in a transaction. All writes of documents have to go through this function.
  void change(const std::function<void()>& work) {
    database_.withTransactionDo([&] {
      if (!isRecorded_ && firstChange() == 0) setFirstChange(database_.getChangeCounter());
      work();
    });
    isRecorded_ = true;
  }
  /// Returns the lowest change number that a follower of this file can't have seen yet. A follower
  /// that has seen this number or a later one has followed another file.
  int64_t unseenFrom() {
    const int64_t first = firstChange();
    return first == 0 ? database_.getChangeCounter() : first;
  }
  /// Records that the follower has compared itself with the file, and sees all changes from now on.
  void beginToFollow() {
    if (firstChange() != 0) database_.withTransactionDo([this] { setFirstChange(0); });
    isRecorded_ = true;
  }

 private:
  // `user_version` is a number in the file that SQLite leaves to its users. It changes with the
  // transaction.
  int64_t firstChange() {
    return static_cast<int64_t>(
        database_.exec("PRAGMA user_version").value()["user_version"].number());
  }
  void setFirstChange(int64_t number) {
    const int64_t most = std::numeric_limits<int32_t>::max();
    database_.execOnce("PRAGMA user_version = " + std::to_string(std::min(number, most)));
  }

  LkDatabase& database_;
  bool isRecorded_ = false;  // or needn't be, because the follower sees all changes
};

}  // namespace talvo
