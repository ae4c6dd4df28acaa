// Random graphs of all operators. They receive values and errors, grow, and are partly closed. Each
// node has a model of a few lines. The models are evaluated in the order in which they were
// created, which is sufficient for a glitch-free graph. What a node sends, what a behaviour holds,
// and when a node ends must agree with its model.

#include "core/LkCancelErrors.h"
#include "reactive/LkReactive.h"
#include "testing/Seeds.h"
#include "testing/Simulated.h"

namespace talvo {
namespace {

using testing::IsEmpty;

struct NodeHistories : sim::Simulated {
  using Sent = std::optional<Packed>;
  struct Model {
    std::vector<size_t> inputs = {};
    /// Returns what the node sends when its first input with a new value has just sent `given`.
    std::function<Sent(const Packed& given)> react = {};
    Event node = {};
    AnyBehavior behavior = {};  // null for an event
    bool takesErrors = false;   // otherwise it passes errors on
    std::vector<size_t> closes = {};

    Packed now = {};  // the current value of a behaviour
    Sent sent = {};
    bool isDone = false, isClosed = false;
    bool mayEndItself = false;  // while a value spreads; which nodes notice depends on the order
    std::vector<std::string> said = {}, heard = {};  // by the model and by the node
  };

  uint64_t below(uint64_t end) { return random_() % end; }
  size_t any() {
    for (;;)
      if (const size_t i = below(models_.size()); !models_[i].isDone) return i;
  }
  size_t anyBehavior() {
    for (;;)
      if (const size_t i = any(); models_[i].behavior) return i;
  }
  Event node(size_t i) { return models_[i].node; }
  AnyBehavior behavior(size_t i) { return models_[i].behavior; }
  const Packed& now(size_t i) { return models_[i].now; }

  /// The functions that the operators apply, one for each kind.
  static Reaction apply(uint64_t kind, const Value& value) {
    const double x = numberOf(value);
    const bool isOdd = std::fmod(x, 2) == 1;
    if (kind == 0) return isOdd ? Reaction(LkReactive::SKIP) : Reaction(x);
    if (kind == 1) return LkReactive::SAME;
    if (kind == 2) return x == 9 ? Reaction(LkReactive::DONE) : Reaction(x);
    if (kind == 3 && isOdd) throw Error("odd");
    if (kind == 4) return Values{x, isOdd};
    if (kind == 5) return Outcome::error("refused");
    if (kind == 6 && isOdd) LkCancelErrors::throwCancelError();
    return std::fmod(x + 1, 10);
  }
  static double numberOf(const Value& value) { return value.isNumber() ? value.number() : 3; }
  static double sum(Value x, Value y) { return numberOf(x) + numberOf(y); }
  static Outcome swapped(const Outcome& outcome) {
    return outcome.isError() ? Outcome::data(outcome[0]) : Outcome::error("data");
  }

  // How values and ends spread through the models.

  void send(size_t i, const Packed& value) {
    Model& model = models_[i];
    const bool isNew = !model.behavior || value != model.now;
    model.now = value;  // also for a variable that has ended
    if (model.isDone || !isNew) return;
    model.sent = value;
    model.said.push_back(value.toText());
  }
  void input(size_t source, const Packed& value) {
    for (Model& model : models_) model.sent.reset();
    send(source, value);
    for (size_t i = 0; i < models_.size(); i++) {
      Model& model = models_[i];
      auto first = std::ranges::find_if(model.inputs, [&](size_t j) { return !!models_[j].sent; });
      if (model.isDone || first == model.inputs.end()) continue;
      const Packed given = *models_[*first].sent;
      try {
        const Sent result =
            given.isError() && !model.takesErrors ? Sent(given) : model.react(given);
        if (result) send(i, *result);
      } catch (...) {
        send(i, Packed::error(currentErrorMessage()));
      }
    }
    for (size_t i : std::exchange(ending_, {})) end(i);
    closeWhatIsToClose();
  }
  void end(size_t i) {
    if (std::exchange(models_[i].isDone, true)) return;
    models_[i].said.push_back("end");
    if (!models_[i].behavior) closing_.push_back(i);
    for (size_t next = i + 1; next < models_.size(); next++) {
      const auto& inputs = models_[next].inputs;
      if (std::ranges::count(inputs, i) > 0 &&
          std::ranges::all_of(inputs, [&](size_t j) { return models_[j].isDone; }))
        end(next);
    }
  }
  void closeWhatIsToClose() {
    while (!closing_.empty()) {
      const size_t i = closing_.back();
      closing_.pop_back();
      if (std::exchange(models_[i].isClosed, true)) continue;
      closing_.insert(closing_.end(), models_[i].closes.begin(), models_[i].closes.end());
      end(i);
    }
  }

