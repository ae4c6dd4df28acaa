/*
 * Lays edits over a table and sorts the fields of a local overlay into edits and notes.
 * `mergeOverlay` and `mergeField` call each other for inner tables, so the marks `_delete` and
 * `_replace` work at every depth. The merge builds a new table and leaves its arguments as they
 * are.
 */
#include "docstore/overlay/LocalOverlay.h"

#include "core/LkLogging.h"
#include "core/LkTableUtils.h"
#include "util/brisko.h"

namespace talvo::LocalOverlay {

bool isReplacement(const Value& value) {
  return value.isTable() && value.table()["_replace"].isTrue();
}

namespace {

void mergeField(Table& target, const Value& key, const Value& value, Marks marks) {
  if (!value.isTable()) {
    target.set(key, value);
    return;
  }
  if (hasMark(value, "_delete")) {
    // Laying `{a = {_delete = true}}` over `{a = 1}` gives `{}` with `Marks::apply`. With
    // `Marks::keep` the mark itself stays, so that it can still delete `a` in a table merged
    // later. A mark on `_deleted` just removes that field.
    bool isKept = marks == Marks::keep && key != "_deleted";
    target.set(key, isKept ? Value(Table{{"_delete", true}}) : Value());
    return;
  }
  Value below = isReplacement(value) ? Value() : target[key];
  if (!below.isAbsent() && !below.isTable())
    LkLogging::log("ZuDocStoreImp").warn("Replacing key %s with a table", key);
  target.set(key, mergeOverlay(below.tableOrEmpty(), value.table(), marks));
}

}  // namespace

Table mergeOverlay(const Table& target, const Table& overlay, Marks marks) {
  // Deletion outweighs all other edits in the overlay: only the target's links and the merged
  // `_localOnly` survive it.
  if (overlay["_deleted"] == true) {
    Table deleted{
        {"links", target["links"]}, {"_deleted", true}, {"_localOnly", target["_localOnly"]}};
    if (!overlay["_localOnly"].isAbsent())
      mergeField(deleted, "_localOnly", overlay["_localOnly"], marks);
    return deleted;
  }
  bool replaces = overlay["_replace"].isTrue();
  if (replaces) marks = Marks::apply;  // there is no value below for the marks
  // The result keeps `_replace` even when marks are applied; `withoutReplaceMarks` removes it at
  // all depths.
  Table result = replaces ? Table{{"_replace", true}} : target.copy();
  for (auto [key, value] : overlay) {
    if (key == "_replace") continue;
    result.set("_delete", {});  // a table that gets a value isn't deleted any more
    mergeField(result, key, value, marks);
  }
  return result;
}

Table withoutReplaceMarks(const Table& overlay) {
  Table result;
  for (auto [key, value] : overlay) {
    if (key == "_replace" && value.isTrue()) continue;
    result.set(key, value.isTable() ? Value(withoutReplaceMarks(value.table())) : value);
  }
  return result;
}

void updateUploadStatus(Table& localOverlay) {
  // A deletion has to be sent to the service too.
  bool isPending = localOverlay["_deleted"] == true;
  for (auto [key, value] : localOverlay) isPending = isPending || !isNote(key);
  // An absent status means that something still has to be uploaded.
  localOverlay.set("_zuMetadataUploadStatus", isPending ? Value() : "uploaded");
}

// Leaves out `_conflict`, `_replace` and `_deleted` even where they count as notes, as they mean
// nothing without the edits.
Table withoutEdits(const Table& localOverlay) {
  Table notes;
  for (auto [key, value] : localOverlay)
    if (isNote(key) && key != "_conflict" && key != "_replace" && key != "_deleted")
      notes.set(key, value);
  return notes;
}

bool areEqual(const Value& a, const Value& b) {
  return LkTableUtils::deepEquals(a, b, brisko::kDeepest + 2);
}

}  // namespace talvo::LocalOverlay
