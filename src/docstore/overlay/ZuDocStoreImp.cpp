#include "docstore/overlay/ZuDocStoreImp.h"

#include "core/Format.h"
#include "core/HostDebugger.h"
#include "core/LkTableUtils.h"
#include "core/Universe.h"
#include "database/HxSQLiteUtils.h"
#include "docstore/HxZuDocStorePath.h"
#include "docstore/Nesting.h"
#include "docstore/PageRequest.h"
#include "docstore/overlay/EditRebase.h"
#include "docstore/overlay/LocalOverlay.h"
#include "docstore/overlay/MovedOriginals.h"
#include "docstore/overlay/OverlayDatabase.h"
#include "docstore/overlay/ZuDocStoreArguments.h"
#include "platform/LkDeviceUtils.h"
#include "util/LkDate.h"
#include "util/LkPathUtils.h"
#include "util/brisko.h"

namespace talvo {

namespace {

using LocalOverlay::areEqual;
using LocalOverlay::Marks;

/// The columns that a document is read from, after its id and its change counter.
constexpr std::string_view kColumns = "docType, serverBaseValue, localOverlay";

Ref<LkDatabase> openDatabase(std::string_view storeId) {
  const Value file = ZuDocStoreImp::fileOf(storeId);
  if (!file.isText()) return OverlayDatabase::open(std::string(storeId));
  HxZuDocStorePath::dirPathForCatalogId(Uuid(storeId));
  return OverlayDatabase::open(file.toText());
}

Value encoded(const Value& table) {
  if (table.isAbsent()) return {};
  return make<DataBlob>(SharedBytes(brisko::encode(table)));
}

/// Raised for a document whose bytes are damaged, in a database that SQLite can read.
struct UnreadableDocument final : Error {
  using Error::Error;
};

Value decoded(const HxSQLiteStatement& row, int column) try {
  return row.isNull(column) ? Value() : Value(brisko::decode(row.text(column))[0].table());
} catch (const Error& error) {
  throw UnreadableDocument(error.message());
}

/// Returns the result of `work`, which uses the database. If the file turns out to be damaged, it
/// is replaced when it is opened next.
template <class F>
auto reportingDamage(const LkDatabase& database, F&& work) {
  try {
    return work();
  } catch (const UnreadableDocument&) {
    OverlayDatabase::reportDamage(database.path());
    throw;
  } catch (const HxSQLiteError& error) {
    if (error.isDamaged()) OverlayDatabase::reportDamage(database.path());
    throw;
  }
}

/// Logs a message. Photos and shared spaces, which matter most, also have logs of their own.
template <class... T>
void trace(std::string_view docType, const char* message, const T&... values) {
  LkLogging::log("ZuDocStoreImp").debug(message, values...);
  if (docType == "asset" || docType == "space")
    LkLogging::log("ZuDocStoreImp :: " + std::string(docType)).debug(message, values...);
}

void checkAddress(const char* operation, std::string_view docType, std::string_view docId) {
  if (auto fault = ZuDocStoreArguments::faultOf(operation, docType, docId)) throw Error(*fault);
}

/// Notes in the local overlay which revision on the service has changed a photo's develop settings.
void recordDevelopRevision(Table& localOverlay, const Table& serverValue) {
  constexpr size_t kRevision = 32;
  Value link = LkTableUtils::derefOpt(serverValue, "_serverProvidedMetadata", "links",
                                      "/rels/latest_revision", "href");
  std::string_view href = link.isText() ? link.text() : "";
  Table notes = localOverlay["_localOnly"].tableOrEmpty().copy();
  notes.set(
      "devSettingsLastSetAtRev",
      link.isText() ? Value(href.substr(href.size() - std::min(href.size(), kRevision))) : Value());
  localOverlay.set("_localOnly", notes);
}

}  // namespace

ZuDocStoreImp::ZuDocStoreImp(std::string_view storeId) : database_(openDatabase(storeId)) {
  auto highest = database_->execOnce("SELECT max( changeCounter ) AS last FROM documents").value();
  Value last = highest["last"].isAbsent() ? 0 : highest["last"];
  database_->setChangeCounter(static_cast<int64_t>(last.number()) + 1);
  currentChangeCounterB_->set(docChangeCounter());
  addCloseTarget(database_);
  addCloseTarget(currentChangeCounterB_.get());
  if (fileOf(storeId).isText()) correctPaths(storeId);
  HxCloseSupport::mustCloseAtThreadTermination(this);
  HxDiagnosticLog::addLogProvider(this, [this] { return sendDiagnosticLogData(); });
}

constexpr const char* kChangeOverlay = R"(
    UPDATE documents SET changeCounter = incrementChangeCounter(), localOverlay = ?
    WHERE docId == ?)";

