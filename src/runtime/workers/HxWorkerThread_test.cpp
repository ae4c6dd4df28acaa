#include "runtime/workers/HxWorkerThread.h"

#include "core/ModuleRegistry.h"
#include "platform/Threads.h"
#include "reactive/HxTimer_promises.h"
#include "runtime/workers/HxRequestDispatcher.h"
#include "runtime/workers/HxRequestTestHandler.h"
#include "testing/ErrorOf.h"
#include "testing/Simulated.h"

namespace talvo {
namespace {

using testing::AllOf;
using testing::ElementsAre;
using testing::HasSubstr;

class HxWorkerThreadTest : public sim::Simulated {
 protected:
  HxWorkerThreadTest() { HxRequestTestHandler::addTo(device.process().modules()); }
};

TEST_F(HxWorkerThreadTest, AnswersRequests) {
  auto worker = make<HxWorkerThread>("HxRequestTestHandler");
  EXPECT_EQ(outcomeOf(worker->threadIsReadyP()), "data, true");
  EXPECT_EQ(outcomeOf(worker->requestP("echo", {1, {}, 3})), "data, 3, 1, nil, 3");
  EXPECT_EQ(outcomeOf(worker->requestP("sendError", {"Failure!"})), "error, Failure!");
  EXPECT_EQ(outcomeOf(worker->requestP("nonsense")),
            "error, No message handler defined for message: nonsense");
  worker->close();
  EXPECT_THAT(errorOf([&] { (void)worker->requestP("echo"); }),
              AllOf(HasSubstr("requestP: thread HxRequestTestHandler"),
                    HasSubstr("created in thread main"), HasSubstr("HxWorkerThread_test.cpp")));
}

TEST_F(HxWorkerThreadTest, AWorkerThatCannotStartAnswersOrphaned) {
  device.process().modules().add("Broken", [](Module&) { throw Error("no disk"); });
  for (auto name : {"Broken", "Unheard of"}) {
    auto worker = make<HxWorkerThread>(name);
    EXPECT_EQ(outcomeOf(worker->requestP("echo")), "error, Request was orphaned by worker thread");
    EXPECT_EQ(outcomeOf(worker->threadIsReadyP()), "error, Request was orphaned by worker thread");
  }
}

/// A system that can't start any more threads.
struct NoThreads final : Threads {
  void start(std::string, std::function<void()>, std::function<void()>) override {
    throw Error("no more threads");
  }
  void setPriority(Priority) override {}
};

TEST_F(HxWorkerThreadTest, AThreadThatWasRefusedIsAskedForAgain) {
  std::shared_ptr<Threads> threads(std::shared_ptr<void>(), &device);
  device.process().provide<Threads>(std::make_shared<NoThreads>());
  EXPECT_THROW(make<HxWorkerThread>("HxRequestTestHandler"), Error);
  device.process().provide<Threads>(threads);
  auto worker = make<HxWorkerThread>("HxRequestTestHandler");
  EXPECT_EQ(outcomeOf(worker->requestP("echo")), "data, 0");
}

/// Runs `test` in simulated worlds with different schedules. Each has the echo worker and one that
/// writes.
void inManyWorlds(const std::function<void(sim::World&, sim::SimulatedProcess&)>& test) {
  for (uint64_t seed = 1; seed <= 200; seed++) {
    SCOPED_TRACE("seed " + std::to_string(seed));
    sim::World world(seed);
    sim::SimulatedProcess& device = world.startProcess("main");
    HxRequestTestHandler::addTo(device.process().modules());
    {
      Universe::Entered entered(device.main());
      test(world, device);
    }
    ASSERT_THAT(device.end(), testing::IsEmpty());
  }
}

TEST(HxWorkerThreadInManyWorlds, CarriesOutWhatWasAccepted) {
  inManyWorlds([](sim::World& world, sim::SimulatedProcess& device) {
    std::vector<int> written;
    int lives = 0;
    int alive = 0;
    device.process().modules().add("Writer", [&](Module& module) {
      EXPECT_EQ(++alive, 1) << "two threads of one worker";
      lives++;
      HxRequestDispatcher::onMessageNoCancel("write",
                                             [&](int number) { written.push_back(number); });
      Universe::current().addTerminateHandler([&] { alive--; });
      module.functions.emplace("initMessageProcessor",
                               Function([](std::string_view path) { EXPECT_EQ(path, "album"); }));
    });
    for (int number = 1; number <= 20; number++) {
      auto writer = make<HxWorkerThread>("Writer", "album");
      writer->requestP("write", {number})->runUntilDone();
      writer->close();  // perhaps while it still loads, or while the one before is ending
      for (uint64_t steps = world.random()() % 6; steps > 0; steps--) world.step();
    }
    world.runUntilQuiet();
    EXPECT_EQ(written.size(), 20);
    EXPECT_TRUE(std::ranges::is_sorted(written));
    EXPECT_EQ(alive, 0);
    EXPECT_GE(lives, 1);
  });
}

TEST(HxWorkerThreadInManyWorlds, EveryRequestIsAnswered) {
  inManyWorlds([](sim::World& world, sim::SimulatedProcess&) {
    std::vector<AnyPromise> answers;
    for (int i = 0; i < 20; i++) {
      auto worker = make<HxWorkerThread>("HxRequestTestHandler");
      answers.push_back(worker->requestP("echo", {i})->runUntilDoneP());
      if (world.random()() % 2) worker->close();
      for (uint64_t steps = world.random()() % 4; steps > 0; steps--) world.step();
    }
    world.runUntilQuiet();
    for (int i = 0; i < 20; i++)
      EXPECT_EQ(answers[i]->outcome().toText(), "data, 1, " + std::to_string(i));
  });
}

/// Workers that pass a photo on along a route, such as "0120". The last one writes it. They keep
/// handles to one another and to themselves, either until their thread ends or only for a moment.
/// Slow workers answer when the photo has been written, the others immediately.
void addRelay(ModuleRegistry& registry, std::vector<int>& written) {
  auto write = [&written, held = std::vector<Ref<HxWorkerThread>>()](
                   int photo, std::string_view route, bool isSlow) mutable -> AnyPromise {
    AnyPromise done = LkPromises::resolvedPromiseP(Outcome::data(true));
    if (route.empty()) return written.push_back(photo), done;
    auto next = make<HxWorkerThread>("Relay", route.substr(0, 1));
    AnyPromise handedOn = next->requestP("write", {photo, route.substr(1), isSlow});
    photo % 2 ? held.push_back(next) : next->close();
    if (isSlow) return HxTimer::afterDelayP(1)->mapP(handedOn);
    handedOn->runUntilDone();
    return done;
  };
  registry.add("Relay",
               [write](Module&) { HxRequestDispatcher::onMessageNoCancel("write", write); });
}

TEST(HxWorkerThreadInManyWorlds, WorkersThatHoldOneAnotherFinishAndEndWithTheProcess) {
  for (uint64_t seed = 1; seed <= 300; seed++) {
    SCOPED_TRACE("seed " + std::to_string(seed));
    sim::World world(seed);
    sim::SimulatedProcess& device = world.startProcess("main");
    std::vector<int> written;
    addRelay(device.process().modules(), written);
    {
      Universe::Entered entered(device.main());
      auto worker = make<HxWorkerThread>("Relay", "0");
      for (int photo = 0; photo < 5; photo++) {
        std::string route;
        for (int i = 0; i < photo; i++) route += static_cast<char>('0' + world.random()() % 4);
        worker->requestP("write", {photo, route, seed % 3 == 0})->runUntilDone();
      }
      for (uint64_t steps = world.random()() % 20; steps > 0; steps--) world.step();
    }
    ASSERT_THAT(device.end(), testing::IsEmpty());
    EXPECT_THAT(written, testing::UnorderedElementsAre(0, 1, 2, 3, 4));
  }
}

/// A worker that sends itself one request after another.
void chatter() {
  auto self = make<HxWorkerThread>("Stubborn");
  HxRequestDispatcher::onMessage("tick", [self] { self->requestP("tick")->runUntilDone(); });
  self->requestP("tick")->runUntilDone();
}
/// A worker that sends itself a request whenever it ends.
void comeAgain() {
  HxRequestDispatcher::onMessageNoCancel("rise", [] {});
  Universe::current().addTerminateHandler(
      [] { make<HxWorkerThread>("Stubborn")->requestP("rise")->runUntilDone(); });
}
/// A worker that never finishes an accepted request.
void waitForEver() {
  auto self = make<HxWorkerThread>("Stubborn");
  HxRequestDispatcher::onMessageNoCancel(
      "wait", [never = LkPromises::promiseP()] { return never.promise; });
  self->requestP("wait")->runUntilDone();
}

TEST(HxWorkerThreadAtTheEnd, NoWorkerKeepsTheProcess) {
  struct Case {
    void (*load)();
    double seconds;
  };
  for (auto [load, seconds] : {Case{chatter, 0.1}, Case{comeAgain, 0.1}, Case{waitForEver, 5.1}}) {
    sim::World world;
    sim::SimulatedProcess& device = world.startProcess("main");
    device.process().modules().add("Stubborn", [load](Module&) { load(); });
    {
      Universe::Entered entered(device.main());
      auto worker = make<HxWorkerThread>("Stubborn");
      world.runFor(1);
    }
    double end = world.now();
    EXPECT_THAT(device.end(), testing::IsEmpty());
    EXPECT_LT(world.now() - end, seconds);
    EXPECT_EQ(device.printed().size(), seconds > 5) << testing::PrintToString(device.printed());
  }
}

TEST(HxWorkerThreadAtTheEnd, WhatARequestHasOpenedClosesWhileItsModulesStillWork) {
  struct Tool final : ModuleState {
    void releaseObjects() override {
      works = false;
      shown = nullptr;
    }
    bool works = true;
    AnyBehavior shown;
  };
  bool hasWorked = false;
  sim::World world;
  sim::SimulatedProcess& device = world.startProcess("main");
  device.process().modules().add("Opener", [&](Module&) {
    auto& tool = Universe::current().state<Tool>();
    HxRequestDispatcher::onMessageNoCancel("open", [&] {
      VariableBehavior opened = LkReactive::variableB(1);
      opened->addCloseAction([&] { hasWorked = tool.works; });
      return AnyBehavior(opened);
    });
    tool.shown = make<HxWorkerThread>("Opener")->requestB("open", {}, "waiting");
  });
  {
    const Universe::Entered entered(device.main());
    auto worker = make<HxWorkerThread>("Opener");
    world.runFor(1);
  }
  EXPECT_THAT(device.end(), testing::IsEmpty());
  EXPECT_TRUE(hasWorked);
}

TEST_F(HxWorkerThreadTest, StreamsAnswersUntilTheyAreNotWanted) {
  bool isClosed = false;
  device.process().modules().add("Ticker", [&](Module&) {
    HxRequestDispatcher::onMessage("ticks", [&](int first) {
      VariableBehavior ticks = LkReactive::variableB(first);
      ticks->addCloseAction([&] { isClosed = true; });
      HxRequestDispatcher::onMessage("tick", [ticks](int next) { ticks->set(next); });
      HxRequestDispatcher::onMessage("end", [ticks] { ticks->close(); });
      return AnyBehavior(ticks);
    });
  });
  auto worker = make<HxWorkerThread>("Ticker");
  std::vector<std::string> seen;
  Behavior ticks = worker->requestB("ticks", {4}, "waiting");
  Behavior shown = ticks->onDataB([&](Value value) { seen.push_back(value.toText()); });
  world.runUntilQuiet();
  for (int i : {5, 5, 6}) EXPECT_EQ(outcomeOf(worker->requestP("tick", {i})), "data, true");
  EXPECT_THAT(seen, ElementsAre("waiting", "4", "5", "6"));
  EXPECT_FALSE(isClosed);

  ticks->close();
  world.runUntilQuiet();
  EXPECT_TRUE(isClosed);

  isClosed = false;
  EXPECT_EQ(outcomeOf(worker->requestP("ticks", {7})), "data, 7") << "the first answer only";
  world.runUntilQuiet();
  EXPECT_TRUE(isClosed);

  Event more = worker->requestE("ticks", {1});
  bool hasEnded = false;
  Event end = more->onDoneE([&] { hasEnded = true; });
  EXPECT_EQ(outcomeOf(worker->requestP("end")), "data, true");
  world.runUntilQuiet();
  EXPECT_TRUE(hasEnded);
}

TEST_F(HxWorkerThreadTest, CountsAndDelaysAndIsCanceledAtOnce) {
  device.process().modules().add("Counted", [](Module&) {
    ModuleRegistry::load("HxRequestTestHandler");
    HxRequestDispatcher::enableDiagnosticLogForRequestStats();
    HxRequestDispatcher::onMessage("canceled", [] {
      return HxRequestDispatcher::requestStats().find("echoDelay")->second.cancelCount;
    });
  });
  auto worker = make<HxWorkerThread>("Counted");
  std::vector<int> numbers;
  bool hasEnded = false;
  Event counted =
      worker->requestE("counterE", {4, 7})->onDataE([&](int n) { numbers.push_back(n); });
  Event end = counted->onDoneE([&] { hasEnded = true; });
  world.runFor(2);
  EXPECT_THAT(numbers, ElementsAre(4, 5, 6, 7));
  EXPECT_TRUE(hasEnded);

  EXPECT_EQ(outcomeOf(worker->requestP("echoDelay", {2, "late"})), "data, late");
  Promise delayed = worker->requestP("echoDelay", {2, "too late"});
  auto action = delayed->whenResolvedDo([] {})->runUntilDone();
  world.runFor(0.5);
  action->close();
  EXPECT_TRUE(delayed->isCanceled());
  EXPECT_EQ(outcomeOf(worker->requestP("canceled")), "data, 1");
}

TEST_F(HxWorkerThreadTest, TellsWhyAWorkerHasNoName) {
  Promise name = LkPromises::resolvedPromiseP(Outcome::error("no catalog"));
  auto worker = make<HxWorkerThread>("Echo", name);
  EXPECT_EQ(outcomeOf(worker->requestP("echo", {1})), "error, no catalog");
  Behavior answer = worker->requestB("echo", {1}, "loading");
  EXPECT_EQ(answer->valueNow(), "loading");
  world.runUntilQuiet();
  EXPECT_EQ(answer->errorNow(), "no catalog");
  worker->close();
}

TEST_F(HxWorkerThreadTest, APromiseThatNobodyWantsSendsNothing) {
  auto worker = make<HxWorkerThread>("HxRequestTestHandler");
  Promise promise = worker->requestP("echo", {1});
  world.runUntilQuiet();
  EXPECT_FALSE(promise->isResolved());
  promise->whenResolvedDo([] {})->runUntilDone()->close();
  EXPECT_TRUE(promise->isCanceled());
}

}  // namespace
}  // namespace talvo
