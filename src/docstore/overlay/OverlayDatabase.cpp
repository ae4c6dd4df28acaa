#include "docstore/overlay/OverlayDatabase.h"

#include <cstdlib>
#include <set>

#include "core/Format.h"
#include "docstore/DocStoreKind.h"
#include "docstore/overlay/DamagedDatabase.h"
#include "platform/Files.h"
#include "util/LkFileUtils.h"
#include "util/LkIdGenerator.h"
#include "util/LkPathUtils.h"

namespace talvo {

namespace {

/// The schema of the database. Never change the text of a stored table: the store would refuse
/// every existing database, because the edits in it may not be dropped.
LkDatabaseSchema schema() {
  LkDatabaseSchema schema("1.0");
  schema.useWAL().useAlone();
  schema.addTable("CREATE TABLE localState( name UNIQUE NOT NULL, dataType, value )");
  schema.addTable(
      "CREATE TABLE documents( docId UNIQUE NOT NULL, docType, changeCounter, lockCount NOT NULL "
      "DEFAULT 0, embargoedServerValue, serverBaseValue, localOverlay )");
  schema.addTable("CREATE TEMPORARY TABLE TEMP_docIds( docId )");
  schema.addIndex("CREATE INDEX localState_name ON localState( name )");
  schema.addIndex("CREATE INDEX documents_changeCounter ON documents( changeCounter )");
  return schema;
}

/// Statements that read everything that is needed to open the database.
constexpr const char* kReadFirst[] = {
    "SELECT * FROM schemaVersion", "SELECT max( changeCounter ) FROM documents",
    "SELECT max( value ) FROM localState",
    "SELECT count( name ) FROM localState INDEXED BY localState_name",
    "SELECT count( name ) FROM localState INDEXED BY sqlite_autoindex_localState_1"};
/// Statements that read all other tables and indexes, and find each index entry's row. The end of a
/// long value is only read if the value is used. (SQLite's own check would also report a damage if
/// the disk can't be read now.)
constexpr const char* kReadAll[] = {
    "SELECT max( serverBaseValue ), max( localOverlay ) FROM documents",
    "SELECT docType FROM documents INDEXED BY sqlite_autoindex_documents_1 ORDER BY docId",
    "SELECT docType FROM documents INDEXED BY documents_changeCounter ORDER BY changeCounter"};

/// Finds a version of which only zeros are left, as at the end of a file that was cut off.
constexpr const char* kHasNoVersion =
    "SELECT 1 FROM schemaVersion WHERE backwardCompatibleToVersion IS NULL";

// The endings of the files beside the database.
constexpr const char* kDamageReported = "-damaged";
constexpr const char* kReplacement = "-replacement";

/// Returns whether the database is a permanent file, and not one in memory or a temporary one.
bool isFile(const std::string& path) { return path.starts_with('/'); }

/// Returns whether the file is damaged. A large file isn't read completely, which would take
/// seconds. Damage in its middle is found later, by a request that calls `reportDamage`.
bool isDamaged(const std::string& path) {
  constexpr uint64_t kLarge = 16 << 20;
  const uint64_t size = LkFileUtils::fileAttributesAtPath(path)->fileSize;
  HxSQLiteDatabase database(path);
  try {
    database.useAlone();
    for (const char* sql : kReadFirst) database.prepare(sql).run();
    if (database.prepare(kHasNoVersion).step()) return true;
    if (LkFileUtils::exists(path + kDamageReported)) return true;
    if (size < kLarge)
      for (const char* sql : kReadAll) database.prepare(sql).run();
  } catch (const HxSQLiteError& error) {
    if (error.isDamaged()) return true;
    if (!error.isMisfit()) throw;
    // A database without these tables may be of the other kind of store, or new and still empty.
    constexpr uint64_t kEmpty = 16 << 10;
    return size > kEmpty && !database.prepare("SELECT 1 FROM sqlite_master").step();
  }
  return false;
}

void removeDatabase(const std::string& path) {
  for (const char* ending : {"", "-wal", "-shm"})
    if (LkFileUtils::exists(path + ending)) LkFileUtils::remove(path + ending).valuesOrThrow();
}

constexpr const char* kAddLatest = R"(
    INSERT INTO documents( docId, docType, changeCounter, serverBaseValue, localOverlay )
    VALUES( ?, ?, ?, ?, ? )
    ON CONFLICT( docId ) DO UPDATE
    SET docType = excluded.docType, changeCounter = excluded.changeCounter,
        serverBaseValue = excluded.serverBaseValue, localOverlay = excluded.localOverlay
    WHERE excluded.changeCounter > changeCounter)";

constexpr const char* kAddState =
    "INSERT INTO localState( name, dataType, value ) VALUES( ?, ?, ? )";

/// Creates a database with the documents that can be read in a damaged one.
void makeReplacement(const std::string& damaged, const std::string& path) {
  removeDatabase(path);
  HxSQLiteDatabase database(path);
  schema().applyTo(database);
  database.exec("BEGIN");
  HxSQLiteStatement add = database.prepare(kAddLatest);
  DamagedDatabase::readDocuments(damaged, [&](const DamagedDatabase::Row& row) {
    add.run(row.docId, row.docType, row.changeCounter, row.serverBaseValue, row.localOverlay);
  });
  add.finalize();
  database.prepare(kAddState).run(OverlayDatabase::kUnknownOriginals, "boolean", "true");
  database.exec("COMMIT");
  // Moves the write-ahead log into the file, which gets another name.
  database.exec("PRAGMA journal_mode = DELETE");
}

/// Puts a damaged database aside, with its write-ahead log: SQLite would take an old log for that
/// of the replacement. Either of the two files may be missing.
void putAside(const std::string& path) {
  for (const std::string ending : {"", "-wal"}) {
    if (!LkFileUtils::exists(path + ending)) continue;
    const std::string kept =
        LkPathUtils::child(LkPathUtils::parent(path), "unreadable database" + ending);
    const Outcome moved = LkFileUtils::moveToUniquelyNamedFile(path + ending, kept);
    LkLogging::log("ZuDocStoreImp")
        .error("A damaged database is now in %s", moved.valuesOrThrow()[0].toText());
  }
  (void)LkFileUtils::remove(path + "-shm");
}

void replaceIfDamaged(const std::string& path) {
  const std::string replacement = path + kReplacement;
  if (LkFileUtils::exists(path)) {
    if (!isDamaged(path)) return;
    try {
      makeReplacement(path, replacement);
    } catch (const Error&) {
      removeDatabase(replacement);  // the disk may be full
      throw;
    }
  }
  // If the app was killed during these steps, the next start continues with them.
  if (LkFileUtils::exists(replacement)) {
    putAside(path);
    LkFileUtils::move(replacement, path).valuesOrThrow();
  }
  if (LkFileUtils::exists(path + kDamageReported))
    LkFileUtils::remove(path + kDamageReported).valuesOrThrow();
}

/// Reports damage if a backup was copied over the folder. The database may then have the
/// write-ahead log of a newer one, and it lacks the photos of newer originals.
///
/// There are also several marks if each backup was copied over the one before. Then the database is
/// the latest one, and lacks nothing. It mustn't count as damaged: photos that were deleted between
/// two backups would be imported again.
void noticeCopiedBackup(const std::string& path) {
  const std::string folder = LkPathUtils::parent(path);
  const std::string nameOfLatest = path + "-start";  // a file that contains this name
  const std::string begin = LkPathUtils::leafName(nameOfLatest) + "-";
  std::set<std::string> marks;  // the latest at the end
  for (const auto& [name, kind] : Files::current().list(folder))
    if (name.starts_with(begin)) marks.insert(name);
  const std::string latest = marks.empty() ? begin : *marks.rbegin();
  if (marks.size() > 1) {
    const Outcome known = LkFileUtils::readFile(nameOfLatest);
    const bool isLatest = known.isData() && known[0].toText() == latest;
    if (!isLatest || LkFileUtils::exists(path + "-wal")) OverlayDatabase::reportDamage(path);
    marks.erase(latest);
    for (const std::string& old : marks) (void)LkFileUtils::remove(LkPathUtils::child(folder, old));
  }
  const uint64_t number = std::strtoull(latest.c_str() + begin.size(), nullptr, 10) + 1;
  const std::string next =
      begin + formatText("%010d-", number) + LkIdGenerator::uuidInLowercaseHex();
  const std::string now = LkPathUtils::child(folder, next);
  // Renaming never leaves two of them, even if the disk fails.
  (void)(latest == begin ? LkFileUtils::replaceFile(now, "")
                         : LkFileUtils::move(LkPathUtils::child(folder, latest), now));
  (void)LkFileUtils::replaceFile(nameOfLatest, next);
}

}  // namespace

Ref<LkDatabase> OverlayDatabase::open(const std::string& path) {
  if (isFile(path)) {
    noticeCopiedBackup(path);
    replaceIfDamaged(path);
    prepareDocStorePath(DocStoreKind::overlay, path);
  }
  LkLogging::log("ZuDocStoreImp").info("dbPath = %s", path);
  return make<LkDatabase>(path, schema());
}

void OverlayDatabase::reportDamage(const std::string& path) {
  if (isFile(path)) (void)LkFileUtils::replaceFile(path + kDamageReported, "");
}

}  // namespace talvo
