// Random histories of promises. They are created, mapped, combined, requested, closed, dropped and
// resolved, also from inside their callbacks. For each promise, the test computes independently
// which outcome it must have once it is requested, or what it still waits for. Callbacks own
// promises, resolvers and other owners, often as the last one to refer to them, so destroying a
// callback has further effects.

#include <set>

#include "reactive/LkPromises.h"
#include "testing/Seeds.h"
#include "testing/Simulated.h"

namespace talvo {

using namespace LkPromises;
using testing::IsEmpty;

namespace {

/// The expected outcome of a promise, or the sources and promises that it waits for.
struct Worth {
  Outcome outcome = Outcome::canceled();
  std::set<size_t> sources = {};
  std::set<size_t> promises = {};
  bool isThere() const { return sources.empty(); }
  void waitForAlso(const Worth& other) {
    sources.insert(other.sources.begin(), other.sources.end());
    promises.insert(other.promises.begin(), other.promises.end());
  }
};

/// The same as `mapDataP`, written as a coroutine.
AnyPromise waitAndCallP(Promise<double> given, std::function<Resolution(double)> transform) {
  const double x = co_await given;
  given = nullptr;
  co_return transform(x);
}

struct PromiseHistories : sim::Simulated {
  struct SourceNote;
  struct Belongings;
  /// Produces the outcome of a promise while it is requested, and records the calls it gets.
  class Source final : public PromiseResolver {
   public:
    Source(PromiseHistories& history, size_t number) : history_(history), number_(number) {}
    ~Source() override { noteCancel(); }
    std::string_view className() const noexcept override { return "Source"; }
    void startResolution(double priority) override {
      note().priority = priority;
      if (priority >= note().resolvesAt) history_.resolve(number_, history_.anyOutcome());
    }
    void stopResolution() override {
      // After a callback has run, the outcome may be requested again shortly.
      if (!history_.hasRun_)
        EXPECT_EQ(history_.wantedPriority(number_), kMinimumPriority)
            << "source " << number_ << " is stopped, but wanted";
      note().priority = kMinimumPriority;
      if (!note().closesWhenStopped) return;
      noteCancel();
      close();
    }

   private:
    void onClose() override {
      noteCancel();
      history_.actInside();
    }
    void noteCancel() {
      if (note().outcome || note().follows) return;
      history_.hasRun_ = true;
      note().outcome = Outcome::canceled();
    }
    SourceNote& note();
    PromiseHistories& history_;
    const size_t number_;
    const Ref<Belongings> belongings_ = history_.anyBelongings();
  };

  struct SourceNote {
    size_t promise;
    std::optional<Outcome> outcome = {};  // once it has resolved
    std::optional<size_t> follows = {};   // or the promise that it follows
    double priority = kMinimumPriority;
    double resolvesAt = 1e9;
    bool closesWhenStopped = false;
    Weak<Source> resolver = {};
  };
  struct PromiseNote {
    AnyPromise promise = {};  // null once the test has dropped it
    Weak<LkPromise> known = {};
    std::vector<size_t> wants = {};  // the promises whose outcome it may request
    std::function<Worth()> worth = {};
    bool wasWanted = false;
    int runs = 0;
  };
  struct ActionNote {
    size_t promise;
    Weak<LkPromiseAction> action = {};
    double priority = 1;
    bool isOpen = true;  // it has an owner, and was neither closed nor dropped
    bool mayRun = true;  // its outcome may have been on the way when it was closed
    int calls = 0;
    bool releases = false;  // the release step of `usingDoP`, which nobody can close
  };
  struct Owner final : Closeable {
    std::string_view className() const noexcept override { return "Owner"; }
    ActionSlot slot;
    std::vector<size_t> actions;
  };
  /// The objects that a callback owns.
  struct Belongings final : Object {
    explicit Belongings(PromiseHistories& owner) : history(owner) {}
    ~Belongings() override {
      history.hasRun_ = true;
      if (owner) history.end(*std::exchange(owner, nullptr));
      history.actInside();
    }
    std::string_view className() const noexcept override { return "Belongings"; }
    PromiseHistories& history;
    AnyPromise promise;
    Ref<Source> resolver;
    Ref<Owner> owner;
  };

  // Random choices.

