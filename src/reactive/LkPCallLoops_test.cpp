#include "reactive/LkPCallLoops.h"

#include <gmock/gmock.h>

#include <numeric>

namespace talvo {
namespace {

using testing::ElementsAre;
using testing::Optional;

struct LkPCallLoopsTest : testing::Test {
  LkPCallLoopsTest() { std::iota(numbers.begin(), numbers.end(), 1); }

  void take(int number) {
    sum += number;
    if (number % 3 == 0) throw Error("a multiple of three");
  }
  std::vector<int> numbers = std::vector<int>(10);
  int sum = 0;
  std::vector<int> failed;
};

TEST_F(LkPCallLoopsTest, OneThatFailsStopsNoOther) {
  auto result = LkPCallLoops::pdoWithIterator(
      numbers, [this](int number) { take(number); },
      [this](const std::string&, int number) { failed.push_back(number); });
  EXPECT_EQ(result, std::nullopt);
  EXPECT_EQ(sum, 55);
  EXPECT_THAT(failed, ElementsAre(3, 6, 9));
}

TEST_F(LkPCallLoopsTest, TheErrorHandlerCanEndTheLoop) {
  auto result = LkPCallLoops::pdoWithIterator(
      numbers, [this](int number) { take(number); },
      [](const std::string&, int number) {
        if (number > 5) throw Error("TOO BIG");
      });
  EXPECT_THAT(result, Optional(std::string("TOO BIG")));
  EXPECT_EQ(sum, 21);
}

TEST_F(LkPCallLoopsTest, ASourceThatFailsEndsTheLoop) {
  auto fail = []() -> int* { throw Error("Source Error"); };
  auto never = [](auto&&...) { FAIL(); };
  EXPECT_THAT(LkPCallLoops::pdrain(fail, never, never), Optional(std::string("Source Error")));
}

}  // namespace
}  // namespace talvo
