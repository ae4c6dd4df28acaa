// Random histories of coroutines. The same functions are also written with `mapP`, and both
// versions must do the same things, end in the same way, and request other promises with the same
// priorities.

#include <set>

#include "reactive/LkPromises.h"
#include "testing/Seeds.h"
#include "testing/Simulated.h"

namespace talvo {

using namespace LkPromises;

namespace {

using Number = Promise<double>;

/// Records what was called. (The order isn't compared, since it depends on how many promises a
/// function creates.)
struct Journal final : Object {
  std::string_view className() const noexcept override { return "Journal"; }
  void note(int caller, const std::string& what) {
    // The caller's number is part of the entry, and a multiset keeps duplicates, so a callback
    // that runs twice on one side only makes a difference.
    entries.insert(std::to_string(caller) + ": " + what);
  }
  std::multiset<std::string> entries;
};

// Each function is written in both ways.

Number sumP(Ref<Journal> journal, int id, std::vector<Number> parts) {
  const double a = co_await parts[0];
  journal->note(id, "has one");
  const double b = co_await parts[1];
  journal->note(id, "has two");
  co_return a + b + co_await parts[2];
}
// `parts[1]` is mapped only inside the callback of `parts[0]`, so that it is requested as late as
// by the coroutine. `[=]` copies the journal and the parts into the callbacks, as the coroutine's
// frame holds them.
Number mappedSumP(Ref<Journal> journal, int id, std::vector<Number> parts) {
  return parts[0]->mapDataP([=](double a) {
    journal->note(id, "has one");
    return parts[1]->mapDataP([=](double b) {
      journal->note(id, "has two");
      return parts[2]->mapDataP([=](double c) { return a + b + c; });
    });
  });
}

Number secondP(Ref<Journal> journal, int id, std::vector<Number> parts) {
  // An error of the first promise is noted, and the second is followed all the same. Only a cancel
  // of the first ends the function here.
  const Outcome first = co_await settled(parts[0]);
  journal->note(id, first.toText());
  co_return parts[1];
}
Number mappedSecondP(Ref<Journal> journal, int id, std::vector<Number> parts) {
  return parts[0]->mapP([=](const Outcome& first) {
    journal->note(id, first.toText());
    return parts[1];
  });
}

double numberOf(const Outcome& outcome) { return outcome.isData() ? outcome[0].number() : 0; }
// Sources give data from 2 to 7, so three of them can make 7 + 7 + 6 = 20, which passes, or 21,
// which throws. So exceptions are compared too.
double smallOnly(double sum) { return sum <= 20 ? sum : throw Error("That is too much."); }

Number sumOfDataP(Ref<Journal> journal, int id, std::vector<Number> parts) {
  double sum = 0;
  for (const Number& part : parts) {
    const Outcome outcome = co_await settled(part);
    journal->note(id, outcome.toText());
    sum += numberOf(outcome);
  }
  co_return smallOnly(sum);
}
// The loop of `sumOfDataP` as a recursion: each callback handles `parts[next]` and passes the sum
// on. With the outcomes 2, an error and 5, `sum` is 0, 2 and 2, and the last callback returns 7.
// `parts` must not be empty.
Number mappedSumFromP(Ref<Journal> journal, int id, std::vector<Number> parts, size_t next,
                      double sum) {
  return parts[next]->mapP([=](const Outcome& outcome) -> Number {
    journal->note(id, outcome.toText());
    const double added = sum + numberOf(outcome);
    if (next + 1 == parts.size()) return Outcome::data(smallOnly(added));
    return mappedSumFromP(journal, id, parts, next + 1, added);
  });
}
Number mappedSumOfDataP(Ref<Journal> journal, int id, std::vector<Number> parts) {
  return mappedSumFromP(journal, id, parts, 0, 0);
}

using Function = Number (*)(Ref<Journal>, int, std::vector<Number>);
constexpr struct {
  const char* name;
  Function coroutine, mapped;
} kFunctions[] = {
    {"sum", sumP, mappedSumP},
    {"second", secondP, mappedSecondP},
    {"sum of data", sumOfDataP, mappedSumOfDataP},
};

// Applies each random event to two sides, one with the coroutines and one with the mapped
// functions, and compares them after each step. Promises, sources and actions are chosen by index,
// so these lists must have the same order on both sides.
struct CoroutineHistories : sim::Simulated {
  struct Owner final : Closeable {
    std::string_view className() const noexcept override { return "Owner"; }
  };
  struct Source {
    Number promise;
    Ref<LkPromiseResolver> resolver;  // null once it was called or dropped
  };
  /// One of the two versions. The same things happen on both sides; only the functions differ.
  struct Side {
    bool hasCoroutines;
    Ref<Journal> journal = make<Journal>();
    std::vector<Source> sources = {};
    std::vector<Number> promises = {};
    std::vector<Ref<LkPromiseAction>> actions = {};
    Ref<Owner> owner = make<Owner>();
  };

  // `end` must not be 0. That is why `run` makes sources first, `dropPromise` leaves one promise,
  // and `changePriority` checks for an empty list.
  size_t below(size_t end) { return random_() % end; }
  template <class... T>
  void tell(const T&... words) {
    story_ += "\n";
    ((story_ += Value(words).toText() + " "), ...);
  }

  // What can happen. All random numbers are drawn first, so that they are the same on both sides.

