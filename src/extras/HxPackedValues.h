#pragma once

// Compares outcomes, and the values of reactive nodes, by a function of your own, such as one that
// ignores case. Without one, `==` does it.

#include "core/Outcome.h"
#include "reactive/LkRPackedValues.h"

namespace talvo {

using ValueEquals = std::function<bool(const Value&, const Value&)>;

namespace HxPackedValues {

/// Whether the statuses are equal, and `valueEquals` returns true for each pair of values.
bool equals(const Outcome& a, const Outcome& b, const ValueEquals& valueEquals);

}  // namespace HxPackedValues

namespace LkRPackedValues {

/// Whether both have as many values, and each pair compares equal with == or by `valueEquals`.
bool testEquals(const Packed& a, const Packed& b, const ValueEquals& valueEquals);
/// Calls the function with the arguments. Returns its results, or an error if it throws.
Packed packPCall(const Function& function, Args arguments);

}  // namespace LkRPackedValues

}  // namespace talvo
