#pragma once

// Who follows a store, such as its index, has to notice when the store's file came back from a
// backup: the follower then knows changes that the file has lost, and their numbers are given to
// others.
//
// A file that comes back is opened anew. So it keeps the number of the first change after it was
// opened, until the follower has compared itself with it. Whoever has seen later changes by then,
// has seen those of another file.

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

  /// Runs the work in a transaction.
  void change(const std::function<void()>& work) {
    database_.withTransactionDo([&] {
      if (!isNoted_ && noted() == 0) note(database_.getChangeCounter());
      work();
    });
    isNoted_ = true;
  }
  /// A follower that belongs to the file has seen no change of this number or a later one.
  int64_t unseenFrom() {
    const int64_t first = noted();
    return first == 0 ? database_.getChangeCounter() : first;
  }
  /// The follower has compared itself with the file, and sees all changes from now on.
  void beginToFollow() {
    if (noted() != 0) database_.withTransactionDo([this] { note(0); });
    isNoted_ = true;
  }

 private:
  // SQLite keeps this number for whoever uses the file, and changes it with the transaction.
  int64_t noted() {
    return static_cast<int64_t>(
        database_.exec("PRAGMA user_version").value()["user_version"].number());
  }
  void note(int64_t number) {
    const int64_t most = std::numeric_limits<int32_t>::max();
    database_.execOnce("PRAGMA user_version = " + std::to_string(std::min(number, most)));
  }

  LkDatabase& database_;
  bool isNoted_ = false;
};

}  // namespace talvo
