/*
 * Holds the byte format in place and checks that bad input is refused. A list of values with their
 * exact bytes is run through both `encode` and `decode`, so a change made to both sides alike
 * still fails. The other tests feed in damaged bytes, values that have no encoding, and nesting at
 * and beyond the limit.
 */
#include "util/brisko.h"

#include <cmath>

#include "core/Call.h"
#include "core/JsonNull.h"
#include "core/LkTableUtils.h"
#include "testing/Simulated.h"

namespace talvo {
namespace {

struct BriskoTest : sim::Simulated {};

/// Converts hexadecimal digits, separated by blanks, to bytes.
std::string bytes(std::string_view digits) {
  std::string result;
  // Steps over two digits and the blank after them; the last pair needs no blank.
  for (size_t i = 0; i < digits.size(); i += 3)
    result += static_cast<char>(std::stoi(std::string(digits.substr(i, 2)), nullptr, 16));
  return result;
}

TEST_F(BriskoTest, KeepsItsFormat) {
  // The lengths lie on both sides of two limits: 28 is the first to need the mark "s", and 101 the
  // first length that no longer fits into one byte.
  const std::string of27(27, 'a'), of28(28, 'a'), of100(100, 'a'), of101(101, 'a');
  Table mixed;
  int next = 0;
  // The keys get the values 1 to 8 in this order, and the expected bytes list them the same way:
  // 66 01 is false with 1, 74 02 true with 2, EE 03 is -18 with 3.
  for (const Value& key : {Value(false), Value(true), Value(-18), Value(0.17), Value(42), Value(""),
                           Value("a"), Value("abc")})
    mixed.set(key, ++next);
  // Pairs the values with their bytes, without the header and version that the loop puts in front.
  // The numbers sit at the edges of each width, such as 32767 in two bytes and 32768 in four. In
  // the table with "x" and 1, the number comes first although "x" was given first.
  const std::pair<Values, std::string> cases[] = {
      {{{}}, bytes("7A")},
      {{true}, bytes("74")},
      {{false}, bytes("66")},
      {{0}, bytes("00")},
      {{100}, bytes("64")},
      {{-1}, bytes("FF")},
      {{-100}, bytes("9C")},
      {{101}, bytes("69 65 00")},
      {{259}, bytes("69 03 01")},
      {{32767}, bytes("69 FF 7F")},
      {{-101}, bytes("69 9B FF")},
      {{-32768}, bytes("69 00 80")},
      {{32768}, bytes("6C 00 80 00 00")},
      {{-32769}, bytes("6C FF 7F FF FF")},
      {{2147483647}, bytes("6C FF FF FF 7F")},
      {{-2147483648}, bytes("6C 00 00 00 80")},
      {{0.000001}, bytes("6E 8D ED B5 A0 F7 C6 B0 3E")},
      {{INFINITY}, bytes("6E 00 00 00 00 00 00 F0 7F")},
      {{2147483648}, bytes("6E 00 00 00 00 00 00 E0 41")},
      {{-2147483649}, bytes("6E 00 00 20 00 00 00 E0 C1")},
      {{""}, bytes("80")},
      {{"x"}, bytes("81 78")},
      {{of27}, bytes("9B") + of27},
      {{of28}, bytes("73 1C") + of28},
      {{of100}, bytes("73 64") + of100},
      {{of101}, bytes("73 69 65 00") + of101},
      {{Table()}, bytes("6B 78")},
      {{Table::list({1, 2, 3, "four"})}, bytes("6B 01 01 02 02 03 03 04 84 66 6F 75 72 78")},
      {{Table{{"x", true}, {1, 1}}}, bytes("6B 01 01 81 78 74 78")},
      {{mixed},
       bytes("6B 66 01 74 02 EE 03 6E C3 F5 28 5C 8F C2 C5 3F 04 2A 05 80 06 81 61 07 "
             "83 61 62 63 08 78")},
      {{}, bytes("70 00")},
      {{1, 2, 3, "4"}, bytes("70 04 01 02 03 81 34")},
  };
  for (auto& [values, stream] : cases) {
    std::string expected = bytes("79 01") + stream;
    EXPECT_EQ(brisko::encode(values), expected) << testing::PrintToString(stream);
    Values decoded = brisko::decode(expected);
    // Stops the test if the sizes differ, since the loop below uses the same index for both.
    ASSERT_EQ(decoded.size(), values.size());
    for (size_t i = 0; i < values.size(); i++)
      EXPECT_TRUE(LkTableUtils::deepEquals(decoded[i], values[i]));
  }
  // NaN doesn't equal itself, so it is tested apart from the list.
  EXPECT_TRUE(std::isnan(brisko::decode(brisko::encode(Value(NAN)))[0].number()));
}

TEST_F(BriskoTest, RefusesDamagedBytes) {
  // Each entry is a whole input, header included. In the invalid lengths, FF is -1 and the two
  // doubles are 1.5 and NaN. The count 6C FF FF FF 7F claims 2147483647 values with one byte left.
  // 65 is 101, just above the numbers of one byte, and 78 is an "x" with no table to end.
  const char* cases[] = {
      "79",                             // incomplete
      "6E 00 00 20 00 00 00 E0 C1",     // no header
      "79 02 01",                       // a newer version
      "79 01",                          // no value
      "79 01 6E 00 00 20 00 00 00 E0",  // seven bytes of a double
      "79 01 01 66",                    // a second value
      "79 01 01 79 FF FF FF 7F",        //
      "79 01 79",                       // unknown types
      "79 01 65",                       //
      "79 01 78",                       //
      "79 01 82 61",                    // a text shorter than its length
      "79 01 73 03 61 62",              //
      "79 01 73 01 61 62",              // a text longer than its length
      "79 01 73 FF",                    // invalid lengths and counts
      "79 01 73 6E 00 00 00 00 00 00 F8 3F 61 62",
      "79 01 73 6E 00 00 00 00 00 00 F8 7F",
      "79 01 73 81 61",
      "79 01 70 FF",
      "79 01 70 6C FF FF FF 7F 01",
      "79 01 6B 01 01",                            // a table without an end
      "79 01 6B 7A 01 78",                         // invalid keys: absent
      "79 01 6B 6E 00 00 00 00 00 00 F8 7F 01 78"  // and NaN
  };
  for (const char* digits : cases) EXPECT_THROW(brisko::decode(bytes(digits)), Error) << digits;
}

TEST_F(BriskoTest, RefusesWhatItCouldNotReadBack) {
  Table recursive;
  recursive.set("self", recursive);
  for (const Value& value : {Value(Function([] {})), JsonNull::value(), Value(recursive),
                             Value(Table{{"x", Function([] {})}})})
    EXPECT_THROW(brisko::encode(value), Error) << value.toText();
  // Takes the table out of itself again, so that no cycle is left when the test ends.
  recursive.set("self", {});

  Table deep;
  // Starts from one empty table and wraps it 199 times, which gives exactly the 200 levels
  // allowed. One more level, below, must raise an Error.
  for (int i = 1; i < brisko::kDeepest; i++) deep = Table::list({deep});
  std::string encoded = brisko::encode(Value(deep));
  EXPECT_EQ(brisko::encode(brisko::decode(encoded)), encoded);
  EXPECT_THROW(brisko::encode(Value(Table::list({deep}))), Error);
  // Deeply nested tables, and texts whose lengths are texts.
  for (char mark : {'k', 's'})
    EXPECT_THROW(brisko::decode("y\x01" + std::string(1'000'000, mark)), Error) << mark;
}

}  // namespace
}  // namespace talvo
