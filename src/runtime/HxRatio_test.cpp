#include "runtime/HxRatio.h"

#include "testing/Simulated.h"

namespace talvo {
namespace {

struct HxRatioTest : sim::Simulated {
  static Table ratio(double numerator, double denominator) {
    return Table::list({numerator, denominator});
  }
  static std::string text(const Table& ratio) {
    return ratio[1].toText() + "/" + ratio[2].toText() + (ratio.count() == 2 ? "" : " and more");
  }
};

TEST_F(HxRatioTest, ReckonsExactly) {
  EXPECT_EQ(text(HxRatio::reduce(ratio(248, 2480))), "1/10");
  EXPECT_EQ(text(HxRatio::reduce(ratio(-3578803, 37145507))), "-29/301");
  EXPECT_EQ(text(HxRatio::reduce(ratio(4, -6))), "-2/3");
  EXPECT_EQ(text(HxRatio::reduce(ratio(0, -6))), "0/1");
  struct {
    Table a, b;
    const char *sum, *product;
  } cases[] = {
      {ratio(1, 10), ratio(5, 3), "53/30", "1/6"},
      {ratio(14, 16), ratio(9, 8), "2/1", "63/64"},
      // Far beyond what a double could hold on the way.
      {ratio(9007199254740991, 9007199254740992), ratio(1, 9007199254740992), "1/1", ""},
      {ratio(9007199254740991, 3), ratio(6, 9007199254740991), "", "2/1"},
  };
  for (const auto& [a, b, sum, product] : cases) {
    for (bool swapped : {false, true}) {
      const Table &x = swapped ? b : a, &y = swapped ? a : b;
      EXPECT_EQ(*sum ? text(HxRatio::add(x, y)) : "", sum);
      EXPECT_EQ(*product ? text(HxRatio::multiply(x, y)) : "", product);
    }
  }
  for (const Table& wrong : {ratio(1, 0), ratio(1.5, 2), ratio(1e300, 1), Table()})
    EXPECT_THROW(HxRatio::reduce(wrong), Error);
  EXPECT_THROW(HxRatio::multiply(ratio(1e15, 1), ratio(1e15, 1)), Error);
}

}  // namespace
}  // namespace talvo
