/*
 * Runs SQL through HxSQLiteDatabase and its prepared statements and checks the values, rows and
 * error texts that come back. Tests of values and counters use a database in memory; those that
 * need a file, a second connection or a disk fault put it on the simulated device's disk. Several
 * tests run one statement repeatedly, so they rely on it starting afresh.
 */
#include "platform/HxSQLiteDatabase.h"

#include <filesystem>
#include <fstream>
#include <thread>

#include "testing/ErrorOf.h"
#include "testing/Simulated.h"

namespace talvo {
namespace {

using testing::HasSubstr;
using testing::StartsWith;

struct HxSQLiteDatabaseTest : sim::Simulated {
  std::string folder = device.disk().root();
  std::string path = folder + "/notes.db";
};

TEST_F(HxSQLiteDatabaseTest, KeepsWhatWasBoundByKind) {
  HxSQLiteDatabase database(":memory:");
  // The column has no type, so SQLite converts nothing when it stores: the text "7" stays a text,
  // and typeof tells which kind the binding chose.
  database.exec("CREATE TABLE v( id INTEGER PRIMARY KEY, value )");
  auto insert = database.prepare("INSERT INTO v( value ) VALUES( ? )");
  const std::string longText = std::string("with\0zero ", 10) + std::string(500, 'x');
  const Value blob = make<DataBlob>(std::string("\0\xff", 2));
  // A number without a fraction is stored as an integer, even -0x1p53, which is written as a
  // floating-point one. 1e300 is whole too, but far beyond 64 bits, so it stays real.
  const struct {
    Value value;
    std::string type;
  } cases[] = {
      {{}, "null"},    {true, "integer"}, {42, "integer"}, {-0x1p53, "integer"}, {0.5, "real"},
      {1e300, "real"}, {"", "text"},      {"7", "text"},   {longText, "text"},   {blob, "blob"},
  };
  auto read = database.prepare("SELECT value, typeof( value ) FROM v WHERE id = ?");
  for (auto& [value, type] : cases) {
    insert.bindByPosition(value);
    insert.runToCompletion();
    // From the second round on, read still stands on the previous row. SQLite binds nothing to a
    // statement in mid-run, so bind has to restart it.
    read.bind(database.getLastInsertRowID());
    Values row = read.stepValues().value();
    EXPECT_EQ(row[1], type);
    if (auto* bytes = row[0].as<DataBlob>()) {
      EXPECT_EQ(bytes->view(), std::string_view("\0\xff", 2));
    } else {
      // SQLite has no booleans, so true comes back as 1.
      EXPECT_EQ(row[0], value.isBoolean() ? Value(1) : value);
    }
  }

  insert.run(int64_t{1} << 62);
  insert.run(std::optional<std::string>());
  auto last = database.prepare("SELECT value FROM v ORDER BY id DESC LIMIT 2");
  ASSERT_TRUE(last.step());
  EXPECT_TRUE(last.isNull(0));
  ASSERT_TRUE(last.step());
  EXPECT_EQ(last.integer(0), int64_t{1} << 62);

  EXPECT_THAT(errorOf([&] { insert.bindByPosition(Values{Table()}); }),
              StartsWith("SQL parameter 1 can't hold table"));
  EXPECT_THAT(errorOf([&] { insert.bind(1, 2); }), StartsWith("There are 2 values for 1 param"));
}

TEST_F(HxSQLiteDatabaseTest, GivesRowsInEveryForm) {
  HxSQLiteDatabase database(":memory:");
  database.exec("CREATE TABLE t( a, b ); INSERT INTO t VALUES( 12, 15 ), ( 9, NULL )");

  auto all = database.prepare("SELECT a, b FROM t ORDER BY rowid");
  // The second round shows that gathering the rows leaves the statement ready to run again.
  for (int run = 0; run < 2; run++) {
    Table rows = all.gatherArrayOfArray();
    ASSERT_EQ(rows.length(), 2U);
    EXPECT_EQ(rows[1].table()[2], 15);
    EXPECT_EQ(rows[2].table().length(), 1U);
  }
  double sum = 0;
  while (auto row = all.stepValues())
    for (const Value& value : *row) sum += value.isAbsent() ? 0 : value.number();
  EXPECT_EQ(sum, 36);

  auto highest = database.prepare("SELECT max( a ) FROM t WHERE a > ?");
  highest.bind(0);
  EXPECT_EQ(highest.runToCompletion().value()["max( a )"], 12);
  // An aggregate gives one row even if nothing matches. Its NULL is left out, so the row is empty,
  // whereas the plain query below has no row and gives nullopt.
  highest.bind(100);
  EXPECT_TRUE(highest.runToCompletion().value().empty());
  EXPECT_EQ(database.prepare("SELECT a FROM t WHERE a > 100").runToCompletion(), std::nullopt);
}

TEST_F(HxSQLiteDatabaseTest, CountsChanges) {
  HxSQLiteDatabase database(":memory:");
  database.exec("CREATE TABLE t( counter )");
  // The function returns the counter before it adds one: the inserts store 7 and 8 and leave 9.
  database.setChangeCounter(7);
  auto insert = database.prepare("INSERT INTO t VALUES( incrementChangeCounter() )");
  insert.run();
  insert.run();
  EXPECT_EQ(database.getChangeCounter(), 9);
  auto read = database.prepare("SELECT group_concat( counter ) FROM t");
  ASSERT_TRUE(read.step());
  EXPECT_EQ(read.text(0), "7,8");
}

TEST_F(HxSQLiteDatabaseTest, SaysWhatWentWrong) {
  HxSQLiteDatabase database(path);
  database.exec("CREATE TABLE t( a UNIQUE )");
  auto insert = database.prepare("INSERT INTO t VALUES( ? )");
  insert.run(1);
  EXPECT_EQ(errorOf([&] { insert.run(1); }), "UNIQUE constraint failed: t.a");
  insert.run(2);
  EXPECT_EQ(errorOf([&] { database.prepare("SELECT b FROM t"); }),
            "no such column: b, in: SELECT b FROM t");
  EXPECT_THAT(errorOf([&] { database.prepare("DELETE FROM t; DELETE FROM t"); }),
              StartsWith("This isn't exactly one SQL statement"));
  EXPECT_NO_THROW(database.prepare("DELETE FROM t; "));

  EXPECT_EQ(errorOf([&] { HxSQLiteDatabase(folder + "/missing/a.db"); }),
            "unable to open database file: " + folder + "/missing/a.db");
  std::ofstream(folder + "/letter.txt") << std::string(5000, 'x');
  try {
    HxSQLiteDatabase(folder + "/letter.txt").exec("SELECT * FROM sqlite_master");
    FAIL();
  } catch (const HxSQLiteError& error) {
    EXPECT_TRUE(error.isDamaged()) << error.message();
  }

  database.close();
  EXPECT_EQ(errorOf([&] { database.getChangeCounter(); }), "The database has been closed");
  insert.run(3);  // keeps the connection open until it is finalised
  insert.finalize();
  EXPECT_EQ(errorOf([&] { insert.run(4); }), "The SQL statement has been finalised");
}

TEST_F(HxSQLiteDatabaseTest, ReadsFromADiskThatCanNotBeWritten) {
  // These characters have a meaning in a URI, so a path put into one without escaping would name
  // another file.
  std::string odd = device.disk().root() + "/100%?#.db";
  // WAL mode is recorded in the file, and reading such a database normally needs a -shm file
  // beside it, which can't be made on a read-only disk. This connection ends before the fault is
  // set.
  HxSQLiteDatabase(odd).exec("PRAGMA journal_mode = WAL; CREATE TABLE t( a )");
  device.disk().faults.isReadOnly = true;
  HxSQLiteDatabase database(odd);
  EXPECT_TRUE(database.isReadOnly());
  EXPECT_EQ(database.prepare("SELECT a FROM t").gatherArrayOfArray().length(), 0U);
  EXPECT_EQ(errorOf([&] { database.exec("DELETE FROM t"); }),
            "attempt to write a readonly database");
}

TEST_F(HxSQLiteDatabaseTest, NeverReadsAHalfDoneTransaction) {
  HxSQLiteDatabase database(path);
  // A cache of one page can't hold the large blob, so SQLite writes changed pages to the file
  // before a commit. The old pages are then in the journal.
  database.exec(
      "CREATE TABLE t( a ); INSERT INTO t VALUES( 1 ); PRAGMA cache_size = 1; BEGIN;"
      "UPDATE t SET a = 2; CREATE TABLE filler( a ); INSERT INTO filler VALUES( zeroblob( 100000 ) "
      ")");
  // Copies of the files as a crash would leave them.
  std::string left = folder + "/left.db";
  std::filesystem::copy(path, left);
  std::filesystem::copy(path + "-journal", left + "-journal");
  device.disk().faults.isReadOnly = true;
  // Reading first has to roll the journal back, which needs writing. So an error is expected here;
  // the value 2 would be half of a transaction.
  EXPECT_THAT(errorOf([&] { HxSQLiteDatabase(left).prepare("SELECT a FROM t").run(); }),
              StartsWith("attempt to write a readonly database"));
  device.disk().faults = {};
  EXPECT_EQ(HxSQLiteDatabase(left).prepare("SELECT a FROM t").runToCompletion().value()["a"], 1);
}

TEST_F(HxSQLiteDatabaseTest, WaitsForALockedDatabase) {
  HxSQLiteDatabase mine(path);
  mine.exec("CREATE TABLE t( a ); BEGIN IMMEDIATE");
  std::thread other([&] { HxSQLiteDatabase(path).exec("INSERT INTO t VALUES( 1 )"); });
  // Gives the other thread time to meet the lock that BEGIN IMMEDIATE took.
  std::this_thread::sleep_for(std::chrono::milliseconds(30));
  mine.exec("INSERT INTO t VALUES( 2 ); COMMIT");
  other.join();
  EXPECT_EQ(mine.prepare("SELECT a FROM t").gatherArrayOfArray().length(), 2U);
}

}  // namespace
}  // namespace talvo
