#include "docstore/HxDocStoreImp.h"

#include <cmath>

#include "core/Format.h"
#include "docstore/DocStoreKind.h"
#include "docstore/HxTableMerge.h"
#include "util/LkFileUtils.h"
#include "util/LkPathUtils.h"

namespace talvo {

namespace {

constexpr size_t kMostInBulk = 100;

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
    makeRoomForDocStore(DocStoreKind::framework, path);
  }
  return make<LkDatabase>(path, DocumentFormat::schema(), /*noStatistics=*/true);
}

void requireText(std::string_view text, const char* name) {
  if (text.empty()) throw Error(formatText("HxDocStoreImp: %s must be non-empty string", name));
}

// What a document is read from, and how.
constexpr std::string_view kContent =
    " JOIN bodyContent USING( bodyContentHash ) JOIN annotationContent USING( "
    "annotationContentHash )";
constexpr std::string_view kContentColumns =
    ", bodyContentHash, bodyContent.value, annotationContent.value";

Table readDocument(const HxSQLiteStatement& row) {
  return DocumentFormat::read(row.text(0), row.text(1), row.integer(2), row.text(3), row.text(4),
                              row.text(5));
}

/// The options of changedDocs.
struct PageRequest {
  explicit PageRequest(const Table& options)
      : from(options["fromChangeCounter"]),
        limit(options["limit"]),
        docs(options["docs"]),
        slot(options["slot"]),
        idsOnly(options["idsOnly"].isTrue()) {
    if (!from.isTrue()) fail("fromChangeCounter argument missing");
    if (!from.isNumber() || !std::isfinite(from.number()) || from.number() < 0)
      fail("fromChangeCounter illegal (" + from.toText() + ")");
    checkLimit();
    if (!docs.isAbsent() && !isListOfTexts(docs))
      fail("docs must be a non-empty array of doc IDs or nil for all docs");
    if (!slot.isAbsent() && (!slot.isText() || slot.text().empty()))
      fail("slot must be a non-empty string or nil for all slots");
  }

  std::string sql() const {
    std::string sql = "SELECT docId, slotName, changeCounter";
    if (!idsOnly) sql += kContentColumns;
    sql += " FROM documents";
    if (!idsOnly) sql += kContent;
    sql += " WHERE changeCounter >= ?";
    if (!slot.isAbsent()) sql += " AND slotName == ?";
    if (!docs.isAbsent()) sql += " AND docId IN ( SELECT docId FROM TEMP_docIds )";
    return sql + " ORDER BY changeCounter LIMIT ?";
  }

  Value from;
  Value limit;
  Value docs;
  Value slot;
  bool idsOnly;

 private:
  [[noreturn]] static void fail(const std::string& fault) {
    throw Error("HxDocStoreImp:changedDocs: " + fault);
  }
  static bool isListOfTexts(const Value& value) {
    return value.isTable() && value.table().length() > 0 &&
           std::ranges::all_of(value.table().items(), &Value::isText);
  }
  void checkLimit() {
    double most = idsOnly ? 1000 : 50;
    if (limit.isAbsent()) limit = most;
    if (!limit.isNumber()) fail("limit must be a number or nil for default");
    if (!(limit.number() >= 1) || std::isinf(limit.number()))
      fail("limit must be a positive number");
    if (limit.number() > most)
      LkLogging::log("HxDocStoreImp")
          .warn("changedDocs: limit is too high (%d), reducing to %d", limit, most);
    limit = std::floor(std::min(limit.number(), most));
  }
};

}  // namespace

HxDocStoreImp::HxDocStoreImp(std::string_view path)
    : path_(normalized(path)),
      database_(openDatabase(path_)),
      watched_(LkReactive::makeWeakEventTable(Value())) {
  auto highest = database_->execOnce("SELECT max( changeCounter ) AS last FROM documents").value();
  Value last = highest["last"].isAbsent() ? 0 : highest["last"];
  database_->setChangeCounter(static_cast<int64_t>(last.number()) + 1);
  docChangeCounterB_ = LkReactive::variableB(last);
  addCloseTarget(database_);
  addCloseTarget(docChangeCounterB_.get());
  addCloseTarget(watched_);
  HxCloseSupport::mustCloseAtThreadTermination(this);
}

Table HxDocStoreImp::docValue(std::string_view docId, std::string_view slot) {
  requireText(docId, "docId");
  static const std::string kSql = "SELECT docId, slotName, changeCounter" +
                                  std::string(kContentColumns) + " FROM documents" +
                                  std::string(kContent) + " WHERE docId == ? AND slotName == ?";
  return database_->encodeResults(
      kSql,
      [&](HxSQLiteStatement& row) {
        return row.step() ? readDocument(row) : DocumentFormat::emptyDocument(docId, slot);
      },
      docId, slot);
}

Behavior HxDocStoreImp::docValueB(std::string_view docId, std::string_view slot) {
  std::string key = DocumentFormat::keyOf(docId, slot);
  bool existed = false;
  Behavior behavior = watched_->behaviorB(key, &existed);
  if (!existed) watched_->postToEvent(key, docValue(docId, slot));
  return behavior->relayB(/*autoClose=*/true);
}

void HxDocStoreImp::change(const std::function<void()>& work) {
  changed_.clear();
  database_->withTransactionDo(work);
  tellWatchers();
}