  uint64_t below(uint64_t end) { return random_() % end; }
  Outcome anyOutcome() {
    const auto chance = below(8);
    if (chance == 0) return Outcome::canceled();
    if (chance == 1) return Outcome::error("failed");
    return Outcome::data(static_cast<double>(below(10)));
  }
  /// Returns a random promise that the test still refers to.
  std::optional<size_t> anyPromise() {
    for (int tries = 0; tries < 20 && !promises_.empty(); tries++)
      if (const size_t number = below(promises_.size()); promises_[number].promise) return number;
    return std::nullopt;
  }

  Ref<Belongings> anyBelongings() {
    if (below(3)) return nullptr;
    auto belongings = make<Belongings>(*this);
    if (const auto promise = anyPromise()) {
      belongings->promise = promises_[*promise].promise;
      if (below(2)) promises_[*promise].promise = nullptr;
    }
    if (!held_.empty() && below(2)) {
      belongings->resolver = std::move(held_.back());
      held_.pop_back();
    }
    if (below(3) == 0)
      belongings->owner = std::exchange(owners_[below(owners_.size())], make<Owner>());
    return belongings;
  }

  // Computing the expected state.

  Worth worthOf(size_t promise) {
    Worth worth = promises_[promise].worth();
    if (!worth.isThere()) worth.promises.insert(promise);
    return worth;
  }
  Worth worthOfSource(size_t number) {
    const SourceNote& source = sources_[number];
    if (source.follows) return worthOf(*source.follows);
    if (source.outcome) return {*source.outcome};
    return {.sources = {number}};
  }
  double wantedPriority(size_t source) {
    double highest = kMinimumPriority;
    for (const ActionNote& action : actions_)
      if (action.isOpen && worthOf(action.promise).sources.contains(source))
        highest = std::max(highest, action.priority);
    return highest;
  }
  bool isWanted(size_t promise) {
    return std::ranges::any_of(actions_, [&](const ActionNote& action) {
      return action.isOpen && worthOf(action.promise).promises.contains(promise);
    });
  }
  void noteWanted(size_t promise) {
    if (std::exchange(promises_[promise].wasWanted, true)) return;
    for (size_t other : promises_[promise].wants) noteWanted(other);
  }
  /// Returns whether the promise may ever wait for the other one.
  bool leadsTo(size_t promise, size_t other) {
    if (promise == other) return true;
    for (size_t next : promises_[promise].wants)
      if (leadsTo(next, other)) return true;
    return false;
  }

  // What can happen.

  template <class... T>
  void tell(const T&... words) {
    story_ += "\n" + std::string(2 * depth_, ' ');
    ((story_ += Value(words).toText() + " "), ...);
  }

  void makeSource() {
    const size_t number = sources_.size();
    const size_t promise = promises_.size();
    sources_.push_back({.promise = promise});
    SourceNote& source = sources_.back();
    if (below(4) == 0) source.resolvesAt = 1 + below(3);
    source.closesWhenStopped = !dropsOwners_ && below(3) == 0;
    tell("source", number, "as promise", promise);
    auto resolver = make<Source>(*this, number);
    source.resolver = resolver;
    const bool isRetained = below(2);
    promises_.push_back({});
    promises_.back().worth = [=, this] { return worthOfSource(number); };
    promises_.back().promise = promiseForResolverP(
        resolver, {.retained = isRetained, .closeTarget = source.closesWhenStopped});
    promises_.back().known = promises_.back().promise;
    if (!isRetained) held_.push_back(resolver);
  }

  void resolve(size_t number, const Outcome& outcome) {
    SourceNote& source = sources_[number];
    const Ref<Source> resolver = source.resolver.lock();
    if (source.outcome || source.follows || !resolver) return;
    tell("resolve source", number, "with", outcome.toText());
    hasRun_ = true;
    source.outcome = outcome;
    resolver->resolvePromise(outcome);
  }

  void resolveToPromise(size_t number) {
    SourceNote& source = sources_[number];
    const Ref<Source> resolver = source.resolver.lock();
    const auto other = anyPromise();
    if (source.outcome || source.follows || !resolver || !other) return;
    if (leadsTo(*other, source.promise)) return;  // it would wait for itself
    tell("resolve source", number, "to promise", *other);
    hasRun_ = true;
    source.follows = other;
    promises_[source.promise].wants.push_back(*other);
    if (promises_[source.promise].wasWanted) noteWanted(*other);
    resolver->resolvePromise(promises_[*other].promise);
  }

