#include "reactive/ReactiveEngine.h"

#include "testing/Seeds.h"
#include "testing/Simulated.h"

namespace talvo {
namespace {

using testing::IsEmpty;

/// Random graphs of behaviours that depend on a few variables. For each node, the test knows the
/// formula that it must always agree with.
struct RandomGraph : sim::Simulated {
  struct Entry {
    AnyBehavior node;
    std::function<double()> formula;
  };

  /// Checks that a function with several inputs is never called with some new and some old values.
  void checkInputs(Args values, const std::vector<size_t>& inputs) {
    for (size_t i = 0; i < inputs.size(); i++)
      if (values[i] != entries[inputs[i]].formula()) ++glitches;
  }

  void add(std::mt19937_64& random) {
    auto any = [&] { return random() % entries.size(); };
    const double number = random() % 10;
    switch (random() % 5) {
      case 0: {
        const size_t input = any();
        entries.push_back({entries[input].node->mapB([=](double x) { return x + number; }),
                           [=, this] { return entries[input].formula() + number; }});
        return;
      }
      case 1:
      case 2: {
        std::vector<size_t> inputs(1 + random() % 4);
        Values nodes;
        for (size_t& input : inputs) nodes.push(entries[input = any()].node);
        auto sum = [inputs, this](Args values) {
          checkInputs(values, inputs);
          double result = 0;
          for (const Value& value : values) result += value.number();
          return std::fmod(result, 1000);
        };
        entries.push_back(
            {random() % 2 ? LkReactive::callB(sum, nodes) : LkReactive::argTupleB(nodes)->mapB(sum),
             [inputs, this] {
               double result = 0;
               for (size_t input : inputs) result += entries[input].formula();
               return std::fmod(result, 1000);
             }});
        return;
      }
      case 3: {  // follows one of two other nodes, or a node that is created for this purpose
        const size_t outer = any(), one = any(), two = any();
        auto choose = [=, this](double x) {
          return std::fmod(x, 2) == 0 ? entries[one].node->relayB()
                                      : entries[two].node->mapB([x](double y) { return x - y; });
        };
        entries.push_back({entries[outer].node->mapSwitchB(choose), [=, this] {
                             const double x = entries[outer].formula();
                             return std::fmod(x, 2) == 0 ? entries[one].formula()
                                                         : x - entries[two].formula();
                           }});
        return;
      }
      case 4: {
        const size_t one = any(), two = any();
        auto choose = [=, this](double x, double y) -> Value {
          if (x > y) return x;
          return entries[two].node->mapB([x](double y) { return x + y; });
        };
        entries.push_back(
            {LkReactive::dataCallB(choose, {entries[one].node, entries[two].node}), [=, this] {
               const double x = entries[one].formula(), y = entries[two].formula();
               return x > y ? x : x + y;
             }});
        return;
      }
    }
  }

