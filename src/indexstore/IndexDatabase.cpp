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

constexpr double kPause = 1;  // seconds between two attempts to open

// What belongs to a database file.
constexpr const char* kFileEndings[] = {"", "-shm", "-wal"};

/// A store in memory or in a temporary file has an index of the same kind, a file one beside it.
std::string pathFor(const IndexSource& documents) {
  const std::string& store = documents.place();
  for (const char* own : {":memory:", ":temp:"})
    if (store.starts_with(own)) return own;
  if (documents.isOlder())
    return LkPathUtils::child(HxZuDocStorePath::dirPathForCatalogId(Uuid(store)), "index");
  std::string path = store;
  size_t dot = path.find_last_of("./\\");
  if (dot != std::string::npos && path[dot] == '.' && dot + 1 < path.size()) path.resize(dot);
  return path + ".hxindex";
}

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

}  // namespace

IndexDatabase::IndexDatabase(HxIndexStoreSchema schema, Ref<IndexSource> documents)
    : schema_(std::move(schema)),
      documents_(std::move(documents)),
      log_(LkLogging::log("HxIndexStoreImp " + documents_->id())),
      path_(pathFor(*documents_)),
      found_("testing"),
      isDamaged_(HxCapabilities::getCapability("HxIndexStoreImp.rebuildIndexStore") == "rebuild") {
  if (documents_->isOlder() && path_[0] != ':') {
    moveFromEarlierPlace(documents_->place(), path_);
    found_ = LkFileUtils::exists(path_) ? "exists" : "missing";
  }
  try {
    open();
  } catch (const Error&) {
    // Who asks for something will be told.
  }
}

void IndexDatabase::deleteFiles() const {
  for (std::string ending : kFileEndings) (void)LkFileUtils::remove(path_ + ending);
}

LkDatabase& IndexDatabase::open() {
  if (database_) return *database_;
  if (hasBeenOrWillBeClosed()) throw Error("The index has been closed");
  double now = Universe::current().process().clock().monotonic();
  if (!fault_.empty() && now < failedAt_ + kPause) throw Error(fault_);
  try {
    database_ = openFile();
  } catch (const Error& error) {
    fault_ = "Can't open the index " + path_ + ": " + error.message();
    failedAt_ = now;
    log_.error(fault_);
    throw Error(fault_);
  }
  addCloseTarget(database_);
  return *database_;
}

Ref<LkDatabase> IndexDatabase::openFile() {
  log_.debug("HxIndexStoreImp.start, dbPath = %s", path_);
  if (!isDamaged_) {
    try {
      return schema_.openOrCreateDatabaseAtPath(path_);
    } catch (const HxSQLiteError& error) {
      if (!error.isDamaged()) throw;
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
  isDamaged_ = true;
  tempIds_.reset();
  removeCloseTarget(database_.get());
  std::exchange(database_, nullptr)->close();
}

// Belonging together.

Promise<Table> IndexDatabase::readyP() {
  try {
    open();
  } catch (const Error& error) {
    return Outcome::error(error.message());
  }
  return Promise<Table>(
      LkPromises::argTupleP({documents_->crossCheckP(), documents_->nextChangeCounterP()})
          ->mapDataP([self = Weak(this)](Value theirs, int64_t next) -> Resolved<Table> {
            if (!self || self.get()->hasBeenOrWillBeClosed()) return Outcome::canceled();
            return self.get()->compare(theirs, next);
          })
          ->observeP([self = Weak(this)](const Outcome& outcome) {
            if (self && outcome.isError()) self.get()->existingIndexStatus_ = outcome.message();
          }));
}

Promise<Table> IndexDatabase::compare(const Value& theirs, int64_t next) {
  constexpr const char* kCode = "docStoreCrossCheck";
  return use([&](LkDatabase& database) -> Promise<Table> {
    auto row = database.exec("SELECT value FROM localState WHERE name == ?", kCode);
    Value mine = row ? (*row)["value"] : Value();
    log_.debug("docStoreCheckCode resolved with %s, expected %s", theirs, mine);
    bool areBothNew = mine.isAbsent() && theirs.isAbsent();
    // A table can't have taken in what the store hasn't written yet.
    Value furthest = (*database.exec("SELECT max( needsUpdateFrom ) AS n FROM indexStatus"))["n"];
    bool belongs = !mine.isAbsent() && mine == theirs &&
                   (furthest.isAbsent() || furthest.number() <= static_cast<double>(next));
    bool isForeign = !belongs && !areBothNew;
    if (isForeign) log_.warn("index store will blow away everything :: out of sync!!!");

    Table emptied;
    for (const std::string& name : schema_.resetTablesIfNecessary(database, isForeign))
      emptied.append(name);
    existingIndexStatus_ = isForeign ? "out of sync" : found_;
    if (belongs) return Outcome::data(emptied);
    std::string code = LkIdGenerator::uuidInLowercaseHex();
    log_.debug("docStoreCheckCode generated new check code %s", code);
    database.exec("INSERT OR REPLACE INTO localState VALUES( ?, ? )", kCode, code);
    return documents_->setCrossCheckP(code)->mapDataP([emptied](Value) { return emptied; });
  });
}

// Queries.

Rows IndexDatabase::query(std::string_view sql, Args arguments,
                          const std::optional<Table>& tempIds) {
  return use([&](LkDatabase& database) {
    if (tempIds) loadTempIds(*tempIds);
    return database.encodeResults(sql, &Rows::of, arguments);
  });
}

void IndexDatabase::loadTempIds(const Table& ids) {
  if (tempIds_ && std::ranges::equal(tempIds_->items(), ids.items())) return;
  tempIds_.reset();
  database_->withTransactionDo([&] {
    database_->exec("DELETE FROM TEMP_ids");
    for (const Value& id : ids.items()) database_->exec("INSERT INTO TEMP_ids VALUES( ? )", id);
  });
  tempIds_ = ids;
}

}  // namespace talvo