  // Operators and their models.

  static Sent pass(const Packed& given) { return given; }
  static Sent noErrors(const Packed& given) { return given.isError() ? Sent() : Sent(given); }
  static Sent swap(const Packed& given) {
    return given.isError() ? Packed(given.message()) : Packed::error("data");
  }
  Sent map(size_t self, const std::function<Reaction(const Value&)>& f, const Packed& given) {
    const Reaction reaction = f(given.first());
    if (reaction.kind == Reaction::Kind::same) return given;
    if (reaction.kind == Reaction::Kind::done) end(self);
    return reaction.kind == Reaction::Kind::value ? Sent(reaction.value) : std::nullopt;
  }

  void growAnEvent() {
    const size_t self = models_.size(), a = any(), b = any(), c = any();
    const uint64_t kind = below(8);
    auto f = [kind](const Value& value) { return apply(kind, value); };
    auto mapped = [=, this](const Packed& given) { return map(self, f, given); };
    auto filtered = [=](const Packed& given) -> Sent {
      const Reaction reaction = f(given.first());
      return reaction.kind == Reaction::Kind::value && reaction.value.first().isTrue()
                 ? Sent(given)
                 : std::nullopt;
    };
    switch (below(14)) {
      case 0:
        add({.inputs = {a}, .react = mapped, .node = node(a)->mapE(f)});
        models_.back().mayEndItself |= kind == 2;
        return;
      case 1:
        if (kind == 2) return;
        return add(
            {.inputs = {a}, .react = mapped, .node = node(a)->closingMapE(f), .closes = {a}});
      case 2:
        return add({.inputs = {a}, .react = filtered, .node = node(a)->filterE(f)});
      case 3:
        return add({.inputs = {a},
                    .react = noErrors,
                    .node = node(a)->skipErrorsE(),
                    .takesErrors = true});
      case 4:
        return add(
            {.inputs = {a}, .react = swap, .node = node(a)->rawMapE(swapped), .takesErrors = true});
      case 5:
        return add({.inputs = {a}, .react = pass, .node = node(a)->relayE()});
      case 6:
        return add({.inputs = {a},
                    .react =
                        [](auto&) {
                          return Packed{1, 2};
                        },
                    .node = node(a)->constantE({1, 2})});
      case 7: {
        const double count = 1 + below(4);
        return add({.inputs = {a},
                    .react =
                        [=, this, left = count](auto& given) mutable {
                          if (--left == 0) ending_.push_back(self);
                          return given;
                        },
                    .node = node(a)->takeE(count),
                    .takesErrors = true});
      }
      case 8:
        return add({.inputs = {a},
                    .react =
                        [=, this](auto& given) {
                          if (given.isError()) ending_.push_back(self);
                          return given;
                        },
                    .node = node(a)->endAfterErrorE(),
                    .takesErrors = true});
      case 9:
        return add({.inputs = {a},
                    .react = [x = 0.0](auto& given) mutable { return x = sum(x, given.first()); },
                    .node = node(a)->accumulateE(sum, 0)});
      case 10:
        return add({.inputs = {a, b}, .react = pass, .node = node(a)->mergeE(node(b))});
      case 11:
        return add({.inputs = {a, b, c},
                    .react = [](auto&) { return Packed(true); },
                    .node = LkReactive::anyE({node(a), node(b), node(c)}),
                    .takesErrors = true});
      case 12:
        return add({.inputs = {a}, .react = pass, .node = node(a)->onDataE([](Value) {})});
      default: {
        if (models_[b].mayEndItself || models_[c].mayEndItself) return;
        auto chosen = [=](const Value& x) { return numberOf(x) < 5 ? b : c; };
        auto react = [=, this](const Packed& given) -> Sent {
          std::vector<size_t>& inputs = models_[self].inputs;
          if (!models_[a].sent) return given;
          inputs = {a};
          if (given.isError()) return given;
          const size_t inner = chosen(given.first());
          if (models_[inner].isDone) return Packed::error("Expected to receive event node");
          inputs.push_back(inner);
          return models_[inner].sent;
        };
        auto follow = [=, this](Value x) { return node(chosen(x))->relayE(); };
        return add({.inputs = {a},
                    .react = react,
                    .node = node(a)->mapSwitchE(follow),
                    .takesErrors = true});
      }
    }
  }