  std::deque<Entry> entries;
  std::vector<VariableBehavior> variables;
  int glitches = 0;
};

TEST_F(RandomGraph, everyNodeEqualsItsFormulaAndSendsOnceAtMost) {
  size_t sent = 0;
  for (uint64_t seed : seeds(300)) {
    std::mt19937_64 random(seed);
    for (int i = 0; i < 3; i++) {
      variables.push_back(LkReactive::variableB(i));
      entries.push_back({variables.back(),
                         [variable = variables.back()] { return variable->valueNow().number(); }});
    }
    std::vector<int> sends(40);
    while (entries.size() < sends.size()) {
      add(random);
      entries.back().node->onDataE([&, i = entries.size() - 1](double x) {
        ++sends[i];
        if (x != entries[i].formula()) ++glitches;
      });
    }
    for (int input = 0; input < 20; input++) {
      std::ranges::fill(sends, 0);
      variables[random() % 3]->set(random() % 10);
      for (size_t i = 0; i < entries.size(); i++) {
        ASSERT_EQ(entries[i].node->valueNow(), entries[i].formula())
            << "seed " << seed << ", input " << input << ", node " << i << " "
            << entries[i].node->toText();
        ASSERT_LE(sends[i], 1);
        sent += sends[i];
      }
      ASSERT_EQ(glitches, 0) << "seed " << seed << ", input " << input;
      if (random() % 4 == 0) universe.runHousekeeping();
    }
    entries.clear();
    variables.clear();
    universe.runHousekeeping();
    ASSERT_THAT(universe.liveObjects(), IsEmpty()) << "seed " << seed;
  }
  EXPECT_GT(sent, 50 * seeds(300).size());
  EXPECT_THAT(device.printed(), IsEmpty());
}

/// Random graphs of all operators, whose callbacks post, close, drop and create nodes while values
/// are being sent.
struct Chaos : sim::Simulated {
  template <class T>
  T& any(std::vector<T>& nodes) {
    return nodes[random() % nodes.size()];
  }
  template <class T>
  T anyOf(std::initializer_list<std::function<T()>> makers) {
    return (makers.begin() + random() % makers.size())->operator()();
  }
  /// An object in values and callbacks that performs random actions when it is destroyed.
  struct LastWord final : Object {
    explicit LastWord(Chaos& owner) : chaos(owner) {}
    ~LastWord() override {
      if (!chaos.isOver) chaos.act();
    }
    std::string_view className() const noexcept override { return "LastWord"; }
    Chaos& chaos;
  };
  Ref<LastWord> lastWord() { return random() % 4 ? nullptr : make<LastWord>(*this); }

  AnyBehavior value() { return random() % 3 ? any(behaviors) : LkReactive::constantB(number()); }
  double number() { return random() % 10; }

  /// Returns a table that contains nodes: a new one, or one that is already in use.
  Value anyTable() {
    for (int tries = 0; tries < 5; tries++)
      if (Value held = any(behaviors)->valueNow(); held.isTable() && random() % 2) return held;
    return Table{{"node", any(behaviors)},
                 {"list", Table::list({any(events), value()->valueNow()})}};
  }

  Reaction callback() {
    if (++calls % 5 == 0) act();
    if (random() % 3) return number();
    if (random() % 4 == 0) return lastWord();
    if (random() % 10 == 0) return LkReactive::DONE;
    return anyOf<Reaction>({[]() -> Reaction { throw Error("chaos"); },
                            [] { return LkReactive::SKIP; }, [] { return LkReactive::SAME; },
                            [] { return Outcome::error("expected"); },
                            [&] {
                              return Values{number(), any(behaviors)};
                            }});
  }

  Event makeEvent() {
    const Event node = any(events);
    auto f = [this, last = lastWord()](Value) { return callback(); };
    auto withState = [this, last = lastWord()](Value, Value) { return callback(); };
    auto choose = [this](Value) { return random() % 3 ? any(events) : makeEvent(); };
    return anyOf<Event>({
        [&] { return node->mapE(f); },
        [&] { return node->closingMapE([node](Value) { return node; }); },
        [&] { return node->filterE(f); },
        [&] { return node->skipErrorsE(); },
        [&] { return node->rawMapE([this](const Outcome&) { return callback(); }); },
        [&] { return node->relayE(random() % 2); },
        [&] { return node->onDataE(f); },
        [&] { return node->onErrorE(f); },
        [&] { return node->onDoneE([this] { callback(); }); },
        [&] {
          return node->constantE({node, 1});
        },
        [&] { return node->takeE(1 + number()); },
        [&] { return node->endAfterErrorE(); },
        [&] { return node->accumulateE(withState, node); },
        [&] { return node->mergeE(any(events)); },
        [&] {
          return LkReactive::anyE({node, any(events), any(events)});
        },
        [&] { return node->mapSwitchE(choose); },
    });
  }

