/*
 * Checks how a Value keeps, compares, prints and gives out what it was made from. Plain contents
 * are compared by what they hold, tables and functions by which one they are. The last test covers
 * Values, the growing list of them, and the part of it that Args passes on.
 */
#include "core/Value.h"

#include <cmath>

#include "core/Call.h"
#include "core/JsonNull.h"
#include "testing/ErrorOf.h"
#include "testing/Simulated.h"

namespace talvo {
namespace {

struct ValueTest : sim::Simulated {};

TEST_F(ValueTest, TextsOfEveryLengthKeepTheirBytes) {
  // The zero byte at index 5 and the 0xff at index 6 would show up a text that is cut at a zero or
  // has to be UTF-8. Without the length, the string would end at the zero.
  const std::string bytes("caf\xc3\xa9\0\xff with everything", 23);
  for (size_t size = 0; size <= bytes.size(); size++) {
    std::string text = bytes.substr(0, size);
    // The longer text differs by one trailing zero byte, so equality has to look at the length
    // too.
    Value value(text), same(text), copy = value, longer(text + '\0');
    EXPECT_EQ(value.text(), text);
    EXPECT_EQ(copy, same);
    EXPECT_NE(value, longer);
    EXPECT_NE(longer, value);
    Value moved = std::move(copy);
    EXPECT_EQ(moved.text(), text);
    EXPECT_TRUE(copy.isAbsent());
  }
  // Text literals are handled by separate code.
  EXPECT_EQ(Value("").text(), "");
  EXPECT_EQ(Value("ab").text(), "ab");
  EXPECT_EQ(Value("title").text(), "title");
  EXPECT_EQ(Value("captured").text(), "captured");
  EXPECT_EQ(Value("captureDate_ab").text(), "captureDate_ab");
  EXPECT_EQ(Value("captureDate_abc").text(), "captureDate_abc");
}

TEST_F(ValueTest, EqualityIsByContentForPlainValuesAndByIdentityForOthers) {
  Table table;
  Function function([] {});
  // Each value equals itself alone: 0, false, "" and absent stay apart, 1 differs from "1", and
  // two empty tables are different objects.
  const Value different[] = {{},
                             false,
                             true,
                             0,
                             1,
                             0.5,
                             "",
                             "1",
                             "a text of some length",
                             "a text of some lengtH",
                             table,
                             Table(),
                             function,
                             JsonNull::value()};
  for (const Value& a : different)
    for (const Value& b : different) EXPECT_EQ(a == b, &a == &b) << a.toText() << " " << b.toText();
  EXPECT_EQ(Value(table), Value(table));
  EXPECT_EQ(Value(0.0), Value(-0.0));
  EXPECT_NE(Value(NAN), Value(NAN));
}

TEST_F(ValueTest, OnlyAbsentAndFalseAreNotTrue) {
  EXPECT_FALSE(Value().isTrue());
  EXPECT_FALSE(Value(false).isTrue());
  // Zero and the empty text count as true, as in Lua.
  for (const Value& value : {Value(true), Value(0), Value(""), JsonNull::value()})
    EXPECT_TRUE(value.isTrue());
}

TEST_F(ValueTest, ShowsItselfInMessages) {
  // Numbers show at most 14 significant digits. 123456789012345 has 15, so it takes the exponent
  // form, and the tie at its last digit rounds to the even 4.
  const std::pair<Value, const char*> cases[] = {
      {{}, "nil"},
      {true, "true"},
      {5, "5"},
      {-42.5, "-42.5"},
      {0.1, "0.1"},
      {1 / 3.0, "0.33333333333333"},
      {12345678901234, "12345678901234"},
      {123456789012345, "1.2345678901234e+14"},
      {1e15, "1e+15"},
      {1e-5, "1e-05"},
      {-0.0, "-0"},
      {5e-324, "4.9406564584125e-324"},
      {INFINITY, "inf"},
      {-INFINITY, "-inf"},
      {NAN, "nan"},
      {"a text", "a text"},
      {JsonNull::value(), "null"},
  };
  for (auto& [value, text] : cases) EXPECT_EQ(value.toText(), text);
}

TEST_F(ValueTest, AskingForAnotherKindRaisesAnErrorThatNamesBoth) {
  EXPECT_EQ(errorOf([] { Value("5").number(); }), "number expected, got string");
  EXPECT_THROW(Value().table(), Error);
  // Unlike number() and table(), as() answers a mismatch with null instead of an error.
  EXPECT_EQ(Value("x").as<DataBlob>(), nullptr);
}

TEST_F(ValueTest, ValuesKeepAbsentOnesAndGrow) {
  Values values{1, {}, "a text of some length"};
  for (int i = 0; i < 10; i++) values.push(i);
  Values moved = std::move(values), copy = moved;
  ASSERT_EQ(copy.size(), 13u);
  EXPECT_TRUE(copy[1].isAbsent());
  EXPECT_EQ(copy[2].text(), "a text of some length");
  // Three initial values come before the pushed ones, so index 12 holds 12 - 3 = 9. Index 13 is
  // past the end and reads as absent.
  EXPECT_EQ(copy[12], Value(9));
  EXPECT_TRUE(copy[13].isAbsent());
  EXPECT_TRUE(values.empty());
  EXPECT_EQ(Args(copy).from(11).size(), 2u);
}

}  // namespace
}  // namespace talvo