/// The local state with the folders to which the documents' paths belong.
constexpr const char* kFolders = "folders";

void ZuDocStoreImp::correctPaths(std::string_view storeId) try {
  const std::string folders = MovedOriginals::folders();
  const Value before = localState(kFolders);
  if (before == folders) return;
  if (before.isText()) {
    const auto moved = reportingDamage(
        *database_, [&] { return MovedOriginals::findIn(*database_, storeId, before.toText()); });
    if (!moved.empty())
      change([&] {
        for (const auto& [docId, localOverlay] : moved)
          database_->exec(kChangeOverlay, encoded(localOverlay), docId);
      });
    if (Value unknown = localState(OverlayDatabase::kUnknownOriginals); unknown.isTable()) {
      Table paths = unknown.table();
      MovedOriginals::correct(paths, storeId, before.toText());
      setLocalState(OverlayDatabase::kUnknownOriginals, paths);
    }
  } else if (localState(OverlayDatabase::kUnknownOriginals).isAbsent()) {
    const bool isNew = !database_->execOnce("SELECT name FROM localState");
    setLocalState(OverlayDatabase::kUnknownOriginals,
                  isNew ? Value(true) : Value(OverlayDatabase::kOnlyMoved));
  }
  setLocalState(kFolders, folders);
} catch (const Error& error) {
  const auto* damage = dynamic_cast<const HxSQLiteError*>(&error);
  if (damage && damage->isDamaged()) throw;
  // A full disk mustn't keep the user from the photos. The next start tries again.
  LkLogging::log("ZuDocStoreImp").error("Can't correct the paths: %s", error.message());
}

void ZuDocStoreImp::change(const std::function<void()>& work) {
  reportingDamage(*database_, [&] { lineage_.change(work); });
  LkLogging::log("ZuDocStoreImp :: changedDocs").info("newChangeCounter = %s", docChangeCounter());
  currentChangeCounterB_->set(docChangeCounter());
}

// Reading.

ZuDocStoreImp::Row ZuDocStoreImp::readRow(const HxSQLiteStatement& row) {
  return {std::string(row.text(2)), row.integer(1), decoded(row, 3), decoded(row, 4)};
}

std::optional<ZuDocStoreImp::Row> ZuDocStoreImp::findRow(std::string_view docId,
                                                         std::optional<std::string_view> docType) {
  static const std::string kSql =
      "SELECT docId, changeCounter, " + std::string(kColumns) + " FROM documents WHERE docId == ?";
  auto found = database_->encodeResults(
      kSql,
      [](HxSQLiteStatement& row) {
        return row.step() ? std::optional(readRow(row)) : std::nullopt;
      },
      docId);
  if (found && docType && found->docType != *docType)
    throw Error(formatText("docType mismatch: expected %s got %s (id = %s)", found->docType,
                           *docType, docId));
  return found;
}