  AnyBehavior makeBehavior() {
    const Behavior node = any(behaviors);
    auto f = [this, last = lastWord()](Value) { return callback(); };
    auto withState = [this, last = lastWord()](Value, Value) { return callback(); };
    auto choose = [this](Value) { return value()->relayB(random() % 2); };
    auto give = [this](Value x) { return Values{x, makeBehavior()}; };
    return anyOf<AnyBehavior>({
        [&] { return node->mapB(f); },
        [&] { return node->filterB(f, 1); },
        [&] { return node->skipErrorsB(node); },
        [&] { return node->relayB(random() % 2); },
        [&] { return node->onDataB(f); },
        [&] { return any(events)->closingHoldB(node); },
        [&] { return any(events)->accumulateB(withState, 0); },
        [&] { return node->mapSwitchB(choose); },
        [&] { return node->zipMapSwitchB([node](Value) { return node->relayB(); }); },
        [&] {
          return LkReactive::argTupleB({node, value(), 3, value()}, random() % 4 == 0);
        },
        [&] {
          return LkReactive::callB(withState, {node, value()});
        },
        [&] { return LkReactive::dataCallB(give, {node}); },
        [&] {
          return LkReactive::tableB({{"a", Table{{"b", node->toBooleanB()}}}});
        },
    });
  }

  void act() {
    if (++depth < 4) {
      try {
        const auto chance = random() % 24;
        if (chance < 8) any(sources)->post({number(), any(behaviors), lastWord()});
        if (chance >= 8 && chance < 12)
          any(variables)->set(random() % 2 ? Value(number()) : lastWord());
        if (chance >= 12 && chance < 14) any(events) = makeEvent();
        if (chance >= 14 && chance < 16) any(behaviors) = makeBehavior();
        if (chance == 16) any(sources)->postError("posted");
        if (chance == 17) any(variables)->set(random() % 2 ? Value(any(behaviors)) : anyTable());
        if (chance == 18) any(events)->close();
        if (chance == 19) any(behaviors)->close();
        if (chance == 20) any(events)->addCloseAction([this, last = lastWord()] { act(); });
        if (chance == 20) any(events)->addCloseTarget(any(behaviors).get(), true);
        if (chance == 21) any(events)->runUntilDone();
        if (chance == 22) any(events) = any(sources) = LkReactive::sourceE();
        if (chance == 23) any(behaviors) = any(variables) = LkReactive::variableB(number());
      } catch (const Error&) {
        // Callbacks may throw, and closed nodes can't be linked any more.
      }
    }
    --depth;
  }

  std::mt19937_64 random;
  std::vector<Event> events;
  std::vector<AnyBehavior> behaviors;
  std::vector<SourceEvent> sources;
  std::vector<VariableBehavior> variables;
  size_t calls = 0;
  int depth = 0;
  bool isOver = false;
};

TEST_F(Chaos, leavesNothingBehind) {
  for (uint64_t seed : seeds(300)) {
    random.seed(seed);
    isOver = false;
    for (int i = 0; i < 10; i++) {
      sources.push_back(LkReactive::sourceE());
      variables.push_back(LkReactive::variableB(i));
      events.push_back(sources.back());
      behaviors.push_back(variables.back());
    }
    for (int step = 0; step < 1000; step++) {
      act();
      if (random() % 20 == 0) universe.runHousekeeping();
    }
    // The engine must still work.
    double last = 0;
    SourceEvent source = LkReactive::sourceE();
    source->onDataE([&](double x) { last = x; });
    source->post(seed);
    ASSERT_EQ(last, seed);

    isOver = true;
    source = nullptr;
    events.clear();
    behaviors.clear();
    sources.clear();
    variables.clear();
    universe.state<ReactiveEngine>().releaseObjects();
    universe.runHousekeeping();
    ASSERT_THAT(universe.liveObjects(), IsEmpty()) << "seed " << seed;
  }
  EXPECT_GT(calls, 10 * seeds(300).size());
}

}  // namespace
}  // namespace talvo