  /// Adds a promise with a transform that returns a number, an error, nothing, a cancel or a
  /// promise.
  void map() {
    const auto from = anyPromise(), other = anyPromise();
    if (!from || !other) return;
    const size_t number = promises_.size();
    const auto kind = below(6);
    tell("promise", number, "maps", *from, "in way", kind, "with", *other);
    promises_.push_back({.promise = nullptr, .wants = {*from}});
    if (kind == 5) promises_.back().wants.push_back(*other);
    promises_.back().worth = [=, this]() -> Worth {
      const Worth given = worthOf(*from);
      if (!given.isThere() || !given.outcome.isData() || kind == 2) return given;
      const double x = given.outcome[0].number();
      if (kind == 3) return {};
      if (kind == 4 && x > 5) return {Outcome::error("too large")};
      if (kind == 5) return worthOf(*other);
      return {Outcome::data(x + 1)};
    };
    AnyPromise result = kind == 5 ? promises_[*other].promise : nullptr;
    const AnyPromise source = promises_[*from].promise;
    auto belongings = anyBelongings();
    const bool isThere = source->isResolved();
    auto transform = [=, this, owned = std::move(belongings)](double x) -> Resolution {
      EXPECT_TRUE(isThere || promises_[number].wasWanted) << "a transform ran unasked";
      EXPECT_EQ(++promises_[number].runs, 1);
      hasRun_ = true;
      actInside();
      if (kind == 2) return Outcome::data(x);
      if (kind == 3) return Outcome::canceled();
      if (kind == 4 && x > 5) throw Error("too large");
      if (kind == 5) return result;
      return Outcome::data(x + 1);
    };
    AnyPromise mapped = below(2) ? source->mapDataP(std::move(transform))
                                 : waitAndCallP(Promise<double>(source), std::move(transform));
    promises_[number].known = promises_[number].promise = mapped;
  }

  /// Adds a promise that waits until another one has ended in any way but a cancel.
  void waitFor() {
    const auto from = anyPromise(), other = anyPromise();
    if (!from || !other) return;
    promises_.push_back({.promise = nullptr, .wants = {*from, *other}});
    promises_.back().worth = [=, this]() -> Worth {
      const Worth given = worthOf(*from), awaited = worthOf(*other);
      if (!given.isThere() || given.outcome.isCanceled()) return given;
      return awaited.isThere() && !awaited.outcome.isCanceled() ? given : awaited;
    };
    const size_t number = promises_.size() - 1;
    tell("promise", number, "is", *from, "after", *other);
    AnyPromise made = promises_[*from].promise->waitForP(promises_[*other].promise);
    promises_[number].known = promises_[number].promise = made;
  }

  void combine() {
    const auto one = anyPromise(), two = anyPromise();
    if (!one || !two) return;
    const size_t number = promises_.size();
    promises_.push_back({.promise = nullptr, .wants = {*one, *two}});
    auto seen = std::make_shared<std::optional<Outcome>>();
    promises_.back().worth = [=, this]() -> Worth {
      // It ends when nobody requests it any more.
      if (*seen && (*seen)->isCanceled()) return {};
      Worth a = worthOf(*one), b = worthOf(*two);
      const bool hasFailed = a.isThere() && !a.outcome.isData();
      if (b.isThere() && !b.outcome.isData())  // whichever resolved first
        return hasFailed && (!*seen || **seen == a.outcome) ? a : b;
      if (hasFailed) return a;
      if (a.isThere() && b.isThere())
        return {Outcome::data(a.outcome[0].number() + b.outcome[0].number())};
      a.waitForAlso(b);
      return a;
    };
    tell("promise", number, "adds", *one, "and", *two);
    auto sum = [](double a, double b) { return a + b; };
    AnyPromise made = callP(sum, {promises_[*one].promise, promises_[*two].promise})
                          ->observeP([=, this](const Outcome& outcome) {
                            if (outcome.isCanceled() && !hasRun_)
                              EXPECT_FALSE(isWanted(number)) << "canceled, but wanted";
                            *seen = outcome;
                            hasRun_ = true;
                          });
    promises_[number].known = promises_[number].promise = made;
  }

