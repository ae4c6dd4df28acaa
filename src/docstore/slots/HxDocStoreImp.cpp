#include "docstore/slots/HxDocStoreImp.h"

#include "core/Format.h"
#include "core/HxArguments_uuid.h"
#include "core/LkTableUtils.h"
#include "docstore/DocStoreKind.h"
#include "docstore/FieldPath.h"
#include "docstore/PageRequest.h"
#include "docstore/slots/HxDocStoreMessages.h"
#include "docstore/slots/HxTableMerge.h"
#include "util/LkFileUtils.h"
#include "util/LkPathUtils.h"

namespace talvo {

namespace {

std::string normalized(std::string_view path) {
  for (std::string_view own : {":memory:", ":temp:"})
    if (path.starts_with(own)) return std::string(own);
  return std::string(path);
}

Ref<LkDatabase> openDatabase(const std::string& path) {
  LkLogging::log("HxDocStoreImp").info("dbPath = %s", path);
  if (!path.empty() && path[0] != ':') {
    std::string folder = LkPathUtils::parent(path);
    if (!folder.empty()) LkFileUtils::mkdir(folder).valuesOrThrow();
    prepareDocStorePath(DocStoreKind::slots, path);
  }
  return make<LkDatabase>(path, DocumentFormat::schema(), /*noStatistics=*/true);
}

void requireText(std::string_view text, const char* name) {
  if (text.empty()) throw Error(formatText("HxDocStoreImp: %s must be non-empty string", name));
}

// The tables and columns that a document is read from.
constexpr std::string_view kTables = R"(documents
    JOIN bodyContent USING( bodyContentHash )
    JOIN annotationContent USING( annotationContentHash ))";
constexpr std::string_view kColumns =
    "slotName, bodyContentHash, bodyContent.value, annotationContent.value";

Table readDocument(const HxSQLiteStatement& row) {
  return DocumentFormat::read(row.text(0), row.text(2), row.integer(1), row.text(3), row.text(4),
                              row.text(5));
}

/// Reads a document that may be damaged. If its fields can't be read, returns only the device's
/// notes, without a change counter.
Table readUndamagedParts(const HxSQLiteStatement& row) {
  auto partsOf = [&](std::string_view body, std::string_view annotation) -> std::optional<Table> {
    try {
      return DocumentFormat::read(row.text(0), row.text(2), row.integer(1), row.text(3), body,
                                  annotation);
    } catch (const Error& error) {
      LkLogging::log("HxDocStoreImp")
          .error("Document %s is damaged: %s", row.text(0), error.message());
      return std::nullopt;
    }
  };
  constexpr std::string_view kNothing = "{\n}";
  const std::string_view body = row.text(4), annotation = row.text(5);
  if (std::optional<Table> document = partsOf(body, annotation)) return *document;
  if (std::optional<Table> fields = partsOf(body, kNothing)) return *fields;
  const Table notes = partsOf(kNothing, annotation).value_or(Table());
  return {{"_id", row.text(0)}, {"_localOnly", notes["_localOnly"]}};
}

}  // namespace

HxDocStoreImp::HxDocStoreImp(std::string_view path)
    : path_(normalized(path)),
      database_(openDatabase(path_)),
      watched_(LkReactive::makeWeakEventTable(Value())) {
  auto highest = database_->execOnce("SELECT max( changeCounter ) AS last FROM documents").value();
  Value last = highest["last"].isAbsent() ? 0 : highest["last"];
  database_->setChangeCounter(static_cast<int64_t>(last.number()) + 1);
  docChangeCounterB_->set(docChangeCounter());
  addCloseTarget(database_);
  addCloseTarget(docChangeCounterB_.get());
  addCloseTarget(watched_);
  HxCloseSupport::mustCloseAtThreadTermination(this);
}

