/*
 * Pins down the text form of tables from both sides: which bytes a table is written as, and which
 * texts reading accepts or refuses. Fixed pairs of table and text come first, then round trips,
 * spellings that only reading accepts, malformed and cut texts, the nesting limit, and tables that
 * can't be written. The expected texts stand for bytes in stored files, so when one no longer
 * matches, the change to the writer is at fault, not the expectation.
 */
#include "core/LkTableArchiving.h"

#include <clocale>
#include <cmath>

#include "core/Call.h"
#include "core/HxUnknown.h"
#include "core/LkTableUtils.h"
#include "testing/ErrorOf.h"
#include "testing/Simulated.h"

namespace talvo {
namespace {

using namespace std::string_literals;
using LkTableArchiving::simpleTableFromChunkString;
using LkTableArchiving::simpleTableToChunkString;
using testing::Contains;
using testing::HasSubstr;

constexpr double kInfinity = std::numeric_limits<double>::infinity();
constexpr double kNaN = std::numeric_limits<double>::quiet_NaN();

class LkTableArchivingTest : public sim::Simulated {
 protected:
  // For texts that must be readable. Tests of refused texts look at the outcome itself instead.
  static Table read(std::string_view text) {
    return simpleTableFromChunkString(text).valuesOrThrow()[0].table();
  }
};

TEST_F(LkTableArchivingTest, WritesTheFormThatStoredFilesHave) {
  struct Case {
    Table table;
    std::string text;
  };
  // Numbers keep 14 significant digits. 99999999999999 has exactly 14 and is written plainly,
  // while 1e14 would need 15 and gets an exponent; 123456789012345678 is rounded to
  // 1.2345678901235e+17.
  Table numbers = Table::list({0.1, 100, 1.0 / 3, 1e15, -0.0, -12345678901234., 99999999999999.,
                               1e14, 627152000.125, 1e-5, 123456789012345678.});
  // Booleans come before texts, and texts are sorted by their bytes: "1abc", "B", "_x", "a".
  // Inside a text, a line end becomes a backslash followed by a real line end, and a zero byte
  // becomes \000, while the tab, \x7f and the UTF-8 bytes stay as they are. The `s` suffix keeps
  // the part of that literal after its zero byte.
  const Case cases[] = {
      {Table(), "{\n}"},
      {{{1, 42}, {2, "hi"}, {3, false}, {4, true}, {"foo", Table::list({"foo"})}},
       "{\n\t42,\n\t\"hi\",\n\t[3] = false,\n\t[4] = true,\n\tfoo = {\n\t\t\"foo\",\n\t},\n}"},
      {{{"a", Table()}}, "{\n\ta = {\n\t},\n}"},
      {numbers,
       "{\n\t0.1,\n\t100,\n\t0.33333333333333,\n\t1e+15,\n\t-0,\n\t-12345678901234,\n"
       "\t99999999999999,\n\t1e+14,\n\t627152000.125,\n\t1e-05,\n\t1.2345678901235e+17,\n}"},
      // Positions are sorted among the other numbers; 2.5 and 4 are written like any other key.
      {{{4, "d"},
        {2.5, "x"},
        {2, "b"},
        {1, "a"},
        {-1, "z"},
        {-kInfinity, kNaN},
        {kInfinity, -kInfinity}},
       "{\n\t[-1 / 0] = 0 / 0,\n\t[-1] = \"z\",\n\t\"a\",\n\t\"b\",\n\t[2.5] = \"x\",\n"
       "\t[4] = \"d\",\n\t[1 / 0] = -1 / 0,\n}"},
      {{{true, 1},
        {false, 2},
        {"B", 3},
        {"a", 4},
        {"_x", 5},
        {"1abc", 6},
        {"self", 7},
        {"te$st", 8}},
       "{\n\t[false] = 2,\n\t[true] = 1,\n\t[\"1abc\"] = 6,\n\tB = 3,\n\t_x = 5,\n\ta = 4,\n"
       "\t[\"self\"] = 7,\n\t[\"te$st\"] = 8,\n}"},
      {Table::list({"\"q\" \\ \n \r \0 \t \x7f \xc3\xa9"s}),
       "{\n\t\"\\\"q\\\" \\\\ \\\n \\r \\000 \t \x7f \xc3\xa9\",\n}"},
  };
  for (const Case& c : cases) {
    EXPECT_EQ(simpleTableToChunkString(c.table), c.text);
    // Compares texts, not tables: 1.0 / 3 loses digits when it is written, and NaN doesn't even
    // equal itself.
    EXPECT_EQ(simpleTableToChunkString(read(c.text)), c.text);
  }
}

TEST_F(LkTableArchivingTest, ReadsBackWhatItWrote) {
  // Holds what is easily lost on the way: quotes and a line end in a text, `false` in the middle
  // of a list, infinity under a boolean key, a reserved word as a key, and an empty text.
  Table photo{{"name", "Fjord \"at\" night\n"},
              {"size", Table{{"width", 4000}, {"height", 3000.5}}},
              {"tags", Table::list({"sea", false, "snow", Table::list({1, 2, 3})})},
              {true, kInfinity},
              {"end", ""}};
  EXPECT_TRUE(LkTableUtils::deepEquals(read(simpleTableToChunkString(photo)), photo));
  // `deepEquals` can't check these two: NaN differs from itself, and -0 equals 0, so a lost sign
  // would go unnoticed.
  EXPECT_TRUE(std::isnan(read("{0 / 0,}")[1].number()));
  EXPECT_TRUE(std::signbit(read("{-0,}")[1].number()));
}

TEST_F(LkTableArchivingTest, ReadsTheWholeGrammar) {
  struct Case {
    std::string text;
    Table table;
  };
  // Entries without a key are counted on their own, so in the second case 4 gets position 2
  // although two keyed entries stand before it. A backslash before \r\n gives a single \n. Escapes
  // have three decimal digits: \065 is "A", and \200 is the byte 0xc8. Numbers beyond the range of
  // a double become infinity or 0.
  const Case cases[] = {
      {" \r\n{ }\t", {}},
      {"{1,x=2,[\"y\"]=3,4,}", {{1, 1}, {2, 4}, {"x", 2}, {"y", 3}}},
      {"{ [ true ] = false , [ -2.5E-1 ] = 1e2, }", {{true, false}, {-0.25, 100}}},
      {"{1/0,-1 /\n0,}", Table::list({kInfinity, -kInfinity})},
      {"{\"a\\\r\nb\\065\\200\",}", Table::list({"a\nbA\xc8"})},
      {"{1e999,-1e999,1e-999,0.5e999,4.9406564584125e-324,}",
       Table::list({kInfinity, -kInfinity, 0, kInfinity, 5e-324})},
      {"{truex=1,True=2,}", {{"truex", 1}, {"True", 2}}},
  };
  for (const Case& c : cases)
    EXPECT_TRUE(LkTableUtils::deepEquals(read(c.text), c.table)) << c.text;
}

TEST_F(LkTableArchivingTest, RefusesWhatIsNoArchivedTable) {
  // Many of these miss a valid text by little: "{1}" lacks only the comma, and \256 is one more
  // than a byte can hold. The last one ends in a zero byte; without the `s` suffix, the literal
  // would stop before it and be the valid text "{}".
  const std::string texts[] = {"",
                               "x",
                               "return {}",
                               "{",
                               "}",
                               "{}}",
                               "{} {}",
                               "{1}",
                               "{1,,}",
                               "{,}",
                               "{a=1;}",
                               "{a 1,}",
                               "{a=,}",
                               "{=1,}",
                               "{end=1,}",
                               "{true=1,}",
                               "{nil,}",
                               "{a,}",
                               "{a.b=1,}",
                               "{[1]2,}",
                               "{[1=2,}",
                               "{[{}]=2,}",
                               "{[0 / 0]=2,}",
                               "{-,}",
                               "{.5,}",
                               "{5.,}",
                               "{1e,}",
                               "{0x10,}",
                               "{+1,}",
                               "{inf,}",
                               "{nan,}",
                               "{2 / 0,}",
                               "{1 / 1,}",
                               "{1 / 05,}",
                               "{1 + 1,}",
                               "{f(),}",
                               "{'a',}",
                               "{[[a]],}",
                               "{--[[a]]}",
                               "{\"a,}",
                               "{\"a\nb\",}",
                               "{\"a\rb\",}",
                               "{\"\\n\",}",
                               "{\"\\256\",}",
                               "{\"\\12\",}",
                               "{\"a\\",
                               "{\"a\" .. \"b\",}",
                               "\xef\xbb\xbf{}",
                               "{}\0"s};
  for (const std::string& text : texts)
    EXPECT_TRUE(simpleTableFromChunkString(text).isError()) << text;
  EXPECT_EQ(simpleTableFromChunkString("{\n\ta = 1,\n\tb = 2\n}").message(),
            "Not an archived table: \",\" expected (line 4)");
}

TEST_F(LkTableArchivingTest, EveryTextCutShortIsRefused) {
  // The closing brace is the last byte written, so every shorter piece is incomplete. Cuts also
  // fall inside an escape, an exponent, a quoted key and "0 / 0".
  std::string text = simpleTableToChunkString(
      {{1, "a\n"}, {"size", Table{{"width", -1.5e20}, {"x y", true}}}, {2.5, kNaN}});
  for (size_t length = 0; length < text.size(); length++)
    EXPECT_TRUE(simpleTableFromChunkString(text.substr(0, length)).isError()) << length;
}

TEST_F(LkTableArchivingTest, NestingHasOneLimitForBothWays) {
  Table deep;
  // `deep` starts with one level and the loop adds 199, which makes exactly 200. Wrapping it once
  // more must fail.
  for (int i = 1; i < LkTableArchiving::kDeepest; i++) deep = Table::list({deep});
  std::string text = simpleTableToChunkString(deep);
  // Texts are compared because `deepEquals` would give up at 10 levels by default.
  EXPECT_EQ(simpleTableToChunkString(read(text)), text);
  EXPECT_THROW(simpleTableToChunkString(Table::list({deep})), Error);
  EXPECT_THAT(simpleTableFromChunkString(std::string(1'000'000, '{')).message(),
              HasSubstr("nested too deep"));
}

TEST_F(LkTableArchivingTest, RefusesTablesThatAreNoTree) {
  Table shared{{"a", 1}};
  Table selfish;
  // Makes a cycle: `selfish` holds "inner", whose "outer" is `selfish` again. Writing must notice
  // this instead of recursing without end.
  selfish.set("inner", Table{{"outer", selfish}});
  const Table tables[] = {Table::list({shared, shared}),
                          {{"a", shared}, {"b", Table::list({shared})}},
                          selfish,
                          {{"a", 1}, {"f", Function([] {})}},
                          {{"a", 1}, {"u", HxUnknown::value()}}};
  for (const Table& table : tables)
    EXPECT_EQ(errorOf([&] { simpleTableToChunkString(table); }), "table not simple");
  EXPECT_THAT(device.printed(), Contains("Error: table not simple").Times(std::size(tables)));
  // Breaks the cycle, as tables are counted by reference and these two would keep each other
  // alive.
  selfish.set("inner", {});
  // This table is also referenced elsewhere, but it occurs only once here.
  EXPECT_EQ(simpleTableToChunkString({{"b", shared}}), "{\n\tb = {\n\t\ta = 1,\n\t},\n}");
}

TEST_F(LkTableArchivingTest, KnowsIdentifiers) {
  // Reserved words count only as a whole and in their exact case, so "ends" and "Self" are good.
  for (const char* good : {"test", "_x", "x1", "Self", "ends"})
    EXPECT_TRUE(LkTableArchiving::isStringValidIdentifier(good)) << good;
  for (const char* bad :
       {"", "for", "arg", "self", "23test", " test", "test ", "te$st", "t\xc3\xa9"})
    EXPECT_FALSE(LkTableArchiving::isStringValidIdentifier(bad)) << bad;
}

}  // namespace
}  // namespace talvo
