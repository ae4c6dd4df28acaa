// Coroutines: what they return, what they keep alive while they wait, and what ends them.

#include <map>
#include <span>

#include "reactive/HxTimer_promises.h"
#include "reactive/LkPromises.h"
#include "testing/Simulated.h"

namespace talvo {

using namespace LkPromises;
using testing::IsEmpty;

namespace {

// Which types of parameters a coroutine accepts.

struct Thread final : ModuleState {
  Promise<void> waitP() { co_await HxTimer::afterDelayP(60); }
};
// Owns its text except for `name`, and a pointer to constants is accepted. `ViewOptions` differs
// only in its last field, which is a view.
struct Options {
  std::string method;
  std::optional<std::string> body;
  Value context;
  const char* name;
};
struct ViewOptions {
  std::string method;
  std::optional<std::string> body;
  Value context;
  std::string_view name;
};
// Counts how many of the types are accepted, so a sum of 9 means all nine below, and 0 means none
// of them.
template <class... P>
constexpr int kLiving = (0 + ... + detail::LivesOn<P>);
static_assert(kLiving<std::string, Value, Table, const char*, Closeable&, Thread&, Options,
                      std::vector<std::string>, std::function<void(std::string_view)>> == 9);
// A pointer to an object is rejected even if it is constant, since a coroutine keeps alive only
// those objects that it gets by reference.
static_assert(kLiving<std::string_view, Args, std::span<int>, std::initializer_list<int>,
                      std::optional<std::string_view>, ViewOptions, const std::string&,
                      std::string*, Closeable*, const Closeable*> == 0);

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
  // `followP` returns a `Promise<>`, whose `co_await` gives the first value as a `Value`, whatever
  // its type.
  const Value number = co_await followP(first, second);
  co_return number.number() + 1;
}

Promise<> followNothingP(AnyPromise first) {
  co_await first;
  co_return AnyPromise();
}
Promise<void> awaitNothingP(AnyPromise first) {
  co_await first;
  // `isReady` throws for the null promise. This happens inside the coroutine, so it becomes the
  // outcome of its promise.
  co_await AnyPromise();
}

/// A value that knows its position and the total number of values.
struct Word {
  // A copy counts too, since its constructor delegates to the other one. So the total is 0 again
  // once every word has been destroyed exactly once.
  static inline int count = 0;
  explicit Word(std::string text) : text(std::move(text)) { ++count; }
  Word(const Word& other) : Word(other.text) { EXPECT_EQ(other.place, &other); }
  ~Word() {
    EXPECT_EQ(place, this);
    --count;
  }
  std::string text;
  // Differs from the word's address if the word was moved in memory without a constructor. The
  // copy constructor and the destructor check this.
  const Word* place = this;
};

/// Returns several words, and waits before each of them.
struct Speaker final : Closeable {
  std::string_view className() const noexcept override { return "Speaker"; }
  std::function<AnyPromise()> pauseP;
  std::string said;

  Promise<bool> sayP(Word word) {
    co_await pauseP();
    said += word.text;
    co_return true;
  }
  Promise<std::string> textP(Word word) {
    co_await pauseP();
    co_return word.text;
  }
  Promise<Value, Value> twiceP(Word word) {
    co_await pauseP();
    co_return {word.text, word.text};
  }
  struct Speech {
    Word word;
    std::string end = ", and so on until it is long enough for the heap.";
  };
  Promise<void> speakP(std::string begin, Speech speech) {
    co_await pauseP();
    said += begin + speech.word.text + speech.end;
  }