Table ZuDocStoreImp::Row::document(std::string_view docId) const {
  Table document = serverValue.tableOrEmpty().copy();
  if (!localOverlay.isAbsent())
    document = LocalOverlay::mergeOverlay(document, localOverlay.table(), Marks::apply);
  document.set("_docId", docId);
  document.set("_docType", docType);
  document.set("_changeCounter", changeCounter);
  return document;
}

Values ZuDocStoreImp::docValue(std::string_view docType, std::string_view docId,
                               bool separateValues) {
  checkAddress("ZuDocStoreImp:docValue", docType, docId);
  std::optional<Row> row = reportingDamage(*database_, [&] { return findRow(docId); });
  if (row && row->docType != docType) row.reset();  // treated as missing
  if (separateValues) {
    if (!row) return {Value(), Value()};
    Value overlay = std::exchange(row->localOverlay, Value());
    return {row->serverValue.isAbsent() ? Value() : Value(row->document(docId)), overlay};
  }
  if (!row) return {Table{{"_docId", docId}, {"_docType", docType}}, Table()};
  Table document = row->document(docId);
  if (!document["_conflict"].isAbsent()) document.set("_zuMetadataUploadStatus", "conflict");
  trace(docType, "docValue %s is %s", docId, document);
  return {document, LocalOverlay::withoutReplaceMarks(row->localOverlay.tableOrEmpty())};
}

Table ZuDocStoreImp::changedDocs(const Table& args) {
  auto documentIn = [&](const HxSQLiteStatement& row) {
    return reportingDamage(*database_, [&] { return readRow(row).document(row.text(0)); });
  };
  return reportingDamage(*database_, [&] {
    return PageRequest("ZuDocStoreImp", args).pageOf(*database_, {.columns = kColumns}, documentIn);
  });
}

// Local edits.

void ZuDocStoreImp::applyOverlay(const Table& args) {
  Edit edit = parseEdit(args);
  change([&] { applyEdit(edit); });
}

void ZuDocStoreImp::applyOverlays(const Table& edits) {
  if (edits.length() != edits.count())
    throw Error("ZuDocStoreImp:applyOverlays: edits must be a list");
  std::vector<Edit> prepared;
  for (const Value& edit : edits.items()) prepared.push_back(parseEdit(edit.table()));
  change([&] {
    for (const Edit& edit : prepared) applyEdit(edit);
  });
}

ZuDocStoreImp::Edit ZuDocStoreImp::parseEdit(const Table& args) {
  if (!args["overlay"].isTable())
    throw Error("ZuDocStoreImp:applyOverlay: overlay must be a table");
  if (!args["clearLocalOverlay"].isAbsent())
    throw Error("ZuDocStoreImp:applyOverlay: clearLocalOverlay is an internal option only");
  Table overlay = args["overlay"].table().copy();
  ZuDocStoreArguments::checkOverlayKeys("ZuDocStoreImp:applyOverlay", overlay);
  Nesting::check(overlay);
  Edit edit{.docIds = args["docIds"].table(), .overlay = overlay};
  if (!args["docType"].isAbsent()) edit.docType = args["docType"].text();
  if (const Value& condition = args["onlyWhile"]; !condition.isAbsent()) {
    edit.condition.emplace("ZuDocStoreImp:applyOverlay", condition.table()["field"].text());
    edit.expected = condition.table()["value"];
  }

  if (args["addRevTimestamp"].isTrue()) {
    overlay.set("changedAtTime", LkDate::timeInIso8601Format({}, /*isLocal=*/true));
    overlay.set("changedOnDevice", LkDeviceUtils::current().deviceName);
    LkLogging::log("ZuDocStoreImp :: applyOverlay")
        .debug("applied timestamp %s to %s %s", overlay["changedAtTime"], args["docType"],
               edit.docIds[1]);
  }
  Process& process = Universe::current().process();
  HostDebugger* debugger = process.debugger();
  if ((debugger || process.debug()) && !overlay["_halt"].isAbsent()) {
    overlay.set("_halt", {});
    if (debugger) debugger->halt("An edit has _halt");
  }
  trace(edit.docType.value_or(""), "applyOverlay %s to %s", overlay, edit.docIds);
  return edit;
}

