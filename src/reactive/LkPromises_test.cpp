#include "reactive/LkPromises.h"

#include "reactive/LkReactive.h"
#include "testing/ErrorOf.h"
#include "testing/Simulated.h"

namespace talvo {

using namespace LkPromises;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Pair;
using testing::StartsWith;

namespace {

class LkPromisesTest : public sim::Simulated {
 protected:
  /// Returns a promise that resolves with this outcome at a later idle step.
  AnyPromise soonP(Outcome outcome) {
    auto [promise, resolver] = promiseP();
    pending_.push_back([resolver, outcome] { resolver->resolve(outcome); });
    return promise;
  }
  void resolvePending() {
    for (auto& resolve : std::exchange(pending_, {})) resolve();
  }
  void TearDown() override {
    pending_.clear();
    Simulated::TearDown();
  }
  std::vector<std::function<void()>> pending_;
};

TEST_F(LkPromisesTest, TransformsRunInTheOrderOfTheirMaking) {
  std::vector<int> order;
  auto [p, resolver] = promiseP();
  auto step = [&order](int number) { return [&order, number] { order.push_back(number); }; };
  Promise p1 = p->mapP(step(1));
  Promise p2 = p1->mapP(step(2));
  Promise p3 = p->mapP(step(3));
  Promise p4 = p->mapP(step(4));
  Promise p5 = p4->mapP(step(5));
  Promise p6 = p4->mapP(step(6));
  Promise p7 = p6->mapP(step(7));
  for (auto& end : {p2, p3, p5, p7}) end->runUntilDone();
  resolver->resolve(Outcome::data(5));
  EXPECT_THAT(order, ElementsAre(1, 2, 3, 4, 5, 6, 7));
}

TEST_F(LkPromisesTest, WhatACallbackReturnsBecomesTheOutcome) {
  Promise five = resolvedPromiseP(Outcome::data(5));
  Promise strange = resolvedPromiseP(Outcome("flerb", Values{5}));
  Promise failed = resolvedPromiseP(Outcome::error("Uh oh!"));
  struct Case {
    AnyPromise promise;
    std::string outcome;
  };
  const Case cases[] = {
      {five->mapDataP([](double x) { return x + 1; }), "data, 6"},
      {five->mapDataP([](double) {}), "data, 5"},
      {five->mapDataP([](double x) {
         return Values{x, "x", {}};
       }),
       "data, 5, x, nil"},
      {five->mapDataP([](double) { return Outcome("done", {}); }), "done"},
      {five->mapDataP([](double) { return Outcome::canceled(); }), "canceled"},
      {five->mapDataP([&](double) { return failed; }), "error, Uh oh!"},
      {five->mapDataP([](std::string_view) {}),
       "error, mapDataP: bad argument #1 (string expected, got number)"},
      {five->mapDataP([](double) { throw Error("No such album"); }), "error, No such album"},
      {strange->mapDataP([](double) { return 1; }), "flerb, 5"},
      {failed->mapP([](std::string_view status, std::string_view message) {
         return std::string(status) + ": " + std::string(message);
       }),
       "data, error: Uh oh!"},
      {failed->mapP(Handlers().on("data", [] { return 1; }).on("error", five)), "data, 5"},
      {five->mapP(Handlers().on("error", [] { return 1; })), "data, 5"},
      {canceledPromiseP()->mapP([](const Outcome&) { return 1; }), "canceled"},
  };
  for (auto& [promise, outcome] : cases) EXPECT_EQ(outcomeOf(promise), outcome);
}

TEST_F(LkPromisesTest, ObserversSeeEverythingAndChangeNothing) {
  std::vector<std::string> seen;
  auto observe = [&](Outcome outcome) {
    return outcomeOf(resolvedPromiseP(outcome)->observeP([&](const Outcome& observed) {
      seen.push_back(observed.toText());
      throw Error("ignored");
    }));
  };
  EXPECT_EQ(observe(Outcome::data("Hello!")), "data, Hello!");
  EXPECT_EQ(observe(Outcome::canceled()), "canceled");
  EXPECT_THAT(seen, ElementsAre("data, Hello!", "canceled"));
}

TEST_F(LkPromisesTest, AnActionRunsOnceOwned) {
  auto [promise, resolver] = promiseP();
  std::vector<std::string> seen;
  auto note = [&](const Outcome& outcome) { seen.push_back(outcome.toText()); };
  promise->whenResolvedDo(note)->runUntilDone();
  auto second = promise->whenResolvedDo(note)->runUntilDone();
  promise->whenResolvedDo([](double) { throw Error("Oops"); })->runUntilDone();
  second->close();
  std::string waiting;
  EXPECT_FALSE(runUntilDoneIsEmpty([&](std::string_view action) { waiting = action; }));
  EXPECT_THAT(waiting, AllOf(StartsWith("Unexpected entry in the run until done pool: function "),
                             HasSubstr("\tLkPromises_test.cpp:")));
  resolver->resolve(Outcome::data("Hello!"));
  EXPECT_THAT(seen, ElementsAre("data, Hello!"));
  EXPECT_TRUE(runUntilDoneIsEmpty());
  EXPECT_THROW(resolver->resolve(Outcome::data(4)), Error);

  (void)promise->whenResolvedDo(note);  // runs immediately, since the promise has resolved
  EXPECT_EQ(seen.size(), 2);
}

TEST_F(LkPromisesTest, AnActionThatNobodyOwnsNeverRuns) {
  auto [promise, resolver] = promiseP();
  bool hasRun = false;
  (void)promise->whenResolvedDo([&] { hasRun = true; });
  EXPECT_EQ(DEBUG_getLimboCount(), 1);
  EXPECT_THAT(device.printed(),
              ElementsAre(AllOf(HasSubstr("Action left in limbo. Closing.function "),
                                HasSubstr("LkPromises_test.cpp"))));
  resolver->resolve(Outcome::data());
  EXPECT_FALSE(hasRun);

  const PromiseAndResolver other = promiseP();
  EXPECT_EQ(suspendLimbo([&] {
              (void)other.promise->whenResolvedDo([] {});
              (void)other.promise->mapP([] {});
              return 7;
            }),
            7);
  EXPECT_EQ(DEBUG_getLimboCount(), 1);
}

TEST_F(LkPromisesTest, LimboCanBeSuspended) {
  auto [promise, resolver] = promiseP();
  auto drop = [&](int given) {
    (void)promise->whenResolvedDo([] {});
    return given;
  };
  EXPECT_EQ(suspendLimbo(drop, 7), 7);
  EXPECT_THROW(suspendLimbo([] { throw Error("Oops"); }), Error);
  EXPECT_EQ(DEBUG_getLimboCount(), 0);
  drop(1);
  EXPECT_EQ(DEBUG_getLimboCount(), 1);
}

class Owner final : public Closeable {
 public:
  std::string_view className() const noexcept override { return "Owner"; }
  int calls = 0;
};

TEST_F(LkPromisesTest, AnOwnersActionsEndWithIt) {
  auto [promise, resolver] = promiseP(true);
  auto closed = make<Owner>();
  auto dropped = make<Owner>();
  promise->whenResolvedDo([&, owner = dropped.get()] { owner->calls++; })->attachTo(dropped.get());
  promise->whenResolvedDo([&, owner = closed.get()] { owner->calls++; })->attachTo(closed.get());
  EXPECT_EQ(promise->priority(), 1);
  dropped = nullptr;
  closed->close();
  EXPECT_TRUE(promise->isCanceled()) << "nobody wants it any more, and the resolver obeys";
  EXPECT_EQ(closed->calls, 0);
  promise->whenResolvedDo([] {})->attachTo(closed.get());
}

TEST_F(LkPromisesTest, AnOwnerThatGoesWhileItsActionWaitsForItsTurnIsNotCalled) {
  auto [promise, resolver] = promiseP();
  auto owner = make<Owner>();
  promise->whenResolvedDo([&] { owner = nullptr; })->runUntilDone();
  promise->whenResolvedDo([raw = owner.get()] { raw->calls++; })->attachTo(owner.get());
  resolver->resolve(Outcome::data());
  EXPECT_FALSE(owner);
}

TEST_F(LkPromisesTest, ASlotHoldsOneAction) {
  std::vector<std::string> seen;
  ActionSlot slot;
  auto [first, firstResolver] = promiseP();
  auto [second, secondResolver] = promiseP();
  first->whenResolvedDo([&] { seen.push_back("first"); })->attachTo(slot);
  second->whenResolvedDo([&](const Outcome& o) { seen.push_back(o.toText()); })->attachTo(slot);
  firstResolver->resolve(Outcome::data());
  EXPECT_NE(slot.get(), nullptr);
  secondResolver->close();
  EXPECT_EQ(slot.get(), nullptr);
  EXPECT_THAT(seen, ElementsAre("canceled"));
}

/// Records how it is started and stopped.
class Worker final : public PromiseResolver {
 public:
  explicit Worker(std::vector<std::string>& log) : log_(log) {}
  ~Worker() override { log_.push_back("gone"); }
  std::string_view className() const noexcept override { return "Worker"; }
  void startResolution(double priority) override {
    log_.push_back("start " + Value(priority).toText());
  }
  void stopResolution() override {
    log_.push_back("stop");
    if (failsToStop) throw Error("can't stop");
  }
  void onClose() override { log_.push_back("close"); }
  bool failsToStop = false;

