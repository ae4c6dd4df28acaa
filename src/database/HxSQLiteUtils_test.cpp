/*
 * Sends values through an in-memory SQLite table and back, checking the stored text and type on
 * the way. Further tests feed the reader unfitting columns, give the writer a table it must
 * refuse, and look for table names in SQL.
 */
#include "database/HxSQLiteUtils.h"

#include "core/LkTableUtils.h"
#include "platform/HxSQLiteDatabase.h"
#include "testing/Simulated.h"

namespace talvo {
namespace {

using HxSQLiteUtilsTest = sim::Simulated;

TEST_F(HxSQLiteUtilsTest, BringsValuesBackFromTheDatabase) {
  HxSQLiteDatabase database(":memory:");
  // The columns have no declared type, so SQLite doesn't convert the text "42" into a number.
  database.exec("CREATE TABLE state( value, dataType )");
  auto write = database.prepare("INSERT INTO state VALUES( ?, ? )");
  // The highest rowid belongs to the row just written, so each case reads its own.
  auto read = database.prepare("SELECT value, dataType FROM state ORDER BY rowid DESC LIMIT 1");
  const struct {
    Value value;
    Value stored;
    Value dataType;
  } cases[] = {
      {{}, {}, {}},
      {false, "false", "boolean"},
      {true, "true", "boolean"},
      {"", "", {}},
      {"false", "false", {}},
      {"{}", "{}", {}},
      {"42", "42", {}},
      {42, 42, {}},
      {0.5, 0.5, {}},
      {Table(), "{\n}", "table"},
      {Table{{"a", 42}}, "{\n\ta = 42,\n}", "table"},
      {Table{{"a", Table::list({1, false, "x"})}, {true, 3}},
       "{\n\t[true] = 3,\n\ta = {\n\t\t1,\n\t\t[2] = false,\n\t\t[3] = \"x\",\n\t},\n}", "table"},
  };
  for (auto& [value, stored, dataType] : cases) {
    auto coded = HxSQLiteUtils::valueToSqliteValueAndType(value);
    EXPECT_EQ(coded.value, stored);
    EXPECT_EQ(coded.dataType, dataType);
    write.run(coded.value, coded.dataType);
    // A statement that has been stepped must be reset before it can run again and see the new row.
    read.reset();
    Values row = read.stepValues().value();
    Value back = HxSQLiteUtils::sqliteValueAndTypeToValue(row[0], row[1]);
    EXPECT_TRUE(LkTableUtils::deepEquals(back, value)) << stored.toText();
  }
}

TEST_F(HxSQLiteUtilsTest, ReadsOnlyWhatItWrote) {
  for (Value stored : {Value(), Value("0"), Value("")})
    EXPECT_EQ(HxSQLiteUtils::sqliteValueAndTypeToValue(stored, "boolean"), true);
  // Neither a missing text nor one that calls functions is accepted as a table.
  for (Value stored : {Value(), Value("os.exit()"), Value("{ a = f() }")})
    EXPECT_THROW(HxSQLiteUtils::sqliteValueAndTypeToValue(stored, "table"), Error);
  // One table under two keys is refused, since the text would bring it back as two separate
  // tables.
  Table twice;
  EXPECT_THROW(HxSQLiteUtils::valueToSqliteValueAndType(Table{{"a", twice}, {"b", twice}}), Error);
}

TEST(HxSQLiteUtilsNames, FindsTheTablesName) {
  // In "CREATE TABLE 12( id )" the word 12 has no letters, and id is followed by a closing
  // parenthesis, so nothing is found.
  const std::pair<const char*, const char*> cases[] = {
      {"CREATE TABLE blah", ""},
      {"Create Table blah( foo )", "blah"},
      {"CREATE TABLE blah( foo ) bar( blop )", "blah"},
      {"CREATE TEMPORARY TABLE TEMP_docIds( docId )", "TEMP_docIds"},
      {"CREATE TABLE main.notes \n\t( id )", "notes"},
      {"CREATE TABLE 12notes( id )", "notes"},
      {"CREATE TABLE 12( id )", ""},
      {"CREATE TABLE \"notes\"( id )", ""},
      {"", ""},
  };
  for (auto& [sql, name] : cases)
    EXPECT_EQ(HxSQLiteUtils::tableNameFromCreateTableStatement(sql), name) << sql;
}

}  // namespace
}  // namespace talvo