  void makeSource() {
    const bool obeysStop = below(2);
    tell("promise", sides_[0].promises.size(), "is a source");
    for (Side& side : sides_) {
      auto [promise, resolver] = promiseP(obeysStop);
      side.sources.push_back({Number(promise), resolver});
      side.promises.emplace_back(promise);
    }
  }
  void callFunction() {
    const auto& function = kFunctions[below(std::size(kFunctions))];
    std::vector<size_t> chosen;
    // The same promise may be chosen more than once. Only existing promises are chosen, so
    // functions build on one another without a cycle.
    for (int i = 0; i < 3; i++) chosen.push_back(below(sides_[0].promises.size()));
    const int id = ++lastId_;
    tell("promise", sides_[0].promises.size(), "is function", id, function.name, "of", chosen[0],
         chosen[1], chosen[2]);
    for (Side& side : sides_) {
      std::vector<Number> parts;
      for (size_t number : chosen) parts.push_back(side.promises[number]);
      side.promises.push_back(
          (side.hasCoroutines ? function.coroutine : function.mapped)(side.journal, id, parts));
    }
  }
  void want() {
    const size_t promise = below(sides_[0].promises.size());
    const double priority = 1 + double(below(8));
    const int id = ++lastId_;
    tell("action", sides_[0].actions.size(), "wants promise", promise, "with", priority);
    for (Side& side : sides_) {
      side.actions.push_back(side.promises[promise]->whenResolvedDo(
          [id, journal = side.journal](const Outcome& outcome) {
            journal->note(id, outcome.toText());
          }));
      side.actions.back()->setPriority(priority)->attachTo(side.owner.get());
    }
  }
  void changePriority() {
    if (sides_[0].actions.empty()) return;
    const size_t action = below(sides_[0].actions.size());
    const double priority = 1 + double(below(8));
    tell("action", action, "has priority", priority);
    for (Side& side : sides_)
      if (side.actions[action]->isWaiting()) side.actions[action]->setPriority(priority);
  }
  void endOwner() {
    tell("the owner ends");
    // The new owner is in place before the old one closes, so later actions aren't attached to a
    // closed one.
    for (Side& side : sides_) std::exchange(side.owner, make<Owner>())->close();
  }
  void dropPromise() {
    const size_t promise = below(sides_[0].promises.size());
    if (sides_[0].promises.size() == 1) return;
    tell("drop promise", promise);
    // Later promises move down by one, so a number in the story is the position at that moment. A
    // dropped source can still resolve, since `sources` holds its promise too.
    for (Side& side : sides_) side.promises.erase(side.promises.begin() + promise);
  }
  void resolve() {
    const size_t source = below(sides_[0].sources.size());
    // 0 drops the resolver, 1 is an error, and 2 to 7 are data with that number.
    const size_t chance = below(8);
    if (!sides_[0].sources[source].resolver) return;
    tell("source", source, "ends in way", chance);
    for (Side& side : sides_) {
      const auto resolver = std::exchange(side.sources[source].resolver, nullptr);
      if (chance == 0) continue;  // which cancels the promise
      resolver->resolve(chance == 1 ? Outcome::error("failed") : Outcome::data(double(chance)));
    }
  }
  void act() {
    // The limits below are cumulative: 8 percent of the steps make a source, 37 call a function,
    // 20 want a promise, and the 17 from 83 on resolve a source.
    const size_t chance = below(100);
    if (chance < 8) return makeSource();
    if (chance < 45) return callFunction();
    if (chance < 65) return want();
    if (chance < 70) return changePriority();
    if (chance < 75) return endOwner();
    if (chance < 83) return dropPromise();
    resolve();
  }

  // What must be equal on both sides.

  static std::string stateOf(const Number& promise) {
    return promise->isResolved() ? promise->outcome().toText() : "waits";
  }
  void compare() {
    const Side &coroutines = sides_[0], &mapped = sides_[1];
    ASSERT_EQ(coroutines.journal->entries, mapped.journal->entries);
    for (size_t i = 0; i < mapped.promises.size(); i++)
      ASSERT_EQ(stateOf(coroutines.promises[i]), stateOf(mapped.promises[i])) << "promise " << i;
    // Priorities show which promises a function requests, and how urgently. They are compared only
    // while the source is unresolved.
    for (size_t i = 0; i < mapped.sources.size(); i++)
      if (const Number& source = mapped.sources[i].promise; !source->isResolved())
        ASSERT_EQ(coroutines.sources[i].promise->priority(), source->priority()) << "source " << i;
  }

  void run(uint64_t seed) {
    random_.seed(seed);
    story_.clear();
    // `compare` relies on this order: `sides_[0]` has the coroutines.
    for (bool hasCoroutines : {true, false}) sides_.push_back({.hasCoroutines = hasCoroutines});
    for (int i = 0; i < 3; i++) makeSource();
    // An ASSERT in `compare` only leaves `compare`, so the loop has to check for a failure itself.
    for (int step = 0; step < 60 && !HasFailure(); step++) {
      act();
      // The world runs in about one step of eight, so several events can pile up, and the sides
      // must also agree before the event loops have run.
      if (below(8) == 0) world.runUntilQuiet();
      compare();
    }
    // Drops what still waits, and lets the world finish with it before the next seed starts.
    sides_.clear();
    world.runUntilQuiet();
  }

  std::mt19937_64 random_;
  std::string story_;
  std::vector<Side> sides_;
  int lastId_ = 0;
};

TEST_F(CoroutineHistories, agreeWithThoseOfMapP) {
  runSeeds(500, story_, [this](uint64_t seed) { run(seed); });
}

}  // namespace

}  // namespace talvo
