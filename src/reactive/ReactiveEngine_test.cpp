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

}  // namespace
}  // namespace talvo
