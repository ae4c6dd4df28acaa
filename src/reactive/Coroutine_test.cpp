// Functions that wait: what they give, what they keep meanwhile, and what ends them.

#include "reactive/Coroutine.h"

#include "reactive/HxTimer_promises.h"
#include "testing/Simulated.h"

namespace talvo {

using namespace LkPromises;

namespace {

struct Shelf final : Closeable {
  std::string_view className() const noexcept override { return "Shelf"; }
  Promise<std::string> titleP(Promise<Table> album, std::string otherwise) {
    Table found = co_await album;
    ++read;
    if (found["title"].isAbsent()) co_return otherwise;
    co_return found["title"].toText();
  }
  int read = 0;
};

Promise<double> sumP(std::vector<Promise<double>> parts) {
  double sum = 0;
  for (const Promise<double>& part : parts) sum += co_await part;
  co_return sum;
}
Promise<void> failP(AnyPromise first) {
  co_await first;
  co_await Outcome::error("no");
  ADD_FAILURE() << "goes on";
}
Promise<std::string> tellP(AnyPromise first) {
  const Outcome outcome = co_await settled(first);
  co_return outcome.toText();
}
Promise<> throwP(AnyPromise first) {
  co_await first;
  throw Error("thrown");
}
Promise<> followP(AnyPromise first, AnyPromise second) {
  co_await first;
  co_return second;
}
Promise<double> awaitP(AnyPromise first, AnyPromise second) {
  const Value number = co_await followP(first, second);
  co_return number.number() + 1;
}

class CoroutineTest : public sim::Simulated {};

TEST_F(CoroutineTest, RunsOnceWantedAndKeepsItsObjectUntilThen) {
  auto [promise, resolver] = promiseP();
  auto shelf = make<Shelf>();
  Promise<std::string> title = shelf->titleP(Promise<Table>(promise), "none");
  EXPECT_EQ(shelf->references(), 2u);
  resolver->resolve(Outcome::data(Table{{"title", "Alps"}}));
  EXPECT_EQ(shelf->read, 0);
  EXPECT_EQ(outcomeOf(title), "data, Alps");
  EXPECT_EQ(shelf->references(), 1u);

  auto [other, otherResolver] = promiseP();
  title = shelf->titleP(Promise<Table>(other), "none");
  title = nullptr;
  EXPECT_EQ(shelf->references(), 1u);
}

TEST_F(CoroutineTest, WaitsForOnePromiseAfterTheOther) {
  std::vector<Promise<double>> parts;
  std::vector<Ref<LkPromiseResolver>> resolvers;
  for (int i = 0; i < 4; ++i) {
    auto [promise, resolver] = promiseP();
    parts.emplace_back(Promise<double>(promise));
    resolvers.push_back(resolver);
  }
  resolvers[2]->resolve(Outcome::data(4));
  Promise<double> sum = sumP(parts);
  sum->runUntilDone();
  EXPECT_EQ(parts[0]->priority(), kDefaultPriority);
  resolvers[0]->resolve(Outcome::data(1));
  EXPECT_EQ(parts[1]->priority(), kDefaultPriority);
  resolvers[1]->resolve(Outcome::data(2));
  EXPECT_FALSE(sum->isResolved());
  resolvers[3]->resolve(Outcome::data(8));
  EXPECT_EQ(outcomeOf(sum), "data, 15");
}

TEST_F(CoroutineTest, EndsAsWhatItWaitsForUnlessThatIsData) {
  for (bool isLater : {false, true}) {
    auto after = [&](Outcome outcome) {
      if (!isLater) return resolvedPromiseP(outcome);
      return HxTimer::afterDelayP(1)->mapP([outcome] { return outcome; });
    };
    const Outcome data = Outcome::data(1), error = Outcome::error("bad", 2);
    EXPECT_EQ(outcomeOf(failP(after(data))), "error, no");
    EXPECT_EQ(outcomeOf(failP(after(error))), "error, bad, 2");
    EXPECT_EQ(outcomeOf(failP(after(Outcome::canceled()))), "canceled");
    EXPECT_EQ(outcomeOf(tellP(after(error))), "data, error, bad, 2");
    EXPECT_EQ(outcomeOf(tellP(after(Outcome::canceled()))), "canceled");
    EXPECT_EQ(outcomeOf(throwP(after(data))), "error, thrown");
    EXPECT_EQ(outcomeOf(followP(after(data), after(error))), "error, bad, 2");
    EXPECT_EQ(outcomeOf(awaitP(after(data), after(data))), "data, 2");
    EXPECT_EQ(outcomeOf(sumP({Promise<double>(after(Outcome::data("text")))})),
              "error, co_await: bad argument #1 (number expected, got string)");
  }
}

}  // namespace
}  // namespace talvo
