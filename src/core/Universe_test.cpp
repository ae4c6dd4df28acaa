#include "core/Universe.h"

#include <thread>

#include "core/LkCancelErrors.h"
#include "testing/Simulated.h"

namespace talvo {
namespace {

using testing::Contains;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::Pair;

struct UniverseTest : sim::Simulated {
  void post(std::string_view name, bool urgent = false) {
    universe.mailbox()->post(Message(Message::Kind::notification, PlainValues::named(name)),
                             urgent);
  }
  /// Records the names of notifications as they are delivered.
  void noteMessages() {
    universe.addMessageHandler(Message::Kind::notification,
                               [this](Message& message) { notes.emplace_back(message.name()); });
  }
  std::vector<std::string> notes;
};

struct Thing final : Object {
  std::string_view className() const noexcept override { return "Thing"; }
  Ref<Thing> next;
};

TEST_F(UniverseTest, ARoundDeliversUrgentMessagesThenOthersThenAPulseThenIdleWork) {
  noteMessages();
  universe.setPulseHandler([this] { notes.push_back("pulse"); });
  universe.setIdleHandler([this] { notes.push_back("idle"); });
  universe.requestIdle();
  universe.setPulseAt(world.now());
  post("first");
  post("second");
  post("urgent", true);
  universe.round();
  EXPECT_THAT(notes, ElementsAre("urgent", "first", "second", "pulse", "idle"));
}

TEST_F(UniverseTest, WorkThatRenewsItselfStarvesNobody) {
  int messages = 0, pulses = 0, idleSteps = 0;
  universe.addMessageHandler(Message::Kind::notification, [&](Message& message) {
    messages++;
    post(message.name(), message.name() == "urgent");
  });
  universe.setPulseHandler([&] { pulses++; });
  universe.setPulseAt(world.now());
  universe.setIdleHandler([&] { idleSteps++; });
  universe.requestIdle();
  for (int i = 0; i < 150; i++) post("ordinary");
  post("urgent", true);

  universe.round();
  EXPECT_EQ(messages, 101) << "a round takes at most 100 ordinary messages";
  EXPECT_EQ(pulses, 1);
  EXPECT_EQ(idleSteps, 0) << "messages wait";
  universe.round();
  EXPECT_GT(messages, 150);
}

TEST_F(UniverseTest, AnUrgentMessageHoldsUpNoOthers) {
  // The mailbox stores messages in blocks of 256.
  noteMessages();
  for (size_t before : {0, 150, 256, 512})
    for (size_t behind : {0, 255, 256, 257, 512}) {
      notes.clear();
      for (size_t i = 0; i < before; i++) post("early");
      universe.round();
      for (size_t i = 0; i < behind; i++) post("late");
      post("urgent", true);
      universe.runUntilQuiet();
      EXPECT_EQ(notes.size(), before + behind + 1) << before << " and " << behind;
    }
}

TEST_F(UniverseTest, SleepsUntilTheNextPulse) {
  int pulses = 0;
  universe.setPulseHandler([&] { pulses++; });
  EXPECT_EQ(universe.nextDue(), Universe::kNever);
  double start = world.now();
  universe.setPulseAt(start + 5);
  universe.setPulseAt(start + 2);
  EXPECT_EQ(universe.nextDue(), start + 2);
  world.runFor(10);
  EXPECT_EQ(pulses, 1);
  EXPECT_EQ(universe.nextDue(), Universe::kNever);
}

TEST_F(UniverseTest, AFailingHandlerStopsNothingAndShowsInDebugMode) {
  universe.addMessageHandler(Message::Kind::notification,
                             [](Message&) { throw Error("no such album"); });
  noteMessages();
  post("one");
  post("two");
  universe.round();
  EXPECT_THAT(notes, ElementsAre("one", "two"));
  EXPECT_THAT(device.printed(), Contains("Error in 'a message': no such album").Times(2));
  Universe::guarded("work", [] { LkCancelErrors::throwCancelError(); });
  EXPECT_EQ(device.printed().size(), 2u) << "canceling is no failure";
}

TEST_F(UniverseTest, KeepsHouseWhenIdleAndAtTheLatestAfterAThousandMessages) {
  int done = 0;
  universe.addHousekeeping([&] { done++; });
  universe.requestHousekeeping();
  universe.runUntilQuiet();
  EXPECT_EQ(done, 1);

  universe.addMessageHandler(Message::Kind::notification, [&](Message&) { post("again"); });
  post("once");
  for (int i = 0; i < 999; i++) universe.round();
  EXPECT_EQ(done, 1);
  universe.round();
  EXPECT_EQ(done, 2) << "although the thread was never idle";

  Weak<Thing> thing;
  {
    Ref<Thing> held = make<Thing>();
    thing = held;
    universe.keepForAGeneration(held);
  }
  for (int i = 0; i < 3000; i++) {
    world.runFor(0.001);
    universe.round();
  }
  EXPECT_FALSE(thing) << "generations end as well";
}

TEST_F(UniverseTest, KeepsAnObjectForAWholeGeneration) {
  Weak<Thing> thing;
  {
    Ref<Thing> held = make<Thing>();
    thing = held;
    universe.keepForAGeneration(held);
  }
  universe.endGeneration();
  EXPECT_TRUE(thing) << "it came when that generation was nearly over";
  universe.endGeneration();
  EXPECT_FALSE(thing);
}

TEST_F(UniverseTest, TakesPlainValuesAlongThatItStillKeeps) {
  struct Plain final : Counted {
    explicit Plain(Universe*& place) : endedIn(place) {}
    ~Plain() override { endedIn = &Universe::current(); }
    Universe*& endedIn;
  };
  Universe* endedIn = nullptr;
  Universe other(device.process(), "other");
  {
    Universe::Entered inside(other);
    other.keepForAGeneration(make<Plain>(endedIn));
  }
  other.end();
  EXPECT_EQ(endedIn, &other);
}

TEST_F(UniverseTest, GenerationsEndByThemselvesASecondApart) {
  Weak<Thing> thing;
  {
    Ref<Thing> held = make<Thing>();
    thing = held;
    universe.keepForAGeneration(held);
  }
  world.runFor(0.9);
  EXPECT_TRUE(thing);
  world.runFor(1.2);
  EXPECT_FALSE(thing);
  EXPECT_EQ(universe.nextDue(), Universe::kNever) << "nothing young is left to wait for";
}

TEST_F(UniverseTest, AChainOfAMillionObjectsIsReleasedWithoutEndingTheStack) {
  Ref<Thing> chain;
  for (int i = 0; i < 1000000; i++) {
    Ref<Thing> link = make<Thing>();
    link->next = std::move(chain);
    chain = std::move(link);
  }
  EXPECT_THAT(universe.liveObjects(), ElementsAre(Pair("Thing", 1000000)));
  chain = nullptr;
  EXPECT_THAT(universe.liveObjects(), IsEmpty());
}

TEST_F(UniverseTest, WhatGoesFarDownAChainMayStillBeHeldForAMoment) {
  struct Link final : Object {
    ~Link() override {
      if (inEnd) inEnd();
    }
    std::string_view className() const noexcept override { return "Link"; }
    std::function<void()> inEnd;
    Ref<Link> next, first;  // `first` is destroyed before `next`
  };
  int ended = 0;
  auto chain = make<Link>();
  chain->next = make<Link>();
  chain->next->inEnd = [&] { ++ended; };
  chain->first = make<Link>();
  chain->first->inEnd = [next = chain->next.get()] { Ref<Link> held(next); };
  for (int i = 0; i < 1000; i++) {
    auto link = make<Link>();
    link->next = std::exchange(chain, link);
  }
  chain = nullptr;
  EXPECT_EQ(ended, 1);
}

// Two module states that use each other, as those of real modules do.
struct Album final : ModuleState {
  explicit Album(Universe& universe) {
    universe.addTerminateHandler([this, &universe] {
      EXPECT_TRUE(cover) << "everything still works";
      // An object that is created this late must be released too.
      universe.state<Album>().late = make<Thing>();
    });
  }
  void releaseObjects() override { cover = late = nullptr; }
  Ref<Thing> cover = make<Thing>();
  Ref<Thing> late;
};

TEST_F(UniverseTest, EndsInThreeSteps) {
  Universe other(device.process(), "other");
  Weak<Thing> cover;
  {
    Universe::Entered inOther(other);
    cover = other.state<Album>().cover;
  }
  EXPECT_TRUE(cover);
  EXPECT_THAT(other.end(), IsEmpty());
  EXPECT_FALSE(cover);
  EXPECT_THAT(other.end(), IsEmpty()) << "the second call finds nothing to do";
}

TEST_F(UniverseTest, ALeakIsSeen) {
  Universe other(device.process(), "other");
  Ref<Thing> leaked;
  {
    Universe::Entered inOther(other);
    leaked = make<Thing>();
    leaked->next = make<Thing>();
  }
  EXPECT_THAT(other.end(), ElementsAre(Pair("Thing", 2)));
  Universe::Entered inOther(other);
  leaked = nullptr;
}

TEST_F(UniverseTest, RequestsThatNobodyWillAnswerAreOrphaned) {
  std::vector<std::shared_ptr<Request>> sent;
  std::vector<std::shared_ptr<Request>> orphaned;
  universe.addMessageHandler(Message::Kind::response, [&](Message& answer) {
    EXPECT_EQ(answer.status, Message::Status::orphaned);
    orphaned.push_back(answer.request);
  });
  auto request = [&] {
    Message message(Message::Kind::request);
    message.request = sent.emplace_back(std::make_shared<Request>(universe.mailbox()));
    return message;
  };
  Universe worker(device.process(), "worker");
  std::shared_ptr<Mailbox> mailbox = worker.mailbox();
  EXPECT_TRUE(mailbox->post(request()));
  EXPECT_TRUE(mailbox->post(Message()));
  EXPECT_TRUE(mailbox->post(request(), true));
  worker.end();
  EXPECT_FALSE(mailbox->post(request()));
  universe.runUntilQuiet();
  EXPECT_THAT(orphaned, testing::UnorderedElementsAreArray(sent));
}

TEST_F(UniverseTest, WhatIsUsedOutsideItsThreadEndsTheProcess) {
  auto thing = make<Thing>();
  auto use = [&] { Ref<Thing> copy = thing; };
  Universe other(device.process(), "other");
  {
    Universe::Entered entered(other);
    EXPECT_DEATH(use(), "A reference to Thing is used outside its thread \\(other\\)");
  }
  std::thread([&] {
    EXPECT_DEATH(use(), "A reference to Thing is used outside its thread.*\n.*\n.*Universe.cpp");
    EXPECT_DEATH(Universe::current(), "No universe runs on this thread");
  }).join();
}

}  // namespace
}  // namespace talvo
