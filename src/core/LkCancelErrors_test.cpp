#include "core/LkCancelErrors.h"

#include "core/Outcome.h"
#include "testing/Simulated.h"

namespace talvo {
namespace {

using LkCancelErrorsTest = sim::Simulated;

TEST_F(LkCancelErrorsTest, ACancelIsToldFromFailures) {
  auto isCancel = [](auto raise) {
    try {
      raise();
      ADD_FAILURE() << "raised nothing";
      return false;
    } catch (...) {
      return LkCancelErrors::isCancelError();
    }
  };
  EXPECT_TRUE(isCancel([] { LkCancelErrors::throwCancelError(); }));
  EXPECT_FALSE(isCancel([] { throw Error("canceled"); }));
  EXPECT_FALSE(isCancel([] { throw 42; }));
  // A canceled outcome throws this error too.
  EXPECT_TRUE(isCancel([] { Outcome::canceled().valuesOrThrow(); }));
  EXPECT_FALSE(isCancel([] { Outcome::error("no disk").valuesOrThrow(); }));
  EXPECT_EQ(Outcome::data(1, 2).valuesOrThrow()[1], 2);
}

}  // namespace
}  // namespace talvo
