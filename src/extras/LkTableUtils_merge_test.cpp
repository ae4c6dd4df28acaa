/*
 * Tests three-way merges of plain values and tables. `expectMerge` and `expectConflict` try both
 * orders of the two versions, since neither side may be preferred. The cases go from one-sided
 * changes through choosers and algorithms of the caller to contradictions and tables that contain
 * themselves.
 */
#include "extras/LkTableUtils_merge.h"

#include "core/LkTableUtils.h"
#include "testing/Simulated.h"

namespace talvo {

using LkTableUtils::Algorithm;
using LkTableUtils::merge;
using LkTableUtils::Path;
using testing::HasSubstr;
using testing::Property;
using testing::ThrowsMessage;

class LkTableUtilsMergeTest : public sim::Simulated {
 protected:
  /// Merges the two versions in both orders.
  static void expectMerge(const Value& base, const Value& a, const Value& b, const Value& merged,
                          const LkTableUtils::Chooser& choose = nullptr) {
    EXPECT_TRUE(LkTableUtils::deepEquals(merge(base, a, b, choose), merged, 10, true));
    EXPECT_TRUE(LkTableUtils::deepEquals(merge(base, b, a, choose), merged, 10, true));
  }
  static void expectConflict(const Value& base, const Value& a, const Value& b, const char* message,
                             const LkTableUtils::Chooser& choose = nullptr) {
    EXPECT_THAT([&] { merge(base, a, b, choose); }, ThrowsMessage<Error>(HasSubstr(message)));
    EXPECT_THAT([&] { merge(base, b, a, choose); }, ThrowsMessage<Error>(HasSubstr(message)));
  }
};

// Each key shows one case: mine changes baz, adds brax and deletes dimple, theirs changes foo,
// both set frex to 11 and add bleen, and core stays as it is.
struct Versions {
  const Table base{{"core", 0}, {"foo", 1}, {"baz", 2}, {"frex", 7}, {"dimple", "dent"}};
  const Table mine{{"core", 0},  {"foo", 1},        {"baz", "Hello"},
                   {"frex", 11}, {"bleen", "Hmmm"}, {"brax", "Huh?"}};
  const Table theirs{{"core", 0},  {"foo", "Green"},   {"baz", 2},
                     {"frex", 11}, {"dimple", "dent"}, {"bleen", "Hmmm"}};
  const Table merged{{"core", 0},  {"foo", "Green"},  {"baz", "Hello"},
                     {"frex", 11}, {"bleen", "Hmmm"}, {"brax", "Huh?"}};
};

TEST_F(LkTableUtilsMergeTest, TakesWhatOneSideChanged) {
  const auto [base, mine, theirs, merged] = Versions();
  expectMerge("foo", "baz", "baz", "baz");
  expectMerge("foo", "foo", "baz", "baz");
  // One side replaces the table with a string while the other leaves it unchanged, so the string
  // is taken.
  expectMerge(Table(), Table(), "foo", "foo");
  expectMerge(base, mine, theirs, merged);
  expectMerge(Table{{"rec", base}, {"rec2", base}}, Table{{"rec", mine}, {"rec2", theirs}},
              Table{{"rec", theirs}, {"rec2", mine}}, Table{{"rec", merged}, {"rec2", merged}});
  // Both versions delete a key; both add the same one; one deletes a key that the other hasn't
  // changed.
  expectMerge(Table{{"a", 1}, {"b", 2}}, Table{{"c", 3}}, Table{{"c", 3}, {"b", 2}},
              Table{{"c", 3}});
  // One version deletes a table to which the other has added something.
  expectMerge(Table{{"t", Table{{"old", 1}}}}, Table(), Table{{"t", Table{{"old", 1}, {"new", 2}}}},
              Table{{"t", Table{{"new", 2}}}});
  expectMerge(Table{{"t", Table{{"old", 1}}}}, Table(), Table{{"t", Table{{"old", 1}}}}, Table());
}

TEST_F(LkTableUtilsMergeTest, SharesNoTableWithTheSides) {
  Table inner{{"x", 1}};
  Table a{{"t", inner}};
  // Both sides are the very same table, which is the shortest way through the merge. Even then the
  // result has to be a copy, at the inner level too.
  Table result = merge(Table(), a, a).table();
  EXPECT_FALSE(result == a);
  EXPECT_FALSE(result["t"] == Value(inner));
}

TEST_F(LkTableUtilsMergeTest, MergesSomeTablesAsAWhole) {
  const auto [base, mine, theirs, merged] = Versions();
  auto choose = [](const Path& path, const Value& old, const Value& a,
                   const Value& b) -> Algorithm {
    // Where the base or a version has no table, the chooser gets an empty one, as for
    // flump_atomic, which the base lacks.
    EXPECT_TRUE(old.isTable() && a.isTable() && b.isTable());
    bool isAtomic = !path.empty() && path.back().toText().ends_with("_atomic");
    return isAtomic ? LkTableUtils::atomic : nullptr;
  };
  const Table cool{{"so", "cool"}};
  const Table big = Table::list({"big", "bigger"});
  Table mineToo = mine.copy();
  mineToo.set("smash", Table{{"so", "cool"}, {"yet", "not"}});
  mineToo.set("flump_atomic", big);
  mineToo.set("spatter_atomic", cool.copy());
  Table theirsToo = theirs.copy();
  theirsToo.set("flump_atomic", big.copy());
  Table baseToo = base.copy();
  baseToo.set("smash", cool);
  baseToo.set("spatter_atomic", cool);
  Table mergedToo = merged.copy();
  // theirs has no smash, so "so" is deleted, while "yet", which mine added, is kept.
  // spatter_atomic is missing here because mine left it unchanged and theirs deleted it.
  mergedToo.set("smash", Table{{"yet", "not"}});
  mergedToo.set("flump_atomic", big);
  expectMerge(baseToo, mineToo, theirsToo, mergedToo, choose);

  // The same change that was merged for smash is a conflict for a table that counts as one value.
  mineToo.set("spatter_atomic", Table{{"so", "cool"}, {"yet", "not"}});
  expectConflict(baseToo, mineToo, theirsToo, "Atomic merge failed for key: spatter_atomic",
                 choose);
}

TEST_F(LkTableUtilsMergeTest, AnAlgorithmOfTheCallerMergesTheKeysItself) {
  // Only the size counts.
  auto choose = [](const Path&, auto&...) -> Algorithm {
    return [](Path& path, const Value&, const Value& a, const Value& b,
              const LkTableUtils::ValueMerge& valueMerge) -> Value {
      // x is never looked at, though 1 and 2 would raise an Error in `dictionary`.
      return Table{{"size", valueMerge(path, Value(), a.table()["size"], b.table()["size"])}};
    };
  };
  expectMerge(Table(), Table{{"size", 4}, {"x", 1}}, Table{{"size", 4}, {"x", 2}},
              Table{{"size", 4}}, choose);
}

TEST_F(LkTableUtilsMergeTest, RaisesForContradictions) {
  // The expected text ends before the kinds of the versions, which trade places in the second
  // order.
  expectConflict("foo", "baz", 3, "Types do not support recursive merge string -> ");
  expectConflict("foo", "baz", 3, " for path: < none >");
  expectConflict(Table(), Table{{"entry", "Hello"}}, 3, "Atomic merge failed for key: < none >");
  expectConflict(Table{{"entry", "Hello"}}, Table{{"entry", "Howdy"}}, 3,
                 "Atomic merge failed for key: < none >");
  // The deleted table is treated as empty, so b is 1 in the base, 2 on one side and absent on the
  // other.
  expectConflict(Table{{"a", Table{{"b", 1}}}}, Table{{"a", Table{{"b", 2}}}}, Table(),
                 "Types do not support recursive merge number -> ");
  expectConflict(Table{{"a", Table{{"b", 1}}}}, Table{{"a", Table{{"b", 2}}}}, Table(),
                 " for path: b");
}

TEST_F(LkTableUtilsMergeTest, RefusesEndlessTables) {
  Table a;
  Table b;
  a.set("self", a);
  b.set("self", b);
  // The merge would follow self for ever, but raises an Error once the path exceeds the nesting
  // limit.
  EXPECT_THROW(merge(Table(), a, b), Error);
  // This breaks the cycles, so the tables no longer hold themselves.
  a.set("self", Value());
  b.set("self", Value());
}

}  // namespace talvo
