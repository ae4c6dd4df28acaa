/*
 * Checks comparing, copying, set building and nested lookup, mostly at their edges: depth limits,
 * shared and circular tables, `false` and absent values. The tests of copying rely on `deepEquals`
 * for contents and on plain `==` for identity, so a fault in the comparison can show up in them
 * too.
 */
#include "core/LkTableUtils.h"

#include "core/Call.h"
#include "core/Error.h"
#include "core/HxUnknown.h"
#include "testing/Simulated.h"

namespace talvo {
namespace {

using LkTableUtils::deepCopy;
using LkTableUtils::deepEquals;
using LkTableUtils::derefOpt;
using LkTableUtils::mapArrayToSet;
using testing::ElementsAre;

class LkTableUtilsTest : public sim::Simulated {
 protected:
  /// Returns tables nested this many levels deep, with a text in the innermost.
  static Table nested(int levels) {
    // The innermost list is the first level, so the loop adds `levels` - 1 more.
    Table table = Table::list({"bottom"});
    for (int i = 1; i < levels; i++) table = Table::list({table});
    return table;
  }
};

TEST_F(LkTableUtilsTest, DeepEqualsComparesContents) {
  // Used on both sides of one case: an identical table is equal even with a depth of 1, where two
  // separate empty tables are not.
  Table same;
  Function function([] {});
  Table album{{1, "a"}, {2, false}, {"size", Table{{"w", 4}, {"deep", Table::list({function})}}}};
  // The same contents in another order of insertion. Both hold the same `function`, as functions
  // have no contents to compare.
  Table twin{{2, false}, {"size", Table{{"deep", Table::list({function})}, {"w", 4}}}, {1, "a"}};
  struct Case {
    Value a, b;
    bool equal;
    int depth = 10;
  };
  // The depth must exceed the number of levels: three levels need 4, and the default of 10 is
  // enough for nine.
  const Case cases[] = {
      {1, 1, true},
      {"", "", true},
      {{}, {}, true},
      {1, "1", false},
      {false, {}, false},
      {same, same, true, 1},
      {Table(), Table(), true, 2},
      {Table(), Table(), false, 1},
      {Table(), {}, false},
      {Table(), Table::list({Table()}), false},
      {Table{{"a", 42}}, Table{{"a", 42}}, true},
      {Table{{"a", 42}}, Table{{"a", 43}}, false},
      {Table{{"a", 42}}, Table{{"b", 42}}, false},
      {Table{{"a", 42}}, Table{{"a", 42}, {"b", 42}}, false},
      {Table{{"a", Table{{"b", 42}}}}, Table{{"a", 42}}, false},
      {Table::list({std::nan("")}), Table::list({std::nan("")}), false},
      {album, twin, true},
      {nested(3), nested(3), true, 4},
      {nested(3), nested(3), false, 3},
      {nested(9), nested(9), true},
      {nested(10), nested(10), false},
      {nested(20), nested(20), true, 21},
  };
  for (size_t i = 0; i < std::size(cases); i++) {
    const Case& c = cases[i];
    EXPECT_EQ(deepEquals(c.a, c.b, c.depth), c.equal) << i;
    // Swapping the sides or tracing must not change the result. Tracing skips the early exit for
    // different counts, so it takes another way to the same answer.
    EXPECT_EQ(deepEquals(c.b, c.a, c.depth), c.equal) << i;
    EXPECT_EQ(deepEquals(c.a, c.b, c.depth, true), c.equal) << i;
  }
}

TEST_F(LkTableUtilsTest, DeepEqualsTellsWhereTheDifferenceIs) {
  // The innermost difference is printed first, then the table around it. "bar" is missing on the
  // right, so its value shows as nil.
  deepEquals(Table{{"foo", Table{{"a", 1}, {"bar", 1}}}}, Table{{"foo", Table{{"a", 1}}}}, 10,
             true);
  EXPECT_THAT(device.printed(),
              ElementsAre("tables mismatched at key :foo:bar  left = 1  right = nil",
                          "tables mismatched at key :foo  left = table  right = table"));
}

TEST_F(LkTableUtilsTest, DeepCopySharesNoTableWithTheOriginal) {
  // Occurs three times, once of them a level deeper. The copy must hold one new table in all three
  // places.
  Table primes = Table::list({2, 3, 5});
  Table original = Table{{1, primes}, {"a", primes}, {"b", Table{{"c", primes}}}, {"f", false}};
  Table copy = deepCopy(original);
  EXPECT_TRUE(deepEquals(copy, original));
  // Tables compare by identity here, so this shows that the copy is a different table, even though
  // its contents are equal.
  EXPECT_NE(copy[1], original[1]);
  EXPECT_EQ(copy[1], copy["a"]);
  EXPECT_EQ(copy[1], copy["b"].table()["c"]);

  Table circle;
  circle.set("self", circle);
  Table copiedCircle = deepCopy(circle);
  EXPECT_EQ(copiedCircle["self"], copiedCircle);
  EXPECT_NE(copiedCircle["self"], circle);
  // Both cycles are broken by hand, since tables that refer to themselves would never be freed.
  circle.set("self", {});
  copiedCircle.set("self", {});
}

TEST_F(LkTableUtilsTest, DeepCopyHasLimits) {
  EXPECT_EQ(deepCopy(Value("text")), "text");
  // Twenty levels need a depth of 21 here, as the default would report a difference even for a
  // perfect copy.
  EXPECT_TRUE(deepEquals(deepCopy(nested(20)), nested(20), 21));
  EXPECT_THROW(deepCopy(nested(21)), Error);
  EXPECT_THROW(deepCopy(HxUnknown::value()), Error);
  EXPECT_THROW(deepCopy(Table::list({HxUnknown::value()})), Error);
}

TEST_F(LkTableUtilsTest, MakesSetsOfLists) {
  Table list = Table::list({"a", "b", false, 5, "a"});
  // Has a text key, not a position, so it must not become a member.
  list.set("foo", "no element");
  Table set{{"a", "a"}, {"b", "b"}, {false, true}, {5, 5}};
  EXPECT_TRUE(deepEquals(mapArrayToSet(list), set));

  int calls = 0;
  auto length = [&](const Value& word) { return ++calls, Value(word.text().size()); };
  Table words = Table::list({"cat", "dog", "cat", "bird", "gorilla"});
  EXPECT_TRUE(deepEquals(mapArrayToSet(length, words), Table{{3, 3}, {4, 4}, {7, 7}}));
  // The second "cat" is skipped, which leaves four calls. "cat" and "dog" are different elements,
  // so both are passed on, although they give the same member 3.
  EXPECT_EQ(calls, 4);

  auto id = [](const Value& item) { return item.table()["id"]; };
  // The empty table has no "id" and adds nothing, while an "id" of `false` is a real result and
  // becomes a member.
  Table items = Table::list({Table{{"id", "a"}}, Table(), Table{{"id", false}}});
  EXPECT_TRUE(deepEquals(mapArrayToSet(id, items), Table{{"a", "a"}, {false, true}}));
}

TEST_F(LkTableUtilsTest, DerefOptFollowsKeys) {
  Table table{{"a", Table{{"b", Table{{"c", 42}}}, {"text", "x"}, {"no", false}}}};
  EXPECT_EQ(derefOpt(table, "a", "b", "c"), 42);
  // A stored `false` must come back as `false`, not as a missing value.
  EXPECT_EQ(derefOpt(table, "a", "no"), false);
  EXPECT_EQ(derefOpt(table, "x", "b", "c"), Value());
  EXPECT_EQ(derefOpt(table, "a", "text", "c"), Value());
  EXPECT_EQ(derefOpt(table, "a", Value(), "c"), Value());
  EXPECT_EQ(derefOpt(56, "a"), Value());
  EXPECT_EQ(derefOpt(HxUnknown::value(), "a", "b"), HxUnknown::value());
  // Only text keys lead from the unknown value to another unknown; a position gives an absent
  // value.
  EXPECT_EQ(derefOpt(HxUnknown::value(), 1), Value());
}

}  // namespace
}  // namespace talvo
