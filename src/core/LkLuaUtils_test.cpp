#include "core/LkLuaUtils.h"

#include "core/LkCancelErrors.h"
#include "testing/Simulated.h"

namespace talvo {
namespace {

using LkLuaUtils::assertf;
using LkLuaUtils::assertft;
using LkLuaUtils::dpcall;
using LkLuaUtils::psend;
using LkLuaUtils::send;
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
  auto half = [](int x) { return x % 2 ? throw Error("100% odd") : x / 2; };
  EXPECT_EQ(dpcall("half", half, 42).toText(), "data, 21");
  EXPECT_EQ(dpcall("half", half, 43).toText(), "error, 100% odd");
  EXPECT_TRUE(dpcall("canceled", [] { LkCancelErrors::throwCancelError(); }).isCanceled());
  EXPECT_EQ(dpcall("missing", std::function<void()>()).message(), "No function for 'missing'");
  EXPECT_THAT(device.printed(), ElementsAre("> LkLog debug: ERROR Error in 'half': 100% odd",
                                            "> LkLog debug: ERROR No function for 'missing'"));
}

TEST_F(LkLuaUtilsTest, CallsMethodsByName) {
  const Table counter{{"x", 42}, {"add", Function([](Table self, double more) {
                                    self.set("x", self["x"].number() + more);
                                    if (more > 5) throw Error("too much");
                                    return self["x"];
                                  })}};
  EXPECT_EQ(send(counter, "add", 1)[0], 43);
  EXPECT_EQ(psend(counter, "add", -1).toText(), "data, 42");
  EXPECT_EQ(psend(counter, "add", 6).toText(), "error, too much");
  EXPECT_EQ(counter["x"], 48);
  EXPECT_TRUE(psend(counter, "subtract", 1).isError());
}

}  // namespace
}  // namespace talvo
