#include "core/HxIdle.h"

#include "testing/Simulated.h"

namespace talvo {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

struct HxIdleTest : sim::Simulated {
  std::function<void()> note(std::string text) {
    return [this, text] { notes.push_back(text); };
  }
  void post(std::string_view name) {
    universe.mailbox()->post(Message(Message::Kind::notification, PlainValues::named(name)));
  }
  void noteNotifications() {
    universe.addMessageHandler(Message::Kind::notification,
                               [this](Message& message) { notes.emplace_back(message.name()); });
  }
  std::vector<std::string> notes;
};

TEST_F(HxIdleTest, RunsOneFunctionAtEachIdleStepInOrder) {
  HxIdle::onIdleDo([this] {
    notes.push_back("a");
    HxIdle::onIdleDo(note("d"));
  });
  HxIdle::onIdleDo([] { throw Error("nobody else's trouble"); });
  HxIdle::onIdleDo(note("c"));
  EXPECT_THAT(notes, IsEmpty());
  universe.round();
  EXPECT_THAT(notes, ElementsAre("a"));
  post("a message comes first");
  noteNotifications();
  universe.runUntilQuiet();
  EXPECT_THAT(notes, ElementsAre("a", "a message comes first", "c", "d"));
}

TEST_F(HxIdleTest, RunsABatchForOneNotification) {
  HxIdle::doLater(note("a"));
  noteNotifications();
  HxIdle::doLater([] { throw Error("nobody else's trouble"); });
  HxIdle::doLater([this] {
    notes.push_back("c");
    HxIdle::doLater(note("next batch"));
  });
  EXPECT_THAT(notes, IsEmpty());
  universe.runUntilQuiet();
  EXPECT_THAT(notes, ElementsAre("a", "c", "HxIdle_doLater", "next batch", "HxIdle_doLater"));
}

TEST_F(HxIdleTest, ASAPComesBeforeMessagesAndLaterAfterThem) {
  noteNotifications();
  post("message");
  HxIdle::onIdleDo(note("idle"));
  HxIdle::doLater(note("later"));
  HxIdle::doASAP(note("asap"));
  universe.runUntilQuiet();
  std::erase_if(notes, [](auto& note) { return note.starts_with("HxIdle_"); });
  EXPECT_THAT(notes, ElementsAre("asap", "message", "later", "idle"));
}

TEST_F(HxIdleTest, ABatchHasItsNumber) {
  uint64_t first = HxIdle::nextLaterBatch();
  HxIdle::doLater(nullptr);
  HxIdle::onIdleDo(nullptr);
  universe.runUntilQuiet();
  EXPECT_EQ(HxIdle::nextLaterBatch(), first) << "nothing was deferred";
  HxIdle::doLater([&] { EXPECT_NE(HxIdle::nextLaterBatch(), first); });
  EXPECT_EQ(HxIdle::nextLaterBatch(), first);
  universe.runUntilQuiet();
  EXPECT_NE(HxIdle::nextLaterBatch(), first);
}

}  // namespace
}  // namespace talvo
