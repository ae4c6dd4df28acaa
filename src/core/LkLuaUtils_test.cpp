#include "core/LkLuaUtils.h"

#include "core/LkCancelErrors.h"
#include "testing/Simulated.h"

namespace talvo {
namespace {

using LkLuaUtils::assertf;
using LkLuaUtils::assertft;
using LkLuaUtils::dpcall;
using testing::AllOf;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::StartsWith;
using testing::ThrowsMessage;

using LkLuaUtilsTest = sim::Simulated;

TEST_F(LkLuaUtilsTest, AssertionsGiveTheValueOrRaiseTheMessage) {
  EXPECT_EQ(assertf(Value("album"), "should %s succeed", "really"), "album");
  EXPECT_EQ(assertft(42, "fine"), 42);
  EXPECT_THAT([] { assertf(Value(), "should %s succeed", "not"); },
              ThrowsMessage<Error>("should not succeed"));
  EXPECT_THAT([] { assertf(false, "100% of it"); }, ThrowsMessage<Error>("100% of it"));
  EXPECT_THAT(device.printed(), IsEmpty());

  EXPECT_THAT([] { assertft(Value(false), "%d is too much", 3); },
              ThrowsMessage<Error>("3 is too much"));
  EXPECT_THAT(device.printed(),
              ElementsAre("Error: 3 is too much", AllOf(StartsWith("stack traceback:\n"),
                                                        HasSubstr("\tLkLuaUtils_test.cpp:"))));
}

TEST_F(LkLuaUtilsTest, AProtectedCallLogsFailuresButNoCancel) {
  int x = 42;
  EXPECT_TRUE(dpcall("increment", [&] { x++; }));
  EXPECT_FALSE(dpcall("decrement", [&] {
    x--;
    throw Error("broken 100%");
  }));
  EXPECT_EQ(x, 42);
  EXPECT_FALSE(dpcall("canceled", [] { LkCancelErrors::throwCancelError(); }));
  EXPECT_FALSE(dpcall("missing", std::function<void()>()));
  EXPECT_THAT(device.printed(),
              ElementsAre("> LkLog debug: ERROR Error in 'decrement': broken 100%",
                          "> LkLog debug: ERROR No function for 'missing'"));
}

}  // namespace
}  // namespace talvo
