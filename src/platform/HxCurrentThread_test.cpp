#include "platform/HxCurrentThread.h"

#include "testing/Simulated.h"

namespace talvo {
namespace {

struct HxCurrentThreadTest : sim::Simulated {};

TEST_F(HxCurrentThreadTest, NotifiesItself) {
  std::string heard;
  HxCurrentThread::registerExternalMessageDispatchHandler([&](std::string_view name, Args values) {
    heard += std::string(name) + std::to_string(values.size()) + " ";
  });
  HxCurrentThread::sendNotification("later");
  HxCurrentThread::sendNotificationASAP("soon");
  universe.mailbox()->post(
      Message(Message::Kind::notification, PlainValues::named("host", Values{1, 2})));
  EXPECT_EQ(heard, "");
  world.runUntilQuiet();
  EXPECT_EQ(heard, "soon0 later0 host2 ");
  EXPECT_EQ(HxCurrentThread::DEBUG_getThreadName(), universe.name());
}

}  // namespace
}  // namespace talvo
