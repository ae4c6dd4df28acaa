/*
 * Checks the schema against real SQLite databases: what opening creates, when tables are emptied,
 * how a bulk load treats SQL indexes, and which declarations are refused. The tests share the
 * small definition `coreInfo`, whose map function emits nothing, so rows are inserted by hand
 * where a test needs them. Results are compared as text, with a query's rows printed on one line.
 */
#include "indexstore/HxIndexStoreSchema.h"

#include "database/LkDatabase.h"
#include "testing/Documents.h"
#include "testing/ErrorOf.h"
#include "testing/Simulated.h"

namespace talvo {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

void emitNothing(const Table&, Emit&) {}

// Has three SQL indexes: the one declared here and the two that `addTable` adds. A different
// `mapVersion` changes only the hash of the map function.
HxIndexStoreSchema coreInfo(const std::string& mapVersion = "") {
  HxIndexStoreSchema schema;
  schema.addTable({.sql = "CREATE TABLE coreInfo( aspectRatio, displayDate )",
                   .mapVersion = mapVersion,
                   .map = &emitNothing});
  schema.addIndex("CREATE INDEX coreInfo_displayDate ON coreInfo( displayDate )");
  return schema;
}

struct HxIndexStoreSchemaTest : sim::Simulated {
  std::string path = device.disk().root() + "/index";