  /// Adds a promise made with `usingDoP`.
  void use() {
    const auto from = anyPromise(), work = anyPromise(), release = anyPromise();
    if (!from || !work || !release) return;
    const size_t number = promises_.size();
    promises_.push_back({.promise = nullptr, .wants = {*from, *work, *release}});
    promises_.back().worth = [=, this]() -> Worth {
      const Worth given = worthOf(*from), done = worthOf(*work), released = worthOf(*release);
      if (!given.isThere() || !given.outcome.isData()) return given;
      if (!done.isThere() || done.outcome.isCanceled()) return done;
      return released.isThere() && !released.outcome.isCanceled() ? done : released;
    };
    tell("promise", number, "uses", *from, "for", *work, "and then", *release);
    noteWanted(number);
    const AnyPromise given = promises_[*from].promise, result = promises_[*work].promise,
                     last = promises_[*release].promise;
    auto belongings = anyBelongings();
    AnyPromise used = given->usingDoP(
        [=, this](Value) {
          hasRun_ = true;
          EXPECT_TRUE(worthOf(*work).isThere()) << "let go of while it was in use";
          uses_[number]--;
          const size_t action = actions_.size();
          actions_.push_back({.promise = *release, .releases = true});
          return last->observeP([=, this] {
            hasRun_ = true;
            actions_[action].isOpen = false;
          });
        },
        [=, this, owned = std::move(belongings)](Value) {
          hasRun_ = true;
          uses_[number]++;
          actInside();
          return result;
        });
    promises_[number].known = promises_[number].promise = used;
  }

  void want() {
    const auto promise = anyPromise();
    if (!promise) return;
    hasRun_ = true;  // transforms that had stalled may run now
    const size_t number = actions_.size();
    actions_.push_back({.promise = *promise});
    tell("action", number, "wants promise", *promise);
    const AnyPromise wanted = promises_[*promise].promise;
    auto belongings = anyBelongings();
    auto action =
        wanted->whenResolvedDo([=, this, owned = std::move(belongings)](const Outcome& outcome) {
          ActionNote& note = actions_[number];
          EXPECT_EQ(++note.calls, 1);
          hasRun_ = true;
          // While the action's owner closes, other callbacks may run first.
          EXPECT_TRUE(note.mayRun || HxCloseSupport::isProcessingCloseNetwork())
              << "a closed action ran";
          EXPECT_EQ(outcome.toText(), worthOf(note.promise).outcome.toText());
          note.isOpen = false;
          actInside();
        });
    if (below(3) == 0) action->setPriority(actions_[number].priority = 1 + below(5));
    actions_[number].action = action;
    noteWanted(*promise);
    const auto owner = below(owners_.size());
    if (below(2) == 0) {
      action->runUntilDone(pool_.get());
    } else if (below(2) == 0) {
      owners_[owner]->actions.push_back(number);
      action->attachTo(owners_[owner].get());
    } else {
      for (size_t i = 0; i < actions_.size(); i++)
        if (const auto* other = actions_[i].action.get();
            other && other == owners_[owner]->slot.get())
          noteClosed(i);
      owners_[owner]->actions.push_back(number);
      action->attachTo(owners_[owner].get(), owners_[owner]->slot);
    }
  }

  void changePriority() {
    if (actions_.empty()) return;
    ActionNote& note = actions_[below(actions_.size())];
    const Ref<LkPromiseAction> action = note.action.lock();
    if (!note.isOpen || !action) return;
    hasRun_ = true;
    note.priority = 1 + below(5);
    tell("an action on", note.promise, "has priority", note.priority);
    action->setPriority(note.priority);
  }

  void noteClosed(size_t action) {
    ActionNote& note = actions_[action];
    if (note.releases || !std::exchange(note.isOpen, false)) return;
    note.mayRun = worthOf(note.promise).isThere();
    tell("action", action, "ends");
  }
  void closeAction() {
    if (actions_.empty()) return;
    const size_t number = below(actions_.size());
    noteClosed(number);
    if (const Ref<LkPromiseAction> action = actions_[number].action.lock()) action->close();
  }
  void endOwner() {
    const size_t number = below(owners_.size());
    end(*std::exchange(owners_[number], make<Owner>()));
  }
  void end(Owner& owner) {
    for (size_t action : owner.actions) noteClosed(action);
    if (!dropsOwners_ || below(2)) owner.close();
  }

  void act() {
    if (usesThings_ && below(12) == 0) return use();
    const auto chance = below(100);
    if (chance < 12) return makeSource();
    if (chance < 30) return map();
    if (chance < 36) return waitFor();
    if (chance < 42) return combine();
    if (chance < 62) return want();
    if (chance < 66) return changePriority();
    if (chance < 71) return closeAction();
    if (chance < 75) return endOwner();
    if (chance < 80) {
      const auto promise = anyPromise();
      if (!promise) return;
      tell("drop promise", *promise);
      promises_[*promise].promise = nullptr;
    } else if (chance < 82) {
      if (held_.empty()) return;
      tell("drop a resolver");
      const auto place = held_.begin() + below(held_.size());
      const auto dropped = std::exchange(*place, nullptr);
      held_.erase(place);
    } else if (!sources_.empty()) {
      const size_t source = below(sources_.size());
      below(5) == 0 ? resolveToPromise(source) : resolve(source, anyOutcome());
    }
  }
  void actInside() {
    if (isOver_ || depth_ >= 3 || below(3)) return;
    ++depth_;
    act();
    --depth_;
  }

