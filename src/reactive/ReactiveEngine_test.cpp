#include "reactive/ReactiveEngine.h"

#include "platform/sim/Simulated.h"

namespace talvo {
namespace {

using testing::IsEmpty;

/// Random graphs of behaviours over a few variables. Beside each node stands the formula that it
/// should always equal.
struct RandomGraph : sim::Simulated {
  struct Entry {
    Behavior node;
    std::function<double()> formula;
  };

  /// A function of several inputs must never be called with some of them new and some old.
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
      case 3: {  // follows one of two others, or a node made for the occasion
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
  for (uint64_t seed = 1; seed <= 300; seed++) {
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
      if (random() % 4 == 0) universe.keepHouse();
    }
    entries.clear();
    variables.clear();
    universe.keepHouse();
    ASSERT_THAT(universe.liveObjects(), IsEmpty()) << "seed " << seed;
  }
  EXPECT_GT(sent, 50'000u);
  EXPECT_THAT(device.printed(), IsEmpty());
}

/// Every operator, with callbacks that post, close, drop and make nodes in the middle of it all.
struct Chaos : sim::Simulated {
  template <class T>
  T any(std::vector<T>& nodes) {
    return nodes[random() % nodes.size()];
  }
  Behavior value() { return random() % 3 ? any(behaviors) : LkReactive::constantB(number()); }
  double number() { return random() % 10; }

  Reaction callback() {
    if (++calls % 5 == 0) act();
    switch (random() % 12) {
      case 0:
        throw Error("chaos");
      case 1:
        return LkReactive::SKIP;
      case 2:
        return LkReactive::SAME;
      case 3:
        return random() % 4 ? LkReactive::SAME : LkReactive::DONE;
      case 4:
        return Outcome::error("expected");
      case 5:
        return Values{number(), any(behaviors)};
      default:
        return number();
    }
  }

  Event makeEvent() {
    Event node = any(events);
    auto f = [this](Value) { return callback(); };
    switch (random() % 16) {
      case 0: return node->mapE(f);
      case 1: return node->filterE(f);
      case 2: return node->rawMapE([this](const Outcome&) { return callback(); });
      case 3: return node->skipErrorsE();
      case 4: return node->relayE(random() % 2);
      case 5: return node->onDataE(f);
      case 6: return node->onErrorE(f);
      case 7: return node->onDoneE([this] { callback(); });
      case 8: return node->constantE({node, 1});
      case 9: return node->takeE(1 + number());
      case 10: return node->endAfterErrorE();
      case 11: return node->accumulateE([this](Value, Value) { return callback(); }, node);
      case 12: return node->mergeE(any(events));
      case 13: return LkReactive::anyE({node, any(events), any(events)});
      case 14: return node->closingMapE([node](Value) { return node; });
      default:
        return node->mapSwitchE([this](Value) { return random() % 3 ? any(events) : makeEvent(); });
    }
  }

  Behavior makeBehavior() {
    Behavior node = any(behaviors);
    auto f = [this](Value) { return callback(); };
    switch (random() % 13) {
      case 0: return node->mapB(f);
      case 1: return node->filterB(f, 1);
      case 2: return node->skipErrorsB(node);
      case 3: return any(events)->closingHoldB(node);
      case 4: return node->relayB(random() % 2);
      case 5: return node->onDataB(f);
      case 6: return any(events)->accumulateB([this](Value, Value) { return callback(); }, 0);
      case 7: return node->mapSwitchB([this](Value) { return value()->relayB(random() % 2); });
      case 8: return node->zipMapSwitchB([node](Value) { return node->relayB(); });
      case 9: return LkReactive::argTupleB({node, value(), 3, value()}, random() % 4 == 0);
      case 10: return LkReactive::callB([this](Value, Value) { return callback(); }, {node, value()});
      case 11:
        return LkReactive::dataCallB([this](Value x) { return Values{x, makeBehavior()}; }, {node});
      default: return LkReactive::tableB({{"a", node->toBooleanB()}, {"b", Table{{"c", value()->toBooleanB()}}}});
    }
  }

  void act() {
    if (++depth < 4) {
      try {
        switch (random() % 24) {
          case 0: any(sources)->postError("posted"); break;
          case 1: any(variables)->set(any(behaviors)); break;
          case 2: any(events)->close(); break;
          case 3: any(behaviors)->close(); break;
          case 4: any(events)->addCloseTarget(any(behaviors).get(), true); break;
          case 5: any(events)->runUntilDone(); break;
          case 6: case 7: replace(events) = makeEvent(); break;
          case 8: case 9: replace(behaviors) = makeBehavior(); break;
          case 10: replace(events) = replace(sources) = LkReactive::sourceE(); break;
          case 11: replace(behaviors) = replace(variables) = LkReactive::variableB(number()); break;
          case 12: case 13: case 14: case 15: any(variables)->set(number()); break;
          default: any(sources)->post({number(), any(behaviors)});
        }
      } catch (const Error&) {
        // The callbacks throw, and some of what is closed can't be linked any more.
      }
    }
    --depth;
  }
  template <class T>
  T& replace(std::vector<T>& nodes) {
    return nodes[random() % nodes.size()];
  }

  std::mt19937_64 random;
  std::vector<Event> events;
  std::vector<Behavior> behaviors;
  std::vector<SourceEvent> sources;
  std::vector<VariableBehavior> variables;
  int calls = 0, depth = 0;
};

TEST_F(Chaos, leavesNothingBehind) {
  for (uint64_t seed = 1; seed <= 300; seed++) {
    random.seed(seed);
    for (int i = 0; i < 10; i++) {
      sources.push_back(LkReactive::sourceE());
      variables.push_back(LkReactive::variableB(i));
      events.push_back(sources.back());
      behaviors.push_back(variables.back());
    }
    for (int step = 0; step < 1000; step++) {
      act();
      if (random() % 20 == 0) universe.keepHouse();
    }
    // The engine still works, whatever happened.
    double last = 0;
    SourceEvent source = LkReactive::sourceE();
    source->onDataE([&](double x) { last = x; });
    source->post(seed);
    ASSERT_EQ(last, seed);

    source = nullptr;
    events.clear();
    behaviors.clear();
    sources.clear();
    variables.clear();
    universe.state<ReactiveEngine>().letGo();
    universe.keepHouse();
    ASSERT_THAT(universe.liveObjects(), IsEmpty()) << "seed " << seed;
  }
  EXPECT_GT(calls, 10'000);
}

}  // namespace
}  // namespace talvo
