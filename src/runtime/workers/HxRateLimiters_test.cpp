#include "runtime/workers/HxRateLimiters.h"

#include <random>
#include <set>

#include "testing/Seeds.h"
#include "testing/Simulated.h"

namespace talvo {
namespace {

using testing::ElementsAre;
using enum HxQueueing::Order;

struct HxRateLimitersTest : sim::Simulated {
  const char tasks[100] = {};  // their addresses stand for tasks
  std::vector<int> started;

  void enqueue(const Ref<HxRateLimiter>& limiter, int from, int to) {
    for (int i = from; i <= to; i++)
      limiter->enqueueTask([this, limiter = limiter.get(), i] {
        limiter->startedTask(&tasks[i]);
        limiter->startedTask(&tasks[i]);
        started.push_back(i);
      });
  }
  void finish(const Ref<HxRateLimiter>& limiter, int from, int to) {
    for (int i = from; i <= to; i++) limiter->finishedTask(&tasks[i]);
  }
};

TEST_F(HxRateLimitersTest, RunAFewTasksAtATime) {
  auto limiter = HxRateLimiters::makeRateLimiter(oldestFirst, 2);
  limiter->enqueueTask([] {});  // takes no slot
  limiter->enqueueTask([] { throw Error("no matter"); });
  limiter->enqueueTask(nullptr);
  enqueue(limiter, 1, 5);
  EXPECT_THAT(started, ElementsAre(1, 2));
  finish(limiter, 2, 2);
  finish(limiter, 2, 2);
  EXPECT_THAT(started, ElementsAre(1, 2, 3));
  finish(limiter, 1, 5);
  EXPECT_THAT(started, ElementsAre(1, 2, 3, 4, 5));

  started.clear();
  auto newest = HxRateLimiters::makeRateLimiter(newestFirst, 1);
  enqueue(newest, 1, 3);
  finish(newest, 1, 1);
  finish(newest, 3, 3);
  EXPECT_THAT(started, ElementsAre(1, 3, 2));
}

TEST_F(HxRateLimitersTest, TakeBackSlotsAfterAWhile) {
  auto limiter = HxRateLimiters::makeRateLimiter(oldestFirst, 2);
  enqueue(limiter, 1, 6);
  world.runFor(10);
  finish(limiter, 1, 1);
  limiter->startedTask(&tasks[1]);  // a new slot, with time of its own
  EXPECT_THAT(started, ElementsAre(1, 2, 3));
  world.runFor(5.5);
  EXPECT_THAT(started, ElementsAre(1, 2, 3));
  world.runFor(10);
  EXPECT_THAT(started, ElementsAre(1, 2, 3, 4, 5));
}

TEST_F(HxRateLimitersTest, ServeTheHighOneFirst) {
  auto [high, low] = HxRateLimiters::makeDualRateLimiters(oldestFirst, 2);
  enqueue(low, 1, 6);
  enqueue(high, 11, 14);
  EXPECT_THAT(started, ElementsAre(1, 2, 11, 12));
  finish(low, 1, 2);
  finish(high, 11, 12);
  EXPECT_THAT(started, ElementsAre(1, 2, 11, 12, 13, 14));
  finish(high, 13, 13);
  EXPECT_EQ(started.size(), 6);
  finish(high, 14, 14);
  EXPECT_THAT(started, ElementsAre(1, 2, 11, 12, 13, 14, 3, 4));
}

/// Jobs at random: some take no slot, some are done at once, some fail with their slot, and some
/// bring others.
class RandomJobs {
 public:
  explicit RandomJobs(uint64_t seed) : random_(seed) {
    const HxQueueing::Order order = random_() % 2 ? oldestFirst : newestFirst;
    auto [high, low] = HxRateLimiters::makeDualRateLimiters(order, most_ = 1 + random_() % 3);
    high_.limiter = high;
    low_.limiter = low;
  }

  void step() {
    Side& side = random_() % 2 ? high_ : low_;
    if (random_() % 2) {
      add(side);
    } else if (!side.running.empty()) {
      finish(side, *side.running.begin());
    }
  }
  void finishAll() {
    while (high_.running.size() + low_.running.size() > 0)
      for (Side* side : {&high_, &low_})
        if (!side->running.empty()) finish(*side, *side->running.begin());
  }
  size_t waiting() const { return high_.waiting + low_.waiting; }

 private:
  struct Side {
    Ref<HxRateLimiter> limiter;
    size_t waiting = 0;
    std::set<const char*> running;
  };

  void add(Side& side) {
    ++side.waiting;
    side.limiter->enqueueTask([this, &side, task = &tasks_[next_++]] { run(side, task); });
  }

  void run(Side& side, const char* task) {
    EXPECT_LT(side.running.size(), most_);
    if (&side == &low_) EXPECT_EQ(high_.waiting + high_.running.size(), 0);
    --side.waiting;
    if (random_() % 4 == 0) return;
    side.running.insert(task);
    side.limiter->startedTask(task);
    if (next_ < 200 && random_() % 3 == 0) add(random_() % 2 ? high_ : low_);
    if (random_() % 4 == 0) finish(side, task);
    if (random_() % 4 == 0) throw Error("no matter");
  }

  static void finish(Side& side, const char* task) {
    side.running.erase(task);
    side.limiter->finishedTask(task);
  }

  std::mt19937_64 random_;
  size_t most_;
  const char tasks_[300] = {};
  size_t next_ = 0;
  Side high_, low_;
};

TEST_F(HxRateLimitersTest, EveryJobHasItsTurn) {
  runSeeds(300, "random jobs", [](uint64_t seed) {
    RandomJobs jobs(seed);
    for (int i = 0; i < 100; i++) jobs.step();
    jobs.finishAll();
    EXPECT_EQ(jobs.waiting(), 0);
  });
}

TEST_F(HxRateLimitersTest, GiveTheOutcomesOfWhatTheyRun) {
  auto limiter = HxRateLimiters::makeRateLimiter(oldestFirst, 1);
  std::vector<Ref<LkPromiseResolver>> running;
  auto enqueue = [&] {
    return limiter->enqueueP([&] {
      auto [promise, resolver] = LkPromises::promiseP(true);
      running.push_back(resolver);
      return promise;
    });
  };
  Promise first = enqueue()->runUntilDoneP();
  Ref<LkPromiseAction> second = enqueue()->whenResolvedDo([] {})->runUntilDone();
  Ref<LkPromiseAction> third = enqueue()->whenResolvedDo([] {})->runUntilDone();
  AnyPromise failing =
      limiter->enqueueP([]() -> double { throw Error("The service is away."); })->runUntilDoneP();
  ASSERT_EQ(running.size(), 1);
  second->close();  // nobody wants it any more
  running[0]->resolve(Outcome::data("photo", 7));
  EXPECT_EQ(first->outcome().toText(), "data, photo, 7");
  ASSERT_EQ(running.size(), 2);
  EXPECT_FALSE(failing->isResolved());
  third->close();  // while it runs
  world.runUntilQuiet();
  EXPECT_TRUE(running[1]->hasBeenOrWillBeClosed());
  EXPECT_EQ(failing->outcome().toText(), "error, The service is away.");
  EXPECT_EQ(universe.nextDue(), Universe::kNever) << "what has finished wakes nobody";
}

}  // namespace
}  // namespace talvo
