/*
 * Tests applying, creating and merging overlays, mostly with lists of cases written as text. read
 * turns a case into a table, while write and shape bring results and expectations into the same
 * text form, so that they are compared as strings. Created overlays are also applied again, to
 * show that they lead back to the target. The depth tests use nested, which builds a table with an
 * exact number of levels.
 */
#include "docstore/slots/HxTableMerge.h"

#include "core/LkTableArchiving.h"
#include "core/LkTableUtils.h"
#include "testing/ErrorOf.h"
#include "testing/Simulated.h"

namespace talvo {
namespace {

using testing::ElementsAre;

/// Tables in these tests are written as they are stored.
Table read(const std::string& text) {
  return LkTableArchiving::simpleTableFromChunkString(text).valuesOrThrow()[0].table();
}
// An absent value comes out as the text nil, which shape passes through unread, so a merge without
// a conflict can be compared like the others.
std::string write(const Value& value) {
  return value.isTable() ? LkTableArchiving::simpleTableToChunkString(value.table())
                         : value.toText();
}
/// For comparing: the same table without its line breaks.
std::string shape(const std::string& text) { return text == "nil" ? text : write(read(text)); }

/// {a = {a = ... {} ...}}, so many levels deep.
Table nested(int levels) {
  Table table;
  // The innermost table is empty and counts as a level, so the loop runs one time fewer: nested(3)
  // is {a = {a = {}}}.
  for (int i = 1; i < levels; i++) table = {{"a", table}};
  return table;
}

using HxTableMergeTest = sim::Simulated;

// The cases with _delete = 1 and _replace = false show what counts as a marker. The first is
// stored as an ordinary field; the second merges instead of replacing, but is still taken out of
// the result. At the top level, _replace is an ordinary field.
TEST_F(HxTableMergeTest, AppliesOverlays) {
  const struct {
    const char* base;
    const char* overlay;
    const char* result;
  } cases[] = {
      {"{a = 1,}", "{b = 2,}", "{a = 1, b = 2,}"},
      {"{a = 1,}", "{a = false,}", "{a = false,}"},
      {"{}", "{a = {b = 1,},}", "{a = {b = 1,},}"},
      {"{a = false,}", "{a = {b = 1,},}", "{a = {b = 1,},}"},
      {"{a = {b = 1, c = 2,},}", "{a = {b = 3,},}", "{a = {b = 3, c = 2,},}"},
      {"{a = {b = 1,}, c = 2,}", "{a = {_delete = true,}, c = {_delete = true, d = 1,},}", "{}"},
      {"{a = 1,}", "{b = {_delete = true,},}", "{a = 1,}"},
      {"{a = {b = 1,},}", "{a = {_delete = 1,},}", "{a = {_delete = 1, b = 1,},}"},
      {"{a = {b = 1,},}", "{a = {_replace = true, c = 2, [42] = 3,},}",
       "{a = {c = 2, [42] = 3,},}"},
      {"{}", "{a = {_replace = true, c = {_replace = true,},},}", "{a = {c = {},},}"},
      {"{a = {b = 1,},}", "{a = {_replace = false, c = 2,},}", "{a = {b = 1, c = 2,},}"},
      {"{a = 1,}", "{_replace = true,}", "{_replace = true, a = 1,}"},
      {"{a = {1, 2, 3,},}", "{a = {9,},}", "{a = {9, 2, 3,},}"},
  };
  for (auto& [base, overlay, result] : cases) {
    // Both inputs are kept in variables so that they can be written out again after the call,
    // which would show a change to either.
    Table before = read(base);
    Table change = read(overlay);
    EXPECT_EQ(write(HxTableMerge::applyOverlay(before, change)), shape(result)) << overlay;
    EXPECT_EQ(write(before), shape(base));
    EXPECT_EQ(write(change), shape(overlay));
  }
  EXPECT_TRUE(HxTableMerge::applyOverlay({}, {}).empty());
  // This has to come before the replacement below, which logs. In the cases above, a nested
  // overlay that sets fields meets a table, false or nothing, and none of these gives a warning.
  EXPECT_THAT(device.printed(), testing::IsEmpty());

  Table replaced = HxTableMerge::applyOverlay(read("{a = 1,}"), read("{a = {b = 1,},}"));
  EXPECT_EQ(write(replaced), shape("{a = {b = 1,},}"));
  EXPECT_THAT(device.printed(),
              ElementsAre("> LkLog HxTableMerge: WARN Replacing key \"a\" with a table"));
}

TEST_F(HxTableMergeTest, RefusesOverlaysThatCanNotBeMeant) {
  EXPECT_EQ(errorOf([] { (void)HxTableMerge::applyOverlay({}, read("{_delete = true,}")); }),
            "HxTableMerge.applyOverlay: _delete not allowed at top level");
  // Twenty levels are the limit itself: applied runs with levels 1 to 20 and passes. One level
  // more makes the call that raises the Error.
  EXPECT_EQ(write(HxTableMerge::applyOverlay({}, nested(20))), write(nested(20)));
  EXPECT_EQ(errorOf([] { (void)HxTableMerge::applyOverlay({}, nested(21)); }),
            "HxTableMerge.applyOverlay: Apparent infinite recursion");
  // The depths differ so that the tables are unequal at every step down. Level 21 is handed what
  // is left, nested(2) and nested(3), and raises the Error before looking inside.
  EXPECT_EQ(errorOf([] { (void)HxTableMerge::createOverlay(nested(22), nested(23)); }),
            "HxTableMerge.createOverlay: Apparent infinite recursion");
}

TEST_F(HxTableMergeTest, CreatesTheOverlayBetweenTwoTables) {
  const struct {
    const char* from;
    const char* to;
    const char* overlay;
  } cases[] = {
      {"{a = {b = 1,},}", "{a = {b = 1,},}", "{}"},
      {"{a = 1,}", "{a = 2, b = false,}", "{a = 2, b = false,}"},
      {"{a = 1, b = false, c = {d = 1,},}", "{}",
       "{a = {_delete = true,}, b = {_delete = true,}, c = {_delete = true,},}"},
      {"{a = 1,}", "{a = {b = 1,}, c = {},}", "{a = {b = 1,}, c = {},}"},
      {"{a = {b = 1, c = 2,},}", "{a = {b = 1, d = 3,},}",
       "{a = {c = {_delete = true,}, d = 3,},}"},
      {"{a = {1, 2,},}", "{a = {1,},}", "{a = {[2] = {_delete = true,},},}"},
      {"{a = {b = 1,},}", "{a = 5,}", "{a = 5,}"},
  };
  for (auto& [from, to, expected] : cases) {
    Table overlay = HxTableMerge::createOverlay(read(from), read(to));
    EXPECT_EQ(write(overlay), shape(expected));
    // For the shortened list, this applies the removal of position 2 to {1, 2} and must get {1}.
    EXPECT_EQ(write(HxTableMerge::applyOverlay(read(from), overlay)), shape(to));
  }
}

// Outside lists and atomic tables, each key is decided on its own. In the deletion case, title
// goes because only theirs removed it, up becomes 2 because mine still has the base's 1, and note
// stays because neither base nor theirs has it.
TEST_F(HxTableMergeTest, MergesWhatTwoSidesChanged) {
  const struct {
    const char* base;
    const char* mine;
    const char* theirs;
    const char* result;
    // Here nil means that there is no conflict at all, which is not the same as an empty overlay,
    // {}.
    const char* conflict;
  } cases[] = {
      {"{a = {b = 1,},}", "{a = {b = 1,},}", "{a = {b = 1,},}", "{a = {b = 1,},}", "nil"},
      // One side changed a field, or both did the same.
      {"{a = 1, b = 1,}", "{a = 2, b = 1,}", "{a = 1, b = 2,}", "{a = 2, b = 2,}", "nil"},
      {"{a = 1,}", "{a = 2, b = 3,}", "{a = 2, b = 3,}", "{a = 2, b = 3,}", "nil"},
      {"{a = {b = 1,},}", "{a = {b = 1, c = 2,},}", "{a = {b = 3,},}", "{a = {b = 3, c = 2,},}",
       "nil"},
      // Both changed it differently.
      {"{a = 1,}", "{a = 2,}", "{a = 3,}", "{a = 2,}", "{a = 3,}"},
      {"{}", "{a = 2,}", "{a = false,}", "{a = 2,}", "{a = false,}"},
      {"{a = 1,}", "{a = {b = 1,},}", "{a = 3,}", "{a = {b = 1,},}", "{a = 3,}"},
      {"{a = 1,}", "{a = 2,}", "{a = {b = 1,},}", "{a = 2,}", "{a = {_replace = true, b = 1,},}"},
      {"{a = 1,}", "{a = 2,}", "{}", "{a = 2,}", "{a = {_delete = true,},}"},
      {"{a = {b = 1,},}", "{a = {b = 2,},}", "{a = {b = 3,},}", "{a = {b = 2,},}",
       "{a = {b = 3,},}"},
      {"{a = 1,}", "{a = {b = 1, c = 1,},}", "{a = {b = 2, d = 1,},}",
       "{a = {b = 1, c = 1, d = 1,},}", "{a = {b = 2,},}"},
      // One side put something else in place of a table, or removed it.
      {"{a = {b = 1,},}", "{a = 2,}", "{a = {b = 1,},}", "{a = 2,}", "nil"},
      {"{a = {b = 1,},}", "{a = {b = 1,},}", "{}", "{}", "nil"},
      {"{a = {b = 1,},}", "{a = {b = 2,},}", "{}", "{a = {b = 2,},}", "{a = {_delete = true,},}"},
      // Their deletion of a document, beside a field that I added.
      {"{title = 1, _syncStatus = {up = 1,},}", "{title = 1, note = 2, _syncStatus = {up = 1,},}",
       "{_deleted = true, _syncStatus = {up = 2,},}",
       "{_deleted = true, note = 2, _syncStatus = {up = 2,},}", "nil"},
      // Taken whole: atomic tables and lists.
      {"{r = {_merge = \"atomic\", flag = 1, day = 1,},}",
       "{r = {_merge = \"atomic\", flag = 2, day = 1,},}",
       "{r = {_merge = \"atomic\", flag = 1, day = 2,},}",
       "{r = {_merge = \"atomic\", flag = 2, day = 1,},}",
       "{r = {_merge = \"atomic\", flag = 1, day = 2,},}"},
      {"{_merge = \"atomic\", a = 1,}", "{a = 1,}", "{a = 1,}", "{a = 1,}", "nil"},
      {"{a = {1, 2,},}", "{a = {1, 2,},}", "{a = {2,},}", "{a = {2,},}", "nil"},
      {"{a = {1, note = 1,},}", "{a = {2, note = 1,},}", "{a = {note = 1,},}",
       "{a = {2, note = 1,},}", "{a = {note = 1,},}"},
  };
  for (auto& [base, mine, theirs, result, conflict] : cases) {
    auto merged = HxTableMerge::threeWayMerge(read(base), read(mine), read(theirs));
    EXPECT_EQ(write(merged.result), shape(result)) << base << mine << theirs;
    EXPECT_EQ(write(merged.conflict ? Value(*merged.conflict) : Value()), shape(conflict))
        << base << mine << theirs;
  }
}

TEST_F(HxTableMergeTest, SeesThatADeepTableIsUnchanged) {
  Table base{{"a", nested(15)}};
  // theirs is built separately from base, so it takes a comparison of contents down to the
  // innermost table to see that it is unchanged. Only then does mine win without a conflict;
  // otherwise the nested table would be recorded as a value that lost.
  auto merged = HxTableMerge::threeWayMerge(base, {{"a", 1}}, {{"a", nested(15)}});
  EXPECT_EQ(merged.result["a"], 1);
  EXPECT_FALSE(merged.conflict);
}

}  // namespace
}  // namespace talvo
