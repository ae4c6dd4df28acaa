/*
 * Checks the order in which a thread hears its own notifications, and when an idle collection
 * drops a cached object. Both tests queue work, assert that nothing has happened yet, and only
 * then let the simulation run until it is quiet.
 */
#include "platform/HxCurrentThread.h"

#include "testing/Simulated.h"

namespace talvo {
namespace {

using testing::ElementsAre;

using HxCurrentThreadTest = sim::Simulated;

TEST_F(HxCurrentThreadTest, HearsWhatItTellsItselfTheUrgentFirst) {
  std::vector<std::string> heard;
  HxCurrentThread::registerExternalMessageDispatchHandler(
      [&](std::string_view name, Args) { heard.emplace_back(name); });
  HxCurrentThread::sendNotification("later");
  HxCurrentThread::sendNotification("later still");
  HxCurrentThread::sendNotificationASAP("soon");
  EXPECT_TRUE(heard.empty());
  world.runUntilQuiet();
  EXPECT_THAT(heard, ElementsAre("soon", "later", "later still"));
}

TEST_F(HxCurrentThreadTest, LetsGoOfWhatIsOnlyCachedWhenItIsIdle) {
  struct Thing final : Object {
    std::string_view className() const noexcept override { return "Thing"; }
  };
  Weak<Thing> cached;
  {
    auto thing = make<Thing>();
    cached = thing;
    // From the end of this scope, only the universe's cache holds the thing, so the weak reference
    // shows when the cache lets go.
    universe.keepForAGeneration(thing);
  }
  HxCurrentThread::requestIdleGC();
  EXPECT_TRUE(cached);
  universe.runUntilQuiet();  // no time passes
  EXPECT_FALSE(cached);
}

}  // namespace
}  // namespace talvo
