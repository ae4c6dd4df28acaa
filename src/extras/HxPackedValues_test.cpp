/*
 * Checks comparisons by two functions of the caller's, one that ignores case and one that looks
 * into tables, and then what a call gives when it returns or throws.
 */
#include "extras/HxPackedValues.h"

#include "core/LkTableUtils.h"
#include "testing/Simulated.h"
#include "util/LkStringUtils.h"

namespace talvo {
namespace {

struct HxPackedValuesTest : sim::Simulated {};

// Returns false unless both are texts, so equal numbers have to be recognized by ==.
bool ignoringCase(const Value& a, const Value& b) {
  return a.isText() && b.isText() &&
         LkStringUtils::lower(a.text()) == LkStringUtils::lower(b.text());
}

TEST_F(HxPackedValuesTest, AreEqualByAFunctionOfTheCallers) {
  struct Case {
    Packed a, b;
    bool areEqual;
  };
  // The third case needs both comparisons: x and X differ by == but match without case, while 7
  // and 7 match by == alone. In the fifth, the first values match but the lengths are 2 and 1.
  const Case cases[] = {{"x", "X", true},
                        {"x", "y", false},
                        {{"x", 7}, {"X", 7}, true},
                        {{"x", 7}, {"X", 8}, false},
                        {{"x", "y"}, "x", false},
                        {{}, {}, true},
                        {Packed::error("No"), Packed::error("No"), true},
                        {Packed::error("No"), Packed::error("Yes"), false}};
  for (const auto& [a, b, areEqual] : cases)
    EXPECT_EQ(LkRPackedValues::testEquals(a, b, ignoringCase), areEqual)
        << a.toText() << " and " << b.toText();
}

TEST_F(HxPackedValuesTest, OutcomesCanBeEqualByTheContentsOfTables) {
  auto deeply = [](const Value& a, const Value& b) { return LkTableUtils::deepEquals(a, b); };
  const Outcome album = Outcome::data(Table{{"title", "Norway"}}, 1);
  const Outcome same = Outcome::data(Table{{"title", "Norway"}}, 1);
  // The two tables have equal contents but are separate, and == doesn't look inside them.
  EXPECT_FALSE(album == same);
  EXPECT_TRUE(HxPackedValues::equals(album, same, deeply));
  // The first of these lacks the second value, 1. The last has the very values of the album under
  // another status, so the status alone makes it differ.
  for (const Outcome& other : {Outcome::data(Table{{"title", "Norway"}}), Outcome::canceled(),
                               Outcome("found", album.values())})
    EXPECT_FALSE(HxPackedValues::equals(album, other, deeply)) << other.toText();
}

TEST_F(HxPackedValuesTest, HoldWhatACallReturnsOrWhyItFails) {
  const Function half([](double x) {
    if (x < 0) throw Error("It is negative");
    return Values{x / 2, "half"};
  });
  // 3 is halved to 1.5, and both results are kept in order.
  EXPECT_EQ(LkRPackedValues::packPCall(half, Value(3)), Packed({1.5, "half"}));
  // -1 makes the function throw, and the message of its Error becomes the packed error.
  EXPECT_EQ(LkRPackedValues::packPCall(half, Value(-1)), Packed::error("It is negative"));
}

}  // namespace
}  // namespace talvo
