#pragma once

// Sends a model's value to the thread of the screens without copying its long lists, such as the
// photos of a grid. Copying 100,000 records because one of them has changed would keep the screens
// from drawing. So only new records are sent. For all others, the screens' thread uses the tables
// that it received before.
//
// Both threads have a DeltaCodec object, which remembers the last value. The models' thread passes
// each new value to `encode` and sends the result. The screens' thread gets the value back with
// `decode`.

#include "core/Table.h"

namespace talvo {

class DeltaCodec {
 public:
  /// Lists with fewer records are always sent in full. So are lists that aren't fields of the
  /// model's value.
  static constexpr size_t kLong = 1000;

  /// Returns what to send for a new value. The first element says how its long lists differ from
  /// those of the last value, and is absent if no list was left out.
  Values encode(Args now);
  /// Returns the value for which `encode` returned `sent`. Raises an Error if a list was left out
  /// of `sent`, and an earlier result of `encode` hasn't been decoded.
  Values decode(Args sent);

 private:
  Table listAfter(const Value& field, const Table& difference) const;
  void remember(const Value& value);

  Value last_;
  size_t count_ = 0;  // number of values so far

  // Only used by `decode`: the last value but one, and how the long lists of the last value differ
  // from it. If nobody else holds that older value any more, its lists are updated and used for the
  // next value. Copying the last value's lists would change the reference count of every record.
  Value older_;
  Table differences_;
};

}  // namespace talvo