  // What must be true whenever nothing is running.

  void check() {
    for (size_t i = 0; i < promises_.size(); i++) {
      const AnyPromise& promise = promises_[i].promise;
      if (!promise || !promise->isResolved()) continue;
      const Worth worth = worthOf(i);
      ASSERT_TRUE(worth.isThere()) << "promise " << i << " has resolved too early";
      ASSERT_EQ(promise->outcome().toText(), worth.outcome.toText()) << "promise " << i;
    }
    for (size_t i = 0; i < actions_.size(); i++) {
      const ActionNote& action = actions_[i];
      ASSERT_FALSE(action.isOpen && worthOf(action.promise).isThere())
          << "action " << i << " on promise " << action.promise << " hasn't run";
    }
    for (size_t i = 0; i < sources_.size(); i++) {
      const SourceNote& source = sources_[i];
      if (source.outcome || source.follows) continue;
      const double wanted = wantedPriority(i);
      // Resolvers notice only later that a target was dropped without being closed.
      if (dropsOwners_ ? source.priority < wanted : source.priority != wanted)
        FAIL() << "source " << i << " is wanted with " << wanted << ", not " << source.priority;
      ASSERT_LT(wanted, source.resolvesAt) << "source " << i << " hasn't resolved";
    }
  }

  void run(uint64_t seed) {
    random_.seed(seed);
    story_.clear();
    isOver_ = false;
    dropsOwners_ = seed % 2;
    pool_ = makeRunUntilDonePool();
    for (int i = 0; i < 4; i++) owners_.push_back(make<Owner>());
    for (int step = 0; step < 80; step++) {
      hasRun_ = false;
      act();
      world.runUntilQuiet();
      check();
      if (HasFatalFailure() || HasNonfatalFailure()) return;
    }
    hasRun_ = isOver_ = true;
    // An owner that waits for what it owns would never be destroyed.
    for (size_t i = 0; i < promises_.size(); i++)
      if (const Ref<LkPromise> promise = promises_[i].known.lock()) {
        noteWanted(i);
        AnyPromise(promise)->runUntilDone(pool_.get());
      }
    for (size_t i = 0; i < sources_.size(); i++) resolve(i, Outcome::canceled());
    pool_ = nullptr;
    owners_.clear();
    for (PromiseNote& promise : promises_) promise.promise = nullptr;
    held_.clear();
    world.runUntilQuiet();
    ASSERT_TRUE(runUntilDoneIsEmpty());
    auto alive = universe.liveObjects();
    alive.erase("LkPromisesRunUntilDonePool");  // created by the first use
    ASSERT_THAT(alive, IsEmpty());
    for (auto& [promise, count] : uses_) ASSERT_EQ(count, 0) << "of promise " << promise;
    uses_.clear();
    promises_.clear();
    actions_.clear();
    sources_.clear();
  }

  std::mt19937_64 random_;
  std::string story_;
  std::deque<SourceNote> sources_;
  std::deque<PromiseNote> promises_;
  std::deque<ActionNote> actions_;
  std::vector<Ref<Owner>> owners_;
  std::vector<Ref<Source>> held_;  // those that aren't kept alive by their promises
  Ref<Closeable> pool_;
  std::map<size_t, int> uses_;  // number of uses in progress, by the promise of the result
  bool usesThings_ = false;
  bool dropsOwners_ = false;  // without closing them
  bool hasRun_ = false;       // a callback has run or an outcome has arrived in this step
  bool isOver_ = false;
  int depth_ = 0;
};

PromiseHistories::SourceNote& PromiseHistories::Source::note() {
  return history_.sources_[number_];
}

TEST_F(PromiseHistories, bringWhatTheyAreWorth) {
  runSeeds(500, story_, [this](uint64_t seed) { run(seed); });
}

TEST_F(PromiseHistories, letGoOfWhatTheyUsed) {
  usesThings_ = true;
  runSeeds(500, story_, [this](uint64_t seed) { run(seed); });
}

}  // namespace

}  // namespace talvo