void ZuDocStoreImp::applyEdit(const Edit& edit) {
  for (const Value& docId : edit.docIds.items()) {
    if (edit.condition) {
      std::optional<Row> stored = findRow(docId.text(), edit.docType);
      Value document = stored ? Value(stored->document(docId.text())) : Value();
      if (!areEqual(edit.condition->in(document), edit.expected)) continue;
    }
    mergeInto(docId.text(), edit.docType, edit.overlay, Edits::keep);
  }
}

void ZuDocStoreImp::mergeInto(std::string_view docId, std::optional<std::string_view> docType,
                              const Table& overlay, Edits edits) {
  std::optional<Row> stored = findRow(docId, docType);
  if (!stored) {
    if (!docType)
      throw Error(
          "ZuDocStoreImp:applyOverlay: docType must be provided when creating new documents");
    // Raises an Error for a wrong id. The service would refuse the document, and the upload would
    // get stuck there.
    (void)Uuid(docId);
    Table localOverlay = overlay.copy();
    if (overlay["_deleted"] != true) localOverlay.set("_deleted", {});
    insert(docId, *docType, {}, localOverlay);
    return;
  }
  Table before = stored->localOverlay.tableOrEmpty();
  if (edits == Edits::discard) before = LocalOverlay::withoutEdits(before);
  Table after = LocalOverlay::mergeOverlay(before, overlay, Marks::keep);
  const Value& replaces = overlay["_replace"].isAbsent() ? before["_replace"] : overlay["_replace"];
  if (replaces.isTrue()) after.set("_replace", true);
  // An overlay that replaces everything brings its own upload status.
  if (!overlay["_replace"].isTrue()) LocalOverlay::updateUploadStatus(after);
  database_->exec(kChangeOverlay, encoded(after), docId);
}

constexpr const char* kInsert = R"(
    INSERT INTO documents( docId, docType, changeCounter, serverBaseValue, localOverlay )
    VALUES( ?, ?, incrementChangeCounter(), ?, ? ))";

void ZuDocStoreImp::insert(std::string_view docId, std::string_view docType,
                           const Value& serverValue, const Table& localOverlay) {
  database_->exec(kInsert, docId, docType, encoded(serverValue), encoded(localOverlay));
}

// The service's values, and conflicts.

void ZuDocStoreImp::setServerValue(std::string_view docType, std::string_view docId,
                                   const Table& serverValue, bool clearsLocalOverlay) {
  checkAddress("ZuDocStoreImp:setServerValue", docType, docId);
  Nesting::check(serverValue);
  Value logEntry;
  change([&] { logEntry = putServerValue(docType, docId, serverValue, clearsLocalOverlay); });
  logConflict(logEntry);
}

Table ZuDocStoreImp::setServerValues(const Table& documents) {
  Table refused;
  std::vector<Table> good;
  for (const Value& value : documents.items()) {
    Table document = value.table();
    try {
      checkAddress("ZuDocStoreImp:setServerValues", document["docType"].text(),
                   document["docId"].text());
      Nesting::check(document["value"].table());
      good.push_back(document);
    } catch (const Error& error) {
      refused.append(Table{{"docId", document["docId"]}, {"error", error.message()}});
    }
  }
  std::vector<Value> logEntries;
  change([&] {
    for (const Table& document : good)
      logEntries.push_back(putServerValue(document["docType"].text(), document["docId"].text(),
                                          document["value"].table(), false, document["accepted"]));
  });
  for (const Value& entry : logEntries) logConflict(entry);
  return refused;
}

constexpr const char* kDelete = "DELETE FROM documents WHERE docId == ?";