  static std::string shown(LkDatabase& database, const char* sql) {
    return onOneLine(database.gatherArrayOfArray(sql));
  }
};

TEST_F(HxIndexStoreSchemaTest, MakesTablesWithTheirIndexes) {
  auto database = coreInfo().openOrCreateDatabaseAtPath(":memory:");
  std::vector<std::string> sql;
  // The temporary tables don't show up here, because SQLite lists them in a table of their own.
  Table rows = database->gatherArrayOfArray("SELECT sql FROM sqlite_master ORDER BY name");
  for (const Value& row : rows.items()) sql.push_back(row.table()[1].toText());
  // The two "nil" at the end are the indexes that SQLite makes by itself for the UNIQUE columns of
  // `indexStatus` and `localState`; they have no SQL text.
  EXPECT_THAT(
      sql, ElementsAre("CREATE TABLE coreInfo( docId, validRev, aspectRatio, displayDate )",
                       "CREATE INDEX coreInfo_displayDate ON coreInfo( displayDate )",
                       "CREATE INDEX coreInfo_docId ON coreInfo( docId )",
                       "CREATE INDEX coreInfo_validRef ON coreInfo( validRev )",
                       HasSubstr("CREATE TABLE indexStatus("),
                       "CREATE TABLE localState( name UNIQUE NOT NULL, value )",
                       "CREATE TABLE schemaVersion( currentVersion, backwardCompatibleToVersion )",
                       "nil", "nil"));
  EXPECT_THAT(coreInfo().resetTablesIfNecessary(*database), ElementsAre("coreInfo"));
  // The schema hash is written out on purpose: it fails this test as soon as the completed CREATE
  // TABLE text changes, even by a space, which would empty the tables in existing databases. The 1
  // is `needsUpdateFrom`, so filling starts with the first document.
  EXPECT_EQ(shown(*database, "SELECT * FROM indexStatus"),
            "{{\"coreInfo\",1,\"c42ffe40cc4243786d6351f0c11ddd86\","
            "\"" +
                coreInfo().tables().at("coreInfo").mapFunctionHash + "\",},}");
}

TEST_F(HxIndexStoreSchemaTest, EmptiesTablesOfAnotherDefinition) {
  HxIndexStoreSchema wider;
  wider.addTable({.tableName = "coreInfo", .fields = {"aspectRatio"}, .map = &emitNothing});
  // Returns what an index contains after it was opened, and then after a reset.
  auto left = [&](const HxIndexStoreSchema& schema, bool forceRefresh = false) {
    {
      // Starts from a table that is filled up to change counter 7, and so needs updates from 8.
      auto database = coreInfo("1").openOrCreateDatabaseAtPath(path);
      coreInfo("1").resetTablesIfNecessary(*database);
      database->exec("INSERT INTO coreInfo VALUES( 'a', 7, 1.5, '2012-08-15' )");
      database->exec("UPDATE indexStatus SET needsUpdateFrom = 8");
      // Closed before the same file is opened with the definition under test.
      database->close();
    }
    auto database = schema.openOrCreateDatabaseAtPath(path);
    schema.resetTablesIfNecessary(*database, forceRefresh);
    std::string result = shown(*database, "SELECT needsUpdateFrom FROM indexStatus") + " " +
                         shown(*database, "SELECT count(*) FROM coreInfo");
    // Leaves no row behind, so that the next call again counts only the one it inserts.
    database->execOnce("DELETE FROM coreInfo");
    database->close();
    return result;
  };
  // The first number is `needsUpdateFrom`, the second the count of rows. The same definition keeps
  // 8 and the row; a forced reset, another map version and other columns each lead to 1 and no
  // rows.
  EXPECT_EQ(left(coreInfo("1")), "{{8,},} {{1,},}");
  EXPECT_EQ(left(coreInfo("1"), true), "{{1,},} {{0,},}");
  EXPECT_EQ(left(coreInfo("2")), "{{1,},} {{0,},}");
  EXPECT_EQ(left(wider), "{{1,},} {{0,},}");

  // A table that was missing is filled anew, whatever its status says.
  { HxSQLiteDatabase(path).exec("DROP TABLE coreInfo"); }
  auto database = coreInfo("1").openOrCreateDatabaseAtPath(path);
  EXPECT_THAT(coreInfo("1").resetTablesIfNecessary(*database), ElementsAre("coreInfo"));
}

TEST_F(HxIndexStoreSchemaTest, EmptiesATableThatWasNotDeclaredWhenAllWereEmptied) {
  auto withTags = coreInfo();
  withTags.addTable({.sql = "CREATE TABLE tags( tag )", .map = &emitNothing});
  auto database = withTags.openOrCreateDatabaseAtPath(path);
  withTags.resetTablesIfNecessary(*database);
  // This definition doesn't know `tags`, so it leaves that table's rows alone but deletes its
  // status along with all others. Without a status, `tags` is emptied when it is declared again,
  // while `coreInfo` is current and isn't reset twice.
  coreInfo().resetTablesIfNecessary(*database, /*forceRefresh=*/true);
  EXPECT_THAT(withTags.resetTablesIfNecessary(*database), ElementsAre("tags"));
}

TEST_F(HxIndexStoreSchemaTest, LeavesOutTheSqlIndexesOfATableInABulkLoad) {
  auto schema = coreInfo();
  auto indexes = [](LkDatabase& database) {
    return shown(database,
                 "SELECT count(*) FROM sqlite_master WHERE tbl_name == 'coreInfo' AND "
                 "type == 'index'");
  };
  auto database = schema.openOrCreateDatabaseAtPath(path);
  schema.resetTablesIfNecessary(*database);
  schema.dropSqlIndexes(*database, "coreInfo", 5000);
  database->close();
  // Opening usually creates missing SQL indexes. That none appear here shows that the record of
  // the bulk load was stored in the file.
  database = schema.openOrCreateDatabaseAtPath(path);
  EXPECT_EQ(indexes(*database), "{{0,},}");
  EXPECT_THAT(schema.bulkLoadUntil(*database), ElementsAre(testing::Pair("coreInfo", 5000)));
  EXPECT_TRUE(schema.makeSqlIndex(*database, "coreInfo"));
  EXPECT_EQ(indexes(*database), "{{1,},}");
  // A table that was reset has all its SQL indexes.
  schema.resetTablesIfNecessary(*database, true);
  // One SQL index existed already; the reset adds the other two and ends the bulk load.
  EXPECT_EQ(indexes(*database), "{{3,},}");
  EXPECT_THAT(schema.bulkLoadUntil(*database), IsEmpty());
}

TEST_F(HxIndexStoreSchemaTest, RefusesMistakes) {
  // Every case gets a fresh schema that already has `coreInfo`, which the case of the duplicate
  // name needs.
  auto error = [](IndexTable table) {
    auto schema = coreInfo();
    return errorOf([&] { schema.addTable(std::move(table)); });
  };
  auto named = [&](const std::string& sql) { return error({.sql = sql, .map = &emitNothing}); };
  EXPECT_THAT(error({.map = &emitNothing}), HasSubstr("args.sql must be a string or"));
  EXPECT_THAT(error({.sql = "CREATE TABLE a( b )"}), HasSubstr("args.map must be a function"));
  for (auto sql : {"CREATE BOGUS TABLE foo( bar, blah )", "CREATE TEMPORARY TABLE foo( bar )"})
    EXPECT_THAT(named(sql), HasSubstr("args.sql must be a CREATE TABLE statement"));
  // Begins like a proper statement, but has no parenthesis to put the two extra columns behind.
  EXPECT_THAT(named("CREATE TABLE foo WITH COLUMNS bar, blah"), HasSubstr("columns"));
  EXPECT_THAT(named("CREATE TABLE \"foo\"( bar )"), HasSubstr("could not find table name in SQL"));
  // The names vary in case to show that it doesn't matter. The statement is in lower case with two
  // blanks, which is accepted, so the name alone is at fault.
  for (auto name : {"indexstatus", "LocalState", "temp_invalidatedDocIds", "hxIndexStore_foo"})
    EXPECT_EQ(named("create  table " + std::string(name) + "( a )"),
              "HxIndexStoreSchema:addTable: illegal table name: " + std::string(name));
  EXPECT_EQ(named("CREATE TABLE COREINFO( a )"),
            "HxIndexStoreSchema:addTable: table named \"COREINFO\" already exists");
  // This message comes without the usual prefix, because `positionsOf` raises it directly and not
  // through `fail`.
  EXPECT_EQ(error({.sql = "CREATE TABLE a( b )", .niceToHave = {"b"}, .map = &emitNothing}),
            "niceToHave fields must be declared via fields and tableName");
  EXPECT_THAT(error({.tableName = "a", .fields = {"b"}, .niceToHave = {"c"}, .map = &emitNothing}),
              HasSubstr("c is nice to have, but no field"));
}

// With two columns, the first row becomes 1 and 1.5 and loses its third value. The table and the
// infinite number become NULL, and the last row is filled up with NULL. No document is set, so the
// rows have nothing in front.
TEST_F(HxIndexStoreSchemaTest, EmitsWhatAColumnCanHold) {
  Emit emit(2);
  emit(true, 1.5, "too much");
  emit(Table(), std::numeric_limits<double>::infinity());
  emit("a");
  std::string text;
  for (const Value& value : emit.values()) text += value.toText() + " ";
  EXPECT_EQ(text, "1 1.5 nil nil a nil ");
}

}  // namespace
}  // namespace talvo
