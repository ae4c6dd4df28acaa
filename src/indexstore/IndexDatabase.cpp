#include "indexstore/IndexDatabase.h"

#include <algorithm>

#include "core/Universe.h"
#include "docstore/HxZuDocStorePath.h"
#include "runtime/HxCapabilities.h"
#include "util/LkFileUtils.h"
#include "util/LkIdGenerator.h"
#include "util/LkPathUtils.h"

namespace talvo {

namespace {

// What belongs to a database file.
constexpr const char* kFileEndings[] = {"", "-shm", "-wal"};

/// Earlier releases kept the index of an older store among the caches.
void moveFromEarlierPlace(const std::string& catalogId, const std::string& path) {
  for (std::string ending : kFileEndings)
    if (LkFileUtils::exists(path + ending)) return;
  std::string earlier = LkPathUtils::child(LkPathUtils::getStandardFilePath("spindaraCaches"),
                                           catalogId + ".zuindex");
  for (std::string ending : kFileEndings)
    if (LkFileUtils::exists(earlier + ending))
      (void)LkFileUtils::move(earlier + ending, path + ending);
}

/// A store in memory or in a temporary file has an index of the same kind, a file one beside it.
std::string pathFor(const IndexSource& documents) {
  const std::string& store = documents.place();
  for (const char* own : {":memory:", ":temp:"})
    if (store.starts_with(own)) return own;
  if (documents.isOlder())
    return LkPathUtils::child(HxZuDocStorePath::folderOf(Uuid(store)), "index");
  std::string path = store;
  size_t dot = path.find_last_of("./\\");
  if (dot != std::string::npos && path[dot] == '.' && dot + 1 < path.size()) path.resize(dot);
  return path + ".hxindex";
}

}  // namespace

IndexDatabase::IndexDatabase(HxIndexStoreSchema schema, Ref<IndexSource> documents)
    : schema_(std::move(schema)),
      documents_(std::move(documents)),
      log_(LkLogging::log("HxIndexStoreImp " + documents_->id())),
      path_(pathFor(*documents_)),
      isDamaged_(HxCapabilities::getCapability("HxIndexStoreImp.rebuildIndexStore") == "rebuild"),
      opener_(log_.name(), "tables in " + path_, [this] { return open(); }) {}

void IndexDatabase::deleteFiles() const {
  for (std::string ending : kFileEndings) (void)LkFileUtils::remove(path_ + ending);
}

Ref<LkDatabase> IndexDatabase::open() {
  log_.debug("HxIndexStoreImp.start, dbPath = %s", path_);
  bool isFile = path_[0] != ':';
  // The documents' worker makes the same folder, perhaps a moment later.
  if (isFile) LkFileUtils::mkdir(LkPathUtils::parent(path_)).valuesOrThrow();
  if (isFile && documents_->isOlder()) {
    moveFromEarlierPlace(documents_->place(), path_);
    if (found_.empty()) found_ = LkFileUtils::exists(path_) ? "exists" : "missing";
  }
  if (!isDamaged_) {
    try {
      return schema_.openOrCreateDatabaseAtPath(path_);
    } catch (const HxSQLiteError& error) {
      if (!error.isDamaged() && !error.isMisfit()) throw;
    } catch (const Error&) {
      // It is of another version.
    }
    log_.warn("HxIndexStore was corrupt. Deleting and rebuilding.");
  }
  deleteFiles();
  found_ = "corrupt";
  auto made = schema_.openOrCreateDatabaseAtPath(path_);
  isDamaged_ = false;
  return made;
}

void IndexDatabase::giveUp() {
  log_.warn("HxIndexStore was corrupt. Deleting and rebuilding.");
  isDamaged_ = wasDamaged_ = true;
  opener_.discard();
}

// Belonging together.

Promise<Table> IndexDatabase::readyP() {
  Promise<bool> isNewestRowTrue;
  try {
    isNewestRowTrue = use([this](LkDatabase& database) { return isNewestRowTrueP(database); });
  } catch (const Error& error) {
    return Outcome::error(error.message());
  }
  auto self = Weak(this);
  AnyPromise facts = LkPromises::argTupleP(
      {isNewestRowTrue, documents_->nextChangeCounterP(), documents_->crossCheckP()});
  return Promise<Table>(
      facts
          ->mapDataP([self](bool isNewestRowTrue, int64_t next, Value theirs) -> Resolved<Table> {
            if (!self || self.get()->hasBeenOrWillBeClosed()) return Outcome::canceled();
            return self.get()->compare(theirs, next, isNewestRowTrue);
          })
          ->observeP([self](const Outcome& outcome) {
            if (self && outcome.isError()) self.get()->existingIndexStatus_ = outcome.message();
          }));
}

/// Whether the store still has the document of the newest row, in that version or a later one. It
/// hasn't when its documents came back from a backup.
Promise<bool> IndexDatabase::isNewestRowTrueP(LkDatabase& database) {
  std::string docId;
  int64_t newest = 0;
  auto withoutIndexes = schema_.filledThru(database);
  for (auto& [name, table] : schema_.tables()) {
    if (withoutIndexes.contains(name)) continue;  // it would take long
    auto row = database.execOnce("SELECT docId, max( validRev ) AS n FROM " + name);
    Value number = (*row)["n"];
    if (!number.isNumber() || number.number() <= static_cast<double>(newest)) continue;
    newest = static_cast<int64_t>(number.number());
    docId = (*row)["docId"].toText();
  }
  if (newest == 0) return Outcome::data(true);
  return documents_->isWrittenSinceP(docId, newest);
}

Promise<Table> IndexDatabase::compare(const Value& theirs, int64_t next, bool isNewestRowTrue) {
  constexpr const char* kCode = "docStoreCrossCheck";
  return use([&](LkDatabase& database) -> Promise<Table> {
    auto row = database.exec("SELECT value FROM localState WHERE name == ?", kCode);
    Value mine = row ? (*row)["value"] : Value();
    log_.debug("docStoreCheckCode resolved with %s, expected %s", theirs, mine);
    bool areBothNew = mine.isAbsent() && theirs.isAbsent();
    // A table can't have taken in what the store hasn't written yet.
    Value furthest = (*database.exec("SELECT max( needsUpdateFrom ) AS n FROM indexStatus"))["n"];
    bool belongs = !mine.isAbsent() && mine == theirs && isNewestRowTrue &&
                   (furthest.isAbsent() || furthest.number() <= static_cast<double>(next));
    bool isForeign = !belongs && !areBothNew;
    if (isForeign) log_.warn("index store will blow away everything :: out of sync!!!");

    Table emptied;
    for (const std::string& name : schema_.resetTablesIfNecessary(database, isForeign))
      emptied.append(name);
    existingIndexStatus_ = isForeign ? "out of sync" : found_.empty() ? "testing" : found_;
    if (belongs) return Outcome::data(emptied);
    std::string code = LkIdGenerator::uuidInLowercaseHex();
    log_.debug("docStoreCheckCode generated new check code %s", code);
    database.exec("INSERT OR REPLACE INTO localState VALUES( ?, ? )", kCode, code);
    return documents_->setCrossCheckP(code)->mapDataP([emptied](Value) { return emptied; });
  });
}

std::map<std::string, IndexDatabase::Status> IndexDatabase::statusOfTables() {
  return use([this](LkDatabase& database) {
    std::map<std::string, Status> result;
    auto filledThru = schema_.filledThru(database);
    Table rows =
        database.gatherArrayOfArray("SELECT indexTableName, needsUpdateFrom FROM indexStatus");
    for (const Value& row : rows.items()) {
      std::string name = row.table()[1].toText();
      if (!schema_.tables().contains(name)) continue;  // of another definition
      Status& status = result[name] = {static_cast<int64_t>(row.table()[2].number()), {}};
      if (auto filled = filledThru.find(name); filled != filledThru.end())
        status.filledThru = filled->second;
    }
    if (result.size() != schema_.tables().size())
      throw HxSQLiteError("The status of a table has gone", HxSQLiteError::Reason::damaged);
    return result;
  });
}

// Queries.

Rows IndexDatabase::query(std::string_view sql, Args arguments,
                          const std::optional<Table>& tempIds) {
  return use([&](LkDatabase& database) {
    if (tempIds) loadTempIds(database, *tempIds);
    return database.encodeResults(sql, &Rows::of, arguments);
  });
}

void IndexDatabase::loadTempIds(LkDatabase& database, const Table& ids) {
  // The table is empty again when the database has been opened anew.
  bool isLoaded = std::ranges::equal(tempIds_.items(), ids.items()) &&
                  database.exec("SELECT 1 FROM TEMP_ids LIMIT 1").has_value() == (ids.length() > 0);
  if (isLoaded) return;
  database.withTransactionDo([&] {
    database.exec("DELETE FROM TEMP_ids");
    for (const Value& id : ids.items()) database.exec("INSERT INTO TEMP_ids VALUES( ? )", id);
  });
  tempIds_ = ids;
}

}  // namespace talvo