Value ZuDocStoreImp::putServerValue(std::string_view docType, std::string_view docId,
                                    const Table& serverValue, bool clearsLocalOverlay,
                                    const Value& accepted) {
  std::optional<Row> stored = findRow(docId);
  if (stored && stored->docType != docType) {
    // Only a document that the service never had is replaced. Somebody edited it under the wrong
    // type, before the service's document arrived.
    if (!stored->serverValue.isAbsent() || serverValue["_deleted"].isTrue()) return {};
    database_->exec(kDelete, docId);
    stored.reset();
  }
  if (!stored) {
    trace(docType, "setServerValue %s to %s", docId, serverValue);
    insert(docId, docType, serverValue, {{"_zuMetadataUploadStatus", "uploaded"}});
    return {};
  }
  if (accepted.isAbsent() && areEqual(stored->serverValue.tableOrEmpty(), serverValue) &&
      (clearsLocalOverlay ||
       !EditRebase::hasNeedlessEdits(stored->localOverlay.tableOrEmpty(), serverValue)))
    return {};
  return rebase(docType, docId, *stored, serverValue, clearsLocalOverlay, accepted);
}

void ZuDocStoreImp::logConflict(const Value& entry) {
  if (entry.isAbsent()) return;
  constexpr size_t kMost = 21;
  if (conflictDetectedLog_.size() >= kMost) conflictDetectedLog_.pop_front();
  conflictDetectedLog_.push_back(entry);
}

constexpr const char* kChangeBoth = R"(
    UPDATE documents
    SET changeCounter = incrementChangeCounter(), serverBaseValue = ?, localOverlay = ?
    WHERE docId == ?)";

Value ZuDocStoreImp::rebase(std::string_view docType, std::string_view docId, const Row& stored,
                            const Table& serverValue, bool clearsLocalOverlay,
                            const Value& accepted) {
  const Table lastValue = stored.serverValue.tableOrEmpty();
  Table before = stored.localOverlay.tableOrEmpty();
  if (clearsLocalOverlay) before = {{"_localOnly", before["_localOnly"]}};
  auto [after, conflict] = EditRebase::rebase({.docType = docType,
                                               .oldValue = stored.serverValue,
                                               .localOverlay = before,
                                               .newValue = serverValue,
                                               .accepted = accepted});
  LocalOverlay::updateUploadStatus(after);
  if (serverValue["_deleted"].isTrue()) after.set("_zuMetadataUploadStatus", "uploaded");
  if (!conflict.empty()) {
    after.set("_conflict", conflict);
    LkLogging::log("ZuDocStoreImp :: conflict")
        .debug("flagged new conflict on %s %s\n\nnew localOverlay is %s", docType, docId, after);
  }
  // A changed develop setting is recorded whatever else is in conflict: otherwise this device would
  // send renditions of the old settings. Settings that were made here are not recorded, because
  // their renditions may still have to be sent.
  const Table develop = serverValue["develop"].tableOrEmpty();
  if (conflict["develop"].isAbsent() && after["develop"].isAbsent() &&
      !areEqual(stored.document(docId)["develop"].tableOrEmpty(), develop))
    recordDevelopRevision(after, serverValue);
  trace(docType, "setServerValue %s from %s with %s to %s with %s", docId, lastValue,
        stored.localOverlay, serverValue, after);
  if (!areEqual(lastValue["favorites"], serverValue["favorites"]))
    LkLogging::log("ZuDocStoreImp :: favorites")
        .debug("favorites of %s from %s to %s", docId, lastValue["favorites"],
               serverValue["favorites"]);
  database_->exec(kChangeBoth, encoded(serverValue), encoded(after), docId);

  if (conflict.empty() && before["_conflict"].isAbsent()) return {};
  auto orMissing = [](const Value& value) { return value.isAbsent() ? "(missing)" : value; };
  return Table{{"docId", docId},
               {"docType", docType},
               {"time", LkDate::timeInIso8601FormatWithTimeZone()},
               {"conflictResolved", conflict.empty() ? Value(true) : Value()},
               {"oldServerValue", orMissing(stored.serverValue)},
               {"oldLocalOverlay", orMissing(stored.localOverlay)},
               {"newServerValue", serverValue},
               {"newLocalOverlay", after}};
}

