#pragma once

// Operations on tables and what they hold: deep comparison and copies, sets, and reading deep
// inside a value that may have another shape.

#include <functional>

#include "core/Table.h"

namespace talvo::LkTableUtils {

/// Whether both are equal, or tables with equal contents. Tables of more than `maxDepth` - 1 levels
/// count as different, the top ones being the first; documents need 21. With `trace`, the console
/// shows where the first difference is.
bool deepEquals(const Value& a, const Value& b, int maxDepth = 10, bool trace = false);

/// A copy that shares no table with the original; a table that occurs several times stays one
/// table. Raises an Error for objects, and for more than 20 levels.
Value deepCopy(const Value& value);
inline Table deepCopy(const Table& table) { return deepCopy(Value(table)).table(); }

/// The list's elements as a set: each is the key of itself, and false that of true.
Table mapArrayToSet(const Table& list);
/// The set of what `fn` gives for the elements; absent results are left out. Calls `fn` once for
/// equal texts, numbers and booleans.
Table mapArrayToSet(const std::function<Value(const Value&)>& fn, const Table& list);

/// The value under a key; absent for a value that is no table. Fields of the unknown value are
/// unknown.
Value derefOpt(const Value& value, const Value& key);
/// Follows several keys: `derefOpt(answer, "links", "self", "href")`.
template <class... Keys>
Value derefOpt(const Value& value, const Value& key, const Keys&... more) {
  return derefOpt(derefOpt(value, key), more...);
}

}  // namespace talvo::LkTableUtils
