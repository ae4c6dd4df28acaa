#include "docstore/overlay/LocalOverlay.h"

#include <algorithm>
#include <cmath>

#include "core/LkLogging.h"
#include "core/LkTableUtils.h"
#include "util/LkDate.h"
#include "util/brisko.h"

namespace talvo::LocalOverlay {

namespace {

constexpr const char* kUploadStatus = "_zuMetadataUploadStatus";

bool hasMark(const Value& value, const char* mark) {
  return value.isTable() && value.table()[mark] == true;
}
bool isReplacement(const Value& value) {
  return value.isTable() && value.table()["_replace"].isTrue();
}
bool isNote(const Value& key) { return key.isText() && key.text().starts_with('_'); }

void mergeField(Table& target, const Value& key, const Value& value, Marks marks) {
  if (!value.isTable()) {
    target.set(key, value);
    return;
  }
  if (hasMark(value, "_delete")) {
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
  if (overlay["_deleted"] == true) {
    Table deleted{
        {"links", target["links"]}, {"_deleted", true}, {"_localOnly", target["_localOnly"]}};
    if (!overlay["_localOnly"].isAbsent())
      mergeField(deleted, "_localOnly", overlay["_localOnly"], marks);
    return deleted;
  }
  bool replaces = overlay["_replace"].isTrue();
  if (replaces) marks = Marks::apply;  // there is no value below for the marks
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
  localOverlay.set(kUploadStatus, isPending ? Value() : "uploaded");
}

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

namespace {

/// Returns the value that a record has under the key. A deleted field counts as absent.
Value fieldOf(const Value& record, const Value& key) {
  Value value = LkTableUtils::derefOpt(record, key);
  return hasMark(value, "_deleted") ? Value() : value;
}

Sides fieldOf(const Sides& sides, const Value& key) {
  Value base = fieldOf(sides.base, key);
  const Value uploaded = fieldOf(sides.uploaded, key);
  if (hasMark(uploaded, "_delete")) {
    base = {};
  } else if (!uploaded.isAbsent() && !(uploaded.isTable() && base.isTable())) {
    base = uploaded;
  }
  return {base, fieldOf(sides.local, key), fieldOf(sides.server, key), fieldOf(sides.conflict, key),
          uploaded};
}

/// Returns whether an edit only deletes fields, and so changes nothing where there are none.
bool onlyDeletes(const Value& value) {
  if (hasMark(value, "_delete")) return true;
  if (!value.isTable()) return false;
  for (auto [key, inner] : value.table())
    if (!onlyDeletes(inner)) return false;
  return true;
}

/// Returns whether two coordinates are the same place. The service rounds coordinates.
bool isSamePlace(const Value& key, const Value& a, const Value& b) {
  bool isAltitude = key == "altitude";
  if (!isAltitude && key != "latitude" && key != "longitude") return false;
  double tolerance = isAltitude ? 0.125 : 0.00000125;
  return a.isNumber() && b.isNumber() && std::abs(a.number() - b.number()) < tolerance;
}

Table without(const Value& record, std::initializer_list<const char*> keys) {
  Table rest = record.tableOrEmpty().copy();
  for (const char* key : keys) rest.set(key, {});
  return rest;
}

/// Returns whether the latest edit wins, without a conflict. Only for photos can people choose
/// between two versions; an album or a share would wait for their choice for ever.
bool latestEditWins(std::string_view docType) { return docType == "album" || docType == "space"; }

Rebased rebaseReplacement(const Sides& sides) {
  Table local = without(sides.local, {"_replace", "_conflict"});
  Table server = without(sides.server, {"_replace"});
  if (areEqual(local, server)) return {};
  local.set("_replace", true);
  const Value& base = sides.uploaded.isAbsent() ? sides.base : sides.uploaded;
  bool isUnchanged = sides.conflict.isAbsent() && areEqual(base, sides.server);
  return {local, isUnchanged ? Table() : server};
}

void rebaseField(const Value& key, const Sides& field, Rebased& result) {
  const auto& [base, local, server, conflict, uploaded] = field;
  if (local.isAbsent() || local == base || local == server) return;
  if (server.isAbsent() && hasMark(local, "_delete")) return;
  // The edit deletes a field that didn't exist.
  if (base.isAbsent() && conflict.isAbsent() && hasMark(local, "_delete")) return;
  if (isSamePlace(key, local, server)) return;
  if (base == server && !server.isTable() && conflict.isAbsent()) {
    result.local.set(key, local);
    return;
  }
  if (key == "_serverProvidedMetadata" && !server.isAbsent()) return;
  if (server.isAbsent() && onlyDeletes(local)) return;
  if (server.isTable() && local.isTable() && (base.isTable() || base.isAbsent())) {
    Rebased inner = rebaseLocalOverlay(field);
    if (!inner.local.empty()) result.local.set(key, inner.local);
    if (!inner.conflict.empty()) result.conflict.set(key, inner.conflict);
    return;
  }
  result.local.set(key, local);
  if (conflict.isAbsent() && areEqual(base, server)) return;
  result.conflict.set(key, server.isAbsent() ? Value(Table{{"_deleted", true}}) : server);
}

}  // namespace

Table baseAfter(const Table& base, const Table& sent, const Table& server) {
  Table result = base.copy();
  for (auto [key, value] : sent) {
    const Value& now = server[key];
    if (areEqual(value, now) || isSamePlace(key, value, now) ||
        (now.isAbsent() && onlyDeletes(value))) {
      result.set(key, now);
    } else if (value.isTable() && now.isTable()) {
      result.set(key, baseAfter(base[key].tableOrEmpty(), value.table(), now.table()));
    }
  }
  return result;
}

void dropSupersededEdits(std::string_view docType, Table& localOverlay, const Table& unanswered,
                         const Table& base, const Table& server) {
  if (!latestEditWins(docType)) return;
  // If somebody has changed a setting and changed it back, only the time of the update tells.
  const bool isReverted = unanswered.length() == 1 && base["updated"] != server["updated"] &&
                          areEqual(without(base, {"updated"}), without(server, {"updated"}));
  for (const Value& sent : unanswered.items())
    for (auto [key, value] : sent.table())
      if (areEqual(localOverlay[key], value) && (isReverted || !areEqual(base[key], server[key])))
        localOverlay.set(key, {});
}

Rebased rebaseLocalOverlay(const Sides& sides) {
  if (isReplacement(sides.local)) return rebaseReplacement(sides);
  Table keys;
  for (const Value& side : {sides.base, sides.local, sides.server, sides.conflict})
    for (auto [key, value] : side.tableOrEmpty()) keys.set(key, true);
  keys.set("_conflict", {});
  Rebased result;
  for (auto [key, value] : keys) rebaseField(key, fieldOf(sides, key), result);
  return result;
}

bool hasNeedlessEdits(const Table& localOverlay, const Table& server) {
  const Table& local = localOverlay;
  if (server["_deleted"].isTrue()) return local[kUploadStatus] != "uploaded";
  const bool waits = local[kUploadStatus].isAbsent() && local["_conflict"].isAbsent() &&
                     LkTableUtils::derefOpt(local, "_localOnly", "_uploadedValues").isAbsent();
  return waits && !areEqual(rebaseLocalOverlay({server, local, server, {}, {}}).local, local);
}

void resolveConflictsByRule(std::string_view docType, Rebased& rebased) {
  auto& [local, conflict] = rebased;
  const Table all = conflict.copy();
  for (auto [key, value] : all)
    if (isNote(key)) conflict.set(key, {});
  auto hasOnly = [&](const char* key) {
    return conflict.count() == 1 && !conflict[key].isAbsent();
  };
  for (const char* key : {"changedAtTime", "favorites"})
    if (hasOnly(key)) conflict.set(key, {});

  // An event's name belongs to the time at which it was given. The later pair wins.
  const Value& localTime = local["eventTimestamp"];
  const Value& serverTime = conflict["eventTimestamp"];
  if (localTime.isText() && serverTime.isText() && !local["eventName"].isAbsent() &&
      !conflict["eventName"].isAbsent() &&
      LkDate::differenceInSeconds(serverTime.text(), localTime.text()).value_or(0) < 0) {
    for (const char* key : {"eventName", "eventTimestamp"}) local.set(key, Value(conflict[key]));
  }
  for (const char* key : {"eventName", "eventTimestamp"}) conflict.set(key, {});

  // An album's cover only goes because its photo does: one that was chosen since stays.
  if (docType == "album" && onlyDeletes(local["cover"]) && !conflict["cover"].isAbsent())
    local.set("cover", {});
  if (latestEditWins(docType)) conflict = Table();
}

}  // namespace talvo::LocalOverlay
