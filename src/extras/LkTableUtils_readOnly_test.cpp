/*
 * Checks that a read-only view shows later changes to its table, and that two views are equal only
 * if they show the same table. That a view can't be changed is checked at compile time.
 */
#include "extras/LkTableUtils_readOnly.h"

#include "testing/Simulated.h"

namespace talvo {
namespace {

using LkTableUtils::makeReadOnly;

// Also holds for a type that converts to a Table or a Value, as that would be a way around the
// view.
template <class T>
concept Changeable = requires(T table) {
  table.set("foo", 54);
}
|| std::convertible_to<T, Table> || std::convertible_to<T, Value>;
static_assert(Changeable<Table> && !Changeable<ReadOnlyTable>);

struct LkTableUtilsReadOnlyTest : sim::Simulated {};

TEST_F(LkTableUtilsReadOnlyTest, ShowsWhatTheOriginalHolds) {
  Table original{{"foo", 42}, {"baz", "hello"}};
  const ReadOnlyTable view = makeReadOnly(original);
  original.set("foo", 54);
  EXPECT_EQ(view["foo"], 54);
  std::string pairs;
  for (auto [key, value] : view) pairs += key.toText() + "=" + value.toText() + " ";
  EXPECT_EQ(pairs, "baz=hello foo=54 ");
  EXPECT_EQ(view, makeReadOnly(original));
  // The copy has the same contents but is another table.
  EXPECT_FALSE(view == makeReadOnly(original.copy()));
}

}  // namespace
}  // namespace talvo
