/*
 * Checks in simulated time that `askAgainB` repeats failed requests, and stops once it is closed
 * or dropped.
 */
#include "models/AskAgain.h"

#include "testing/Simulated.h"

namespace talvo {
namespace {

struct AskAgainTest : sim::Simulated {
  AnyPromise answerP() {
    asked++;
    return LkPromises::resolvedPromiseP(isOnline ? Outcome::data(asked)
                                                 : Outcome::error("offline"));
  }
  int asked = 0;
  bool isOnline = false;
};

TEST_F(AskAgainTest, GoesOnUntilThereIsAnAnswerOrTheScreenCloses) {
  auto open = [this] { return askAgainB([this] { return answerP(); }); };
  AnyBehavior closed = open(), dropped = open();
  world.runFor(60);
  // Both behaviours ask at 0, 15 and 45 seconds; the next requests would come at 105.
  EXPECT_EQ(asked, 6);
  closed->close();
  dropped = nullptr;
  world.runFor(3600);
  EXPECT_EQ(asked, 6);

  const AnyBehavior shown = open();
  isOnline = true;
  world.runFor(3600);
  // The seventh request fails while still offline; the eighth succeeds 15 seconds later.
  EXPECT_EQ(shown->valueNow(), 8);
}

}  // namespace
}  // namespace talvo
