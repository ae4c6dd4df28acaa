#pragma once

// Comparing and copying tables with all that they contain, building sets, and reading nested fields
// of values that may not be tables.

#include <functional>

#include "core/Table.h"

namespace talvo::LkTableUtils {

/// Returns whether two values are equal; tables are compared by their contents. Tables nested to
/// `maxDepth` levels or more count as different (documents need a `maxDepth` of 21). With `trace`,
/// the console shows where the first difference is.
bool deepEquals(const Value& a, const Value& b, int maxDepth = 10, bool trace = false);

/// Returns a copy that shares no table with the original. A table that occurs several times in the
/// original is copied once. Raises an Error for objects (JSON's null is one), and for more than 20
/// levels.
Value deepCopy(const Value& value);
inline Table deepCopy(const Table& table) { return deepCopy(Value(table)).table(); }

/// Returns a set of the list's elements: a table in which each element is its own key and value.
/// Only `false` has the value `true`.
Table mapArrayToSet(const Table& list);
/// Returns a set of the results of `fn` for the elements; absent results are left out. `fn` is
/// called only once for equal texts, numbers or booleans.
Table mapArrayToSet(const std::function<Value(const Value&)>& fn, const Table& list);

/// Returns a table's value under a key. Returns an absent value if `value` isn't a table. The
/// unknown value has an unknown field under every text key.
Value derefOpt(const Value& value, const Value& key);
/// Returns a value deep inside nested tables, by one key for each level: `derefOpt(answer, "links",
/// "self", "href")`. Returns an absent value if any of the keys is missing.
template <class... Keys>
Value derefOpt(const Value& value, const Value& key, const Keys&... more) {
  return derefOpt(derefOpt(value, key), more...);
}

}  // namespace talvo::LkTableUtils