void HxDocStoreImp::tellWatchers() {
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

std::optional<HxDocStoreImp::Row> HxDocStoreImp::findRow(std::string_view docId,
                                                         std::string_view slot) {
  return database_->encodeResults(
      "SELECT rowid, changeCounter, bodyContentHash, annotationContentHash FROM documents WHERE "
      "docId == ? AND slotName == ?",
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

void HxDocStoreImp::write(const char* operation, const DocumentFormat::Prepared& document) {
  const auto& [docId, slot] = document.address;
  std::optional<Row> stored = findRow(docId, slot);
  const Value& hash = document.expectedHash;
  if (hash.isTrue() && !(stored && hash == stored->bodyHash)) {
    throw Error(formatText("HxDocStoreImp:%s: _hash %s does not match existing document hash %s",
                           operation, hash, stored ? Value(stored->bodyHash) : Value()));
  }
  const Value& counter = document.expectedChangeCounter;
  bool isAsExpected = stored ? counter == stored->changeCounter : counter == ":new:";
  if (counter.isTrue() && !isAsExpected) {
    throw Error(formatText(
        "HxDocStoreImp:%s: _changeCounter %s does not match existing document change counter %s",
        operation, counter, stored ? Value(stored->changeCounter) : Value()));
  }
  const auto& [bodyHash, body] = document.body;
  const auto& [annotationHash, annotation] = document.annotation;
  if (stored && stored->bodyHash == bodyHash && stored->annotationHash == annotationHash) return;
  database_->exec("INSERT OR IGNORE INTO bodyContent VALUES( ?, ? )", bodyHash, body);
  database_->exec("INSERT OR IGNORE INTO annotationContent VALUES( ?, ? )", annotationHash,
                  annotation);
  putRow(docId, slot, stored, bodyHash, annotationHash);
}

void HxDocStoreImp::putRow(std::string_view docId, std::string_view slot,
                           const std::optional<Row>& old, std::string_view bodyHash,
                           std::string_view annotationHash) {
  if (old) {
    database_->exec(
        "UPDATE documents SET changeCounter = incrementChangeCounter(), bodyContentHash = ?, "
        "annotationContentHash = ? WHERE rowid == ?",
        bodyHash, annotationHash, old->id);
    collectContent(*old);
  } else {
    database_->exec("INSERT INTO documents VALUES( ?, ?, incrementChangeCounter(), ?, ? )", docId,
                    slot, bodyHash, annotationHash);
  }
  changed_.emplace_back(docId, slot);
}

/// Deletes the content that a row named if no other row does.
void HxDocStoreImp::collectContent(const Row& old) {
  database_->exec(
      "DELETE FROM bodyContent WHERE bodyContentHash == ?1 AND NOT EXISTS( SELECT 1 FROM documents "
      "WHERE bodyContentHash == ?1 )",
      old.bodyHash);
  database_->exec(
      "DELETE FROM annotationContent WHERE annotationContentHash == ?1 AND NOT EXISTS( SELECT 1 "
      "FROM documents WHERE annotationContentHash == ?1 )",
      old.annotationHash);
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

void HxDocStoreImp::quietlyDeleteSlot(std::string_view docId, std::string_view slot) {
  if (slot == "main") throw Error("HxDocStoreImp:quietlyDeleteSlot: can not delete slot 'main'");
  std::optional<Row> row = findRow(docId, slot);
  if (!row) return;
  change([&] {
    database_->exec("DELETE FROM documents WHERE rowid == ?", row->id);
    collectContent(*row);
    keepChangeCounter();
    changed_.emplace_back(docId, slot);
  });
}

/// The counter resumes after the highest number in the table. When the row that held it has gone,
/// one without content takes its place.
void HxDocStoreImp::keepChangeCounter() {
  database_->exec(
      "INSERT OR REPLACE INTO documents SELECT '(placeholder)', '(ignore me)', ?1, '', '' WHERE "
      "NOT EXISTS( SELECT 1 FROM documents WHERE changeCounter >= ?1 )",
      docChangeCounter());
}

Table HxDocStoreImp::changedDocs(const Table& options) {
  PageRequest request(options);
  Log& log = LkLogging::log("HxDocStoreImp :: changedDocs");
  Table page = database_->withTransactionDo([&] {
    if (request.docs.isTable()) {
      Args ids = request.docs.table().items();
      if (ids.size() > 100) log.warn("WARNING: doc inclusion list is awfully large %s", ids.size());
      database_->exec("DELETE FROM TEMP_docIds");
      for (const Value& id : ids) database_->exec("INSERT INTO TEMP_docIds VALUES( ? )", id);
    }
    auto limit = static_cast<size_t>(request.limit.number());
    Values arguments{request.from};
    if (!request.slot.isAbsent()) arguments.push(request.slot);
    arguments.push(limit + 1);
    return database_->encodeResults(
        request.sql(),
        [&](HxSQLiteStatement& row) {
          Table page;
          page.set("continueFrom", docChangeCounter() + 1);
          while (row.step()) {
            if (page.length() == limit) {
              page.set("continueFrom", row.integer(2));
              break;
            }
            page.append(request.idsOnly ? Value(row.text(0)) : Value(readDocument(row)));
          }
          return page;
        },
        arguments);
  });
  log.debug("changedDocs is returning %s", page);
  return page;
}

}  // namespace talvo
