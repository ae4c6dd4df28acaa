#pragma once

// How a model's value travels to the screens when it holds long lists, such as the photos of a
// grid. Copying 100,000 records because one of them has changed would keep the screens from
// drawing. So only new records travel. The others are, on the screens' thread, the very tables that
// it has already.
//
// Each side has one of these, which remembers the last value. The models' side leaves out what the
// other one has; in front of the values it sends how to put that back, or an absent value when all
// is there.

#include "core/Table.h"

namespace talvo {

class LongLists {
 public:
  /// Shorter lists travel whole; so do those that aren't fields of a record.
  static constexpr size_t kLong = 1000;

  Values leaveOut(Args now);
  /// Raises an Error if the value before has got lost.
  Values putBack(Args sent);

 private:
  Table listAfter(const Value& field, const Table& difference) const;
  void remember(const Value& value);

  Value last_;
  size_t count_ = 0;  // of values so far

  // Where lists are put back: the value before the last one, and what has changed in its lists
  // since. Once the screens have let go of it, these lists become the next ones: making new ones
  // would count a reference to each record.
  Value older_;
  Table differences_;
};

}  // namespace talvo
