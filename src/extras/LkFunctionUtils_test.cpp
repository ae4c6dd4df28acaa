#include "extras/LkFunctionUtils.h"

#include <cmath>

#include "testing/Simulated.h"

namespace talvo {
namespace {

struct LkFunctionUtilsTest : sim::Simulated {
  void collect() {
    universe.endGeneration();
    universe.endGeneration();
  }
};

TEST_F(LkFunctionUtilsTest, AMemoizedFunctionRunsOnceForEachArgument) {
  int calls = 0;
  auto list = LkFunctionUtils::memoizeFn([&](Value) { return calls++, Table::list({calls}); });
  Table one = list(1);
  EXPECT_EQ(list(1), one);
  EXPECT_NE(list(2), one);
  Table ofAbsent = list({}), ofNaN = list(std::nan(""));
  EXPECT_EQ(list({}), ofAbsent);
  EXPECT_EQ(list(std::nan("1")), ofNaN);
  EXPECT_EQ(calls, 4);

  list.forget(std::nan(""));
  EXPECT_NE(list(std::nan("")), ofNaN);
  list.forget({});
  EXPECT_NE(list({}), ofAbsent);
  EXPECT_EQ(calls, 6);
  collect();
  list(2);
  EXPECT_EQ(calls, 7) << "nobody held the table for 2";
}

TEST_F(LkFunctionUtilsTest, AMemoizedFunctionRemembersPlainResultsButNoErrors) {
  int calls = 0;
  std::function<double(double)> factorial = LkFunctionUtils::memoizeFn([&](double n) {
    calls++;
    if (n < 0) throw Error("not negative");
    return n == 0 ? 1 : n * factorial(n - 1);
  });
  EXPECT_EQ(factorial(6), 720);
  collect();
  EXPECT_EQ(factorial(5), 120);
  EXPECT_EQ(calls, 7);
  for (int i = 0; i < 2; i++) EXPECT_THROW(factorial(-1), Error);
  EXPECT_EQ(calls, 9);

  auto nothing = LkFunctionUtils::memoizeFn([&](std::string_view) { return calls++, Value(); });
  EXPECT_TRUE(nothing("x").isAbsent());
  EXPECT_TRUE(nothing("x").isAbsent());
  EXPECT_EQ(calls, 10);
}

}  // namespace
}  // namespace talvo
