/*
 * Wraps one SQLite connection with a schema, a cache of prepared statements and transactions that
 * roll back unless committed. Statements are prepared through connection(), which opens the file
 * again if an earlier reopening failed. A Transaction first tries to replace a read-only
 * connection and to empty the log after a failed commit, then begins. The change counter is
 * carried over to a new connection and reset on rollback.
 */
#include "database/LkDatabase.h"

#include <cassert>

#include "core/Format.h"
#include "core/Universe.h"
#include "util/LkFileUtils.h"
#include "util/LkStringUtils.h"

namespace talvo {

namespace {

// Counts the databases made in this thread, so that their logs can be told apart by number,
// starting at 1.
struct ConnectionCount final : ModuleState {
  unsigned made = 0;
};

std::string pathForSQLite(std::string_view path) {
  // Text after either prefix is dropped. SQLite takes an empty name as a private temporary
  // database, which it deletes on closing.
  if (path.starts_with(":memory:")) return ":memory:";
  if (path.starts_with(":temp:")) return "";
  return std::string(path);
}

Log& logFor(std::string_view path) {
  Universe& universe = Universe::current();
  return LkLogging::log(formatText("LkDatabase %s %d in thread %s", path,
                                   ++universe.state<ConnectionCount>().made, universe.name()));
}

}  // namespace

LkDatabase::LkDatabase(std::string_view path, const LkDatabaseSchema& schema, bool noStatistics)
    : path_(pathForSQLite(path)),
      log_(logFor(path)),
      schema_(schema),
      database_(path_),
      triedToOpenAt_(HxTimer::now()) {
  log_.info("Make database");
  schema_.applyTo(database_);
  if (!noStatistics) {
    PERF_collectQueryPerformanceStats();
    HxDiagnosticLog::addLogProvider(this, [this] { return sendDiagnosticLogData(); });
  }
  HxCloseSupport::mustCloseAtThreadTermination(this);
}

void LkDatabase::onClose() {
  log_.info("Finalizing statements in preparation for closing database");
  // The statements stay in the map, since one of them may be running right now.
  for (auto& [sql, statement] : statements_) statement.finalize();
  log_.info("Closing database");
  // SQLite can't fully close a connection while statements on it are still open, so they are
  // finalized first.
  database_.close();
}

HxSQLiteStatement& LkDatabase::prepared(std::string_view sql) {
  auto found = statements_.find(sql);
  if (found == statements_.end()) {
    found = statements_.emplace(std::string(sql), connection().prepare(sql)).first;
  } else if (found->second.isFinalized()) {
    // Reopening finalizes the statements but leaves their entries, which are filled again here.
    found->second = connection().prepare(sql);
  }
  return found->second;
}

/// Returns the open connection. Opens the file first if reopening it has failed before.
HxSQLiteDatabase& LkDatabase::connection() {
  if (hasBeenOrWillBeClosed()) throw Error("LkDatabase: database was closed");
  if (!database_.isOpen()) {
    // The new connection is moved into place after the schema has been applied, so an error here
    // leaves database_ closed and the next call tries again.
    HxSQLiteDatabase again(path_);
    again.setChangeCounter(nextChangeCounter_);
    schema_.applyTo(again);
    database_ = std::move(again);
  }
  return database_;
}

void LkDatabase::reopenIfReadOnly() {
  constexpr double kPause = 1;  // seconds
  // After a try at 10.0 s, a call at 10.5 s stays with the old connection and one at 11.0 s tries
  // again. Failed tries count too, since the time is noted beforehand.
  if (!connection().isReadOnly() || HxTimer::now() < triedToOpenAt_ + kPause) return;
  triedToOpenAt_ = HxTimer::now();
  try {
    // Opening would create the file anew if it has been deleted meanwhile.
    if (!LkFileUtils::exists(path_) || HxSQLiteDatabase(path_).isReadOnly()) return;
  } catch (const Error&) {
    return;  // go on reading with the old connection
  }
  // Read before closing, because connection() hands this counter to the new connection, perhaps in
  // a later call if opening fails now.
  nextChangeCounter_ = database_.getChangeCounter();
  // The old connection's locks would keep the new one out.
  for (auto& [sql, statement] : statements_) statement.finalize();
  database_.close();
  connection();
}

/// Empties the write-ahead log, which may still hold a whole transaction whose commit has failed.
void LkDatabase::truncateWriteAheadLog() noexcept {
  try {
    exec("PRAGMA wal_checkpoint( TRUNCATE )");
    hasFailedCommit_ = false;
  } catch (const Error&) {
    // The next transaction tries again.
  }
}

/// Like `connection`, but also logs who has used the database after it was closed.
HxSQLiteDatabase& LkDatabase::checkedConnection() {
  if (!hasBeenOrWillBeClosed()) return connection();
  log_.error("Database used after it was closed via %s", ":traceback:");
  throw Error("LkDatabase: database was closed");
}

int64_t LkDatabase::getLastInsertRowId() {
  log_.info("getLastInsertRowId");
  return checkedConnection().getLastInsertRowID();
}
void LkDatabase::setChangeCounter(int64_t next) {
  log_.info("setChangeCounter %s", next);
  checkedConnection().setChangeCounter(next);
}
int64_t LkDatabase::getChangeCounter() {
  log_.info("getChangeCounter");
  return checkedConnection().getChangeCounter();
}

LkDatabase::Transaction::Transaction(LkDatabase& database) : database_(database) {
  if (database.hasActiveTransaction_)
    throw Error("LkDatabase:withTransactionDo: nested transaction disallowed");
  database.log_.info("withTransactionDo");
  changeCounter_ = database.getChangeCounter();
  // Both steps must come before BEGIN: the first may close the connection, and SQLite can't run a
  // checkpoint inside a transaction.
  database.reopenIfReadOnly();
  if (database.hasFailedCommit_) database.truncateWriteAheadLog();
  database.exec("BEGIN TRANSACTION");
  if (database.profile_) database.profile_->beginTransaction();
  // Set last, because the destructor doesn't run if a line above throws, and a flag left set would
  // make later transactions count as nested.
  database.hasActiveTransaction_ = true;
}

void LkDatabase::Transaction::commit() {
  assert(database_.database_.getChangeCounter() >= changeCounter_);
  database_.log_.info("finish_withTransactionDo success %s", true);
  try {
    database_.exec("COMMIT");
  } catch (const Error&) {
    // This ends the transaction, so the checkpoint below can run. The flag is set before the
    // checkpoint, which clears it on success.
    rollBack();
    database_.hasFailedCommit_ = true;
    database_.truncateWriteAheadLog();
    throw;
  }
  database_.hasActiveTransaction_ = false;
}

LkDatabase::Transaction::~Transaction() {
  // After commit the flag is already false, whether it succeeded or failed.
  if (database_.hasActiveTransaction_) rollBack();
}

void LkDatabase::Transaction::rollBack() noexcept {
  database_.hasActiveTransaction_ = false;
  try {
    // Comes before ROLLBACK, which raises an error if SQLite has already rolled back, and the
    // counter would then not be reset.
    database_.setChangeCounter(changeCounter_);
    database_.exec("ROLLBACK");
    database_.log_.info("finish_withTransactionDo success %s", false);
  } catch (const Error&) {
    // SQLite has rolled back already, as when the disk is full, or the connection was closed.
  }
}

std::optional<std::string> LkDatabase::PERF_generateQueryStatsReport() {
  if (!profile_ || hasBeenOrWillBeClosed()) return std::nullopt;
  return profile_->report(path_, [this](const std::string& sql) {
    std::vector<std::string> plan;
    // Prepared outside the statement cache, so the explaining statements don't pile up there.
    auto explain = connection().prepare("EXPLAIN QUERY PLAN " + sql);
    while (auto row = explain.stepValues()) {
      std::string& line = plan.emplace_back();
      for (const Value& value : *row) line += (line.empty() ? "" : " | ") + value.toText();
    }
    return plan;
  });
}

void LkDatabase::PERF_dumpQueryPerformanceStats() {
  if (auto report = PERF_generateQueryStatsReport()) Universe::current().process().print(*report);
  // Without a profile, later reports return std::nullopt.
  profile_.reset();
}

std::optional<LogSection> LkDatabase::sendDiagnosticLogData() {
  std::optional<std::string> report = PERF_generateQueryStatsReport();
  if (!report) return std::nullopt;
  // The report is escaped because SQL may contain < and >, which would break the HTML around it.
  return LogSection{.name = "Database Performance: " + Universe::current().name(),
                    .id = "LkDatabase-" + path_ + "-" + HxDiagnosticLog::threadInId(),
                    .weight = 2000,
                    .body = "<pre>" + LkStringUtils::escapeHtml(*report) + "</pre>"};
}

}  // namespace talvo