Table HxDocStoreImp::docValue(std::string_view docId, std::string_view slot) {
  requireText(docId, "docId");
  static const std::string kSql = "SELECT docId, changeCounter, " + std::string(kColumns) +
                                  " FROM " + std::string(kTables) +
                                  " WHERE docId == ? AND slotName == ?";
  return database_->encodeResults(
      kSql,
      [&](HxSQLiteStatement& row) {
        return row.step() ? readDocument(row) : DocumentFormat::emptyDocument(docId, slot);
      },
      docId, slot);
}

Behavior<Table> HxDocStoreImp::docValueB(std::string_view docId, std::string_view slot) {
  std::string key = DocumentFormat::keyOf(docId, slot);
  Behavior behavior = watched_->behaviorB(key);
  // A new behaviour has no document yet; neither has one whose document couldn't be read.
  if (!behavior->valueNow().isTable()) watched_->postToEvent(key, docValue(docId, slot));
  return Behavior<Table>(behavior->relayB(/*autoClose=*/true));
}

void HxDocStoreImp::change(const std::function<void()>& work) {
  changed_.clear();
  lineage_.change(work);
  notifyWatchers();
}

void HxDocStoreImp::notifyWatchers() {
  LkLogging::log("HxDocStoreImp :: changedDocs")
      .info("newChangeCounter = %s", docChangeCounter() + 1);
  docChangeCounterB_->set(docChangeCounter());
  for (auto& [docId, slot] : std::exchange(changed_, {})) {
    std::string key = DocumentFormat::keyOf(docId, slot);
    if (!watched_->eventExists(key)) continue;
    // The write has succeeded, whatever happens here.
    try {
      watched_->postToEvent(key, docValue(docId, slot));
    } catch (const Error& error) {
      watched_->postErrorToEvent(key, error.message());
    }
  }
}

constexpr const char* kFindRow = R"(
    SELECT rowid, changeCounter, bodyContentHash, annotationContentHash FROM documents
    WHERE docId == ? AND slotName == ?)";

std::optional<HxDocStoreImp::Row> HxDocStoreImp::findRow(std::string_view docId,
                                                         std::string_view slot) {
  return database_->encodeResults(
      kFindRow,
      [](HxSQLiteStatement& row) -> std::optional<Row> {
        if (!row.step()) return std::nullopt;
        return Row{row.integer(0), row.integer(1), std::string(row.text(2)),
                   std::string(row.text(3))};
      },
      docId, slot);
}

std::string HxDocStoreImp::setDocValue(const Table& document) {
  LkLogging::log("HxDocStoreImp").debug("setDocValue %s", document);
  auto prepared = DocumentFormat::prepare("setDocValue", document);
  change([&] { write("setDocValue", prepared); });
  return prepared.body.hash;
}

void HxDocStoreImp::bulkSetDocValue(const Table& documents) {
  LkLogging::log("HxDocStoreImp").debug("bulkSetDocValue %s", documents);
  using HxDocStoreMessages::kMostInBulk;
  if (documents.length() > kMostInBulk)
    throw Error(formatText(
        "HxDocStoreImp:bulkSetDocValue: %d values provided in this array, exceeds maximum (%d)",
        documents.length(), kMostInBulk));
  if (documents.length() != documents.count())
    throw Error("HxDocStoreImp:bulkSetDocValue: the documents must be a list without gaps");
  std::vector<DocumentFormat::Prepared> prepared;
  for (const Value& document : documents.items())
    prepared.push_back(DocumentFormat::prepare("bulkSetDocValue", document.table()));
  change([&] {
    for (auto& document : prepared) write("bulkSetDocValue", document);
  });
}

std::string HxDocStoreImp::applyOverlay(const Table& overlay) {
  auto [docId, slot] = DocumentFormat::addressOf("applyOverlay", overlay);
  Table document = docValue(docId, slot);
  document.set("_empty", {});
  return setDocValue(HxTableMerge::applyOverlay(document, overlay));
}

void HxDocStoreImp::applyOverlays(const Table& edits) {
  change([&] {
    for (const Value& edit : edits.items())
      if (std::optional<Table> document = edited(edit.table()))
        write("applyOverlays", DocumentFormat::prepare("applyOverlays", *document));
  });
}

