/*
 * Checks that writing into a list starts at a position counted from 1, and neither shifts nor cuts
 * off the elements behind the written ones.
 */
#include "extras/LkArrayUtils.h"

#include "core/LkTableUtils.h"
#include "testing/Simulated.h"

namespace talvo {
namespace {

using LkArrayUtils::overwriteAt;

struct LkArrayUtilsTest : sim::Simulated {};

TEST_F(LkArrayUtilsTest, OverwritesWhatIsThere) {
  const Table list;
  EXPECT_EQ(overwriteAt(list, 1, Values{"a", "b", "c", {}, "e"}), 5);
  EXPECT_EQ(overwriteAt(list, 3, Args()), 0);
  EXPECT_TRUE(
      LkTableUtils::deepEquals(list, Table{{1, "a"}, {2, "b"}, {3, "c"}, {5, "e"}}, 10, true));
  // Replaces "c" at 3 and fills the gap at 4; "e" stays at 5.
  EXPECT_EQ(overwriteAt(list, 3, Values{"x", "y"}), 2);
  EXPECT_TRUE(LkTableUtils::deepEquals(list, Table::list({"a", "b", "x", "y", "e"}), 10, true));
  EXPECT_THROW(overwriteAt(list, 0, Value("z")), Error);
}

}  // namespace
}  // namespace talvo
