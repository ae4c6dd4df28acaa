/*
 * Wraps SQLite connections and prepared statements, and turns SQLite's result codes into
 * exceptions. A database and its statements share one connection object, so the connection stays
 * open until the last of them lets go. Binding first resets the statement and clears old values;
 * stepping then moves through the rows, and resets the statement at the end or on failure. Calls
 * whose failure may come from the disk set errno to 0 first, because the error function reads it
 * to tell an unreadable disk from a damaged file.
 */
#include "platform/HxSQLiteDatabase.h"

#include <fcntl.h>
#include <sqlite3.h>
#include <unistd.h>

#include <cerrno>
#include <cmath>

#include "core/PercentEscapes.h"

namespace talvo {

namespace {

// How long an operation waits for a lock, unless useAlone sets the wait to 0.
constexpr int kBusyMilliseconds = 10000;

/// Raises the error of an SQLite call. The caller must have set `errno` to 0 before that call.
[[noreturn]] void fail(sqlite3* database, int result, const std::string& where = {}) {
  // Read errno first, since the calls below may change it.
  bool hasDiskFailed = errno == EIO || errno == ENXIO;
  std::string message = sqlite3_errmsg(database);
  auto reason = HxSQLiteError::Reason::other;
  // The low byte of an extended code is the primary one: SQLITE_BUSY_SNAPSHOT is 517, and 517 &
  // 0xff is 5, SQLITE_BUSY.
  int cause = result & 0xff;
  if (cause == SQLITE_BUSY) reason = HxSQLiteError::Reason::inUse;
  if (cause == SQLITE_ERROR) reason = HxSQLiteError::Reason::misfit;
  if (cause == SQLITE_CORRUPT || cause == SQLITE_NOTADB) {
    // SQLite also reports a malformed database if the disk can't be read.
    if (hasDiskFailed) {
      message = sqlite3_errstr(SQLITE_IOERR);
    } else {
      reason = HxSQLiteError::Reason::damaged;
    }
  }
  throw HxSQLiteError(message + where, reason);
}

void incrementChangeCounter(sqlite3_context* context, int, sqlite3_value**) {
  auto* counter = static_cast<int64_t*>(sqlite3_user_data(context));
  sqlite3_result_int64(context, (*counter)++);
}

/// Opens a file and tells SQLite that nobody changes it. Otherwise, a database with a write-ahead
/// log can't be read in a folder where no files can be created.
int openUnchanging(std::string_view path, sqlite3** database) {
  auto isPlain = [](char c) { return c != '?' && c != '#' && c != '%'; };
  // These three characters have a meaning in an address. The path "a?b" becomes
  // "file:a%3fb?immutable=1"; unescaped, the file name would end at the "?".
  const std::string address =
      "file:" + percentEscaped(path, isPlain, HexDigits::lower) + "?immutable=1";
  int flags = SQLITE_OPEN_READONLY | SQLITE_OPEN_NOMUTEX | SQLITE_OPEN_URI;
  return sqlite3_open_v2(address.c_str(), database, flags, nullptr);
}

// Whitespace and semicolons may follow a statement, but a comment may not: "SELECT 1; -- x" is
// rejected by prepare.
bool isBlank(std::string_view text) {
  return text.find_first_not_of(" \t\r\n\v\f;") == std::string_view::npos;
}

}  // namespace

struct HxSQLiteConnection {
  HxSQLiteConnection() = default;
  // A copy would close the same handle twice. SQLite also keeps a pointer to changeCounter, so the
  // object must stay where it is.
  HxSQLiteConnection(const HxSQLiteConnection&) = delete;
  ~HxSQLiteConnection() { sqlite3_close_v2(database); }
  sqlite3* database = nullptr;
  int64_t changeCounter = 0;
};

HxSQLiteDatabase::HxSQLiteDatabase(const std::string& path)
    : connection_(std::make_shared<HxSQLiteConnection>()) {
  // Otherwise SQLite would treat a path such as "file:..." as an address with options.
  std::string file = path.starts_with("file:") ? "./" + path : path;
  int flags = SQLITE_OPEN_READWRITE | SQLITE_OPEN_CREATE | SQLITE_OPEN_NOMUTEX;
  errno = 0;
  int result = sqlite3_open_v2(file.c_str(), &connection_->database, flags, nullptr);
  // If one of these files exists, it contains a part of the database. Without it, a transaction
  // would be missing or incomplete.
  auto hasBeside = [&](const char* ending) { return access((file + ending).c_str(), F_OK) == 0; };
  // SQLite falls back to reading if the file can't be written, so the first opening succeeds and
  // isReadOnly tells the outcome.
  if (result == SQLITE_OK && isReadOnly() && !hasBeside("-wal") && !hasBeside("-journal")) {
    // The exchange clears the pointer, so that the destructor can't close the old handle again if
    // the second opening fails.
    sqlite3_close_v2(std::exchange(connection_->database, nullptr));
    result = openUnchanging(file, &connection_->database);
  }
  sqlite3* database = connection_->database;
  // The member connection_ already exists, so its destructor closes the handle when this throws.
  if (result != SQLITE_OK) fail(database, result, ": " + path);
  sqlite3_extended_result_codes(database, 1);
  sqlite3_busy_timeout(database, kBusyMilliseconds);
  sqlite3_create_function(database, "incrementChangeCounter", 0, SQLITE_UTF8,
                          &connection_->changeCounter, incrementChangeCounter, nullptr, nullptr);
}

HxSQLiteConnection& HxSQLiteDatabase::connection() const {
  if (!connection_) throw Error("The database has been closed");
  return *connection_;
}

bool HxSQLiteDatabase::isReadOnly() const {
  // SQLite returns 1 for read-only, 0 for writable and -1 for an unknown name, hence the
  // comparison.
  return sqlite3_db_readonly(connection().database, "main") == 1;
}

void HxSQLiteDatabase::useAlone() {
  // A file that can't be written can't be locked either.
  if (isReadOnly()) return;
  exec("PRAGMA locking_mode = EXCLUSIVE");
  sqlite3_busy_timeout(connection().database, 0);
  // If the disk becomes read-only later, SQLite can only read the write-ahead log if this file
  // exists. It may be empty. With an exclusive lock, SQLite doesn't create it by itself.
  std::string file = sqlite3_db_filename(connection().database, "main");
  // Databases in memory and in temporary files have no name, and so need no file beside them.
  if (file.empty()) return;
  // O_EXCL leaves an existing file as it is. A failure is ignored.
  int made = open((file + "-shm").c_str(), O_CREAT | O_EXCL | O_CLOEXEC, 0644);
  if (made >= 0) ::close(made);
}

HxSQLiteStatement HxSQLiteDatabase::prepare(std::string_view sql) {
  sqlite3* database = connection().database;
  sqlite3_stmt* prepared = nullptr;
  const char* rest = nullptr;
  errno = 0;
  int result =
      sqlite3_prepare_v2(database, sql.data(), static_cast<int>(sql.size()), &prepared, &rest);
  // Takes ownership before the checks, so that the statement is also freed when one of them
  // throws.
  HxSQLiteStatement statement(connection_, prepared);
  if (result != SQLITE_OK) fail(database, result, ", in: " + std::string(sql));
  // No statement is prepared for an empty text or a mere comment. For "SELECT 1; SELECT 2", the
  // rest is " SELECT 2", which isn't blank.
  if (!prepared || !isBlank(sql.substr(static_cast<size_t>(rest - sql.data()))))
    throw Error("This isn't exactly one SQL statement: " + std::string(sql));
  return statement;
}

void HxSQLiteDatabase::exec(const std::string& sql) {
  sqlite3* database = connection().database;
  errno = 0;
  // Stops at the first statement that fails. Those before it keep their effect unless a
  // transaction surrounds them.
  int result = sqlite3_exec(database, sql.c_str(), nullptr, nullptr, nullptr);
  if (result != SQLITE_OK) fail(database, result);
}

void HxSQLiteDatabase::clear() {
  sqlite3* database = connection().database;
  // Make SQLite read the database first. Then it keeps the type of its journal.
  sqlite3_table_column_metadata(database, nullptr, "sqlite_master", nullptr, nullptr, nullptr,
                                nullptr, nullptr, nullptr);
  // With this setting, VACUUM empties the database instead of compacting it. It is switched off
  // before the result is checked, so that a failure doesn't leave it on.
  sqlite3_db_config(database, SQLITE_DBCONFIG_RESET_DATABASE, 1, nullptr);
  errno = 0;
  int result = sqlite3_exec(database, "VACUUM", nullptr, nullptr, nullptr);
  sqlite3_db_config(database, SQLITE_DBCONFIG_RESET_DATABASE, 0, nullptr);
  if (result != SQLITE_OK) fail(database, result);
}

int64_t HxSQLiteDatabase::getLastInsertRowID() const {
  return sqlite3_last_insert_rowid(connection().database);
}

int64_t HxSQLiteDatabase::changes() const { return sqlite3_changes64(connection().database); }

int64_t HxSQLiteDatabase::getChangeCounter() const { return connection().changeCounter; }

void HxSQLiteDatabase::setChangeCounter(int64_t next) { connection().changeCounter = next; }

void HxSQLiteStatement::Finalizer::operator()(sqlite3_stmt* statement) const noexcept {
  sqlite3_finalize(statement);
}

void HxSQLiteStatement::finalize() noexcept {
  // The statement must go first, since dropping the connection may close it.
  statement_ = nullptr;
  connection_ = nullptr;
}

void HxSQLiteStatement::check(int result) const {
  if (result != SQLITE_OK) fail(connection_->database, result);
}

void HxSQLiteStatement::begin(size_t values) {
  if (!statement_) throw Error("The SQL statement has been finalised");
  // SQLite refuses to bind to a statement that is still running. A reset keeps the old values, so
  // they are cleared separately: with three parameters, bind(7) leaves the second and third NULL.
  reset();
  sqlite3_clear_bindings(statement_.get());
  int parameters = sqlite3_bind_parameter_count(statement_.get());
  if (values > static_cast<size_t>(parameters))
    throw Error("There are " + std::to_string(values) + " values for " +
                std::to_string(parameters) + " parameters, in: " + sqlite3_sql(statement_.get()));
}

void HxSQLiteStatement::bindByPosition(Args values) {
  begin(values.size());
  int position = 0;
  for (const Value& value : values) bindValue(++position, value);
}

void HxSQLiteStatement::bindInteger(int position, int64_t value) {
  check(sqlite3_bind_int64(statement_.get(), position, value));
}

// An empty view may have a null pointer, which SQLite would store as NULL.
void HxSQLiteStatement::bindText(int position, std::string_view value) {
  // SQLITE_TRANSIENT makes SQLite copy the text, so the caller's memory need not outlive this
  // call.
  check(sqlite3_bind_text64(statement_.get(), position, value.empty() ? "" : value.data(),
                            value.size(), SQLITE_TRANSIENT, SQLITE_UTF8));
}

void HxSQLiteStatement::bindBytes(int position, std::string_view value) {
  check(sqlite3_bind_blob64(statement_.get(), position, value.empty() ? "" : value.data(),
                            value.size(), SQLITE_TRANSIENT));
}

void HxSQLiteStatement::bindValue(int position, const Value& value) {
  switch (value.kind()) {
    case Value::Kind::absent:
      // Nothing to bind, as begin has already made every parameter NULL.
      return;
    case Value::Kind::boolean:
      return bindInteger(position, value.boolean());
    case Value::Kind::number: {
      double number = value.number();
      // Above 2^53, a double no longer represents every integer exactly.
      bool isWhole = std::abs(number) <= 0x1p53 && std::trunc(number) == number;
      // 3.0 is bound as the integer 3, and 0.5 as a double. NaN and infinity fail the range test,
      // so the cast only sees numbers that fit.
      if (isWhole) return bindInteger(position, static_cast<int64_t>(number));
      return check(sqlite3_bind_double(statement_.get(), position, number));
    }
    case Value::Kind::text:
      return bindText(position, value.text());
    default:
      if (auto* blob = value.as<DataBlob>()) return bindBytes(position, blob->view());
      throw Error("SQL parameter " + std::to_string(position) + " can't hold " + value.toText() +
                  ", in: " + sqlite3_sql(statement_.get()));
  }
}

bool HxSQLiteStatement::step() {
  if (!statement_) throw Error("The SQL statement has been finalised");
  errno = 0;
  int result = sqlite3_step(statement_.get());
  if (result == SQLITE_ROW) return true;
  // Needed after the last row and after a failure alike: it releases the locks and lets the
  // statement run again.
  reset();  // doesn't change the connection's error message
  if (result != SQLITE_DONE) fail(connection_->database, result);
  return false;
}

int HxSQLiteStatement::columns() const noexcept { return sqlite3_column_count(statement_.get()); }

std::string_view HxSQLiteStatement::columnName(int column) const {
  return sqlite3_column_name(statement_.get(), column);
}

// Ask for the kind before calling text: once SQLite has converted a column, its reported type is
// undefined.
Value::Kind HxSQLiteStatement::kind(int column) const noexcept {
  switch (sqlite3_column_type(statement_.get(), column)) {
    case SQLITE_NULL:
      return Value::Kind::absent;
    case SQLITE_INTEGER:
    case SQLITE_FLOAT:
      return Value::Kind::number;
    case SQLITE_TEXT:
      return Value::Kind::text;
    default:
      return Value::Kind::object;
  }
}

// NULL reads as 0; use isNull where the difference matters.
int64_t HxSQLiteStatement::integer(int column) const noexcept {
  return sqlite3_column_int64(statement_.get(), column);
}

double HxSQLiteStatement::number(int column) const noexcept {
  return sqlite3_column_double(statement_.get(), column);
}

std::string_view HxSQLiteStatement::text(int column) const noexcept {
  // This function also returns the bytes of a text, and converts a number to text.
  auto* bytes = static_cast<const char*>(sqlite3_column_blob(statement_.get(), column));
  // The length must be asked after the bytes, because fetching them may convert the value. NULL
  // gives an empty view.
  return {bytes, static_cast<size_t>(sqlite3_column_bytes(statement_.get(), column))};
}

Value HxSQLiteStatement::value(int column) const {
  switch (sqlite3_column_type(statement_.get(), column)) {
    case SQLITE_NULL:
      return {};
    case SQLITE_INTEGER:
      return integer(column);
    case SQLITE_FLOAT:
      return number(column);
    case SQLITE_TEXT:
      return text(column);
    default:
      // Copies the bytes, since the view ends with the next step.
      return make<DataBlob>(std::string(text(column)));
  }
}

std::optional<Values> HxSQLiteStatement::stepValues() {
  // The statement is reset at this point, so a further call would start again at the first row.
  if (!step()) return std::nullopt;
  Values row;
  for (int column = 0, end = columns(); column < end; column++) row.push(value(column));
  return row;
}

std::optional<Table> HxSQLiteStatement::runToCompletion() {
  std::optional<Table> first;
  while (step()) {
    // Later rows are still stepped through, so that the statement finishes and is reset.
    if (first) continue;
    first.emplace();
    for (int column = 0, end = columns(); column < end; column++)
      first->set(columnName(column), value(column));
  }
  return first;
}

Table HxSQLiteStatement::gatherArrayOfArray() {
  Table rows;
  while (auto row = stepValues()) rows.append(Table::list(*row));
  return rows;
}

// The result is ignored: it only repeats the failure of the latest step, which has already been
// thrown. The bound values stay.
void HxSQLiteStatement::reset() noexcept { sqlite3_reset(statement_.get()); }

}  // namespace talvo
