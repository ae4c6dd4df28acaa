#include "docstore/overlay/EditRebase.h"

#include <cmath>

#include "core/LkTableUtils.h"
#include "docstore/overlay/LocalOverlay.h"
#include "util/LkDate.h"

namespace talvo::EditRebase {

using namespace LocalOverlay;

namespace {

/// The versions of a document, or of one field in it. Any may be absent.
struct Versions {
  Value edit, oldValue, newValue;
  // The service's value, if the field is in conflict already; marked `_deleted` if it has none.
  Value conflict;
};

/// Returns the field of a version. A deleted field counts as absent.
Value fieldOf(const Value& version, const Value& key) {
  Value value = LkTableUtils::derefOpt(version, key);
  return hasMark(value, "_deleted") ? Value() : value;
}
Versions fieldOf(const Versions& versions, const Value& key) {
  const auto& [edit, oldValue, newValue, conflict] = versions;
  return {fieldOf(edit, key), fieldOf(oldValue, key), fieldOf(newValue, key),
          LkTableUtils::derefOpt(conflict, key)};
}

/// Returns whether an edit only deletes fields, and so changes nothing where there are none.
bool onlyDeletes(const Value& edit) {
  if (hasMark(edit, "_delete")) return true;
  if (!edit.isTable()) return false;
  for (auto [key, inner] : edit.table())
    if (!onlyDeletes(inner)) return false;
  return true;
}

/// Returns whether two numbers are equal, apart from rounding. The service rounds coordinates, and
/// the text of a request has only 14 digits of any number.
bool isSameNumber(const Value& key, const Value& a, const Value& b) {
  if (!a.isNumber() || !b.isNumber()) return false;
  double tolerance = std::abs(a.number()) * 1e-13;
  if (key == "altitude") tolerance = 0.125;
  if (key == "latitude" || key == "longitude") tolerance = 0.00000125;
  return std::abs(a.number() - b.number()) < tolerance;
}

Table without(const Value& record, std::initializer_list<const char*> keys) {
  Table rest = record.tableOrEmpty().copy();
  for (const char* key : keys) rest.set(key, {});
  return rest;
}

/// Returns whether a table already has all that an edit changes in it.
bool hasAll(const Value& table, const Value& edit) {
  const Table before = table.tableOrEmpty();
  return areEqual(mergeOverlay(before, edit.table(), Marks::apply), before);
}

// Whose value stays.

enum class Decision : uint8_t {
  serviceStays,
  editStays,
  editStaysInConflict,
  decideFieldByField,  // for each field in these tables
};

/// Decides whose value of a field stays. The header has the cases as a table.
Decision decide(const Value& key, const Versions& field) {
  const auto& [edit, oldValue, newValue, conflict] = field;
  const bool isOldTable = oldValue.isTable() || oldValue.isAbsent();
  const bool isInConflict = !conflict.isAbsent();

  if (key == "_serverProvidedMetadata" && !newValue.isAbsent()) return Decision::serviceStays;
  // Tables are equal here only if they are the same table. Others are compared field by field.
  if (edit.isAbsent() || edit == oldValue || edit == newValue || isSameNumber(key, edit, newValue))
    return Decision::serviceStays;
  if (hasMark(edit, "_delete") && (newValue.isAbsent() || (oldValue.isAbsent() && !isInConflict)))
    return Decision::serviceStays;
  if (edit.isTable() && newValue.isTable() && isOldTable) {
    // The settings of a photo's look belong together. Some of one device and some of another would
    // make a look that nobody has chosen, and of which there are no pictures.
    if (key != "develop" || isReplacement(edit)) return Decision::decideFieldByField;
    if (hasAll(oldValue, edit) || hasAll(newValue, edit)) return Decision::serviceStays;
  }
  if (areEqual(oldValue, newValue) && !isInConflict) return Decision::editStays;
  if (newValue.isAbsent() && onlyDeletes(edit)) return Decision::serviceStays;
  return Decision::editStaysInConflict;
}

/// Decides on an edit that replaces a whole table.
Result rebaseReplacement(const Versions& table) {
  Table edit = without(table.edit, {"_replace", "_conflict"});
  const Table newValue = without(table.newValue, {"_replace"});
  if (areEqual(edit, newValue)) return {};
  edit.set("_replace", true);
  const bool isUnchanged = table.conflict.isAbsent() && areEqual(table.oldValue, table.newValue);
  return {edit, isUnchanged ? Table() : newValue};
}

Result rebaseFields(const Versions& table) {
  if (isReplacement(table.edit)) return rebaseReplacement(table);
  Result result;
  for (auto [key, value] : table.edit.tableOrEmpty()) {
    if (key == "_conflict") continue;
    const Versions field = fieldOf(table, key);
    switch (decide(key, field)) {
      case Decision::serviceStays:
        break;
      case Decision::editStays:
        result.localOverlay.set(key, field.edit);
        break;
      case Decision::editStaysInConflict:
        result.localOverlay.set(key, field.edit);
        result.conflict.set(
            key, field.newValue.isAbsent() ? Value(Table{{"_deleted", true}}) : field.newValue);
        break;
      case Decision::decideFieldByField:
        const Result inner = rebaseFields(field);
        if (!inner.localOverlay.empty()) result.localOverlay.set(key, inner.localOverlay);
        if (!inner.conflict.empty()) result.conflict.set(key, inner.conflict);
    }
  }
  return result;
}

// What the service had before. Without this device's own uploads in it, they would be taken for
// edits of another device.

/// Returns the old value with the fields that were uploaded since. An upload doesn't say whether it
/// replaced a whole table; it is taken to have done so if the present edit does.
Value withUploadedFields(const Value& oldValue, const Value& uploaded, const Value& edit) {
  if (uploaded.isAbsent()) return oldValue;
  if (hasMark(uploaded, "_delete")) return {};
  if (!uploaded.isTable() || isReplacement(edit)) return uploaded;
  Table result = oldValue.tableOrEmpty().copy();
  for (auto [key, value] : uploaded.table())
    result.set(key, withUploadedFields(result[key], fieldOf(uploaded, key),
                                       LkTableUtils::derefOpt(edit, key)));
  return result;
}

/// Returns the old value after an upload without a response. A field has arrived if the service now
/// has it as it was sent.
Table withArrivedFields(const Table& oldValue, const Table& sent, const Table& newValue) {
  Table result = oldValue.copy();
  for (auto [key, value] : sent) {
    const Value& now = newValue[key];
    if (areEqual(value, now) || isSameNumber(key, value, now) ||
        (now.isAbsent() && onlyDeletes(value))) {
      result.set(key, now);
    } else if (value.isTable() && now.isTable()) {
      result.set(key, withArrivedFields(result[key].tableOrEmpty(), value.table(), now.table()));
    }
  }
  return result;
}

/// Removes a note of the device from a document's local overlay, and returns it.
Value removeNote(Table& localOverlay, const char* name) {
  const Value note = LkTableUtils::derefOpt(localOverlay, "_localOnly", name);
  if (!note.isAbsent()) localOverlay.set("_localOnly", without(localOverlay["_localOnly"], {name}));
  return note;
}

// Rules that resolve conflicts.

/// Returns whether the latest edit wins, without a conflict. Only for photos can people choose
/// between two versions; an album or a share would wait for their choice for ever.
bool latestEditWins(std::string_view docType) { return docType == "album" || docType == "space"; }

/// Removes edits from the local overlay of an album or a share if they were sent without a response
/// and somebody else has changed the same fields on the service since. Nothing is sent before the
/// service's latest values have arrived, so the other edit is the later one.
void dropSupersededEdits(Table& localOverlay, const Table& unanswered, const Table& oldValue,
                         const Table& newValue) {
  // If somebody has changed a setting and changed it back, only the time of the update tells.
  const bool isReverted = unanswered.length() == 1 && oldValue["updated"] != newValue["updated"] &&
                          areEqual(without(oldValue, {"updated"}), without(newValue, {"updated"}));
  for (const Value& sent : unanswered.items())
    for (auto [key, value] : sent.table())
      if (areEqual(localOverlay[key], value) &&
          (isReverted || !areEqual(oldValue[key], newValue[key])))
        localOverlay.set(key, {});
}

/// Removes the conflicts that are resolved by a rule, not by the user.
void resolveConflictsByRule(std::string_view docType, Result& result) {
  auto& [local, conflict] = result;
  for (auto [key, value] : conflict)
    if (isNote(key)) conflict.set(key, {});
  // Both devices chose the same look, or one of them left it as it was.
  if (without(conflict, {"changedAtTime", "changedOnDevice"}).empty()) conflict = Table();
  if (without(conflict, {"favorites"}).empty()) conflict = Table();

  // An event's name belongs to the time at which it was given. The later pair wins.
  const Value& localTime = local["eventTimestamp"];
  const Value& serverTime = conflict["eventTimestamp"];
  if (localTime.isText() && serverTime.isText() && !local["eventName"].isAbsent() &&
      !conflict["eventName"].isAbsent() &&
      LkDate::differenceInSeconds(serverTime.text(), localTime.text()).value_or(0) < 0) {
    for (const char* key : {"eventName", "eventTimestamp"}) local.set(key, Value(conflict[key]));
  }
  for (const char* key : {"eventName", "eventTimestamp"}) conflict.set(key, {});

  // An edit only removes an album's cover when it removes that photo from the album. Another device
  // has chosen another cover since, which stays.
  if (docType == "album" && onlyDeletes(local["cover"]) && !conflict["cover"].isAbsent())
    local.set("cover", {});
  if (latestEditWins(docType)) conflict = Table();
}

/// Adds to both sides of a conflict the device on which each was made. The merge leaves this out if
/// the same device had made the service's last value.
void addDevicesToConflict(const Change& change, Result& result) {
  constexpr const char* kDevice = "changedOnDevice";
  const Value &ours = change.localOverlay[kDevice], &theirs = change.newValue[kDevice];
  if (result.conflict.empty() || theirs.isAbsent() || theirs == ours ||
      LkTableUtils::derefOpt(change.oldValue, kDevice) != ours)
    return;
  result.localOverlay.set(kDevice, ours);
  result.conflict.set(kDevice, theirs);
}

}  // namespace

Result rebase(const Change& change) {
  const Table& newValue = change.newValue;
  Table edits = change.localOverlay.copy();
  Value uploaded = removeNote(edits, "_uploadedValues");
  Table unanswered = removeNote(edits, "_unansweredValues").tableOrEmpty();
  if (!change.accepted.isAbsent()) {
    uploaded = change.accepted;
    unanswered = Table();
  }
  // A document that was created here exists on the service only if its first upload has arrived.
  const bool hasFirstArrived = uploaded.isAbsent() && change.oldValue.isAbsent() &&
                               unanswered.length() == 1 && !newValue["_deleted"].isTrue();
  if (hasFirstArrived) uploaded = unanswered[1];

  Table oldValue =
      withUploadedFields(change.oldValue.tableOrEmpty(), uploaded, edits).tableOrEmpty();
  if (!hasFirstArrived)
    for (const Value& sent : unanswered.items())
      oldValue = withArrivedFields(oldValue, sent.table(), newValue);
  if (latestEditWins(change.docType)) dropSupersededEdits(edits, unanswered, oldValue, newValue);

  Result result = rebaseFields({edits, oldValue, newValue, edits["_conflict"]});
  resolveConflictsByRule(change.docType, result);
  addDevicesToConflict(change, result);
  return result;
}

bool hasNeedlessEdits(const Table& localOverlay, const Table& serverValue) {
  const Value& status = localOverlay["_zuMetadataUploadStatus"];
  if (serverValue["_deleted"].isTrue()) return status != "uploaded";
  const bool waits =
      status.isAbsent() && localOverlay["_conflict"].isAbsent() &&
      LkTableUtils::derefOpt(localOverlay, "_localOnly", "_uploadedValues").isAbsent();
  return waits && !areEqual(rebaseFields({localOverlay, serverValue, serverValue, {}}).localOverlay,
                            localOverlay);
}

}  // namespace talvo::EditRebase
