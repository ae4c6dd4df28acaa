#pragma once

// An open SQLite database whose tables follow a schema. SQL texts are prepared once and kept, so
// they should be fixed; values are always passed beside them, for their "?" parameters.
//
//   auto database = make<LkDatabase>(path, schema);
//   database->exec("INSERT INTO notes VALUES( ?, ? )", 7, "Norway");
//   Table rows = database->gatherArrayOfArray("SELECT id, body FROM notes WHERE id > ?", 3);
//
// Whatever fails is thrown. A connection belongs to the thread that made it, and closes with it.
//
// A disk may fail for a while. A file that could only be opened for reading is opened again when a
// transaction begins, at most once a second; what needs no transaction isn't worth it.

#include <optional>
#include <unordered_map>

#include "core/HxCloseSupport.h"
#include "core/LkLogging.h"
#include "core/Outcome.h"
#include "database/LkDatabaseSchema.h"
#include "database/QueryProfile.h"
#include "platform/HxSQLiteDatabase.h"
#include "runtime/diagnostics/HxDiagnosticLog.h"

namespace talvo {

class LkDatabase final : public Closeable {
 public:
  /// Opens or creates the database file. A path that begins with ":memory:" gives a database in
  /// memory, one that begins with ":temp:" a temporary file; both are this connection's own.
  LkDatabase(std::string_view path, const LkDatabaseSchema& schema, bool noStatistics = false);
  /// Makes what a further schema declares, too. Gives the names of the tables that are new.
  std::vector<std::string> apply(const LkDatabaseSchema& schema) { return schema.applyTo(open()); }

  // Running a statement. `values` are what HxSQLiteStatement::bind takes, or one list of values
  // (Args, Values).

  /// Gives the first row by column name, or nothing.
  template <class... T>
  std::optional<Table> exec(std::string_view sql, const T&... values) {
    return run("exec %s", sql, &HxSQLiteStatement::runToCompletion, values...);
  }
  /// The same for SQL that runs once: the prepared statement isn't kept.
  template <class... T>
  std::optional<Table> execOnce(std::string_view sql, const T&... values) {
    log_.info("execOnce %s", sql);
    HxSQLiteStatement statement = connection().prepare(sql);
    bind(statement, values...);
    return statement.runToCompletion();
  }
  /// Gives all rows as lists.
  template <class... T>
  Table gatherArrayOfArray(std::string_view sql, const T&... values) {
    return run("gatherArrayOfArray %s", sql, &HxSQLiteStatement::gatherArrayOfArray, values...);
  }
  /// Gives what the encoder makes of the statement, which it steps itself.
  template <class F, class... T>
  auto encodeResults(std::string_view sql, F&& encoder, const T&... values) {
    return run("encodeResults %s", sql, encoder, values...);
  }

  /// Runs the function in a transaction and gives its result. When it throws, or the transaction
  /// can't be committed, everything is undone, the change counter included. (Should the disk fail
  /// while it is committed, and the process end before the disk works again, then the next opening
  /// may find it.)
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
  // The SQL function `incrementChangeCounter()` gives this number and moves on to the next one.
  void setChangeCounter(int64_t next);
  int64_t getChangeCounter();

  // The profile of the statements that ran. It is kept from the start, unless the constructor was
  // told otherwise.

  /// Starts afresh.
  void PERF_collectQueryPerformanceStats() { profile_.emplace(); }
  /// Nothing when no profile is kept.
  std::optional<std::string> PERF_generateQueryStatsReport();
  /// Prints it, then keeps none any more.
  void PERF_dumpQueryPerformanceStats();
  /// The profile, which every diagnostic log gets, if there is one.
  std::optional<LogSection> sendDiagnosticLogData();

  /// ":memory:", "" for a temporary file, or the file's path.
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
    void undo() noexcept;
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
    double start = profile_ ? now() : 0;
    HxSQLiteStatement& statement = prepared(sql);
    struct Reset {
      HxSQLiteStatement& statement;
      ~Reset() { statement.reset(); }
    } reset{statement};
    bind(statement, values...);
    if constexpr (std::is_void_v<std::invoke_result_t<F&, HxSQLiteStatement&>>) {
      std::invoke(use, statement);
      if (profile_) profile_->add(sql, now() - start);
    } else {
      auto result = std::invoke(use, statement);
      if (profile_) profile_->add(sql, now() - start);
      return result;
    }
  }
  HxSQLiteStatement& prepared(std::string_view sql);
  double now() const;
  HxSQLiteDatabase& open();
  HxSQLiteDatabase& connection();
  void openAgainToWrite();
  void clearLog() noexcept;

  std::string path_;
  Log& log_;
  const LkDatabaseSchema schema_;
  HxSQLiteDatabase database_;
  std::unordered_map<std::string, HxSQLiteStatement, Hash, std::equal_to<>> statements_;
  std::optional<QueryProfile> profile_;
  bool hasActiveTransaction_ = false;
  bool hasUndoneCommit_ = false;   // the log may still hold it
  double triedToWriteAt_;          // when the file was last opened
  int64_t nextChangeCounter_ = 0;  // while the file is being opened again
};

}  // namespace talvo
