#include "util/LkSystemNotifications.h"

#include "testing/Simulated.h"

namespace talvo {
namespace {

using LkSystemNotifications::notificationStreamE;
using testing::ElementsAre;

struct LkSystemNotificationsTest : sim::Simulated {
  std::vector<std::string> heard;

  Event hear(const std::string& who, const Event& stream) {
    return stream->onDataE(
        [this, who](Args values) { heard.push_back(who + " " + Packed(values).toText()); });
  }
  void broadcast(std::string_view name, const Values& values = {}) {
    LkSystemNotifications::broadcast(device.process(), name, values);
    world.runUntilQuiet();
  }
};

TEST_F(LkSystemNotificationsTest, ReachThoseWhoListen) {
  broadcast("didBecomeActive", {1});
  Event first = notificationStreamE("didBecomeActive");
  hear("first", first);
  hear("second", notificationStreamE("didBecomeActive"));
  hear("other", notificationStreamE("didEnterBackground"));
  broadcast("didBecomeActive", {2, "b"});
  first->close();
  broadcast("didBecomeActive", {3});
  hear("third", notificationStreamE("didBecomeActive"));
  broadcast("didBecomeActive", {4});
  EXPECT_THAT(
      heard, ElementsAre("first LkRPackedValues.tuple( 2, b)",
                         "second LkRPackedValues.tuple( 2, b)", "second 3", "second 4", "third 4"));
}

TEST_F(LkSystemNotificationsTest, ReachEveryThread) {
  std::vector<std::string> threads;
  for (const char* name : {"import", "sync"}) {
    device.start(
        name,
        [&threads] {
          notificationStreamE("didReceiveMemoryWarning")->onDataE([&threads] {
            threads.push_back(Universe::current().name());
            Universe::current().requestEnd();
          });
        },
        nullptr);
  }
  world.runUntilQuiet();
  broadcast("didReceiveMemoryWarning");
  broadcast("didReceiveMemoryWarning");  // no thread is listening any more
  EXPECT_THAT(threads, testing::UnorderedElementsAre("import", "sync"));
}

}  // namespace
}  // namespace talvo