 private:
  std::vector<std::string>& log_;
};

TEST_F(LkPromisesTest, AResolverWorksOnDemand) {
  std::vector<std::string> log;
  auto worker = make<Worker>(log);
  Promise promise = promiseForResolverP(worker, {.retained = false, .closeTarget = false});
  Promise mapped = promise->mapDataP([](double x) { return x + 1; });
  EXPECT_THAT(log, ElementsAre());
  auto idle = mapped->whenResolvedDo([] {})->setPriority(kVeryLowPriority)->runUntilDone();
  EXPECT_THAT(log, ElementsAre()) << "keeps the chain alive, but starts nothing";
  auto action = mapped->whenResolvedDo([] {})->runUntilDone();
  action->setPriority(7);
  action->close();
  EXPECT_THAT(log, ElementsAre("start 1", "start 7", "stop"));
  EXPECT_TRUE(worker->canResolvePromise());
  worker->resolvePromise(Outcome::data(1));
  EXPECT_EQ(mapped->outcome().toText(), "data, 2");
  EXPECT_FALSE(worker->canResolvePromise());
  EXPECT_THROW(worker->resolvePromise(Outcome::data(1)), Error);

  worker = nullptr;
  log.clear();
  worker = make<Worker>(log);
  worker->failsToStop = true;
  promise = promiseForResolverP(worker, {.retained = false, .closeTarget = false});
  promise->whenResolvedDo([] {})->runUntilDone()->close();
  EXPECT_THAT(log, ElementsAre("start 1", "stop", "close"));
  EXPECT_TRUE(promise->isCanceled());
}

TEST_F(LkPromisesTest, WhatIsDroppedEndsAtTheNextIdleStep) {
  std::vector<std::string> log;
  Promise promise = promiseForResolverP(make<Worker>(log), {.retained = true, .closeTarget = true});
  auto owner = make<Owner>();
  promise->whenResolvedDo([] {})->attachTo(owner.get());
  promise = nullptr;
  owner = nullptr;
  EXPECT_THAT(log, ElementsAre("start 1"));
  world.runUntilQuiet();
  EXPECT_THAT(log, ElementsAre("start 1", "close", "gone"));

  auto pair = promiseP();
  ActionSlot slot;
  pair.promise->whenResolvedDo([] {})->attachTo(slot);
  pair.resolver = nullptr;
  EXPECT_FALSE(pair.promise->isResolved());
  world.runUntilQuiet();
  EXPECT_TRUE(pair.promise->isCanceled());
  EXPECT_EQ(slot.get(), nullptr);
}

TEST_F(LkPromisesTest, ATransformNobodyWantsWaits) {
  auto [p, resolver] = promiseP();
  bool hasRun = false;
  Promise r = p->mapDataP([&](double x) {
    hasRun = true;
    return x + 1;
  });
  r->whenResolvedDo([] {})->runUntilDone()->close();
  std::string seen;
  p->whenResolvedDo([&] {
     EXPECT_FALSE(hasRun);
     r->whenResolvedDo([&](const Outcome& outcome) { seen = outcome.toText(); })->runUntilDone();
   })->runUntilDone();
  resolver->resolve(Outcome::data(1));
  EXPECT_EQ(seen, "data, 2");
}

TEST_F(LkPromisesTest, ARecursionKeepsAShortChain) {
  size_t longest = 0;
  std::function<AnyPromise(int)> step = [&](int left) -> AnyPromise {
    if (left == 0) return resolvedPromiseP(Outcome::data(true));
    return soonP(Outcome::data())->mapDataP([&, left] { return step(left - 1); });
  };
  Promise end = step(100);
  end->runUntilDone();
  for (int i = 0; i < 100; i++) {
    resolvePending();
    longest = std::max(longest, universe.liveObjects()["LkPromise"]);
  }
  EXPECT_EQ(end->outcome().toText(), "data, true");
  EXPECT_LT(longest, 5);
}

TEST_F(LkPromisesTest, DemandTravelsAlongAnyNumberOfLinks) {
  auto [promise, resolver] = promiseP();
  AnyPromise end = promise;
  for (int i = 0; i < 100000; i++) end = end->waitForP(resolvedPromiseP(Outcome::data()));
  end->runUntilDone();
  EXPECT_EQ(promise->priority(), 1);
  resolver->resolve(Outcome::data(5));
  EXPECT_EQ(end->outcome().toText(), "data, 5");
}

TEST_F(LkPromisesTest, DemandEndsWithWhoeverATransformTakesAlong) {
  auto [given, resolver] = promiseP();
  auto [other, otherResolver] = promiseP();
  auto owner = make<Owner>();
  std::shared_ptr<void> belongings(nullptr, [&](void*) { owner->close(); });
  AnyPromise mapped = given->mapDataP(
      [belongings = std::move(belongings), next = other](Value) -> Resolution { return next; });
  mapped->whenResolvedDo([] {})->attachTo(owner.get());
  resolver->resolve(Outcome::data(1));
  EXPECT_EQ(other->priority(), kMinimumPriority);
  otherResolver->resolve(Outcome::data(1));
}

TEST_F(LkPromisesTest, MayFollowOneThatFollowsManyOthers) {
  auto [last, resolver] = promiseP();
  for (int i = 0; i < 100000; i++) {
    auto next = promiseP();
    next.resolver->resolve(last);
    last = next.promise;
  }
  last->runUntilDone();
  resolver->resolve(Outcome::data(5));
  EXPECT_EQ(last->outcome().toText(), "data, 5");
}

TEST_F(LkPromisesTest, RefusesToWaitForItselfBeforeItCutsAnybodyOff) {
  auto [promise, resolver] = promiseP();
  AnyPromise sum = promise->mapDataP([](double x) { return x + 1; });
  sum->runUntilDone();
  EXPECT_EQ(errorOf([&] { resolver->resolve(AnyPromise()); }), "There is no promise to follow");
  EXPECT_EQ(errorOf([&] { resolver->resolve(promise); }), "A promise can't wait for itself");
  EXPECT_EQ(errorOf([&] { resolver->resolve(sum); }), "A promise can't wait for itself");
  resolver->resolve(Outcome::data(5));
  EXPECT_EQ(sum->outcome().toText(), "data, 6");
}

TEST_F(LkPromisesTest, AMillionLinksAreReleased) {
  auto [promise, resolver] = promiseP();
  Promise end = promise;
  for (int i = 0; i < 1000000; i++) end = end->mapDataP([] {});
  end = nullptr;
  EXPECT_EQ(universe.liveObjects()["LkPromise"], 1);
}

TEST_F(LkPromisesTest, AllRunsOverTwentyThousandElements) {
  Table numbers;
  for (int i = 1; i <= 20000; i++) numbers.append(i);
  for (double limit : {1, 10, 40000}) {
    int calls = 0;
    Promise all = allP(
        [&](int number) {
          calls++;
          return number % 2 ? soonP(Outcome::data()) : resolvedPromiseP(Outcome::data());
        },
        numbers, limit);
    EXPECT_EQ(calls, 0) << "nobody wants it yet";
    all->runUntilDone();
    while (!pending_.empty()) resolvePending();
    EXPECT_EQ(all->outcome().toText(), "data, true");
    EXPECT_EQ(calls, 20000);
  }
}

TEST_F(LkPromisesTest, AllEndsWithTheFirstFailure) {
  Table withHoles{{1, 1}, {2, 2}, {4, 4}};
  Table withLength{{1, 1}, {2, 2}, {4, 4}, {"n", 4}};
  auto numberOnly = [](Value x) {
    return x.isNumber() ? Outcome::data(x) : Outcome::error("not a number");
  };
  EXPECT_EQ(outcomeOf(allP(numberOnly, withHoles)), "data, true");
  EXPECT_EQ(outcomeOf(allP(numberOnly, withLength)), "error, not a number");
  EXPECT_EQ(outcomeOf(allP(numberOnly, Table())), "data, true");
  EXPECT_EQ(outcomeOf(resolvedPromiseP(Outcome::error("no list"))->mapAllP(numberOnly)),
            "error, no list");
  EXPECT_THROW((void)allP(numberOnly, Table(), 0), Error);

  AnyPromise all =
      allP([&](int x) { return soonP(x == 3 ? Outcome::error("third") : Outcome::data()); },
           Table::list({1, 2, 3, 4}), 10);
  all->runUntilDone();
  auto third = pending_[2];
  pending_.clear();
  third();
  EXPECT_EQ(all->outcome().toText(), "error, third");
}

TEST_F(LkPromisesTest, AllStartsNothingMoreOnceItsPromiseHasGone) {
  int calls = 0;
  auto pool = makeRunUntilDonePool();
  allP(
      [&](Value) {
        calls++;
        return soonP(Outcome::data());
      },
      Table::list({1, 2, 3}))
      ->runUntilDone(pool.get());
  pool = nullptr;
  resolvePending();
  EXPECT_EQ(calls, 1);
}

/// Resolves as soon as its outcome is requested with at least this priority.
class Ready final : public PromiseResolver {
 public:
  explicit Ready(double priority) : priority_(priority) {}
  std::string_view className() const noexcept override { return "Ready"; }
  void startResolution(double priority) override {
    if (priority >= priority_) resolvePromise(Outcome::data(7));
  }

