/*
 * Runs real SQL on a database in memory and checks what Rows gives back: single fields read as
 * several types, rows as tuples, and equality of answers. The helper's statement is gone when it
 * returns, so everything read afterwards comes from the packed block.
 */
#include "indexstore/Rows.h"

#include <gmock/gmock.h>

#include "platform/HxSQLiteDatabase.h"
#include "testing/ErrorOf.h"
#include "testing/Simulated.h"

namespace talvo {
namespace {

using testing::ElementsAre;

struct RowsTest : sim::Simulated {
  Rows rows(const std::string& sql) {
    HxSQLiteStatement statement = database.prepare(sql);
    return Rows::of(statement);
  }
  HxSQLiteDatabase database{":memory:"};
};

TEST_F(RowsTest, ReadsFieldsOfAnyKindAsWhatIsAskedFor) {
  // 536870911 is the largest whole number that fits into a cell; -536870912 already takes the path
  // of the doubles, as its absolute value reaches the limit. The text '42' isn't converted to a
  // number, and a blob reads as a text with its zero byte.
  const struct {
    const char* sql;
    const char* value;
    std::string text;
    double number;
    int64_t integer;
  } cases[] = {
      {"NULL", "nil", "", 0, 0},
      {"0", "0", "", 0, 0},
      {"-7", "-7", "", -7, -7},
      {"536870911", "536870911", "", 536870911, 536870911},
      {"-536870912", "-536870912", "", -536870912, -536870912},
      {"9007199254740992", "9.007199254741e+15", "", 0x1p53, 1LL << 53},
      {"1.5", "1.5", "", 1.5, 0},
      {"1e300", "1e+300", "", 1e300, 0},
      {"'Norway'", "Norway", "Norway", 0, 0},
      {"'42'", "42", "42", 0, 0},
      {"''", "", "", 0, 0},
      {"x'610062'", "a\0b", std::string("a\0b", 3), 0, 0},
  };
  for (auto& [sql, value, text, number, integer] : cases) {
    // The neighbours 'x' and 'y' show whether a value of any size disturbs the columns around it.
    // Column 3 doesn't exist and must read as NULL.
    Row row = rows("SELECT 'x', " + std::string(sql) + ", 'y'")[0];
    EXPECT_EQ(row.text(1), text) << sql;
    EXPECT_EQ(row.number(1), number) << sql;
    EXPECT_EQ(row.integer(1), integer) << sql;
    EXPECT_EQ(row.isNull(1), std::string_view(sql) == "NULL") << sql;
    // The text of three bytes is left out, because the expected C string would end at its zero
    // byte.
    if (text.size() != 3) EXPECT_EQ(row.value(1).toText(), value);
    EXPECT_EQ(row.text(2), "y") << sql;
    EXPECT_TRUE(row.isNull(3));
  }
}

TEST_F(RowsTest, GivesRowsAsTuples) {
  database.exec(
      "CREATE TABLE photos( id, ratio, isVideo ); INSERT INTO photos VALUES"
      "( 'a', 1.5, 0 ), ( 'b', NULL, 1 ), ( 'c', 'wide', NULL )");
  std::vector<std::string> seen;
  // Only the range itself holds the answer.
  for (auto [id, ratio, isVideo] :
       rows("SELECT * FROM photos").as<std::string_view, std::optional<double>, bool>())
    seen.push_back(std::string(id) + (ratio ? " known" : " unknown") + (isVideo ? " video" : ""));
  // The ratio 'wide' is no number and so becomes std::nullopt, just like NULL; as a plain bool,
  // NULL becomes false.
  EXPECT_THAT(seen, ElementsAre("a known", "b unknown video", "c unknown"));

  Rows none = rows("SELECT * FROM photos WHERE id == 'd'");
  EXPECT_TRUE(none.empty());
  EXPECT_EQ(none[0].integer(0), 0);
  EXPECT_EQ(none, Rows());
  // Four types for three columns raise no error here, because there are no rows.
  none.as<bool, bool, bool, bool>();
  EXPECT_EQ(errorOf([&] { rows("SELECT id FROM photos").as<bool, bool>(); }),
            "The answer has 1 columns, not 2");
}

TEST_F(RowsTest, TellsAnswersApartAlsoOnAnotherThread) {
  // Both numbers are packed as the same small whole number, so the blocks have equal bytes.
  const char* same[] = {"SELECT 1, 'a'", "SELECT 1.0, 'a'"};
  const char* others[] = {"SELECT 1, 'b'", "SELECT 1", "SELECT 1, 'a', NULL", "SELECT '1', 'a'",
                          "SELECT 1, 'a' UNION ALL SELECT 1, 'a'"};
  Rows first = rows(same[0]);
  EXPECT_EQ(rows(same[1]), first);
  for (const char* sql : others) EXPECT_FALSE(rows(sql) == first) << sql;
  EXPECT_FALSE(first.with({.isOutOfDate = true}) == first);
  EXPECT_FALSE(first.with({.arguments = {1}}) == first.with({.arguments = {2}}));

  Values sent = PlainValues(Value(make<DataBlob>(first.block()))).values();
  // The block alone is enough to restore the rows, as the counts and the digest are in it; notes
  // wouldn't come along.
  Rows arrived(sent[0].as<DataBlob>()->bytes());
  EXPECT_EQ(arrived, first);
  EXPECT_EQ(arrived[0].text(1).data(), first[0].text(1).data()) << "the bytes are shared";
}

}  // namespace
}  // namespace talvo
