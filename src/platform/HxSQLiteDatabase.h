#pragma once

// The one way to SQLite: connections and prepared statements with typed binding and reading.
//
//   HxSQLiteDatabase database(path);
//   database.exec("CREATE TABLE notes( id, body )");
//   auto insert = database.prepare("INSERT INTO notes VALUES( ?, ? )");
//   insert.run(7, "Norway");
//   auto read = database.prepare("SELECT id, body FROM notes WHERE id > ?");
//   for (read.bind(3); read.step();) use(read.integer(0), read.text(1));
//
// Every failure is thrown as an HxSQLiteError with SQLite's message, so that it undoes whatever
// transaction it happens in. SQL text never holds values: those are bound to its "?" parameters.
//
// A connection and its statements belong to one thread. Several threads may open one file, each
// with a connection of its own; whoever finds it locked waits up to ten seconds. A transaction that
// reads before it writes should start with "BEGIN IMMEDIATE": SQLite can't let it wait later on.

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
  /// The file holds no database, or a broken one; not when the disk just can't be read.
  bool isDamaged() const noexcept { return reason_ == Reason::damaged; }
  /// What was asked for doesn't fit what is in the file: a column that isn't there, for instance, or
  /// a format that SQLite doesn't know.
  bool isMisfit() const noexcept { return reason_ == Reason::misfit; }
  /// Somebody else has locked the file.
  bool isInUse() const noexcept { return reason_ == Reason::inUse; }

 private:
  Reason reason_;
};

/// A prepared statement. It can be bound and run again after any earlier run.
class HxSQLiteStatement {
 public:
  /// Binds copies of the values to the parameters 1, 2, ... and makes the statement ready to run;
  /// parameters that get no value are NULL. Takes numbers, booleans (as 1 and 0), texts, optionals
  /// of these, and values.
  template <class... T>
  void bind(const T&... values) {
    begin(sizeof...(T));
    int place = 0;
    (bindAt(++place, values), ...);
  }
  /// The same for values as they come: absent is NULL, a whole number an integer, a data blob its
  /// bytes. Raises an Error for any other table, function or object.
  void bindByPosition(Args values);

  /// Goes to the next row; false after the last, when the statement is ready to run again.
  bool step();

  // The row that `step` went to. Columns count from 0; SQLite converts between kinds where it must.
  int columns() const noexcept;
  /// As SQLite gives it: "max( counter )" for a column without an AS clause.
  std::string_view columnName(int column) const;
  /// That of its value: absent, number, text or object.
  Value::Kind kind(int column) const noexcept;
  bool isNull(int column) const noexcept { return kind(column) == Value::Kind::absent; }
  int64_t integer(int column) const noexcept;
  double number(int column) const noexcept;
  /// The bytes of a text or blob, valid until the statement steps, is reset or is bound again.
  std::string_view text(int column) const noexcept;
  /// NULL is absent, a blob a data blob.
  Value value(int column) const;

  /// Binds, then runs to the end without looking at rows.
  template <class... T>
  void run(const T&... values) {
    bind(values...);
    while (step()) {
    }
  }
  /// Runs to the end; gives the first row by column name, or nothing when there is none.
  std::optional<Table> runToCompletion();
  /// Runs to the end; gives each row as a list in which a NULL leaves its place empty.
  Table gatherArrayOfArray();
  /// Goes to the next row and gives its values; nothing after the last row.
  std::optional<Values> stepValues();

  /// Leaves the rows that haven't been read. Until then they hold a lock on the database.
  void reset() noexcept;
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
  void bindAt(int place, const T& value) {
    if constexpr (std::integral<T>) {
      bindInteger(place, static_cast<int64_t>(value));
    } else if constexpr (std::convertible_to<T, std::string_view>) {
      bindText(place, value);
    } else if constexpr (requires { value.has_value(); }) {
      if (value) bindAt(place, *value);
    } else {
      bindValue(place, value);
    }
  }
  void bindInteger(int place, int64_t value);
  void bindText(int place, std::string_view value);
  void bindBytes(int place, std::string_view value);
  void bindValue(int place, const Value& value);
  void check(int result) const;

  std::shared_ptr<HxSQLiteConnection> connection_;  // outlives the statement
  std::unique_ptr<sqlite3_stmt, Finalizer> statement_;
};

class HxSQLiteDatabase {
 public:
  /// Opens the database at the path, making the file (not its folder) if it is missing. ":memory:"
  /// is a database in memory and "" one in a temporary file; both are private to the connection. A
  /// file that can't be written opens for reading.
  explicit HxSQLiteDatabase(const std::string& path);
  bool isReadOnly() const;
  /// Lets nobody else use the file while it is open here, not even another process, and doesn't
  /// wait for whoever uses it now. Called before anything else; a database with a write-ahead log
  /// then opens on a full disk too.
  void useAlone();

  /// Raises an error for SQL that isn't exactly one statement.
  HxSQLiteStatement prepare(std::string_view sql);
  /// Runs one or more statements without parameters.
  void exec(const std::string& sql);
  int64_t getLastInsertRowID() const;
  /// How many rows the latest INSERT, UPDATE or DELETE changed.
  int64_t changes() const;
  /// The SQL function `incrementChangeCounter()` gives this counter's value, then adds one to it.
  int64_t getChangeCounter() const;
  void setChangeCounter(int64_t next);

  /// Leaves an empty database, also of a damaged one, for everybody who has it open. No statement
  /// of this connection may be between two rows.
  void clear();
  /// From here on every operation raises an error. The file is closed once the last statement has
  /// been finalised as well.
  void close() noexcept { connection_ = nullptr; }
  bool isOpen() const noexcept { return connection_ != nullptr; }

 private:
  HxSQLiteConnection& connection() const;
  std::shared_ptr<HxSQLiteConnection> connection_;
};

}  // namespace talvo
