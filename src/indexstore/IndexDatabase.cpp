#include "indexstore/IndexDatabase.h"

#include <algorithm>

#include "docstore/HxZuDocStorePath.h"
#include "runtime/HxCapabilities.h"
#include "util/LkFileUtils.h"
#include "util/LkIdGenerator.h"
#include "util/LkPathUtils.h"

namespace talvo {

namespace {

/// Returns the map server's log, because it is the map server that waits for the comparison.
Log& comparisonLog() { return LkLogging::log("HxIndexStoreMapServer"); }

constexpr const char* kSetCrossCheck = R"(
    INSERT OR REPLACE INTO localState VALUES( 'docStoreCrossCheck', ? ))";
Value crossCheckIn(LkDatabase& database) {
  auto row = database.exec("SELECT value FROM localState WHERE name == 'docStoreCrossCheck'");
  return row ? (*row)["value"] : Value();
}

/// Returns the first change counter that a table doesn't include. Raises an Error if it can't be
/// read.
int64_t changeCounterIn(const Value& needsUpdateFrom) {
  if (needsUpdateFrom.isNumber()) return static_cast<int64_t>(needsUpdateFrom.number());
  throw HxSQLiteError("The status of a table isn't readable", HxSQLiteError::Reason::damaged);
}

/// Returns whether any table includes changes that documents with this `unseenFrom`
/// (IndexSource.h) don't have.
bool isAheadOf(int64_t unseenFrom, LkDatabase& database) {
  const Value furthest =
      (*database.exec("SELECT max( needsUpdateFrom ) AS n FROM indexStatus"))["n"];
  return !furthest.isAbsent() && changeCounterIn(furthest) > unseenFrom;
}

// The endings of a database file and of the files that SQLite keeps beside it.
constexpr const char* kFileEndings[] = {"", "-shm", "-wal"};

/// Moves the index of an overlay store here if an earlier release has left it among the caches.
void moveFromEarlierPlace(const std::string& catalogId, const std::string& path) {
  for (std::string ending : kFileEndings)
    if (LkFileUtils::exists(path + ending)) return;
  std::string earlier = LkPathUtils::child(LkPathUtils::getStandardFilePath("spindaraCaches"),
                                           catalogId + ".zuindex");
  for (std::string ending : kFileEndings)
    if (LkFileUtils::exists(earlier + ending))
      (void)LkFileUtils::move(earlier + ending, path + ending);
}

/// Returns the path of the index. It is in memory or in a temporary file if the documents are;
/// otherwise it lies beside their file.
std::string pathFor(const IndexSource& documents) {
  const std::string& store = documents.location();
  for (const char* own : {":memory:", ":temp:"})
    if (store.starts_with(own)) return own;
  if (documents.isOverlayStore())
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
  // The worker of the documents creates the same folder, but perhaps a moment later.
  if (isFile) LkFileUtils::mkdir(LkPathUtils::parent(path_)).valuesOrThrow();
  if (isFile && documents_->isOverlayStore()) {
    moveFromEarlierPlace(documents_->location(), path_);
    if (found_.empty()) found_ = LkFileUtils::exists(path_) ? "exists" : "missing";
  }
  if (!isDamaged_) {
    try {
      return schema_.openOrCreateDatabaseAtPath(path_);
    } catch (const HxSQLiteError& error) {
      if (!error.isDamaged() && !error.isMisfit()) throw;
    } catch (const Error&) {
      // The database has another version.
    }
    log_.warn("HxIndexStore was corrupt. Deleting and rebuilding.");
  }
  deleteFiles();
  found_ = "corrupt";
  auto made = schema_.openOrCreateDatabaseAtPath(path_);
  isDamaged_ = false;
  return made;
}

void IndexDatabase::discardDamaged() {
  log_.warn("HxIndexStore was corrupt. Deleting and rebuilding.");
  isDamaged_ = wasDamaged_ = true;
  opener_.discard();
}

// Whether index and documents belong together.

Promise<Table> IndexDatabase::readyP() {
  const Outcome outcome = co_await settled(matchP());
  if (outcome.isError()) existingIndexStatus_ = outcome.message();
  co_return outcome;
}

Promise<Table> IndexDatabase::matchP() {
  try {
    opener_.store();
  } catch (const Error& error) {
    co_return Outcome::error(error.message());
  }
  const int64_t unseenFrom = co_await documents_->unseenFromP();
  const Value theirs = co_await documents_->crossCheckP();
  if (hasBeenOrWillBeClosed()) co_return Outcome::canceled();

  Table emptied;
  std::string newCrossCheck;  // empty if both keep the one they have
  use([&](LkDatabase& database) {
    const Value mine = crossCheckIn(database);
    comparisonLog().debug("expectedCheckCode is %s is new = %s", mine, mine.isAbsent());
    comparisonLog().debug("docStoreCheckCode resolved with %s, expected %s", theirs, mine);
    const bool areBothNew = mine.isAbsent() && theirs.isAbsent();
    const bool isForeign = !areBothNew && (mine != theirs || isAheadOf(unseenFrom, database));
    if (isForeign) comparisonLog().warn("index store will blow away everything :: out of sync!!!");
    for (const std::string& name : schema_.resetTablesIfNecessary(database, isForeign))
      emptied.append(name);
    if (areBothNew || isForeign) {
      newCrossCheck = LkIdGenerator::uuidInLowercaseHex();
      comparisonLog().debug("writing new docStoreCrossCheck = %s", newCrossCheck);
      database.exec(kSetCrossCheck, newCrossCheck);
    }
    existingIndexStatus_ = isForeign ? "out of sync" : found_.empty() ? "testing" : found_;
  });
  if (!newCrossCheck.empty()) {
    comparisonLog().debug("write check code to doc store");
    co_await documents_->setCrossCheckP(newCrossCheck);
  }
  co_await documents_->beginToFollowP();
  co_return emptied;
}

std::map<std::string, IndexDatabase::Status> IndexDatabase::statusOfTables() {
  return use([this](LkDatabase& database) {
    std::map<std::string, Status> result;
    auto loading = schema_.bulkLoadUntil(database);
    Table rows =
        database.gatherArrayOfArray("SELECT indexTableName, needsUpdateFrom FROM indexStatus");
    for (const Value& row : rows.items()) {
      std::string name = row.table()[1].toText();
      if (!schema_.tables().contains(name)) continue;  // of another definition
      Status& status = result[name] = {changeCounterIn(row.table()[2]), {}};
      if (auto found = loading.find(name); found != loading.end())
        status.bulkLoadUntil = found->second;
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
  // After the database was opened again, the table is empty.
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