  void growABehavior() {
    const size_t self = models_.size(), event = any();
    const size_t a = anyBehavior(), b = anyBehavior(), c = anyBehavior();
    const uint64_t kind = below(8);
    auto f = [kind](const Value& value) { return apply(kind, value); };
    auto mapped = [=, this](const Packed& given) { return map(self, f, given); };
    auto add = [this](AnyBehavior behavior, Model model) {
      model.node = model.behavior = behavior;
      this->add(std::move(model));
    };
    switch (below(13)) {
      case 0:
        return add(node(event)->holdB(5), {.inputs = {event}, .react = pass});
      case 1:
        return add(node(event)->closingHoldB(5),
                   {.inputs = {event}, .react = pass, .closes = {event}});
      case 2:
        return add(node(event)->accumulateB(sum, 0),
                   {.inputs = {event},
                    .react = [x = 0.0](auto& given) mutable { return x = sum(x, given.first()); }});
      case 3:
        add(behavior(a)->mapB(f), {.inputs = {a}, .react = mapped});
        models_.back().mayEndItself |= kind == 2;
        return;
      case 4:
        if (kind == 2) return;
        return add(behavior(a)->closingMapB(f), {.inputs = {a}, .react = mapped, .closes = {a}});
      case 5:
        return add(behavior(a)->skipErrorsB(5),
                   {.inputs = {a}, .react = noErrors, .takesErrors = true});
      case 6:
        return add(behavior(a)->rawMapB(swapped),
                   {.inputs = {a}, .react = swap, .takesErrors = true});
      case 7:
        return add(behavior(a)->relayB(), {.inputs = {a}, .react = pass});
      case 8:
        return add(behavior(a)->toBooleanB(),
                   {.inputs = {a}, .react = [](auto& x) { return x.first().isTrue(); }});
      case 9:
        return add(LkReactive::argTupleB({behavior(a), 7, behavior(b)}),
                   {.inputs = {a, b},
                    .react = [=, this](auto&) -> Sent {
                      if (now(a).isError()) return now(a);
                      if (now(b).isError()) return now(b);
                      Values tuple{now(a).first(), 7};
                      tuple.append(now(b).values());
                      return tuple;
                    },
                    .takesErrors = true});
      case 10:
        return add(LkReactive::callB(sum, {behavior(a), behavior(b)}),
                   {.inputs = {a, b},
                    .react = [=, this](auto&) { return sum(now(a).first(), now(b).first()); },
                    .takesErrors = true});
      default: {
        auto chosen = [=](const Value& x) { return numberOf(x) < 5 ? b : c; };
        auto react = [=, this](const Packed& given) -> Sent {
          std::vector<size_t>& inputs = models_[self].inputs;
          if (!models_[a].sent) return given;
          inputs = {a};
          if (given.isError()) return given;
          inputs.push_back(chosen(given.first()));
          return now(inputs.back());
        };
        Model model{.inputs = {a}, .react = react, .takesErrors = true};
        if (!now(a).isError()) model.inputs.push_back(chosen(now(a).first()));
        auto follow = [=, this](Value x) { return behavior(chosen(x))->relayB(); };
        return add(below(2) ? behavior(a)->mapSwitchB(follow)
                            : LkReactive::dataCallB(follow, {behavior(a)}),
                   std::move(model));
      }
    }
  }

