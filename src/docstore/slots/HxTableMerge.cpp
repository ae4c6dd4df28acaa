/*
 * Applies overlays to tables, works out the overlay between two tables, and merges two changed
 * versions of one table. Applying and comparing walk down nested tables with a level counter that
 * starts at 1. Merging alternates between threeWayMerge, which goes through the keys, and
 * mergeField, which decides one key and calls threeWayMerge again if both sides hold a table
 * there. Values that lose are collected as overlay entries.
 */
#include "docstore/slots/HxTableMerge.h"

#include "core/Error.h"
#include "core/LkLogging.h"
#include "core/LkTableUtils.h"
#include "docstore/SpecialKeys.h"

namespace talvo::HxTableMerge {

namespace {

bool deepEquals(const Value& a, const Value& b) {
  return LkTableUtils::deepEquals(a, b, kDeepest + 1);
}

Table removalMarker() { return {{"_delete", true}}; }

/// Returns the table that a nested overlay is applied to.
Table targetFor(const Value& key, const Value& field, const Table& overlay) {
  // Starting from an empty table is what drops the old fields: {b = 1} under {_replace = true, c =
  // 2} becomes {c = 2}.
  if (overlay["_replace"].isTrue()) return {};
  if (field.isTable()) return field.table();
  if (field.isTrue()) LkLogging::log("HxTableMerge").warn("Replacing key %s with a table", key);
  return {};
}

Table applied(const Table& base, const Table& overlay, int level) {
  if (level > kDeepest) throw Error("HxTableMerge.applyOverlay: Apparent infinite recursion");
  Table result = base.copy();
  for (auto [key, value] : overlay) {
    if (!value.isTable()) {
      result.set(key, value);
    } else if (hasMark(value, "_delete")) {
      result.set(key, {});
    } else {
      Table change = value.table();
      // A new field goes through applied as well, with an empty base, because its overlay may hold
      // further markers: {_replace = true, c = {_replace = true}} has to become {c = {}}.
      Table field = applied(targetFor(key, base[key], change), change, level + 1);
      field.set("_replace", {});
      result.set(key, field);
    }
  }
  return result;
}

Table difference(const Table& from, const Table& to, int level) {
  if (level > kDeepest) throw Error("HxTableMerge.createOverlay: Apparent infinite recursion");
  Table overlay;
  for (auto [key, value] : to) {
    const Value& before = from[key];
    if (before == value) continue;
    // A table that takes the place of a number needs no _replace, since targetFor starts from an
    // empty table when the old field is not a table.
    if (!before.isTable() || !value.isTable()) {
      overlay.set(key, value);
      continue;
    }
    Table inner = difference(before.table(), value.table(), level + 1);
    if (!inner.empty()) overlay.set(key, inner);
  }
  for (auto [key, value] : from)
    if (to[key].isAbsent()) overlay.set(key, removalMarker());
  return overlay;
}

// A value at position 1 makes a table a list here, even if it has named fields too.
bool isAtomic(const Table& table) { return table["_merge"] == "atomic" || !table[1].isAbsent(); }

Merged mergeWhole(const Table& base, const Table& mine, const Table& theirs) {
  if (deepEquals(theirs, base)) return {mine, {}};
  if (deepEquals(mine, base)) return {theirs, {}};
  if (deepEquals(mine, theirs)) return {mine, {}};
  return {mine, theirs};
}

/// Returns the overlay entry that records the value of `theirs`.
Value recordOf(const Value& theirs) {
  if (theirs.isAbsent()) return removalMarker();
  if (!theirs.isTable()) return theirs;
  Table whole = theirs.table().copy();
  whole.set("_replace", true);
  return whole;
}

struct MergedField {
  Value result;
  Value conflict;
};

MergedField mergeField(const Value& base, const Value& mine, const Value& theirs) {
  if (mine == theirs || base == theirs) return {mine, {}};
  if (base == mine) return {theirs, {}};
  if (mine.isTable() && theirs.isTable()) {
    Merged inner = threeWayMerge(base.tableOrEmpty(), mine.table(), theirs.table());
    return {inner.result, inner.conflict ? Value(*inner.conflict) : Value()};
  }
  // One side has replaced a table by something else. This side wins if the other left the table
  // unchanged.
  if (theirs.isTable() && deepEquals(base, theirs)) return {mine, {}};
  if (mine.isTable() && deepEquals(base, mine)) return {theirs, {}};
  // mine may be absent here: with base 1, mine removed and theirs 3, the field stays removed and 3
  // is recorded.
  return {mine, recordOf(theirs)};
}

}  // namespace

Table applyOverlay(const std::optional<Table>& base, const std::optional<Table>& overlay) {
  if (!overlay) return base ? *base : Table();
  if ((*overlay)["_delete"].isTrue())
    throw Error("HxTableMerge.applyOverlay: _delete not allowed at top level");
  return applied(base ? *base : Table(), *overlay, 1);
}

Table createOverlay(const Table& from, const Table& to) { return difference(from, to, 1); }

Merged threeWayMerge(const Table& base, const Table& mine, const Table& theirs) {
  if (isAtomic(base) || isAtomic(mine) || isAtomic(theirs)) return mergeWhole(base, mine, theirs);
  Merged merged;
  auto merge = [&](const Value& key) {
    auto [result, conflict] = mergeField(base[key], mine[key], theirs[key]);
    merged.result.set(key, result);
    // A deletion that lost arrives as a removal marker, so an absent conflict can only mean that
    // there was none.
    if (conflict.isAbsent()) return;
    if (!merged.conflict) merged.conflict.emplace();
    merged.conflict->set(key, conflict);
  };
  // A key that is left only in base was removed by both sides. Neither loop visits it, so it stays
  // out of the result.
  for (auto [key, value] : mine) merge(key);
  for (auto [key, value] : theirs)
    if (mine[key].isAbsent()) merge(key);
  return merged;
}

}  // namespace talvo::HxTableMerge