std::optional<Table> HxDocStoreImp::edited(const Table& edit) {
  const Table overlay = edit["overlay"].table();
  auto [docId, slot] = DocumentFormat::addressOf("applyOverlays", overlay);
  Table document = docValue(docId, slot);
  if (const Value& condition = edit["onlyWhile"]; condition.isTable()) {
    const FieldPath path("HxDocStoreImp:applyOverlays", condition.table()["field"].text());
    if (!LkTableUtils::deepEquals(path.in(document), condition.table()["value"])) return {};
  }
  // The id may belong to a document of another type, which may not have arrived yet.
  const Value &known = document["type"], &given = overlay["type"];
  if (known.isText() && given.isText() && known != given)
    throw Error(formatText("docType mismatch: expected %s got %s (id = %s)", known, given, docId));
  if (document["_empty"].isTrue()) {
    if (overlay["_deleted"].isTrue()) return {};
    // Raises an Error for a wrong id. A document with a type is sent to the service, which would
    // refuse it, and the upload would get stuck there.
    if (given.isText()) (void)Uuid(docId);
    document.set("_empty", {});
  }
  return DocumentFormat::withoutFieldsIfDeleted(HxTableMerge::applyOverlay(document, overlay));
}

// Content that is stored already is only written again if it was damaged.
constexpr const char* kPutBody = R"(
    INSERT INTO bodyContent VALUES( ?, ? )
    ON CONFLICT( bodyContentHash ) DO UPDATE SET value = excluded.value
    WHERE value != excluded.value)";
constexpr const char* kPutAnnotation = R"(
    INSERT INTO annotationContent VALUES( ?, ? )
    ON CONFLICT( annotationContentHash ) DO UPDATE SET value = excluded.value
    WHERE value != excluded.value)";

void HxDocStoreImp::write(const char* operation, const DocumentFormat::Prepared& document) {
  const auto& [docId, slot] = document.address;
  std::optional<Row> stored = findRow(docId, slot);
  const Value& hash = document.expectedHash;
  if (hash.isTrue() && !(stored && hash == stored->bodyHash))
    throw Error(formatText("HxDocStoreImp:%s: _hash %s does not match existing document hash %s",
                           operation, hash, stored ? Value(stored->bodyHash) : Value()));
  const Value& counter = document.expectedChangeCounter;
  bool isAsExpected = stored ? counter == stored->changeCounter : counter == ":new:";
  if (counter.isTrue() && !isAsExpected)
    throw Error(formatText(
        "HxDocStoreImp:%s: _changeCounter %s does not match existing document change counter %s",
        operation, counter, stored ? Value(stored->changeCounter) : Value()));
  const auto& [bodyHash, body] = document.body;
  const auto& [annotationHash, annotation] = document.annotation;
  if (stored && stored->bodyHash == bodyHash && stored->annotationHash == annotationHash) return;
  database_->exec(kPutBody, bodyHash, body);
  database_->exec(kPutAnnotation, annotationHash, annotation);
  putRow(docId, slot, stored, bodyHash, annotationHash);
}

constexpr const char* kReplaceContent = R"(
    UPDATE documents
    SET changeCounter = incrementChangeCounter(), bodyContentHash = ?, annotationContentHash = ?
    WHERE rowid == ?)";

void HxDocStoreImp::putRow(std::string_view docId, std::string_view slot,
                           const std::optional<Row>& old, std::string_view bodyHash,
                           std::string_view annotationHash) {
  if (old) {
    database_->exec(kReplaceContent, bodyHash, annotationHash, old->id);
    deleteUnusedContent(*old);
  } else {
    database_->exec("INSERT INTO documents VALUES( ?, ?, incrementChangeCounter(), ?, ? )", docId,
                    slot, bodyHash, annotationHash);
  }
  changed_.emplace_back(docId, slot);
}

