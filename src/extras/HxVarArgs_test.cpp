#include "extras/HxVarArgs.h"

#include "core/Outcome.h"
#include "testing/Simulated.h"

namespace talvo {
namespace {

struct HxVarArgsTest : sim::Simulated {};

TEST_F(HxVarArgsTest, TakesEachValue) {
  const Values numbers{1, 2, 3, 4};
  auto mapped = [&](const Function& function) {
    return Outcome("data", HxVarArgs::map(function, numbers)).toText();
  };
  EXPECT_EQ(mapped(Function([](int n) { return Values{n, n + 1}; })), "data, 1, 2, 3, 4, 5");
  EXPECT_EQ(mapped(Function([] {})), "data, nil, nil, nil");
  EXPECT_TRUE(HxVarArgs::map(Function([] { return 1; }), Args()).empty());

  EXPECT_EQ(HxVarArgs::foldl(Function([](int a, int b) { return a - b; }), 0, numbers), -10);

  auto isOver = [](int limit) { return Function([limit](int n) { return n > limit; }); };
  EXPECT_EQ(HxVarArgs::findFirst(isOver(2), numbers), Value(3));
  EXPECT_EQ(HxVarArgs::findFirst(isOver(4), numbers), std::nullopt);
}

}  // namespace
}  // namespace talvo
