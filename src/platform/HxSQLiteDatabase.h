#pragma once

// The only access to SQLite: connections, and prepared statements with typed parameters and
// results.
//
//   HxSQLiteDatabase database(path);
//   database.exec("CREATE TABLE notes( id, body )");
//   auto insert = database.prepare("INSERT INTO notes VALUES( ?, ? )");
//   insert.run(7, "Norway");
//   auto read = database.prepare("SELECT id, body FROM notes WHERE id > ?");
//   for (read.bind(3); read.step();) use(read.integer(0), read.text(1));
//
// Each failure of SQLite is thrown as an HxSQLiteError with its message, so that a surrounding
// transaction is rolled back. Never put values into the text of a statement; bind them to its "?"
// parameters.
//
// A connection and its statements must be used on one thread only. Several threads can open the
// same file, each with its own connection. If the file is locked, an operation waits for up to ten
// seconds. A transaction that reads before it writes should begin with "BEGIN IMMEDIATE", since
// SQLite can't wait for the lock later.

#include <memory>
#include <optional>

#include "core/Error.h"
#include "core/PlainValues.h"
#include "core/Table.h"

struct sqlite3_stmt;

namespace talvo {

struct HxSQLiteConnection;

class HxSQLiteError final : public Error {
 public:
  enum class Reason : uint8_t { damaged, inUse, misfit, other };
  HxSQLiteError(std::string message, Reason reason) : Error(std::move(message)), reason_(reason) {}
  /// Whether the file is damaged or isn't a database. False if the disk can't be read.
  bool isDamaged() const noexcept { return reason_ == Reason::damaged; }
  /// Whether the file doesn't have what was asked for, such as a column, or has a format that
  /// SQLite doesn't know. Also true for SQL with a syntax error.
  bool isMisfit() const noexcept { return reason_ == Reason::misfit; }
  /// Whether another connection has locked the file.
  bool isInUse() const noexcept { return reason_ == Reason::inUse; }

 private:
  Reason reason_;
};

/// A prepared statement. It can be run several times, with other values each time.
class HxSQLiteStatement {
 public:
  /// Binds the values to the parameters 1, 2, ... and prepares the statement for running.
  /// Parameters without a value are NULL. Raises an Error for more values than parameters. Accepts
  /// numbers, booleans (stored as 1 and 0), texts, std::optional of these, and Value. The values
  /// are copied.
  template <class... T>
  void bind(const T&... values) {
    begin(sizeof...(T));
    int position = 0;
    (bindAt(++position, values), ...);
  }
  /// Like `bind`, for values whose types aren't known at compile time. An absent value becomes
  /// NULL, a whole number an integer, and a data blob its bytes. Raises an Error for tables,
  /// functions and other objects.
  void bindByPosition(Args values);

  /// Goes to the next row. Returns false after the last row; the statement can then be run again.
  bool step();

  // The current row, which `step` has gone to. Columns are counted from 0. If a column has another
  // type than the function returns, SQLite converts it.
  int columns() const noexcept;
  /// Returns the name that SQLite gives the column, such as "max( counter )" without an AS clause.
  std::string_view columnName(int column) const;
  /// Returns the kind of the column's value: absent, number, text, or object for a blob.
  Value::Kind kind(int column) const noexcept;
  bool isNull(int column) const noexcept { return kind(column) == Value::Kind::absent; }
  int64_t integer(int column) const noexcept;
  double number(int column) const noexcept;
  /// Returns the bytes of a text or blob. They are valid until the next call of `step`, `reset` or
  /// `bind`.
  std::string_view text(int column) const noexcept;
  /// Returns the column as a value: an absent value for NULL, and a data blob for a blob.
  Value value(int column) const;

  /// Binds the values and runs the statement to its end. Rows are ignored.
  template <class... T>
  void run(const T&... values) {
    bind(values...);
    while (step()) {
    }
  }
  /// Runs the statement to its end, and returns the first row as a table by column names. Returns
  /// std::nullopt if there is no row.
  std::optional<Table> runToCompletion();
  /// Runs the statement to its end, and returns a list of all rows. Each row is a list, which has
  /// no value where a column is NULL.
  Table gatherArrayOfArray();
  /// Goes to the next row and returns its values; std::nullopt after the last row.
  std::optional<Values> stepValues();

  /// Stops reading. Until then, unread rows keep a lock on the database.
  void reset() noexcept;
  /// Frees the statement. It can't be used afterwards.
  void finalize() noexcept;
  bool isFinalized() const noexcept { return statement_ == nullptr; }

 private:
  friend class HxSQLiteDatabase;
  struct Finalizer {
    void operator()(sqlite3_stmt* statement) const noexcept;
  };
  HxSQLiteStatement(std::shared_ptr<HxSQLiteConnection> connection,
                    sqlite3_stmt* statement) noexcept
      : connection_(std::move(connection)), statement_(statement) {}

  void begin(size_t values);
  template <class T>
  void bindAt(int position, const T& value) {
    if constexpr (std::integral<T>) {
      bindInteger(position, static_cast<int64_t>(value));
    } else if constexpr (std::convertible_to<T, std::string_view>) {
      bindText(position, value);
    } else if constexpr (requires { value.has_value(); }) {
      if (value) bindAt(position, *value);
    } else {
      bindValue(position, value);
    }
  }
  void bindInteger(int position, int64_t value);
  void bindText(int position, std::string_view value);
  void bindBytes(int position, std::string_view value);
  void bindValue(int position, const Value& value);
  void check(int result) const;

  std::shared_ptr<HxSQLiteConnection> connection_;  // must exist longer than the statement
  std::unique_ptr<sqlite3_stmt, Finalizer> statement_;
};

/// A connection to a database.
class HxSQLiteDatabase {
 public:
  /// Opens the database at the path, and creates the file (but not its folder) if it doesn't exist.
  /// The path ":memory:" means a database in memory, and an empty path one in a temporary file.
  /// Both can only be used by this connection. A file that can't be written is opened for reading.
  explicit HxSQLiteDatabase(const std::string& path);
  bool isReadOnly() const;
  /// Locks the file as long as it is open here, so that no other connection can use it, not even in
  /// another process. The next operation takes the lock (without a write-ahead log, the next change
  /// does), and fails immediately if the file is in use. Does nothing if the database is read-only.
  /// Call this before any other function. A database with a write-ahead log can then be opened even
  /// if the disk is full.
  void useAlone();

  /// Prepares a statement. Raises an Error if the text isn't exactly one SQL statement.
  HxSQLiteStatement prepare(std::string_view sql);
  /// Runs one or more statements without parameters.
  void exec(const std::string& sql);
  int64_t getLastInsertRowID() const;
  /// The number of rows that the latest INSERT, UPDATE or DELETE has changed.
  int64_t changes() const;
  /// The value of this connection's change counter. The SQL function `incrementChangeCounter()`
  /// returns it and then adds 1 to it.
  int64_t getChangeCounter() const;
  void setChangeCounter(int64_t next);

  /// Deletes everything in the database, even if it is damaged. This affects all connections to the
  /// file. No statement of this connection may have unread rows.
  void clear();
  /// Closes this object: later operations on it raise an Error. Its statements can still be used.
  /// The file is closed when the last of them has been finalised.
  void close() noexcept { connection_ = nullptr; }
  bool isOpen() const noexcept { return connection_ != nullptr; }

 private:
  HxSQLiteConnection& connection() const;
  std::shared_ptr<HxSQLiteConnection> connection_;
};

}  // namespace talvo
