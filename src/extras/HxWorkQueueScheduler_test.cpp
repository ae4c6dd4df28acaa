#include "extras/HxWorkQueueScheduler.h"

#include "core/HxUnknown.h"
#include "extras/HxQueryDrivenWorkQueueScheduler.h"
#include "reactive/HxTimer_promises.h"
#include "testing/Simulated.h"

namespace talvo {
namespace {

using testing::ElementsAre;

class HxWorkQueueSchedulerTest : public sim::Simulated {
 protected:
  /// Returns a function that starts the available tasks. They run until `finishOne` is called.
  HxWorkQueueScheduler::StartNewWork startAvailable() {
    return [this]() -> AnyPromise {
      timesAsked++;
      if (available == 0) return nullptr;
      available--;
      auto [promise, resolver] = LkPromises::promiseP();
      running.push_back(resolver);
      return promise;
    };
  }
  void finishOne() {
    Ref<LkPromiseResolver> first = running.front();
    running.erase(running.begin());
    first->resolve(Outcome::error("which counts as an end"));
    world.runUntilQuiet();
  }
  void TearDown() override {
    running.clear();
    Simulated::TearDown();
  }

  int available = 0;
  int timesAsked = 0;
  std::vector<Ref<LkPromiseResolver>> running;
};

TEST_F(HxWorkQueueSchedulerTest, RunsAtMostSoManyTasks) {
  Variable<bool> hasWork(false);
  auto scheduler = make<HxWorkQueueScheduler>(hasWork, 3, startAvailable());
  available = 5;
  world.runUntilQuiet();
  EXPECT_EQ(timesAsked, 0);
  hasWork->set(true);
  EXPECT_EQ(running.size(), 3);
  hasWork->set(false);
  finishOne();
  EXPECT_EQ(running.size(), 3);
  for (int i = 0; i < 4; i++) finishOne();
  EXPECT_EQ(running.size(), 0);

  timesAsked = 0;
  available = 2;
  hasWork->set(true);
  EXPECT_EQ(running.size(), 2);
  EXPECT_EQ(timesAsked, 3);
  scheduler->close();
  EXPECT_TRUE((*hasWork).hasBeenOrWillBeClosed());
  available = 1;
  finishOne();
  EXPECT_EQ(available, 1);
}

TEST_F(HxWorkQueueSchedulerTest, ATaskThatHasResolvedAlreadyTakesNoPlace) {
  int resolved = 0;
  available = 5;
  auto start = [&, next = startAvailable()]() -> AnyPromise {
    // So many that the stack would overflow if it grew with each of them.
    if (resolved++ < 100000) return LkPromises::resolvedPromiseP(Outcome::data(true));
    return next();
  };
  auto scheduler = make<HxWorkQueueScheduler>(Variable<bool>(true), 2, start);
  world.runUntilQuiet();
  EXPECT_EQ(running.size(), 2);
  scheduler->close();
}

TEST_F(HxWorkQueueSchedulerTest, AFailingStartFunctionIsAskedAgain) {
  Variable<bool> hasWork(false);
  bool fails = true;
  available = 1;
  auto scheduler = make<HxWorkQueueScheduler>(hasWork, 1, [&, next = startAvailable()]() {
    if (std::exchange(fails, false)) throw Error("not now");
    return next();
  });
  hasWork->set(true);
  EXPECT_EQ(running.size(), 0);
  hasWork->set(false);
  hasWork->set(true);
  EXPECT_EQ(running.size(), 1);
  scheduler->close();
}

TEST_F(HxWorkQueueSchedulerTest, MayBeDestroyedWhileNewWorkIsBeingReported) {
  Variable<bool> hasWork(false);
  Variable<Table> query((Table()));
  auto scheduler = make<HxWorkQueueScheduler>(hasWork, 1, startAvailable());
  auto byRow = make<HxQueryDrivenWorkQueueScheduler>(
      query, 1, 1, [start = startAvailable()](const Table&) { return start(); });
  available = 2;
  const SourceEvent signOut = LkReactive::sourceE();
  Event sink = signOut->onDataE([&] {
    hasWork->set(true);
    query->set(Table::list({Table::list({"a", 1})}));
    scheduler->close();
    byRow->close();
    scheduler = nullptr;
    byRow = nullptr;
  });
  signOut->post();
  EXPECT_EQ(available, 2);
}

class HxQueryDrivenWorkQueueSchedulerTest : public HxWorkQueueSchedulerTest {
 protected:
  static Table row(std::string_view name, double ratio) { return Table::list({name, ratio}); }
  /// Records each row. Its task takes a quarter of a second.
  HxQueryDrivenWorkQueueScheduler::TaskForRow noteRow() {
    return [this](const Table& row) {
      started.push_back(std::string(row[1].text()) + " " + row[2].toText());
      return HxTimer::afterDelayP(0.25)->observeP([this] { ended++; });
    };
  }
  std::vector<std::string> started;
  int ended = 0;
};

TEST_F(HxQueryDrivenWorkQueueSchedulerTest, RunsARowAgainOnlyAfterAWhile) {
  VariableBehavior query = LkReactive::variableB(HxUnknown::value());
  auto scheduler = make<HxQueryDrivenWorkQueueScheduler>(Behavior<Table>(query), 2, 2.5, noteRow());
  world.runUntilQuiet();
  query->set(Table::list({row("test1", 1.5)}));
  EXPECT_THAT(started, ElementsAre("test1 1.5"));
  world.runFor(0.75);
  // A row counts as a new one if any of its values has changed.
  query->set(Table::list({row("test1", 1.5), row("test2", 2.3), row("test2", 2.4), row("x", 1)}));
  EXPECT_THAT(started, ElementsAre("test1 1.5", "test2 2.3", "test2 2.4"));
  world.runFor(0.5);
  EXPECT_THAT(started, ElementsAre("test1 1.5", "test2 2.3", "test2 2.4", "x 1"));
  query->set(Table::list({row("test1", 1.5)}));
  world.runFor(1.4);
  EXPECT_EQ(started.size(), 4);
  world.runFor(0.3);
  EXPECT_EQ(started.size(), 5);
  EXPECT_EQ(started.back(), "test1 1.5");

  query->set(Table::list({row("late", 1)}));
  EXPECT_EQ(started.back(), "late 1");
  int endedBefore = ended;
  scheduler->close();
  world.runFor(10);
  EXPECT_EQ(ended, endedBefore);
  EXPECT_EQ(started.size(), 6);
  EXPECT_TRUE(query->hasBeenOrWillBeClosed());
}

TEST_F(HxQueryDrivenWorkQueueSchedulerTest, ARowThatFailsIsTriedAgainBeforeThoseBehindIt) {
  Table photos;
  for (int i = 0; i < 5; i++) photos.append(row("photo", i));
  auto upload = [this, note = noteRow()](const Table& photo) {
    if (photo[2] != 0) return note(photo);
    started.push_back("photo 0");
    throw Error("The file has gone");
  };
  auto scheduler = make<HxQueryDrivenWorkQueueScheduler>(Variable<Table>(photos), 1, 0.7, upload);
  world.runFor(0.95);
  EXPECT_THAT(started,
              ElementsAre("photo 0", "photo 1", "photo 2", "photo 3", "photo 0", "photo 4"));
  scheduler->close();
}

TEST_F(HxQueryDrivenWorkQueueSchedulerTest, MayBeClosedByItsTask) {
  Ref<HxQueryDrivenWorkQueueScheduler> scheduler;
  Variable<Table> query((Table()));
  scheduler = make<HxQueryDrivenWorkQueueScheduler>(query, 2, 1, [&](const Table&) {
    scheduler->close();
    scheduler = nullptr;
    return LkPromises::resolvedPromiseP(Outcome::data(true));
  });
  query->set(Table::list({row("a", 1), row("b", 1)}));
  world.runFor(2);
  EXPECT_FALSE(scheduler);
}

}  // namespace
}  // namespace talvo