  Promise<void> chooseP() {
    for (bool isFirst : {true, false}) co_await (isFirst ? sayP(Word("one")) : sayP(Word("other")));
  }
  Promise<void> decideP() {
    // `sayP` returns true, so `||` and `&&` skip both calls with "never" and don't create their
    // words. The first line adds "!" and the second doesn't, which gives "yes!no".
    if (co_await sayP(Word("yes")) || co_await sayP(Word("never"))) said += "!";
    if (!co_await sayP(Word("no")) && co_await sayP(Word("never"))) said += "!";
  }
  Promise<void> nestP() {
    // Both texts are awaited before `speakP` is called, so arguments that are finished have to
    // outlast a further wait.
    co_await speakP(co_await textP(Word("so ")), {.word = Word(co_await textP(Word("on")))});
  }
  Promise<void> unpackP() {
    const auto [a, b] = co_await twiceP(Word("x"));
    const auto [c, d] = co_await twiceP(Word("y"));
    said += a.toText() + b.toText() + c.toText() + d.toText();
  }
  Promise<void> catchP() {
    try {
      co_await sayP(Word("try "));
      throw Error("again");
    } catch (const Error& error) {
      said += error.message();
    }
    // C++ allows no `co_await` in a catch block, so this one comes after it.
    co_await sayP(Word("!"));
  }
};
constexpr struct {
  Promise<void> (Speaker::*speech)();
  std::string_view said;
} kSpeeches[] = {
    {&Speaker::chooseP, "oneother"},
    {&Speaker::decideP, "yes!no"},
    {&Speaker::nestP, "so on, and so on until it is long enough for the heap."},
    {&Speaker::unpackP, "xxyy"},
    {&Speaker::catchP, "try again!"},
};

class CoroutineTest : public sim::Simulated {};

TEST_F(CoroutineTest, RunsOnceWantedAndKeepsItsObjectUntilThen) {
  auto [promise, resolver] = promiseP();
  auto shelf = make<Shelf>();
  Promise<std::string> title = shelf->titleP(Promise<Table>(promise), "none");
  // One reference is the test's, the other the waiting coroutine's.
  EXPECT_EQ(shelf->references(), 2u);
  resolver->resolve(Outcome::data(Table{{"title", "Alps"}}));
  // Nobody needs the title yet, so the coroutine doesn't continue although its album is there.
  EXPECT_EQ(shelf->read, 0);
  EXPECT_EQ(outcomeOf(title), "data, Alps");
  EXPECT_EQ(shelf->references(), 1u);

  auto [other, otherResolver] = promiseP();
  title = shelf->titleP(Promise<Table>(other), "none");
  // Drops the only promise of the coroutine, which destroys its variables and lets go of the
  // shelf.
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
  // The third part has its data before its turn. So after the second, the coroutine goes straight
  // on to the fourth and still waits. In the end, 1 + 2 + 4 + 8 = 15.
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
      // With data that is already there, the coroutine continues in its first run. After a
      // second's delay, the engine resumes it. Both must end alike.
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
    EXPECT_EQ(outcomeOf(followNothingP(after(data))), "error, There is no promise to follow");
    EXPECT_EQ(outcomeOf(awaitNothingP(after(data))), "error, There is no promise to wait for");
    EXPECT_EQ(outcomeOf(sumP({Promise<double>(after(Outcome::data("text")))})),
              "error, co_await: bad argument #1 (number expected, got string)");
  }
}

TEST_F(CoroutineTest, KeepsItsValuesForAsLongAsItNeedsThem) {
  for (const auto& [speech, said] : kSpeeches) {
    // Run it without a pause, with pauses, and dropped at each pause.
    for (int end = -1; end <= 4; end++) {
      auto speaker = make<Speaker>(), audience = make<Speaker>();
      // `pauses` counts from 1, so with `end` 0 every pause takes a second, and the speech is
      // complete within 10. With `end` 2, the second pause takes 60 seconds, and closing the
      // audience drops the coroutine there. No speech has more than three pauses, so 4 isn't
      // reached.
      speaker->pauseP = [end, pauses = 0]() mutable {
        if (end < 0) return resolvedPromiseP(Outcome::data());
        return AnyPromise(HxTimer::afterDelayP(++pauses == end ? 60 : 1));
      };
      ((*speaker).*speech)()->runAttachedTo(audience.get());
      world.runFor(10);
      audience->close();
      if (end <= 0) EXPECT_EQ(speaker->said, said);
      EXPECT_TRUE(said.starts_with(speaker->said)) << speaker->said;
      EXPECT_EQ(Word::count, 0) << said << ", dropped at pause " << end;
      EXPECT_EQ(speaker->references(), 1u);
    }
  }
}

TEST_F(CoroutineTest, TellsWhereItWasWhenItThrows) {
  EXPECT_EQ(outcomeOf(throwP(HxTimer::afterDelayP(1))), "error, thrown");
  // The position is that of the `co_await` in front of the `throw`, the last one before the error.
  EXPECT_THAT(device.printed(), testing::Contains(testing::MatchesRegex(
                                    "Error in a coroutine, behind src/reactive/Coroutine_test.cpp:"
                                    "[0-9]+ in .*throwP.*: thrown")));
}

// Coroutines that change something.

struct Counter final : Closeable {
  std::string_view className() const noexcept override { return "Counter"; }
  Running<void> addP(double number) {
    // Ends before any `co_await`, so the promise is already resolved when the caller gets it.
    if (number == 0) co_return;
    co_await HxTimer::afterDelayP(1);
    sum += number;
  }
  // May take a view, since it isn't a coroutine and has finished reading the view when it returns.
  Running<void> addAllP(std::string_view numbers) {
    if (numbers.empty()) return Outcome::error("There are no numbers.");
    return addP(double(numbers.size()));
  }
  Promise<double> sumP() {
    co_await addP(1);
    co_return sum;
  }
  double sum = 0;
};