void ZuDocStoreImp::resolveConflict(std::string_view docType, std::string_view docId,
                                    int64_t changeCounter, std::string_view resolveWith,
                                    const Table& overlay) {
  ZuDocStoreArguments::checkResolveWith(resolveWith);
  LkLogging::log("ZuDocStoreImp")
      .debug("ZuDocStoreImp:resolveConflict %s %s %d %s", docType, docId, changeCounter,
             resolveWith);
  std::optional<Row> stored = findRow(docId, docType);
  if (!stored || stored->changeCounter != changeCounter)
    throw Error("document has evolved since expected change counter");
  // A conflict that was resolved before has left a `_delete` mark.
  Value conflict = LkTableUtils::derefOpt(stored->localOverlay, "_conflict");
  if (conflict.isAbsent() || hasMark(conflict, "_delete"))
    throw Error("there is no conflict to resolve");
  if (resolveWith == "local") {
    Table edit = overlay.copy();
    edit.set("_conflict", Table{{"_delete", true}});
    change([&] { mergeInto(docId, docType, edit, Edits::keep); });
  } else if (resolveWith == "server") {
    change([&] { mergeInto(docId, docType, overlay, Edits::discard); });
  } else {
    throw Error("unknown value for resolveWith value: " + std::string(resolveWith));
  }
}

// Local state.

Value ZuDocStoreImp::localState(std::string_view name) {
  auto read = [](HxSQLiteStatement& row) {
    if (!row.step()) return Value();
    return HxSQLiteUtils::sqliteValueAndTypeToValue(row.value(0), row.value(1));
  };
  return reportingDamage(*database_, [&] {
    return database_->encodeResults("SELECT value, dataType FROM localState WHERE name == ?", read,
                                    name);
  });
}

Behavior<Value> ZuDocStoreImp::localStateB(const std::string& name) {
  VariableBehavior state = localStateBehaviors_.find(name);
  if (!state) {
    state = LkReactive::variableB(localState(name));
    LkLogging::log("ZuDocStoreImp :: localState")
        .debug("creating localStateB for %s with initial value %s", name, state->valueNow());
    localStateBehaviors_.set(name, state.get());
  }
  return Behavior<Value>(state->relayB());
}

void ZuDocStoreImp::setLocalState(const std::string& name, const Value& value) {
  // The sync stores its position after each cycle, also while nothing happens. This mustn't keep
  // the disk awake.
  if (!value.isAbsent() && localState(name) == value) return;
  auto coded = HxSQLiteUtils::valueToSqliteValueAndType(value);
  reportingDamage(*database_, [&] {
    database_->withTransactionDo([&] {
      database_->exec(
          "INSERT OR REPLACE INTO localState( name, dataType, value ) VALUES( ?, ?, ? )", name,
          coded.dataType, coded.value);
    });
  });
  if (VariableBehavior state = localStateBehaviors_.find(name)) state->set(value);
}

// The rest.

Value ZuDocStoreImp::fileOf(std::string_view storeId) {
  if (storeId.starts_with(':')) return false;
  return LkPathUtils::child(HxZuDocStorePath::folderOf(Uuid(storeId)), "database");
}

std::optional<LogSection> ZuDocStoreImp::sendDiagnosticLogData() const {
  if (conflictDetectedLog_.empty()) return std::nullopt;
  Table entries;
  for (const Value& entry : conflictDetectedLog_) entries.append(entry);
  return LogSection{.name = "Conflicts Detected :: " + Universe::current().name(),
                    .id = "ZuDocStoreImp-" + HxDiagnosticLog::threadInId(),
                    .weight = 1500,
                    .body = entries};
}

}  // namespace talvo