 private:
  const double priority_;
};

TEST_F(LkPromisesTest, WaitsForWhatIsReadyAsSoonAsItIsWanted) {
  auto readyP = [](double priority = 1) {
    return promiseForResolverP(make<Ready>(priority), {.retained = true, .closeTarget = true});
  };
  const Table list = Table::list({1, 2, 3, 4, 5});
  auto element = [&](Value) { return readyP(); };
  EXPECT_EQ(outcomeOf(allP(element, list)), "data, true");
  EXPECT_EQ(outcomeOf(mapArrayP(element, list, 3)->mapDataP([](Table results) {
              return results.length();
            })),
            "data, 5");
  EXPECT_EQ(outcomeOf(argTupleP({readyP(), readyP()})), "data, 7, 7");
  EXPECT_EQ(outcomeOf(callP([](double a, double b) { return a + b; }, {readyP(), 2})), "data, 9");

  Promise all = allP([&](int i) { return readyP(i); }, list, 5);
  auto action = all->whenResolvedDo([] {})->runUntilDone();
  for (int i = 2; i < 5; i++) action->setPriority(i);
  EXPECT_FALSE(all->isResolved());
  action->setPriority(5);
  EXPECT_EQ(all->outcome().toText(), "data, true");
}

TEST_F(LkPromisesTest, MapArrayGathersResults) {
  Promise results = mapArrayP(
      [&](int x) -> Resolution {
        if (x % 3 == 0) return Outcome::data(x + 1);
        if (x % 3 == 1) return resolvedPromiseP(Outcome::data(x + 1));
        return soonP(Outcome::data(x + 1));
      },
      Table::list({1, 2, 3, 4, 5}), 2);
  results->runUntilDone();
  while (!pending_.empty()) resolvePending();
  Table list = results->outcome()[0].table();
  for (int i = 1; i <= 5; i++) EXPECT_EQ(list[i], Value(i + 1));
}

TEST_F(LkPromisesTest, TuplesJoinWhatPromisesBring) {
  auto data = [](auto... values) { return resolvedPromiseP(Outcome::data(values...)); };
  Promise late = soonP(Outcome::data(3, 4));
  Promise oops = resolvedPromiseP(Outcome::error("Oops!"));
  auto sum = [](double a, double b) { return a + b; };
  struct Case {
    AnyPromise promise;
    std::string outcome;
  };
  const Case cases[] = {
      {argTupleP({}), "data"},
      {argTupleP({late, data("a", "b")}), "data, 3, a, b"},
      {argTupleP({late, oops, canceledPromiseP()}), "error, Oops!"},
      {argTupleP({late, canceledPromiseP()}), "canceled"},
      {callP(sum, {late, data(7)}), "data, 10"},
      {callP(
           [](double x) {
             return Values{Value("Hi"), Value(resolvedPromiseP(Outcome::data(x, 2)))};
           },
           {1}),
       "data, Hi, 1, 2"},
      {callP([] {}, {1, 2}), "data, 1, 2"},
      {callP(soonP(Outcome::data(Function(sum))), {late, 7}), "data, 10"},
      {liftP(sum)(late, 4), "data, 7"},
  };
  for (auto& [promise, outcome] : cases) promise->runUntilDone();
  resolvePending();
  for (auto& [promise, outcome] : cases) EXPECT_EQ(outcomeOf(promise), outcome);

  Promise p = soonP(Outcome::data(1, 2));
  Promise table = tableP(Table{{"x", p}, {"z", 7}, {"w", Table{{"foo", p}}}});
  table->runUntilDone();
  resolvePending();
  Table filled = table->outcome()[0].table();
  EXPECT_EQ(filled["x"], Value(1));
  EXPECT_EQ(filled["w"].table()["foo"], Value(1));
  EXPECT_EQ(filled["z"], Value(7));
  EXPECT_EQ(errorOf([&] {
              (void)tableP(Table{{"x", p}, {"y", Table{{"now", LkReactive::variableB(1)}}}});
            }),
            "We do not support event nodes in templates for tableP.");
}

TEST_F(LkPromisesTest, RepeatsUntilTrue) {
  int passes = 0;
  auto step = [&]() -> Value { return ++passes == 100000 ? Value(passes) : Value(false); };
  EXPECT_EQ(outcomeOf(repeatUntilP(step)), "data, 100000");

  int count = 0;
  Promise slow = repeatUntilP([&] { return soonP(Outcome::data(++count == 10, count)); });
  slow->runUntilDone();
  while (!pending_.empty()) resolvePending();
  EXPECT_EQ(slow->outcome().toText(), "data, true, 10");
}

TEST_F(LkPromisesTest, UsingReleasesInTheEnd) {
  auto resource = make<Owner>();
  std::string seen;
  Promise used = resolvedPromiseP(Outcome::data(resource))->usingDoP([&](Ref<Owner> open) {
    seen = open->hasBeenOrWillBeClosed() ? "closed" : "open";
    return soonP(Outcome::data(seen));
  });
  used->runUntilDone();
  EXPECT_FALSE(resource->hasBeenOrWillBeClosed());
  resolvePending();
  EXPECT_EQ(used->outcome().toText(), "data, open");
  EXPECT_TRUE(resource->hasBeenOrWillBeClosed());
}

TEST_F(LkPromisesTest, WaitsForSomethingElse) {
  Promise hello = resolvedPromiseP(Outcome::data("Hello!"));
  EXPECT_EQ(outcomeOf(hello->waitForP([] { throw Error("ignored"); })), "data, Hello!");
  EXPECT_EQ(outcomeOf(hello->waitForP(resolvedPromiseP(Outcome::error("ignored")))),
            "data, Hello!");
  EXPECT_EQ(outcomeOf(hello->waitForP(canceledPromiseP())), "canceled");
}

TEST_F(LkPromisesTest, SaysWhatItBrings) {
  Promise<std::string> title(resolvedPromiseP(Outcome::data("Norway")));
  Promise size = title->mapDataP([](std::string_view title) { return title.size(); });
  static_assert(std::same_as<decltype(size), Promise<size_t>>);
  Promise both = size->mapDataP([](double size) -> Resolved<double, bool> {
    if (size > 9) return Outcome::error("too long");
    return {size, true};
  });
  static_assert(std::same_as<decltype(both), Promise<double, bool>>);
  EXPECT_EQ(outcomeOf(both), "data, 6, true");
  Promise same = both->mapDataP([title](double) { return title; })->mapDataP([](Value) {});
  static_assert(std::same_as<decltype(same), Promise<std::string>>);
  EXPECT_EQ(outcomeOf(same), "data, Norway");
  // A callback that gets every outcome must also accept an error message.
  static_assert(TakesOutcomeOf<decltype([](const Outcome&) {}), Table>);
  static_assert(TakesOutcomeOf<decltype([](std::string_view, Value) {}), Table>);
  static_assert(!TakesOutcomeOf<decltype([](std::string_view, Table) {}), Table>);
  static_assert(!TakesOutcomeOf<decltype([](Table) {}), Table>);
  // The type is claimed without a check, and it is wrong.
  Promise<Table> album(AnyPromise{title});
  EXPECT_EQ(outcomeOf(album->mapDataP([](Table) {})),
            "error, mapDataP: bad argument #1 (table expected, got string)");
}

}  // namespace

}  // namespace talvo
