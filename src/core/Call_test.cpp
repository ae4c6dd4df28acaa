#include "core/Call.h"

#include "core/JsonNull.h"
#include "testing/ErrorOf.h"
#include "testing/Simulated.h"

namespace talvo {
namespace {

struct CallTest : sim::Simulated {};

std::string misfitOf(auto callable, Values values) {
  return errorOf([&] { callWith(callable, values); });
}

TEST_F(CallTest, WholeNumbersFitOnlyTheirRange) {
  const std::tuple<double, bool, bool, bool> cases[] = {
      // Columns: the number, then whether it fits in uint8_t, int32_t and uint64_t.
      {0, true, true, true},
      {255, true, true, true},
      {256, false, true, true},
      {-1, false, true, false},
      {0.5, false, false, false},
      {2147483647, false, true, true},
      {2147483648, false, false, true},
      {-2147483648, false, true, false},
      {-2147483649, false, false, false},
      {18446744073709549568.0, false, false, true},
      {18446744073709551616.0, false, false, false},
      {INFINITY, false, false, false},
      {NAN, false, false, false},
  };
  for (auto& [number, byte, integer, large] : cases) {
    EXPECT_EQ(Parameter<uint8_t>::fits(number), byte) << number;
    EXPECT_EQ(Parameter<int32_t>::fits(number), integer) << number;
    EXPECT_EQ(Parameter<uint64_t>::fits(number), large) << number;
  }
}

TEST_F(CallTest, NamesTheFirstValueThatDoesNotFit) {
  auto callback = [](std::string_view, std::optional<int>, Table) {};
  EXPECT_EQ(misfitOf(callback, {"a", {}, Table()}), "no error");
  EXPECT_EQ(misfitOf(callback, {"a", 1, Table(), "further values are ignored"}), "no error");
  EXPECT_EQ(misfitOf(callback, {1, 1, 1}), "bad argument #1 (string expected, got number)");
  EXPECT_EQ(misfitOf(callback, {"a", 1.5, 1}),
            "bad argument #2 (whole number expected, got number)");
  EXPECT_EQ(misfitOf(callback, {"a"}), "bad argument #3 (table expected, got nil)");
  EXPECT_EQ(misfitOf([](Ref<DataBlob>) {}, {JsonNull::value()}),
            "bad argument #1 (object expected, got userdata)");
}

TEST_F(CallTest, AFunctionTakesAndGivesSeveralValues) {
  Function join([](std::string_view first, Args others) {
    Values result{others.size()};
    for (const Value& other : others) result.push(std::string(first) + other.toText());
    return result;
  });
  Values joined = Value(join).function()("a", "b", Value());
  ASSERT_EQ(joined.size(), 3u);
  EXPECT_EQ(joined[0], Value(2));
  EXPECT_EQ(joined[1], Value("ab"));
  EXPECT_EQ(joined[2], Value("anil"));
  EXPECT_TRUE(Function([] {})().empty());
}

TEST_F(CallTest, AFunctionMayDropItselfWhileItRuns) {
  std::optional<Function> function;
  std::string seen;
  function.emplace([&, text = std::string("held while it runs")] {
    function.reset();
    seen = text;
  });
  (*function)();
  EXPECT_EQ(seen, "held while it runs");
}

}  // namespace
}  // namespace talvo
