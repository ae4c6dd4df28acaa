/*
 * Compares two lists of values pair by pair with the caller's function, and turns a call that
 * throws into an error value.
 */
#include "extras/HxPackedValues.h"

#include <algorithm>

namespace talvo {

bool HxPackedValues::equals(const Outcome& a, const Outcome& b, const ValueEquals& valueEquals) {
  // An outcome equals itself without a call of valueEquals.
  return a.isSame(b) ||
         (a.status() == b.status() && std::ranges::equal(a.values(), b.values(), valueEquals));
}

bool LkRPackedValues::testEquals(const Packed& a, const Packed& b, const ValueEquals& valueEquals) {
  return std::ranges::equal(a.values(), b.values(), [&](const Value& x, const Value& y) {
    // valueEquals is asked just where == fails, so it may return false for kinds of values it
    // doesn't handle.
    return x == y || valueEquals(x, y);
  });
}

Packed LkRPackedValues::packPCall(const Function& function, Args arguments) {
  try {
    return function(arguments);
  } catch (...) {
    // Has to be called in here, while the exception is being handled, since it isn't passed along.
    return Packed::error(currentErrorMessage());
  }
}

}  // namespace talvo