constexpr const char* kCollectBody = R"(
    DELETE FROM bodyContent
    WHERE bodyContentHash == ?1
      AND NOT EXISTS( SELECT 1 FROM documents WHERE bodyContentHash == ?1 ))";
constexpr const char* kCollectAnnotation = R"(
    DELETE FROM annotationContent
    WHERE annotationContentHash == ?1
      AND NOT EXISTS( SELECT 1 FROM documents WHERE annotationContentHash == ?1 ))";

/// Deletes the content of an old row, unless another row has the same content.
void HxDocStoreImp::deleteUnusedContent(const Row& old) {
  database_->exec(kCollectBody, old.bodyHash);
  database_->exec(kCollectAnnotation, old.annotationHash);
}

std::string HxDocStoreImp::copySlotToSlot(std::string_view docId, std::string_view fromSlot,
                                          std::string_view toSlot) {
  requireText(toSlot, "toSlot");
  std::optional<Row> source = findRow(docId, fromSlot);
  if (!source) throw Error(formatText("No such document/slot: %s/%s", docId, fromSlot));
  std::optional<Row> target = findRow(docId, toSlot);
  bool isSame = target && target->bodyHash == source->bodyHash &&
                target->annotationHash == source->annotationHash;
  if (!isSame)
    change([&] { putRow(docId, toSlot, target, source->bodyHash, source->annotationHash); });
  return source->bodyHash;
}

void HxDocStoreImp::quietlyDeleteSlot(std::string_view docId, std::string_view slot,
                                      std::optional<int64_t> changeCounter) {
  Table entry{{"_id", docId}, {"_slot", slot}, {"_changeCounter", changeCounter}};
  quietlyDeleteSlots(Table::list({entry}));
}

void HxDocStoreImp::quietlyDeleteSlots(const Table& slots) {
  std::vector<std::pair<DocumentFormat::Address, Row>> found;
  for (const Value& entry : slots.items()) {
    auto address = DocumentFormat::addressOf("quietlyDeleteSlot", entry.table());
    if (address.slot == "main")
      throw Error("HxDocStoreImp:quietlyDeleteSlot: can not delete slot 'main'");
    const std::optional<Row> row = findRow(address.id, address.slot);
    const Value& expected = entry.table()["_changeCounter"];
    if (row && (expected.isAbsent() || expected == row->changeCounter))
      found.emplace_back(std::move(address), *row);
  }
  if (found.empty()) return;
  change([&] {
    for (const auto& [address, row] : found) {
      database_->exec("DELETE FROM documents WHERE rowid == ?", row.id);
      deleteUnusedContent(row);
      changed_.emplace_back(address.id, address.slot);
    }
    keepChangeCounter();
  });
}

constexpr const char* kKeepCounter = R"(
    INSERT OR REPLACE INTO documents
    SELECT '(placeholder)', '(ignore me)', ?1, '', ''
    WHERE NOT EXISTS( SELECT 1 FROM documents WHERE changeCounter >= ?1 ))";

/// Makes sure that the table has the latest number, because the counter resumes after the highest
/// one. If the row with that number was deleted, a row without content replaces it.
void HxDocStoreImp::keepChangeCounter() { database_->exec(kKeepCounter, docChangeCounter()); }

Table HxDocStoreImp::changedDocs(const Table& options) {
  PageRequest request("HxDocStoreImp", options);
  PageRequest::Source source{.columns = kColumns, .tables = kTables};
  if (const Value& slot = options["slot"]; !slot.isAbsent()) {
    if (!slot.isText() || slot.text().empty())
      throw Error(
          "HxDocStoreImp:changedDocs: slot must be a non-empty string or nil for all slots");
    source.condition = "slotName == ?";
    source.parameter = slot;
  }
  // Whoever asks for certain documents would treat those that are left out as missing.
  return request.pageOf(*database_, source,
                        options["docs"].isAbsent() ? readDocument : readUndamagedParts);
}

}  // namespace talvo