  template <class... T>
  void tell(const T&... words) {
    ((story_ += Value(words).toText() + " "), ...);
    story_ += "\n";
  }

  void add(Model model) {
    const size_t i = models_.size();
    tell("node", i, "is", model.node->className(), "of");
    for (size_t input : model.inputs) tell("   ", input);
    if (model.behavior) model.now = model.behavior->packedNow();
    model.isDone = model.node->isDone();
    for (size_t input : model.inputs) model.mayEndItself |= models_[input].mayEndItself;
    models_.push_back(std::move(model));
    std::vector<std::string>& heard = models_.back().heard;
    if (models_.back().isDone) return;
    models_[i]
        .node->onDataE([&](Args values) { heard.push_back(Packed(values).toText()); })
        ->onErrorE([&](std::string message) { heard.push_back(Packed::error(message).toText()); })
        ->onDoneE([&] { heard.push_back("end"); });
  }
  void grow() {
    try {
      below(2) ? growAnEvent() : growABehavior();
    } catch (...) {  // the first call has thrown
      EXPECT_THAT(currentErrorMessage(), testing::AnyOf("odd", "canceled"));
    }
  }

  void step() {
    const auto chance = below(10);
    if (chance < 3) return grow();
    const size_t source = below(kSources);
    const Packed value = below(8) ? Packed(below(10)) : Packed::error("posted");
    tell("give", source, value.toText());
    if (chance == 9 && below(4) == 0) {
      const size_t i = any();
      tell("close", i);
      models_[i].node->close();
      closing_.push_back(i);
      closeWhatIsToClose();
    } else if (source % 2) {
      input(source, value);
      static_cast<VariableNode&>(*models_[source].behavior).set(value);
    } else {
      input(source, value);
      static_cast<SourceNode&>(*models_[source].node).post(value);
    }
  }

  void run(uint64_t seed) {
    random_.seed(seed);
    story_.clear();
    for (size_t i = 0; i < kSources; i++) {
      if (i % 2) {
        const VariableBehavior variable = LkReactive::variableB(i);
        add({.node = variable, .behavior = variable});
      } else {
        add({.node = LkReactive::sourceE()});
      }
      if (i < 2) {  // keep a few nodes
        models_[i].node->bounceClosure();
        models_[i].isClosed = true;
      }
    }
    for (int steps = 0; steps < 100; steps++) {
      step();
      if (below(10) == 0) universe.runHousekeeping();
      for (size_t i = 0; i < models_.size(); i++) {
        const Model& model = models_[i];
        ASSERT_EQ(model.heard, model.said) << "node " << i << ", " << model.node->toText();
        ASSERT_EQ(model.node->isDone(), model.isDone);
        if (model.behavior) ASSERT_EQ(model.behavior->packedNow(), model.now);
      }
    }
    models_.clear();
    universe.runHousekeeping();
    ASSERT_THAT(universe.liveObjects(), IsEmpty());
  }

  static constexpr size_t kSources = 6;
  std::mt19937_64 random_;
  std::deque<Model> models_;
  std::vector<size_t> ending_, closing_;
  std::string story_;
};

TEST_F(NodeHistories, sendAndHoldWhatTheirModelsSay) {
  runSeeds(300, story_, [this](uint64_t seed) { run(seed); });
}

}  // namespace
}  // namespace talvo