TEST_F(CoroutineTest, IsCarriedOutWhoeverKeepsItIfItSaysSo) {
  auto counter = make<Counter>();
  auto add = [counter](double number) { return counter->addP(number); };
  static_assert(std::same_as<PromisedBy<decltype(add)>, Promise<void>>);
  counter->addP(1);
  counter->addAllP("ab");
  EXPECT_TRUE(counter->addP(0)->isResolved());
  EXPECT_EQ(outcomeOf(counter->addAllP("")), "error, There are no numbers.");
  (void)counter->sumP();  // the work continues
  // Each addition comes after a second. Then 1, the 2 for the length of "ab", and the 1 of the
  // dropped `sumP` make 4, while `addP(0)` adds nothing. The last `sumP` adds another 1.
  EXPECT_EQ(counter->sum, 0);
  world.runFor(2);
  EXPECT_EQ(counter->sum, 4);
  EXPECT_EQ(outcomeOf(counter->sumP()), "data, 5");
}

TEST_F(CoroutineTest, GoesWithItsThread) {
  sim::SimulatedProcess& other = world.startProcess("other");
  {
    Universe::Entered entered(other.main());
    other.main().state<Thread>().waitP()->runUntilDone();
    make<Counter>()->addP(1);
  }
  // Both coroutines still wait here, one for 60 seconds and one for 1. Ending the process must
  // destroy them, or `end` would return the classes of objects that they keep alive.
  EXPECT_THAT(other.end(), IsEmpty());
}

// Coroutines that affect their own promise or object.

struct Introvert final : Closeable {
  std::string_view className() const noexcept override { return "Introvert"; }
  Promise<void> runP(AnyPromise first, Ref<Closeable> consumer) {
    co_await first;
    // This and the `close` take away everyone who needs the promise while its own code runs. The
    // code still gets to the next `co_await`, so `steps` becomes 1, but it doesn't continue after
    // that.
    own = nullptr;
    consumer->close();
    steps++;
    co_await HxTimer::afterDelayP(1);
    steps++;
  }
  Promise<void> awaitItselfP(AnyPromise first) {
    co_await first;
    co_await own;
  }
  Promise<void> own;
  int steps = 0;
};

TEST_F(CoroutineTest, MayDropItselfWhileItRuns) {
  auto [promise, resolver] = promiseP();
  auto object = make<Introvert>(), consumer = make<Introvert>();
  object->own = object->runP(promise, consumer);
  object->own->runAttachedTo(consumer.get());
  resolver->resolve(Outcome::data());
  world.runFor(5);
  EXPECT_EQ(object->steps, 1);
  EXPECT_EQ(object->references(), 1u);
}

TEST_F(CoroutineTest, CantWaitForItself) {
  auto [promise, resolver] = promiseP();
  auto object = make<Introvert>();
  // `promise` has to be unresolved here: `own` is set only after the call has returned, and the
  // coroutine would otherwise await a null promise.
  const Promise<void> own = object->own = object->awaitItselfP(promise);
  resolver->resolve(Outcome::data());
  EXPECT_EQ(outcomeOf(own), "error, A promise can't wait for itself");
}

// Numbers of steps that would overflow the stack if each of them called the next.

Promise<double> nextP(Promise<double> number) { co_return co_await number + 1; }
// Each awaited promise is already resolved, so `isReady` returns true and the loop goes on without
// being suspended.
Promise<double> countP(int end) {
  double count = 0;
  while (count < end) count += co_await Promise<double>(Outcome::data(1));
  co_return count;
}

TEST_F(CoroutineTest, AnyNumberMayWaitForOneAnother) {
  constexpr int kMany = 100000;
  for (bool isWanted : {true, false}) {
    auto [promise, resolver] = promiseP();
    Promise<double> last(promise);
    for (int i = 0; i < kMany; i++) last = nextP(last);
    // Here the whole chain is dropped while it waits. In the other case, 1 plus one for each of
    // the 100000 coroutines gives 100001.
    if (!isWanted) continue;
    resolver->resolve(Outcome::data(1));
    EXPECT_EQ(outcomeOf(last), "data, 100001");
  }
  EXPECT_EQ(outcomeOf(countP(kMany)), "data, 100000");
}

}  // namespace
}  // namespace talvo
