/*
 * Keeps the database and the files of the service in step. Inside a transaction, `write` stores a
 * file under its digest, and `deleteLater` notes names both in `toDelete_` and in the table
 * `givenUp`. When the transaction is over, `deleteUnreferenced` goes through the noted names and
 * deletes those files to which neither `binaries` nor `parts` refers. A new file is noted as well,
 * so it disappears again if its transaction is rolled back. After a restart, the constructor reads
 * the table and finishes the work.
 */
#include "service/Storage.h"

#include <algorithm>
#include <cmath>

#include "core/Format.h"
#include "util/HxDigest.h"
#include "util/LkDate.h"
#include "util/LkFileUtils.h"

namespace talvo::cloud {

namespace {

LkDatabaseSchema schema() {
  LkDatabaseSchema schema("1.0");
  schema.useWAL().useAlone();
  // Has no row until `nextTime` is first called, and a single one from then on.
  schema.addTable("CREATE TABLE clock( last INTEGER )");
  schema.addTable("CREATE TABLE givenUp( file TEXT PRIMARY KEY )");

  schema.addTable(
      "CREATE TABLE accounts( id TEXT PRIMARY KEY, email TEXT UNIQUE, firstName, lastName, salt, "
      "passwordDigest, settings, created )");
  schema.addTable("CREATE TABLE devices( id TEXT PRIMARY KEY, account, value )");
  schema.addTable("CREATE TABLE secrets( client, digest, PRIMARY KEY( client, digest ) )");
  // Codes, tokens and tickets. The tokens of one sign-in have the same session.
  schema.addTable(
      "CREATE TABLE tokens( digest TEXT PRIMARY KEY, kind, account, session, goodFor, expires )");
  schema.addIndex("CREATE INDEX tokens_account ON tokens( account )");
  schema.addIndex("CREATE INDEX tokens_session ON tokens( session )");
  schema.addIndex("CREATE INDEX tokens_expires ON tokens( expires )");

  schema.addTable("CREATE TABLE catalogs( id TEXT PRIMARY KEY, owner, created, value )");
  schema.addIndex("CREATE INDEX catalogs_owner ON catalogs( owner )");
  schema.addTable(
      "CREATE TABLE members( catalog, email, hasAccepted, PRIMARY KEY( catalog, email ) )");
  schema.addIndex("CREATE INDEX members_email ON members( email )");

  // A membership or a comment belongs to `container`, an album or a space, and to `item`, which is
  // in there.
  schema.addTable(
      "CREATE TABLE documents( catalog, id, type, created, updated, deletedBy, container, item, "
      "value, PRIMARY KEY( catalog, id ) )");
  schema.addIndex("CREATE INDEX documents_updated ON documents( catalog, updated )");
  schema.addIndex("CREATE INDEX documents_item ON documents( catalog, item, container )");
  schema.addIndex("CREATE INDEX documents_container ON documents( catalog, container )");
  schema.addTable(
      "CREATE TABLE revisions( catalog, asset, id, PRIMARY KEY( catalog, asset, id ) )");

  // `place` is the end of the file's address, behind the address of the asset.
  schema.addTable(
      "CREATE TABLE binaries( catalog, asset, place, type, file, "
      "PRIMARY KEY( catalog, asset, place ) )");
  schema.addIndex("CREATE INDEX binaries_file ON binaries( file )");
  schema.addTable(
      "CREATE TABLE uploads( id TEXT PRIMARY KEY, catalog, asset, revision, type, isFinished )");
  schema.addIndex("CREATE INDEX uploads_asset ON uploads( catalog, asset )");
  // Some databases also have a table "uploadedParts", which isn't used any more.
  schema.addTable(
      "CREATE TABLE parts( upload, number INTEGER, file, PRIMARY KEY( upload, number ) )");
  schema.addIndex("CREATE INDEX parts_file ON parts( file )");
  return schema;
}

// Runs while `folder_` is initialized, which is declared before `database_`. So the folder exists
// when the database is opened in it.
std::string madeFolder(const std::string& folder) {
  LkFileUtils::mkdir(folder + "/files").valuesOrThrow();
  return folder + "/files";
}

}  // namespace

Storage::Storage(const std::string& folder)
    : files_(Files::current()),
      folder_(madeFolder(folder)),
      database_(make<LkDatabase>(folder + "/service.db", schema(), /*noStatistics=*/true)) {
  // If the service was killed, files that the last change had to delete may still exist.
  Table files = database_->gatherArrayOfArray("SELECT file FROM givenUp");
  // Columns of a row count from 1.
  for (const Value& row : files.items()) toDelete_.insert(row.table()[1].toText());
  deleteUnreferenced();
}

// Counts in microseconds. If the clock says 990 but the last time was 1000, the result is 1001, so
// a clock that is set back can't produce an earlier or an equal time.
std::string Storage::nextTime() {
  auto last = database_->exec("SELECT last FROM clock");
  int64_t now = std::llround(LkDate::timeNow() * 1e6);
  if (last) {
    now = std::max(now, static_cast<int64_t>((*last)["last"].number()) + 1);
    database_->exec("UPDATE clock SET last = ?", now);
  } else {
    database_->exec("INSERT INTO clock VALUES( ? )", now);
  }
  // Rounded down first, because the function rounds to the nearest second. 5'900'000 microseconds
  // must become second 5 and ".900000Z", not second 6. The fraction always has six digits, so the
  // texts sort like the times.
  std::string text = LkDate::timeInIso8601FormatNearestSecond(std::floor(now / 1e6));
  text.pop_back();  // the Z
  return text + formatText(".%06dZ", now % 1'000'000);
}

std::string Storage::write(const std::vector<SharedBytes>& pieces) {
  auto draft = files_.makeDraft(folder_);
  HxDigest digest("SHA256");
  for (const SharedBytes& piece : pieces) {
    draft->write(piece.view());
    digest.update(piece.view());
  }
  std::string name = digest.digest().hex;
  // A rollback removes the row from `givenUp`, but the name stays in `toDelete_`. That is how the
  // file of a failed change is found and deleted.
  deleteLater(name);  // unless the transaction refers to it
  // The order matters: first the bytes reach the disk, then the file gets its name, then the
  // folder's entry for that name is made durable. With another order, a power failure could leave
  // a name in front of incomplete bytes.
  draft->sync();
  draft->publish(pathOf(name));  // a file with the same bytes may exist
  files_.syncFolder(folder_);
  return name;
}

// The piece only points to the caller's bytes and doesn't own them. That is enough, since they are
// written before the call returns.
std::string Storage::store(std::string_view bytes) { return write({SharedBytes(bytes, nullptr)}); }

std::string Storage::join(const std::vector<std::string>& names) {
  std::vector<SharedBytes> pieces;
  for (const std::string& name : names) pieces.push_back(open(name));
  return write(pieces);
}

SharedBytes Storage::open(const std::string& name) { return files_.map(pathOf(name)); }

void Storage::deleteBinaries(std::string_view catalog, std::optional<std::string_view> asset) {
  Values ids{catalog};
  if (asset) ids.push(*asset);
  const std::string theirs = asset ? " WHERE catalog = ?1 AND asset = ?2" : " WHERE catalog = ?1";
  const std::string uploads = "( SELECT id FROM uploads" + theirs + " )";
  // The names are gathered before the rows that hold them are deleted. UNION also drops
  // duplicates.
  Table files =
      database_->gatherArrayOfArray("SELECT file FROM binaries" + theirs +
                                        " UNION SELECT file FROM parts WHERE upload IN " + uploads,
                                    ids);
  for (const Value& row : files.items()) deleteLater(row.table()[1].toText());
  // Must come before the deletion of the uploads, because the parts are found through them.
  database_->exec("DELETE FROM parts WHERE upload IN " + uploads, ids);
  for (const char* table : {"uploads", "binaries", "revisions"})
    database_->exec("DELETE FROM " + std::string(table) + theirs, ids);
}

void Storage::deleteLater(const std::string& name) {
  // An empty set means that the last sweep finished its list, so the rows in the table are out of
  // date. They are cleared here, in the transaction of the next change, because the sweep itself
  // runs after its transaction.
  if (toDelete_.empty()) database_->exec("DELETE FROM givenUp");
  toDelete_.insert(name);
  database_->exec("INSERT OR IGNORE INTO givenUp VALUES( ? )", name);
}

// One use is enough, so the query stops at the first row. Copies of an asset may share a file, as
// may parts with the same bytes.
bool Storage::isReferenced(const std::string& name) {
  return database_
      ->exec(
          "SELECT 1 FROM binaries WHERE file = ?1 UNION ALL "
          "SELECT 1 FROM parts WHERE file = ?1 LIMIT 1",
          name)
      .has_value();
}

// Called when a change has been committed or rolled back, so `isReferenced` sees the final state.
// It runs in a destructor, possibly while another exception is under way, and therefore keeps an
// Error to itself.
void Storage::deleteUnreferenced() noexcept {
  std::erase_if(toDelete_, [this](const std::string& name) {
    try {
      // A file in use leaves the list too. It is noted again when a later change gives it up.
      if (isReferenced(name)) return true;
      // After a restart, the list still has the files that were deleted last.
      if (files_.attributes(pathOf(name))) files_.remove(pathOf(name));
      return true;
    } catch (const Error&) {
      return false;  // tried again after the next change, or at the next start
    }
  });
}

}  // namespace talvo::cloud
