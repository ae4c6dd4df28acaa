#pragma once

// An open SQLite database whose tables follow a schema. The statement of each SQL text is prepared
// once and kept, so SQL texts should be constants. Values are passed separately, for the "?"
// parameters.
//
//   auto database = make<LkDatabase>(path, schema);
//   database->exec("INSERT INTO notes VALUES( ?, ? )", 7, "Norway");
//   Table rows = database->gatherArrayOfArray("SELECT id, body FROM notes WHERE id > ?", 3);
//
// Every failure is thrown. A connection belongs to the thread that created it, and is closed when
// that thread ends.
//
// The disk may fail for a while. A file that could only be opened for reading is opened again when
// a transaction begins, at most once a second. Statements outside a transaction don't reopen it.

#include <optional>
#include <unordered_map>

#include "core/HxCloseSupport.h"
#include "core/HxTimer.h"
#include "core/LkLogging.h"
#include "core/Outcome.h"
#include "database/LkDatabaseSchema.h"
#include "database/QueryProfile.h"
#include "platform/HxSQLiteDatabase.h"
#include "runtime/diagnostics/HxDiagnosticLog.h"

namespace talvo {

class LkDatabase final : public Closeable {
 public:
  /// Opens the database file, or creates it. A path that begins with ":memory:" gives an in-memory
  /// database, one that begins with ":temp:" a temporary file; no other connection can use either.
  /// With `noStatistics` no query profile is kept.
  LkDatabase(std::string_view path, const LkDatabaseSchema& schema, bool noStatistics = false);
  /// Makes the database match a further schema too; see `LkDatabaseSchema::applyTo`. Returns the
  /// names of the new tables.
  std::vector<std::string> apply(const LkDatabaseSchema& schema) {
    return schema.applyTo(checkedConnection());
  }

  // Running a statement. `values` are bound to its "?" parameters. They are arguments as
  // HxSQLiteStatement::bind takes them, or a single list (Args or Values).

  /// Runs the statement and returns its first row by column name; std::nullopt if there is no row.
  template <class... T>
  std::optional<Table> exec(std::string_view sql, const T&... values) {
    return run("exec %s", sql, &HxSQLiteStatement::runToCompletion, values...);
  }
  /// Runs the statement and returns its first row, like `exec`, but doesn't keep the prepared
  /// statement. For SQL that runs only once.
  template <class... T>
  std::optional<Table> execOnce(std::string_view sql, const T&... values) {
    log_.info("execOnce %s", sql);
    HxSQLiteStatement statement = connection().prepare(sql);
    bind(statement, values...);
    return statement.runToCompletion();
  }
  /// Returns a list of all rows. Each row is a list, which has no value where a column is NULL.
  template <class... T>
  Table gatherArrayOfArray(std::string_view sql, const T&... values) {
    return run("gatherArrayOfArray %s", sql, &HxSQLiteStatement::gatherArrayOfArray, values...);
  }
  /// Passes the statement to `encoder`, which steps through the rows itself. Returns what `encoder`
  /// returns.
  template <class F, class... T>
  auto encodeResults(std::string_view sql, F&& encoder, const T&... values) {
    return run("encodeResults %s", sql, encoder, values...);
  }

  /// Runs the function in a transaction and returns its result. If the function throws or the
  /// commit fails, everything is rolled back, the change counter included. (One exception: if the
  /// disk fails during the commit, and the process ends before the disk works again, the
  /// transaction may still be found when the database is opened next.) Raises an Error if a
  /// transaction is already running.
  template <class F>
  auto withTransactionDo(F&& work) {
    using Result = std::invoke_result_t<F&>;
    static_assert(!std::same_as<std::remove_cvref_t<Result>, Outcome>,
                  "only throwing undoes a transaction; an error outcome would be committed");
    Transaction transaction(*this);
    if constexpr (std::is_void_v<Result>) {
      work();
      transaction.commit();
    } else {
      Result result = work();
      transaction.commit();
      return result;
    }
  }

  int64_t getLastInsertRowId();
  // The change counter. The SQL function `incrementChangeCounter()` returns it and then adds one.
  void setChangeCounter(int64_t next);
  int64_t getChangeCounter();

  // The profile of the statements that ran. It is kept from the start, unless the constructor was
  // given `noStatistics`.

  /// Starts a new, empty profile.
  void PERF_collectQueryPerformanceStats() { profile_.emplace(); }
  /// Returns the profile as text; std::nullopt if no profile is kept.
  std::optional<std::string> PERF_generateQueryStatsReport();
  /// Prints the profile and stops profiling.
  void PERF_dumpQueryPerformanceStats();
  /// The profile as a section for the diagnostic log; std::nullopt if no profile is kept.
  std::optional<LogSection> sendDiagnosticLogData();

  /// The file's path; ":memory:" for an in-memory database, "" for a temporary file.
  const std::string& path() const noexcept { return path_; }
  std::string_view className() const noexcept override { return "LkDatabase"; }
  std::string toText() const override { return "LkDatabase( " + path_ + " )"; }

 protected:
  void onClose() override;

 private:
  class Transaction {
   public:
    explicit Transaction(LkDatabase& database);
    ~Transaction();
    Transaction(const Transaction&) = delete;
    void commit();

   private:
    void rollBack() noexcept;
    LkDatabase& database_;
    int64_t changeCounter_;
  };
  struct Hash : std::hash<std::string_view> {
    using is_transparent = void;
  };

  static void bind(HxSQLiteStatement& statement, Args values) { statement.bindByPosition(values); }
  static void bind(HxSQLiteStatement& statement, const Values& values) {
    statement.bindByPosition(values);
  }
  template <class... T>
  static void bind(HxSQLiteStatement& statement, const T&... values) {
    statement.bind(values...);
  }

  template <class F, class... T>
  auto run(std::string_view message, std::string_view sql, F&& use, const T&... values) {
    log_.info(message, sql);
    double start = profile_ ? HxTimer::now() : 0;
    HxSQLiteStatement& statement = prepared(sql);
    struct Reset {
      HxSQLiteStatement& statement;
      ~Reset() { statement.reset(); }
    } reset{statement};
    bind(statement, values...);
    if constexpr (std::is_void_v<std::invoke_result_t<F&, HxSQLiteStatement&>>) {
      std::invoke(use, statement);
      if (profile_) profile_->add(sql, HxTimer::now() - start);
    } else {
      auto result = std::invoke(use, statement);
      if (profile_) profile_->add(sql, HxTimer::now() - start);
      return result;
    }
  }
  HxSQLiteStatement& prepared(std::string_view sql);
  HxSQLiteDatabase& checkedConnection();
  HxSQLiteDatabase& connection();
  void reopenIfReadOnly();
  void truncateWriteAheadLog() noexcept;

  std::string path_;
  Log& log_;
  const LkDatabaseSchema schema_;
  HxSQLiteDatabase database_;
  std::unordered_map<std::string, HxSQLiteStatement, Hash, std::equal_to<>> statements_;
  std::optional<QueryProfile> profile_;
  bool hasActiveTransaction_ = false;
  bool hasFailedCommit_ = false;   // the write-ahead log may still hold that transaction
  double triedToOpenAt_;           // when the file was last opened, or reopening it last tried
  int64_t nextChangeCounter_ = 0;  // keeps the counter while the file is reopened
};

}  // namespace talvo
