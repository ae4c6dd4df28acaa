// Who owns an action, and what can happen to the action and its owner before the callback runs.

#include "reactive/LkPromiseAction.h"

#include "reactive/LkPromises.h"
#include "testing/ErrorOf.h"
#include "testing/Simulated.h"

namespace talvo {

using namespace LkPromises;
using testing::ElementsAre;
using testing::IsEmpty;

namespace {

class Owner final : public Closeable {
 public:
  std::string_view className() const noexcept override { return "Owner"; }
  ActionSlot slot;
  AnyPromise promise;
};

/// Calls a function when it is destroyed.
class LastWord final : public Object {
 public:
  explicit LastWord(std::function<void()> say) : say_(std::move(say)) {}
  ~LastWord() override { say_(); }
  std::string_view className() const noexcept override { return "LastWord"; }

 private:
  const std::function<void()> say_;
};

/// Calls a function when the promise's outcome is requested, and again for each new priority.
class Eager final : public PromiseResolver {
 public:
  explicit Eager(std::function<void(Eager&, double priority)> work) : work_(std::move(work)) {}
  std::string_view className() const noexcept override { return "Eager"; }
  void startResolution(double priority) override { work_(*this, priority); }

 private:
  std::function<void(Eager&, double)> work_;
};

class LkPromiseActionTest : public sim::Simulated {
 protected:
  AnyPromise eagerP(std::function<void(Eager&, double priority)> work) {
    return promiseForResolverP(make<Eager>(std::move(work)),
                               {.retained = true, .closeTarget = true});
  }
  auto note(const char* what) {
    return [this, what] { seen.push_back(what); };
  }
  std::vector<std::string> seen;
};

TEST_F(LkPromiseActionTest, OneClosedBeforeItsTurnRunsAndLeavesItsPool) {
  auto [promise, resolver] = promiseP();
  Ref<LkPromiseAction> second;
  promise->whenResolvedDo([&] { second->close(); })->runUntilDone();
  second = promise->whenResolvedDo(note("second"))->runUntilDone();
  resolver->resolve(Outcome::data());
  EXPECT_THAT(seen, ElementsAre("second"));
  EXPECT_TRUE(runUntilDoneIsEmpty());
}

TEST_F(LkPromiseActionTest, AnOwnerThatClosesOrGoesWhileItTakesAnActionIsNotCalled) {
  for (bool goes : {false, true}) {
    auto owner = make<Owner>();
    auto [later, resolver] = promiseP();
    AnyPromise promise = eagerP([&, later](Eager& work, double) {
      owner->close();
      if (goes) owner = nullptr;
      work.resolvePromise(later);
    });
    promise->whenResolvedDo(note("called"))->attachTo(owner.get());
    resolver->resolve(Outcome::data());
    EXPECT_THAT(seen, IsEmpty());
  }
}

TEST_F(LkPromiseActionTest, AnOwnerThatWentIsNotCalledWhereverTheActionIsKept) {
  auto [promise, resolver] = promiseP();
  ActionSlot elsewhere;
  auto owner = make<Owner>();
  promise->whenResolvedDo(note("called"))->attachTo(owner.get(), elsewhere);
  owner = nullptr;
  resolver->resolve(Outcome::data());
  EXPECT_THAT(seen, IsEmpty());
}

TEST_F(LkPromiseActionTest, ASlotMayGoWhileItTakesAnAction) {
  auto owner = make<Owner>();
  auto [later, resolver] = promiseP();
  later->whenResolvedDo(note("before"))->attachTo(owner->slot);
  AnyPromise promise = eagerP([&](Eager& work, double) {
    owner = nullptr;
    work.resolvePromise(Outcome::data());
  });
  promise->whenResolvedDo(note("called"))->attachTo(owner->slot);
  resolver->resolve(Outcome::data());
  EXPECT_THAT(seen, IsEmpty());
}

TEST_F(LkPromiseActionTest, ReplacingAnActionKeepsWhatBothWant) {
  auto [promise, resolver] = promiseP(/*obeysStop=*/true);
  ActionSlot slot;
  promise->whenResolvedDo(note("first"))->attachTo(slot);
  promise->whenResolvedDo(note("second"))->attachTo(slot);
  resolver->resolve(Outcome::data());
  EXPECT_THAT(seen, ElementsAre("second"));
}

TEST_F(LkPromiseActionTest, OneThatHasRunHasNothingToAttach) {
  auto closed = make<Owner>();
  closed->close();
  resolvedPromiseP(Outcome::data())->whenResolvedDo(note("called"))->attachTo(closed.get());
  EXPECT_THAT(seen, ElementsAre("called"));
  auto [promise, resolver] = promiseP();
  auto waiting = promise->whenResolvedDo([] {});
  EXPECT_EQ(errorOf([&] { waiting->attachTo(closed.get()); }),
            "addCloseTarget: source for close has already been closed");
  waiting->runUntilDone()->close();
}

TEST_F(LkPromiseActionTest, AStalledPromiseMayGoAsSoonAsItIsWanted) {
  auto [source, resolver] = promiseP();
  auto owner = make<Owner>();
  owner->promise = source->mapDataP(note("mapped"));
  resolver->resolve(Outcome::data());
  EXPECT_THAT(seen, IsEmpty());
  auto action = owner->promise->whenResolvedDo([&] { owner = nullptr; });
  action->attachTo(owner.get());
  EXPECT_THAT(seen, ElementsAre("mapped"));
  EXPECT_FALSE(owner);
}

TEST_F(LkPromiseActionTest, ACallbackMayBeTheLastToKnowWhatWaitsForIt) {
  auto [source, resolver] = promiseP();
  auto owner = make<Owner>();
  AnyPromise promise = source->mapDataP([owner] {});
  owner->promise = promise->mapDataP([] {});
  owner = nullptr;
  promise->whenResolvedDo(note("called"))->runUntilDone();
  resolver->resolve(Outcome::data());
  EXPECT_THAT(seen, ElementsAre("called"));
}

TEST_F(LkPromiseActionTest, ACallbackMayResolveThePromiseThatItReturnedWhenItGoes) {
  auto [source, resolver] = promiseP();
  const PromiseAndResolver later = promiseP();
  auto last = make<LastWord>([=] { later.resolver->resolve(Outcome::data()); });
  AnyPromise promise = source->mapDataP([last, later] { return later.promise; });
  last = nullptr;
  promise->whenResolvedDo(note("called"))->runUntilDone();
  resolver->resolve(Outcome::data());
  EXPECT_THAT(seen, ElementsAre("called"));
}

TEST_F(LkPromiseActionTest, AnOwnerStaysAsLongAsItsCallbackRuns) {
  for (bool hasSlot : {false, true}) {
    auto owner = make<Owner>();
    auto [promise, resolver] = promiseP();
    auto action = promise->whenResolvedDo([&owner, self = owner.get()] {
      owner = nullptr;
      self->promise = canceledPromiseP();
    });
    hasSlot ? action->attachTo(owner.get(), owner->slot) : action->attachTo(owner.get());
    resolver->resolve(Outcome::data());
    EXPECT_FALSE(owner);
  }
}

TEST_F(LkPromiseActionTest, ASlotHoldsOneActionWhateverTheOneBeforeDoesWhenItGoes) {
  ActionSlot slot;
  auto [promise, resolver] = promiseP();
  auto last =
      make<LastWord>([&, promise] { promise->whenResolvedDo(note("last"))->attachTo(slot); });
  promise->whenResolvedDo([last] {})->attachTo(slot);
  last = nullptr;
  const auto second = promise->whenResolvedDo(note("second"))->attachTo(slot);
  resolver->resolve(Outcome::data());
  EXPECT_THAT(seen, ElementsAre("last"));
}

TEST_F(LkPromiseActionTest, APromiseBearsAHundredThousandConsumers) {
  // Takes minutes if each action looks at all the others.
  constexpr int kMany = 100000;
  auto [promise, resolver] = promiseP();
  auto owner = make<Owner>();
  int calls = 0;
  std::vector<Ref<LkPromiseAction>> closed;
  for (int i = 0; i < kMany; i++) {
    promise->whenResolvedDo([&] { ++calls; })->attachTo(owner.get());
    closed.push_back(promise->whenResolvedDo([&] { ++calls; })->setPriority(2)->runUntilDone());
    resolvedPromiseP(Outcome::data())->mapDataP(promise)->runUntilDone();
  }
  for (auto& action : closed) action->close();
  EXPECT_EQ(promise->priority(), 1);
  resolver->resolve(Outcome::data());
  EXPECT_EQ(calls, kMany);
}

}  // namespace

}  // namespace talvo
