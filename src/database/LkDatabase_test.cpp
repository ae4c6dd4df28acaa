/*
 * Runs `LkDatabase` and its schema on a simulated device whose disk can be made to fail, fill up
 * or refuse writes. The tests share one path and a small notes schema, which `open` brings
 * together. That schema claims the database for a single connection, so a test has to let go of
 * one database before it opens the path again; many call `open` within one expression, after which
 * the connection is gone. Rows counted afterwards tell whether a table or a transaction survived.
 */
#include "database/LkDatabase.h"

#include <filesystem>
#include <fstream>

#include "testing/ErrorOf.h"
#include "testing/Simulated.h"

namespace talvo {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::StartsWith;

/// Returns the first column of the query's result.
std::vector<std::string> column(LkDatabase& database, std::string_view sql) {
  std::vector<std::string> result;
  Table rows = database.gatherArrayOfArray(sql);
  // Lists count from 1, so `[1]` is the first column. A NULL comes out as "nil".
  for (const Value& row : rows.items()) result.push_back(row.table()[1].toText());
  return result;
}

struct LkDatabaseTest : sim::Simulated {
  std::string path = device.disk().root() + "/notes.db";

  // A test can pass another definition of the same table. Because of "replace", opening then
  // empties the stored table instead of raising an Error.
  static LkDatabaseSchema notes(const std::string& sql = "CREATE TABLE notes( id UNIQUE, body )") {
    LkDatabaseSchema schema("1.0");
    schema.useWAL().useAlone().addTable(sql).onConflict("replace");
    schema.addIndex("CREATE INDEX notes_body ON notes( body )");
    return schema;
  }
  Ref<LkDatabase> open(const LkDatabaseSchema& schema = notes()) {
    return make<LkDatabase>(path, schema);
  }
};

TEST_F(LkDatabaseTest, MakesWhatTheSchemaDeclares) {
  LkDatabaseSchema schema("2.0", "1.0");
  schema.addTable(
      "CREATE TABLE partitionEvents( localSequenceNumber INTEGER PRIMARY KEY, eventId UNIQUE )");
  schema.addTable("Create  Table if not exists albums( name )");
  schema.addTable("CREATE TEMPORARY TABLE TEMP_ids( id )");
  schema.addIndex("CREATE UNIQUE INDEX albums_name on albums( name )");
  EXPECT_THAT(schema.currentAndBackwardCompatibleVersions(), testing::Pair("2.0", "1.0"));
  // The file is opened twice. The second time everything is there already, and neither a table nor
  // a version row may be added.
  for (std::string_view where : {":memory:7", ":temp:8", path.c_str(), path.c_str()}) {
    auto database = make<LkDatabase>(where, schema);
    EXPECT_EQ(database->path(), where.starts_with(":m")   ? ":memory:"
                                : where.starts_with(":t") ? ""
                                                          : where);
    // The last row is the index that SQLite makes for `eventId UNIQUE`; it has no SQL, hence
    // "nil". TEMP_ids doesn't appear, since sqlite_master leaves out temporary tables.
    EXPECT_THAT(
        column(*database, "SELECT sql FROM sqlite_master ORDER BY name, type"),
        ElementsAre(
            "CREATE TABLE albums( name )", "CREATE UNIQUE INDEX albums_name on albums( name )",
            "CREATE TABLE partitionEvents( localSequenceNumber INTEGER PRIMARY KEY, "
            "eventId UNIQUE )",
            "CREATE TABLE schemaVersion( currentVersion, backwardCompatibleToVersion )", "nil"));
    EXPECT_THAT(column(*database, "SELECT currentVersion FROM schemaVersion"), ElementsAre("2.0"));
    EXPECT_THAT(column(*database, "SELECT id FROM TEMP_ids"), IsEmpty());
  }

  EXPECT_EQ(errorOf([&] { schema.addTable("CREATE TABLE blah"); }),
            "LkDatabaseSchema:addTable: could not find table name in CREATE TABLE blah");
  EXPECT_EQ(errorOf([&] { schema.addIndex("CREATE INDEX"); }),
            "LkDatabaseSchema:addIndex: could not find index name in CREATE INDEX");
}

TEST_F(LkDatabaseTest, KeepsRowsUnlessTheDefinitionIsAnotherOne) {
  open()->exec("INSERT INTO notes VALUES( 1, 'Norway' )");
  // The one row serves as a marker: "1" means that the table was kept, "0" that it was made anew.
  auto rows = [&](const std::string& sql) {
    return column(*open(notes(sql)), "SELECT count(*) FROM notes")[0];
  };
  EXPECT_EQ(rows("CREATE TABLE notes( id UNIQUE, body )"), "1");
  EXPECT_EQ(rows("create table  notes(id unique, body);"), "1");
  EXPECT_EQ(rows("CREATE TABLE IF NOT EXISTS notes (id UNIQUE,\n body)"), "1");

  // Without `onConflict` the other definition raises an Error. The count after it shows that the
  // row is still there.
  LkDatabaseSchema strict("1.0");
  strict.addTable("CREATE TABLE notes( id )");
  EXPECT_EQ(errorOf([&] { open(strict); }),
            "LkDatabase: conflicting definition for table notes\n\n"
            "CREATE TABLE notes( id UNIQUE, body )");
  EXPECT_EQ(rows("CREATE TABLE notes( id UNIQUE, body )"), "1");
  EXPECT_EQ(rows("CREATE TABLE notes( id UNIQUE, body, day )"), "0");
  // The stored table has a `day` column by now, so this opening replaces it once more. Its index
  // went with it and has to come back, though the index's definition never changed.
  EXPECT_THAT(column(*open(), "SELECT sql FROM sqlite_master WHERE name = 'notes_body'"),
              ElementsAre("CREATE INDEX notes_body ON notes( body )"));
}

TEST_F(LkDatabaseTest, LeavesADatabaseOfAnotherVersionAlone) {
  constexpr auto kNewer = "LkDatabase: database format is newer than current software";
  constexpr auto kOlder = "LkDatabase: database version is older than current, no upgrade path";
  const struct {
    const char* row;
    const char* message;
  } cases[] = {
      {"( '1.0', '1.0' )", "no error"},
      {"( '2.0', '1.0' )", "no error"},
      {"( '2.0', '2.0' )", kNewer},
      {"( '0.9', '0.9' )", kOlder},
      {"( '1.0', NULL )", kNewer},
      {"( NULL, '1.0' )", kOlder},
      {"( '1.0', '1.0' ), ( '1.0', '1.0' )", "LkDatabase: multiple schema version rows"},
  };
  // The software's version is "1.0" in all cases. `row` is what the database claims: its own
  // version, then the oldest one that can read it.
  for (auto& [row, message] : cases) {
    // OR REPLACE, because the row from the case before is still there.
    open()->exec("INSERT OR REPLACE INTO notes VALUES( 1, 'Norway' )");
    // This connection ends with the statement; otherwise `open` would find the database in use.
    HxSQLiteDatabase(path).exec("DELETE FROM schemaVersion; INSERT INTO schemaVersion VALUES " +
                                std::string(row));
    EXPECT_EQ(errorOf([&] { open(); }), message) << row;
    // Not even a table of another definition is replaced.
    if (message != std::string("no error")) {
      EXPECT_EQ(errorOf([&] { open(notes("CREATE TABLE notes( id )")); }), message);
    }
    HxSQLiteDatabase raw(path);
    EXPECT_EQ(raw.prepare("SELECT id FROM notes").gatherArrayOfArray().length(), 1U);
    // Without a version row, the next `open` accepts the database and writes "1.0". A row such as
    // ( '2.0', '2.0' ) would make it throw instead.
    raw.exec("DELETE FROM schemaVersion");
  }
}

TEST_F(LkDatabaseTest, RunsStatementsWithValues) {
  auto database = open();
  EXPECT_EQ(database->exec("INSERT INTO notes VALUES( ?, ? )", 12, "Norway"), std::nullopt);
  // This is the rowid, not the `id` of 12, since `id` is UNIQUE but no INTEGER PRIMARY KEY.
  EXPECT_EQ(database->getLastInsertRowId(), 1);
  database->exec("INSERT INTO notes VALUES( ?, ? )", Values{9, Value()});
  EXPECT_EQ(database->exec("SELECT max( id ) FROM notes").value()["max( id )"], 12);
  EXPECT_EQ(database->execOnce("SELECT id FROM notes WHERE id > ?", 100), std::nullopt);
  Table rows = database->gatherArrayOfArray("SELECT * FROM notes WHERE id < ? ORDER BY id", 50);
  EXPECT_EQ(rows.length(), 2U);
  EXPECT_TRUE(rows[1].table()[2].isAbsent());

  auto addUp = [](HxSQLiteStatement& statement) {
    int64_t sum = 0;
    while (statement.step()) sum += statement.integer(0);
    return sum;
  };
  EXPECT_EQ(database->encodeResults("SELECT id FROM notes", addUp), 21);
  // Stops at the first row and leaves the statement halfway. The three calls have the same SQL and
  // so share one prepared statement; the sum is 12 + 9 = 21 again only because `run` resets it.
  auto first = [](HxSQLiteStatement& statement) { return statement.step(); };
  EXPECT_TRUE(database->encodeResults("SELECT id FROM notes", first));
  EXPECT_EQ(database->encodeResults("SELECT id FROM notes", addUp), 21);

  database->close();
  database->close();
  EXPECT_EQ(errorOf([&] { database->getChangeCounter(); }), "LkDatabase: database was closed");
  EXPECT_THAT(device.printed().back(),
              AllOf(HasSubstr("Database used after it was closed via"),
                    HasSubstr("in function LkDatabase::getChangeCounter")));
  // This statement was prepared before the database was closed, the next one never was. Neither
  // may run.
  EXPECT_THROW(database->exec("SELECT max( id ) FROM notes"), Error);
  EXPECT_THROW(database->exec("SELECT 1"), Error);
  EXPECT_THROW(database->withTransactionDo([] {}), Error);
}

TEST_F(LkDatabaseTest, UndoesATransactionThatFails) {
  auto database = open();
  auto insert = [&](int id) {
    database->exec("INSERT INTO notes VALUES( ?, incrementChangeCounter() )", id);
  };
  database->setChangeCounter(5);
  // `incrementChangeCounter()` gives 5 to this row and leaves the counter at 6. The two failing
  // transactions below raise it further and must set it back to 6, which is the number that row 4
  // then gets.
  EXPECT_EQ(database->withTransactionDo([&] { return insert(1), "done"; }), std::string("done"));
  EXPECT_EQ(errorOf([&] {
              database->withTransactionDo([&] {
                insert(2);
                insert(1);
              });
            }),
            "UNIQUE constraint failed: notes.id");
  // The inner call throws and the outer function doesn't catch it, so row 3 is undone as well.
  EXPECT_EQ(errorOf([&] {
              database->withTransactionDo([&] {
                insert(3);
                database->withTransactionDo([] {});
              });
            }),
            "LkDatabase:withTransactionDo: nested transaction disallowed");
  EXPECT_EQ(database->getChangeCounter(), 6);
  database->withTransactionDo([&] { insert(4); });
  EXPECT_THAT(column(*database, "SELECT id || ':' || body FROM notes"), ElementsAre("1:5", "4:6"));
  EXPECT_THROW(database->withTransactionDo([&] { database->close(); }), Error);
}

// Wherever the disk fails, a transaction is there as a whole or not at all, and the next one works.
TEST_F(LkDatabaseTest, GoesOnAfterTheDiskHasFailed) {
  auto database = open();
  int kept = 0;
  int failures = 0;
  auto attempt = [&](int id) {
    try {
      database->withTransactionDo([&] {
        // Each row is larger than SQLite's default page of 4096 bytes, so a commit takes several
        // writes and could be cut in the middle. Ids never repeat (3 and 4 for id 1, 5 and 6 for
        // id 2), so no failure comes from the UNIQUE column.
        for (int part : {1, 2})
          database->exec("INSERT INTO notes VALUES( ?, zeroblob( 9000 ) )", 2 * id + part);
      });
      ++kept;
      return true;
    } catch (const HxSQLiteError&) {
      ++failures;
      return false;
    }
  };
  // The disk fails one operation later in each round. The loop ends with the first transaction
  // that is through before the failure.
  for (int step = 0, id = 0;; step++) {
    device.disk().faults = {.worksFor = static_cast<uint64_t>(step)};
    bool works = attempt(++id);
    device.disk().faults = {};
    // The same connection has to recover once the disk works again, without being opened anew by
    // the test.
    EXPECT_TRUE(attempt(++id)) << step;
    ASSERT_EQ(column(*database, "SELECT count(*) FROM notes")[0], std::to_string(2 * kept)) << step;
    if (works) break;
  }
  // Makes sure that the loop did meet failures, and didn't pass because the first attempt worked.
  EXPECT_GT(failures, 5);
  database->close();
  // A new connection shows what the file holds, not what the old one had in memory.
  EXPECT_EQ(column(*open(), "SELECT count(*) FROM notes")[0], std::to_string(2 * kept));
}

// Whichever disk operation fails: if the process is killed right afterwards, a transaction that was
// refused isn't in the database.
TEST_F(LkDatabaseTest, LeavesNothingOfWhatItCouldNotCommit) {
  auto database = open();
  int kept = 0;
  int failures = 0;
  // Four ids in a row share a `step`, and `step % 20` starts over after 80 ids: ids 0 to 3 fail at
  // 0, ids 4 to 7 at 1, ids 80 to 83 at 0 again. The checkpoint every 7 ids thus falls on changing
  // positions.
  for (int step = 0, id = 0; id < 400; id++, step = id / 4) {
    // Rows of few pages that look alike, in a log that is written over again and again.
    if (id % 7 == 0) database->exec("PRAGMA wal_checkpoint");
    device.disk().faults = {.worksFor = static_cast<uint64_t>(step % 20), .failsFor = 1};
    bool works = errorOf([&] {
                   database->withTransactionDo(
                       [&] { database->exec("INSERT INTO notes VALUES( ?, 'x' )", id); });
                 }) == "no error";
    device.disk().faults = {};
    kept += works;
    failures += !works;
    if (works) continue;
    std::string killed = path + ".killed";
    // Copied while the database is still open, the files are as a killed process would leave them,
    // with nothing closed or tidied up. The log has to come along, since a refused transaction
    // could still be in it and would raise the count.
    for (const char* part : {"", "-wal"})
      std::filesystem::copy_file(path + part, killed + part,
                                 std::filesystem::copy_options::overwrite_existing);
    auto after = make<LkDatabase>(killed, notes());
    ASSERT_EQ(column(*after, "SELECT count(*) FROM notes")[0], std::to_string(kept)) << id;
    after->close();
  }
  EXPECT_GT(failures, 50);
}

TEST_F(LkDatabaseTest, ReadsFromADiskThatCanNotBeWritten) {
  open()->exec("INSERT INTO notes VALUES( 1, 'Norway' )");
  // One disk refuses writes, the other has no room left. Opening works on both because the stored
  // schema matches, so `applyTo` begins no transaction.
  for (sim::Disk::Faults faults : {sim::Disk::Faults{.isReadOnly = true}, {.room = 0}}) {
    device.disk().faults = faults;
    auto database = open();
    EXPECT_THAT(column(*database, "SELECT body FROM notes"), ElementsAre("Norway"));
    EXPECT_THROW(database->exec("INSERT INTO notes VALUES( 2, 'Oslo' )"), HxSQLiteError);
    EXPECT_THAT(column(*database, "SELECT body FROM notes"), ElementsAre("Norway"));
    // Done before `database` goes out of scope, so that it is closed on a working disk.
    device.disk().faults = {};
  }
  // SQLite doesn't look into a file until it has to, so the error names the first query of
  // `changesFor`.
  std::ofstream(path) << std::string(5000, 'x');
  EXPECT_EQ(errorOf([&] { open(); }),
            "file is not a database, in: SELECT type, name, tbl_name, sql FROM sqlite_master");
}

TEST_F(LkDatabaseTest, ProfilesItsQueries) {
  auto database = open();
  // Reads no rows but lets simulated time pass, so that the report's times are known exactly.
  auto slowly = [&](double seconds) {
    return [this, seconds](HxSQLiteStatement&) { world.runFor(seconds); };
  };
  database->withTransactionDo([&] {
    for (int id : {1, 2}) database->exec("INSERT INTO notes VALUES( ?, 0 )", id);
    database->encodeResults("SELECT body\n  FROM notes WHERE id = 1", slowly(2));
  });
  // `run` adds a statement to the profile after it has succeeded. This one throws, so the report
  // below counts 2 inserts, not 3.
  EXPECT_THROW(database->exec("INSERT INTO notes VALUES( ?, 0 )", 1), Error);
  database->exec("EXPLAIN QUERY PLAN SELECT body FROM notes");
  std::string report = database->PERF_generateQueryStatsReport().value();
  // Hides the function `column` for the rest of this test. The report indents the further lines of
  // an SQL text by this much.
  std::string column(48, ' ');
  EXPECT_THAT(report, StartsWith("\nQUERY PROFILE SUMMARY FOR DATABASE " + path + "\n"));
  EXPECT_THAT(report, HasSubstr("       1     2.000     2.000       2.000  SELECT body\n" + column +
                                "FROM notes WHERE id = 1\n\n" + column));
  EXPECT_THAT(report, HasSubstr("SEARCH notes USING INDEX"));
  // COMMIT is reported with the statements of its transaction, where equal ones are counted
  // together.
  EXPECT_THAT(report, HasSubstr("COMMIT :: queries were:\n" + column +
                                "(2 times) : INSERT INTO notes VALUES( ?, 0 )\n" + column +
                                "SELECT body\n"));
  EXPECT_THAT(report, HasSubstr("       2     0.000     0.000       0.000  INSERT INTO notes"));
  EXPECT_THAT(report, testing::Not(HasSubstr("EXPLAIN")));

  LogSection section = database->sendDiagnosticLogData().value();
  EXPECT_EQ(section.id, "LkDatabase-" + path + "-main");
  EXPECT_THAT(section.body.toText(), HasSubstr("FROM notes WHERE id = 1\n"));

  database->PERF_dumpQueryPerformanceStats();
  EXPECT_EQ(device.printed().back(), report);
  EXPECT_EQ(database->PERF_generateQueryStatsReport(), std::nullopt);
  database->PERF_collectQueryPerformanceStats();
  // Nothing follows the dashed line, because the new profile starts without the earlier
  // statements.
  EXPECT_THAT(*database->PERF_generateQueryStatsReport(), testing::EndsWith("-------------\n\n"));
  EXPECT_EQ(make<LkDatabase>(":memory:", notes(), true)->PERF_generateQueryStatsReport(),
            std::nullopt);
}

}  // namespace
}  // namespace talvo
