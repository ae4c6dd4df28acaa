#include "reactive/LkReactive.h"

#include "core/HxUnknown.h"
#include "core/LkCancelErrors.h"
#include "testing/Simulated.h"

namespace talvo {
namespace {

using LkReactive::argTupleB;
using LkReactive::constantB;
using LkReactive::DONE;
using LkReactive::SAME;
using LkReactive::SKIP;
using LkReactive::sourceE;
using LkReactive::variableB;
using testing::AllOf;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::IsFalse;
using testing::IsTrue;
using testing::SizeIs;
using testing::ThrowsMessage;

/// Records what a node sends: one text for each value, each error and the end.
class Record {
 public:
  explicit Record(const Event& node) {
    node->rawMapE([this](const Outcome& outcome) {
          sent.push_back(outcome.isError() ? "error " + outcome.message()
                                           : textOf(outcome.values()));
        })
        ->onDoneE([this] { sent.push_back("end"); });
  }
  static std::string textOf(Args values) {
    std::string text;
    for (const Value& value : values) text += (text.empty() ? "" : ", ") + value.toText();
    return text;
  }
  std::vector<std::string> sent;
};

MATCHER_P(Reads, text, "") {
  const std::string now = Record::textOf(arg->valuesNow());
  *result_listener << "reads " << now;
  return now == text;
}

struct Reactive : sim::Simulated {
  static bool isOdd(double x) { return std::fmod(x, 2) == 1; }
  void post(const SourceEvent& source, std::initializer_list<Value> values) {
    for (const Value& value : values) source->post(value);
  }
};

// Events and behaviours.

TEST_F(Reactive, sinkSeesWhatIsPostedInOrder) {
  SourceEvent source = sourceE();
  Record all(source);
  Record large(
      source->mapE([](double x) { return x * x; })->filterE([](double x) { return x > 10; }));
  post(source, {1, 2, 3, 4, 5});
  source->close();
  EXPECT_THAT(all.sent, ElementsAre("1", "2", "3", "4", "5", "end"));
  EXPECT_THAT(large.sent, ElementsAre("16", "25", "end"));
}

TEST_F(Reactive, behaviourSendsOnlyChanges) {
  VariableBehavior variable = variableB(0);
  Record changes(variable);
  for (double x : {1, 2, 2, 3}) variable->set(x);
  variable->set({3, 4});
  variable->set({3, 4});
  variable->setError("lost");
  variable->setError("lost");
  variable->set();
  variable->set(Value());
  EXPECT_THAT(changes.sent, ElementsAre("1", "2", "3", "3, 4", "error lost", "", "nil"));
}

TEST_F(Reactive, variableMayBeSetByTheObjectThatItHeld) {
  const VariableBehavior variable = variableB();
  struct Held final : Object {
    explicit Held(VariableBehavior holder) : variable(holder.get()) {}
    ~Held() override { variable->set("gone"); }
    std::string_view className() const noexcept override { return "Held"; }
    VariableNode* const variable;
  };
  Record record(variable);
  variable->set(make<Held>(variable));
  variable->set("next");
  EXPECT_THAT(record.sent, ElementsAre("Held", "next", "gone"));
  EXPECT_EQ(variable->valueNow(), "gone");
}

TEST_F(Reactive, holdKeepsTheLastValue) {
  SourceEvent source = sourceE();
  Behavior held = source->holdB("foo");
  Record changes(held);
  EXPECT_THAT(held, Reads("foo"));
  source->post("baz");
  EXPECT_THAT(held, Reads("baz"));
  source->post({1, 2, 3});
  EXPECT_THAT(held, Reads("1, 2, 3"));
  post(source, {"fraggle", "fraggle", "frizz", "fraggle"});
  source->close();
  EXPECT_THAT(held, Reads("fraggle"));
  EXPECT_TRUE(held->isDone());
  EXPECT_THAT(changes.sent, ElementsAre("baz", "1, 2, 3", "fraggle", "frizz", "fraggle", "end"));
  EXPECT_THAT(source->holdB("late"),
              AllOf(Reads("late"), testing::Property(&AnyBehavior::get,
                                                     testing::Property(&Node::isDone, IsTrue()))));
}

TEST_F(Reactive, whatIsMadeDuringAPropagationTakesPartInIt) {
  SourceEvent source = sourceE();
  double total = 0;
  source->onDataE([&](Value) {
    source->mapE([](double x) { return x * x; })->onDataE([&](double x) { total += x; });
  });
  source->post(4);
  EXPECT_EQ(total, 16);
  Record late(source);
  EXPECT_THAT(late.sent, IsEmpty());
  source->post(5);
  EXPECT_EQ(total, 66);
  source->close();
}

TEST_F(Reactive, inputsFromCallbacksWaitForTheirTurn) {
  SourceEvent source = sourceE();
  VariableBehavior variable = variableB(0);
  std::vector<std::string> log;
  source->onDataE([&](double x) {
    log.push_back("first " + Value(x).toText());
    if (x != 1) return;
    source->post(2);
    variable->set(7);
    source->close();
    log.push_back("reads " + variable->valueNow().toText());
  });
  source->onDataE([&](double x) { log.push_back("second " + Value(x).toText()); });
  variable->onDataE([&](double x) { log.push_back("variable " + Value(x).toText()); });
  source->onDoneE([&] { log.push_back("end"); });
  source->post(1);
  EXPECT_THAT(log, ElementsAre("first 1", "reads 7", "second 1", "first 2", "second 2",
                               "variable 7", "end"));
  variable->close();
}

TEST_F(Reactive, isEventNodeUntilClosed) {
  VariableBehavior variable = variableB(0);
  SourceEvent source = sourceE();
  EXPECT_TRUE(LkReactive::isEventNode(variable) && LkReactive::isBehavior(variable));
  EXPECT_TRUE(LkReactive::isEventNode(source) && !LkReactive::isBehavior(source));
  EXPECT_FALSE(LkReactive::isEventNode("text"));
  variable->close();
  EXPECT_FALSE(LkReactive::isEventNode(variable));
  EXPECT_TRUE(variable->isDone());
  variable->set(3);
  EXPECT_THAT(variable, Reads("3"));
}

TEST_F(Reactive, closingRunsCloseActionsOnceDownTheGraph) {
  SourceEvent source = sourceE();
  int closed = 0;
  Event squares = source->mapE([](double x) { return x * x; });
  source->addCloseAction([&] { ++closed; });
  squares->addCloseAction([&closed, squares] { ++closed; });  // refers to itself
  source->close();
  source->close();
  EXPECT_EQ(closed, 2);

  Event ended = LkReactive::zeroE();
  ended->addCloseAction([&] { ++closed; });
  ended->close();
  EXPECT_EQ(closed, 3);
}

TEST_F(Reactive, nodeClosedInItsOwnFunctionStillSendsItsValue) {
  SourceEvent source = sourceE();
  Event node;
  node = source->mapE([&node](double x) {
    node->close();
    return x + 1;
  });
  Record sent(node);
  post(source, {1, 2});
  EXPECT_THAT(sent.sent, ElementsAre("2", "end"));
  source->close();
}

// Callbacks.

TEST_F(Reactive, failureBecomesAnErrorValueAndTheGraphGoesOn) {
  VariableBehavior variable = variableB(1);
  Behavior mapped = variable->mapB([](double x) {
    if (x == 2) throw Error("two is not allowed");
    return x * 10;
  });
  Record changes(mapped);
  for (const Value& value : {Value(2), Value(3), Value("four"), Value(5)}) variable->set(value);
  EXPECT_THAT(changes.sent,
              ElementsAre("error two is not allowed", "30",
                          "error mapB: bad argument #1 (number expected, got string)", "50"));
  EXPECT_THAT(device.printed(),
              ElementsAre(HasSubstr("Delivery failed for node: LkReactive: mapB 2"),
                          HasSubstr("Delivery failed for node: LkReactive: mapB four")));
  variable->close();
}

TEST_F(Reactive, cancelIsAnErrorOfWhichTheConsoleDoesNotTell) {
  VariableBehavior variable = variableB(1);
  Behavior mapped = variable->mapB([](double x) {
    if (x == 2) LkCancelErrors::throwCancelError();
    return x * 10;
  });
  variable->set(2);
  EXPECT_EQ(mapped->errorNow(), "canceled");
  EXPECT_THAT(device.printed(), IsEmpty());
}

TEST_F(Reactive, failureAtTheFirstCallIsTheCallers) {
  VariableBehavior variable = variableB("text");
  EXPECT_THAT([&] { variable->mapB([](double x) { return x; }); },
              ThrowsMessage<Error>("mapB: bad argument #1 (number expected, got string)"));
  EXPECT_THAT([&] { variable->onDataB([](Value) { throw Error("no"); }); },
              ThrowsMessage<Error>("no"));
}

TEST_F(Reactive, whatACallbackCannotTakePassesIt) {
  VariableBehavior variable = variableB(HxUnknown::value());
  int calls = 0;
  AnyBehavior doubled = variable->mapB([&](double x) { return ++calls, 2 * x; });
  Behavior switched = variable->mapSwitchB([&](double x) { return ++calls, variableB(x); });
  AnyBehavior called =
      LkReactive::dataCallB([&](double x, double y) { return ++calls, x + y; }, {1, variable});
  Behavior positive = variable->filterB([&](double x) { return ++calls, x > 0; });
  Behavior seen = variable->onDataB([&](double) { ++calls; });
  for (const AnyBehavior& each : {doubled, switched, called, positive, seen})
    EXPECT_THAT(each, Reads("< unknown >"));
  variable->set(Value());
  for (const AnyBehavior& each : {doubled, switched, called, positive, seen})
    EXPECT_THAT(each, Reads("nil"));
  EXPECT_EQ(calls, 0);
  variable->set(4);
  EXPECT_EQ(calls, 5);
  EXPECT_THAT(doubled, Reads("8"));
  EXPECT_THAT(switched, Reads("4"));
  EXPECT_THAT(called, Reads("5"));
  variable->close();
}

// Mapping and filtering.

TEST_F(Reactive, markersInPlaceOfValues) {
  struct Case {
    NodeFunction function;
    const char* last;
  };
  auto upToThree = [](double x) -> Reaction { return x > 3 ? Reaction(DONE) : Reaction(x); };
  auto even = [](double x) -> Reaction { return isOdd(x) ? Reaction(SKIP) : Reaction(x); };
  auto doubledIfOdd = [](double x) -> Reaction {
    return isOdd(x) ? Reaction(2 * x) : Reaction(SAME);
  };
  auto nothing = [](double) {};
  auto several = [](double x) { return Values{x, -x}; };
  Case cases[] = {
      {upToThree, "3"}, {even, "6"}, {doubledIfOdd, "14"}, {nothing, ""}, {several, "7, -7"}};
  for (Case& each : cases) {
    SourceEvent source = sourceE();
    Behavior held = source->mapE(std::move(each.function))->holdB();
    post(source, {1, 2, 3, 4, 5, 6, 7});
    EXPECT_THAT(held, Reads(each.last));
  }
}

TEST_F(Reactive, markersForTheFirstValueOfABehaviour) {
  VariableBehavior variable = variableB("Hello!");
  auto done = [](Value) { return DONE; };
  auto skip = [](Value) { return SKIP; };
  auto same = [](Value) { return SAME; };
  auto rawSame = [](const Outcome&) { return SAME; };
  EXPECT_THAT(variable->mapB(done), Reads("nil"));
  EXPECT_TRUE(variable->mapB(done)->isDone());
  EXPECT_THAT(variable->mapB(skip), Reads("nil"));
  EXPECT_THAT(variable->rawMapB(skip), Reads(""));
  EXPECT_THAT(variable->rawMapB(done), Reads("nil"));
  Behavior mapped = variable->mapB(same), rawMapped = variable->rawMapB(rawSame);
  EXPECT_THAT(mapped, Reads("Hello!"));
  for (int i = 1; i <= 10; i++) {
    variable->set(i);
    EXPECT_EQ(mapped->valueNow(), i);
    EXPECT_EQ(rawMapped->valueNow(), i);
  }
}

TEST_F(Reactive, rawMapSeesAndGivesErrors) {
  SourceEvent source = sourceE();
  source->rawMapE([](const Outcome&) { return Outcome("orphaned", {}); });
  Record mapped(source->rawMapE([](const Outcome& outcome) -> Reaction {
    if (!outcome.isError()) return outcome[0].number() + 1;
    if (outcome.message() == "foo") return SAME;
    return Outcome::error("baz");
  }));
  Record statuses(source->rawMapE([](std::string_view status, Value) { return status; }));
  post(source, {1, 2});
  source->postError("skronk");
  source->post(4);
  source->postError("foo");
  source->postError("baz");
  source->post(10);
  source->close();
  EXPECT_THAT(mapped.sent,
              ElementsAre("2", "3", "error baz", "5", "error foo", "error baz", "11", "end"));
  EXPECT_THAT(statuses.sent,
              ElementsAre("data", "data", "error", "data", "error", "error", "data", "end"));
  EXPECT_THAT(device.printed(), testing::Contains("Bad status for rawMap: orphaned").Times(7));
}

TEST_F(Reactive, filterBKeepsWhatPassed) {
  VariableBehavior variable = variableB(0);
  Behavior odd = variable->filterB(isOdd, "Foo"), plain = variable->filterB(isOdd),
           even = variable->filterB([](double x) { return !isOdd(x); }, "Foo");
  auto read = [&] {
    return Record::textOf(Values{odd->valueNow(), plain->valueNow(), even->valueNow()});
  };
  EXPECT_EQ(read(), "Foo, nil, 0");
  variable->set(1);
  EXPECT_EQ(read(), "1, 1, 0");
  variable->set(2);
  EXPECT_EQ(read(), "1, 1, 2");

  variable->setError("broken");
  Behavior inError = variable->filterB(isOdd, "Foo");
  Behavior without = variable->skipErrorsB("started in error");
  EXPECT_EQ(inError->errorNow(), "broken");
  EXPECT_THAT(without, Reads("started in error"));
  variable->set(0);
  EXPECT_TRUE(inError->isErrorNow());
  EXPECT_THAT(without, Reads("0"));
  variable->set(1);
  variable->setError("again");
  EXPECT_EQ(inError->errorNow(), "again");
  EXPECT_THAT(without, Reads("1"));
}

struct Person final : Object {
  explicit Person(std::string name) : name(variableB(name)) {}
  std::string_view className() const noexcept override { return "Person"; }
  std::string shortName() const { return name->valueNow().toText().substr(0, 1); }
  AnyBehavior nameB() { return name->relayB(); }
  VariableBehavior name;
};

TEST_F(Reactive, methodsAndFieldsOfWhatIsHeld) {
  VariableBehavior user = variableB(make<Person>("Ada"));
  Behavior letter = user->mcallB(&Person::shortName);
  Behavior name = user->mcallSwitchB(&Person::nameB, "nobody");
  EXPECT_THAT(letter, Reads("A"));
  EXPECT_THAT(name, Reads("Ada"));
  user->valueNow().as<Person>()->name->set("Grace");
  EXPECT_THAT(name, Reads("Grace"));
  user->set(Value());
  EXPECT_THAT(letter, Reads("nil"));
  EXPECT_THAT(name, Reads("nobody"));
  user->set("text");
  EXPECT_EQ(letter->errorNow(), "mapB: bad argument #1 (object expected, got string)");
  user->set(HxUnknown::value());
  EXPECT_THAT(letter, Reads("< unknown >"));
  EXPECT_THAT(name, Reads("< unknown >"));

  VariableBehavior album = variableB(Table{{"title", "Norway"}});
  Behavior title = album->propertyB("title", "untitled");
  Behavior any = album->toBooleanB();
  EXPECT_THAT(title, Reads("Norway"));
  album->set(false);
  EXPECT_THAT(title, Reads("untitled"));
  EXPECT_THAT(any, Reads("false"));
  EXPECT_THAT(album->propertyB("title"), Reads("false"));
}

// Relays and sinks.

TEST_F(Reactive, closedSinkIsNotCalled) {
  SourceEvent source = sourceE();
  int calls = 0;
  Event sink;
  sink = source->onDataE([&](Value) {
    ++calls;
    sink->close();  // destroys the callback that is running
    ++calls;
  });
  post(source, {1, 2});
  EXPECT_EQ(calls, 2);
}

TEST_F(Reactive, failingCallbackHarmsNobody) {
  SourceEvent source = sourceE();
  Record all(source->onDataE([](Value) { throw Error("oops"); }));
  post(source, {1, 2});
  EXPECT_THAT(all.sent, ElementsAre("1", "2"));
  EXPECT_THAT(device.printed(), testing::Contains("Error in 'onDataE': oops").Times(2));
  source->close();
}

TEST_F(Reactive, onDoneOfAnEndedNodeIsCalledAtOnce) {
  int calls = 0;
  LkReactive::zeroE()->onDoneE([&] { ++calls; });
  EXPECT_EQ(calls, 1);
}

TEST_F(Reactive, nodeClosesWithItsLastAutoClosingRelay) {
  for (bool ended : {false, true}) {
    VariableBehavior variable = variableB(1);
    if (ended) variable->setCloseWhenDone(false);
    Behavior first = variable->relayB(true), second = variable->relayB(true),
             plain = variable->relayB();
    plain->close();
    first->close();
    EXPECT_TRUE(LkReactive::isEventNode(variable));
    second->close();
    EXPECT_FALSE(LkReactive::isEventNode(variable));
  }
  // A relay that is dropped without being closed is no longer counted, and doesn't close the
  // source.
  SourceEvent source = sourceE();
  Event kept = source->relayE(true);
  source->relayE(true);
  universe.runHousekeeping();
  EXPECT_TRUE(LkReactive::isEventNode(source));
  kept->close();
  EXPECT_FALSE(LkReactive::isEventNode(source));
}

TEST_F(Reactive, noCloseRelayIgnoresBeingClosed) {
  SourceEvent source = sourceE();
  Event relay = source->noCloseRelayE();
  Record all(relay);
  relay->close();
  source->post(1);
  source->close();
  EXPECT_THAT(all.sent, ElementsAre("1", "end"));
}

TEST_F(Reactive, runUntilDoneIsAnOwner) {
  SourceEvent source = sourceE();
  Weak<SourceNode> known(source.get());
  source->runUntilDone();
  source = nullptr;
  universe.runHousekeeping();
  ASSERT_TRUE(known);
  known.get()->post(1);
  universe.runHousekeeping();
  ASSERT_TRUE(known);
  known.get()->close();
  universe.runHousekeeping();
  EXPECT_FALSE(known);

  Behavior ended = constantB(1);
  ended->runUntilDone();
  EXPECT_FALSE(LkReactive::isEventNode(ended));
}

// Streams.

TEST_F(Reactive, takeEndsAfterSoManyOccurrences) {
  SourceEvent source = sourceE();
  Record three(source->takeE(3)), twoAndABit(source->takeE(1.5)), eleven(source->takeE(11));
  for (int i = 1; i <= 10; i++) source->post(i);
  EXPECT_THAT(three.sent, ElementsAre("1", "2", "3", "end"));
  EXPECT_THAT(twoAndABit.sent, ElementsAre("1", "2", "end"));
  EXPECT_THAT(eleven.sent, SizeIs(10));
  source->close();
  EXPECT_EQ(eleven.sent.back(), "end");
  EXPECT_THAT([&] { source->takeE(0); },
              ThrowsMessage<Error>("Expected positive numeric parameter for takeE."));
}

TEST_F(Reactive, lateEndComesBeforeTheNextInput) {
  SourceEvent source = sourceE();
  std::vector<std::string> log;
  source->onDataE([&](double x) {
    if (x == 1) source->post(2);
  });
  source->takeE(1)->onDoneE([&] { log.push_back("end"); });
  source->onDataE([&](Value x) { log.push_back(x.toText()); });
  source->post(1);
  EXPECT_THAT(log, ElementsAre("1", "end", "2"));
  source->close();
}

TEST_F(Reactive, shapingAStreamWithErrors) {
  SourceEvent source = sourceE();
  Record constant(source->constantE("foo")), first(source->endAfterErrorE());
  auto count = [](double state) { return state + 1; };
  Record counted(source->accumulateE(count, 0));
  Behavior sum = source->accumulateB(count, 0);
  Record sums(sum);
  EXPECT_THAT(sum, Reads("0"));
  post(source, {"baz", "foo"});
  source->postError("First error");
  source->postError("Second error");
  source->post("bleen");
  source->close();
  EXPECT_THAT(constant.sent,
              ElementsAre("foo", "foo", "error First error", "error Second error", "foo", "end"));
  EXPECT_THAT(first.sent, ElementsAre("baz", "foo", "error First error", "end"));
  EXPECT_THAT(counted.sent,
              ElementsAre("1", "2", "error First error", "error Second error", "3", "end"));
  EXPECT_THAT(sums.sent, counted.sent);
  EXPECT_THAT(sum, Reads("3"));
}

TEST_F(Reactive, mergeSendsOncePerInputAndTheFormerWins) {
  SourceEvent a = sourceE(), b = sourceE();
  Event squares = a->mapE([](double x) { return x * x; });
  Record both(a->mergeE(b)), squaresFirst(squares->mergeE(a)->mergeE(b)),
      squaresLast(a->mergeE(b)->mergeE(squares)), any(LkReactive::anyE({squares, a, b}));
  post(a, {1, 2});
  b->post(3);
  a->post(4);
  EXPECT_THAT(both.sent, ElementsAre("1", "2", "3", "4"));
  EXPECT_THAT(squaresFirst.sent, ElementsAre("1", "4", "3", "16"));
  EXPECT_THAT(squaresLast.sent, ElementsAre("1", "2", "3", "4"));
  EXPECT_THAT(any.sent, ElementsAre("true", "true", "true", "true"));
  a->close();
  EXPECT_THAT(both.sent, SizeIs(4));
  b->close();
  for (Record* each : {&both, &squaresFirst, &squaresLast, &any})
    EXPECT_EQ(each->sent.back(), "end");

  SourceEvent c = sourceE();
  EXPECT_EQ(c->mergeE(a), c);
  EXPECT_EQ(a->mergeE(c), c);
  EXPECT_TRUE(a->mergeE(b)->isDone());
}

TEST_F(Reactive, debugHookTellsEachThingSent) {
  SourceEvent a = sourceE(), b = sourceE(), c = sourceE();
  std::vector<std::string> lines;
  Event any = LkReactive::anyE({a->mapE([](double x) { return x * x; }), a, b, c});
  any->setDebugHook("any", [&](std::string_view line) { lines.emplace_back(line); });
  VariableBehavior tuple = variableB();
  tuple->setDebugHook("");
  post(a, {1, 2});
  b->post(3);
  c->postError("broken");
  for (auto& source : {a, b, c}) source->close();
  EXPECT_THAT(lines, ElementsAre("E< any : LkReactive: anyE >-> DATA: true", HasSubstr("true"),
                                 HasSubstr("true"), HasSubstr("true"), HasSubstr(">-> DONE")));
  tuple->set({1, 2, 3, 4});
  tuple->set(Value());
  tuple->set();
  tuple->setError("broken");
  EXPECT_THAT(device.printed(),
              ElementsAre("B< LkReactive: variableB >-> DATA: 1, 2, 3,...", HasSubstr("DATA: nil"),
                          HasSubstr("DATA: < none >"), HasSubstr("ERROR: broken")));
}

TEST_F(Reactive, failingDebugHookStopsNothing) {
  SourceEvent source = sourceE();
  Record sent(source);
  source->setDebugHook("", [](std::string_view) { throw Error("oops"); });
  post(source, {1, 2});
  source->close();
  EXPECT_THAT(sent.sent, ElementsAre("1", "2", "end"));
}

// Switching.

TEST_F(Reactive, switchFollowsTheLatestNode) {
  SourceEvent outer = sourceE();
  std::vector<SourceEvent> inner;
  Record sent(outer->mapSwitchE([&](Value) { return inner.emplace_back(sourceE()); }));
  EXPECT_THAT(inner, IsEmpty());
  outer->post(true);
  post(inner[0], {"foo", "baz"});
  inner[0]->postError("inner");
  outer->post(3.14);
  EXPECT_TRUE(inner[0]->isDone());
  inner[1]->post("bar");
  outer->post(Table());
  inner[2]->close();
  outer->postError("outer");
  outer->post("a");
  outer->close();
  inner[3]->post("after close");
  EXPECT_THAT(sent.sent,
              ElementsAre("foo", "baz", "error inner", "bar", "error outer", "after close"));
  inner[3]->close();
  EXPECT_EQ(sent.sent.back(), "end");
}

TEST_F(Reactive, switchOwnsWhatItFollows) {
  VariableBehavior number = variableB(0);
  Behavior one = constantB("one"), two = constantB("two");
  int closed = 0;
  Behavior result = number->mapSwitchB([&](double x) -> AnyBehavior {
    if (std::fmod(x, 4) == 1) return one;
    if (std::fmod(x, 4) == 2) return two;
    Behavior other = variableB("foo");
    other->addCloseAction([&] { ++closed; });
    return other;
  });
  for (int i = 1; i <= 17; i++) number->set(i);
  EXPECT_THAT(result, Reads("one"));
  EXPECT_EQ(closed, 9);
  EXPECT_TRUE(LkReactive::isEventNode(one) && LkReactive::isEventNode(two));
  EXPECT_FALSE(result->isDone());
  number->close();
  EXPECT_TRUE(result->isDone());
}

TEST_F(Reactive, switchAndItsInnerValueChangeTogether) {
  VariableBehavior outer = variableB(0);
  VariableBehavior inner;
  Behavior zipped = outer->zipMapSwitchB([&](Value) { return inner = variableB(false); });
  Record changes(zipped);
  inner->set(true);
  outer->set(1);
  outer->set(2);
  EXPECT_THAT(changes.sent, ElementsAre("0, true", "1, false", "2, false"));
  outer->close();
  inner->close();
}

TEST_F(Reactive, whatASwitchCannotFollow) {
  VariableBehavior variable = variableB(1);
  auto isNoNode = ThrowsMessage<Error>("Value should have been an event node.");
  EXPECT_THAT([&] { variable->mapSwitchB([](double x) { return x; }); }, isNoNode);
  EXPECT_THAT([&] { variable->mapSwitchB([](Value) { return sourceE(); }); },
              ThrowsMessage<Error>("Value should have been a behavior."));

  VariableBehavior inner = variableB("inner");
  Behavior result = variable->mapSwitchB([&](double x) -> Value {
    if (x == 2) return Value();
    if (x == 3) return "no node";
    return inner->relayB();
  });
  variable->set(2);
  EXPECT_THAT(result, Reads("inner"));
  inner->set("changed");
  EXPECT_THAT(result, Reads("inner")) << "follows nothing now";
  variable->set(3);
  EXPECT_EQ(result->errorNow(), "Expected to receive event node");
  EXPECT_THAT(device.printed(), ElementsAre("switchE expects to receive event nodes; got no node"));
  variable->set(4);
  EXPECT_THAT(result, Reads("changed"));
}

// Combining.

TEST_F(Reactive, tupleOfCurrentValues) {
  VariableBehavior first = variableB(0), last = variableB(0);
  Behavior tuple = argTupleB({first, 7, constantB("foo"), last});
  EXPECT_THAT(tuple, Reads("0, 7, foo, 0"));
  last->set(4);
  first->set(5);
  EXPECT_THAT(tuple, Reads("5, 7, foo, 4"));
  first->set({Value(), "more"});
  last->set({1, 2});
  EXPECT_THAT(tuple, Reads("nil, 7, foo, 1, 2"));
  last->set();
  EXPECT_THAT(tuple, Reads("nil, 7, foo"));
  first->setError("broken");
  EXPECT_EQ(tuple->errorNow(), "broken");
  first->close();
  EXPECT_FALSE(tuple->isDone());
  last->close();
  EXPECT_TRUE(tuple->isDone());

  EXPECT_THAT(argTupleB({}), Reads(""));
  EXPECT_TRUE(argTupleB({constantB(1), constantB(2)})->isDone());
  EXPECT_EQ(argTupleB({constantB(1), first}), first);
}

TEST_F(Reactive, postReachesATupleOnceOverAllPaths) {
  VariableBehavior source = variableB(1);
  auto plus = [](double n) { return [n](double x) { return x + n; }; };
  Behavior deep = source->mapB(plus(1))->mapB(plus(1));
  Record changes(argTupleB({source, source->mapB(plus(1)), deep, argTupleB({deep, source})}));
  source->set(10);
  source->set(20);
  EXPECT_THAT(changes.sent, ElementsAre("10, 11, 12, 12, 10", "20, 21, 22, 22, 20"));
  source->close();
}

TEST_F(Reactive, callsOverCurrentValues) {
  auto add = [](double a, double b) { return a + b; };
  auto subtract = [](double a, double b) { return a - b; };
  auto either = [](Value a, Value b) { return a.isTrue() ? a : b; };
  auto addB = LkReactive::liftB(Function(add));
  auto lifted = LkReactive::lift(Table{{"fnB", Function(add)}, {"fn", "as it is"}});
  EXPECT_EQ(LkReactive::liftB(addB), addB);
  EXPECT_EQ(lifted["fn"], "as it is");

  VariableBehavior a = variableB(0), b = variableB(0), function = variableB(Function(add));
  Behavior called = LkReactive::callB(Function(add), {LkReactive::callB(function, {a, b}), b});
  Behavior dataCalled = LkReactive::dataCallB(add, {LkReactive::dataCallB(function, {a, b}), b});
  AnyBehavior liftedSum(addB(Value(addB(a, b)[0]), b)[0].as<BehaviorNode>());
  AnyBehavior otherSum(lifted["fnB"].function()(a, b)[0].as<BehaviorNode>());
  auto read = [&] {
    return Record::textOf(Values{called->valueNow(), dataCalled->valueNow(), liftedSum->valueNow(),
                                 otherSum->valueNow()});
  };
  EXPECT_EQ(read(), "0, 0, 0, 0");
  b->set(4);
  EXPECT_EQ(read(), "8, 8, 8, 4");
  a->set(5);
  EXPECT_EQ(read(), "13, 13, 13, 9");
  function->set(Function(subtract));
  EXPECT_EQ(read(), "5, 5, 13, 9");
  function->set(Function(either));
  EXPECT_EQ(read(), "9, 9, 13, 9");
  a->set(Value());
  EXPECT_THAT(called, Reads("8"));
  EXPECT_THAT(dataCalled, Reads("8"));
  a->setError("broken");
  EXPECT_EQ(dataCalled->errorNow(), "broken");
  EXPECT_EQ(liftedSum->errorNow(), "broken");
}

TEST_F(Reactive, callFollowsTheBehavioursThatItGives) {
  VariableBehavior chosen = variableB(false), other = variableB(4);
  Behavior result = LkReactive::dataCallB(
      [&](bool isChosen) -> Value { return isChosen ? Value(other->relayB()) : Value("foo"); },
      {chosen});
  EXPECT_THAT(result, Reads("foo"));
  other->setError("broken");
  EXPECT_THAT(result, Reads("foo"));
  chosen->set(true);
  EXPECT_EQ(result->errorNow(), "broken");
  other->set("hello");
  EXPECT_THAT(result, Reads("hello"));
  chosen->set(false);
  EXPECT_THAT(result, Reads("foo"));
  chosen->set(true);
  chosen->close();
  EXPECT_FALSE(result->isDone());
  other->set("greetings");
  EXPECT_THAT(result, Reads("greetings"));
  other->close();
  EXPECT_TRUE(result->isDone());
}

TEST_F(Reactive, callOwnsWhatItGives) {
  VariableBehavior number = variableB(0);
  std::vector<AnyBehavior> given;
  auto give = [&] { return given.emplace_back(variableB(given.size())); };
  Behavior one = LkReactive::dataCallB([&](Value) { return give(); }, {number});
  Behavior two = LkReactive::dataCallB(
      [&](Value x) {
        return Values{give(), x, give()};
      },
      {number});
  EXPECT_THAT(two, Reads("1, 0, 2"));
  number->set(1);
  EXPECT_THAT(one, Reads("3"));
  EXPECT_THAT(two, Reads("4, 1, 5"));
  one->close();
  two->close();
  for (const AnyBehavior& each : given) EXPECT_FALSE(LkReactive::isEventNode(each));
  EXPECT_TRUE(LkReactive::isEventNode(number));
}

TEST_F(Reactive, tableOfBehaviours) {
  VariableBehavior a = variableB("foo"), b = variableB(3);
  Behavior table = LkReactive::tableB(
      {{"a", a},
       {"b", b},
       {"c", Table{{"d", b->mapB([](double x) { return x * x; })}, {"e", constantB("baz")}}}});
  std::vector<Table> sent;
  table->onDataE([&](Table value) { sent.push_back(value); });
  EXPECT_EQ(table->valueNow().table()["c"].table()["d"], 9);
  b->set(4);
  a->set(Table{{"glom", 7}});
  ASSERT_THAT(sent, SizeIs(2));
  EXPECT_EQ(sent[0]["a"], "foo");
  EXPECT_EQ(sent[0]["b"], 4);
  EXPECT_EQ(sent[0]["c"].table()["d"], 16);
  EXPECT_EQ(sent[0]["c"].table()["e"], "baz");
  EXPECT_EQ(sent[1]["a"], a->valueNow());
  table->close();
  EXPECT_FALSE(LkReactive::isEventNode(a) || LkReactive::isEventNode(b));

  EXPECT_EQ(LkReactive::tableB({{"x", 1}})->valueNow().table()["x"], 1);
  EXPECT_THAT(
      [] {
        LkReactive::tableB({{"x", Table{{"y", sourceE()}}}});
      },
      ThrowsMessage<Error>("We do not support event nodes in templates for tableB. holdB?"));
}

TEST_F(Reactive, cachedBehaviourIsFetchedWhileItIsOfUse) {
  WeakRegistry<std::string, BehaviorNode> cache;
  auto fetch = [&] { return LkReactive::fetchCachedBehavior(cache, std::string("user")); };
  auto person = make<Person>("Ada");
  SourceEvent session = sourceE();
  VariableBehavior user = variableB(person);
  cache.set("user", user.get());
  EXPECT_EQ(fetch(), user);
  user->set(session);
  EXPECT_EQ(fetch(), user);
  session->close();
  EXPECT_FALSE(fetch());

  cache.set("user", user.get());
  user->set(3);
  auto isText = [](const Value& value) { return value.isText(); };
  EXPECT_FALSE(LkReactive::fetchCachedBehavior(cache, std::string("user"), isText));
  cache.set("user", user.get());
  user->close();
  EXPECT_FALSE(fetch());
}

// Nodes that nobody uses are destroyed without being closed. (Every test also checks that no object
// is left at its end.)

TEST_F(Reactive, nodesThatOnlyHoldOneAnotherGo) {
  int calls = 0;
  {
    VariableBehavior v = variableB(1);
    AnyBehavior sums =
        v->mapSwitchB([v](double x) { return v->mapB([v, x](double y) { return x + y; }); });
    sums->onDataE([&, sums, v](double) { ++calls; });
    v->set(5);
    EXPECT_THAT(sums, Reads("10"));
    VariableBehavior itself = variableB();
    itself->set({itself, sums});
    itself->mapB([itself](Value) { return itself; });
  }
  EXPECT_EQ(calls, 1);
  universe.runHousekeeping();
  EXPECT_THAT(universe.liveObjects(), IsEmpty());
}

TEST_F(Reactive, nodesInTablesGoToo) {
  std::string heard;
  Value shared;
  {
    VariableBehavior album = variableB();
    Behavior cover = album->mapB([](Value) { return "cover"; });
    album->set(Table{{"title", "Norway"}, {"parts", Table::list({cover, cover})}});
    album->relayB()->onDataB([&, cover](Value) { heard = cover->valueNow().toText(); });
    shared = album->valueNow();
  }
  universe.runHousekeeping();
  // A reference to the table keeps the nodes inside it alive.
  ASSERT_TRUE(LkReactive::isBehavior(shared.table()["parts"].table()[1]));
  EXPECT_EQ(heard, "cover");
  shared = {};
  universe.runHousekeeping();
  EXPECT_THAT(universe.liveObjects(), IsEmpty());
}

TEST_F(Reactive, chainToASinkLivesAsLongAsItsSource) {
  SourceEvent source = sourceE();
  int sunk = 0, mapped = 0;
  source->mapE([](double x) { return x + 1; })->onDataE([&](Value) { ++sunk; });
  source->mapE([&](double) { ++mapped; });
  universe.runHousekeeping();
  source->post(1);
  EXPECT_EQ(sunk, 1);
  EXPECT_EQ(mapped, 0);
}

TEST_F(Reactive, saysWhatItHolds) {
  Variable<std::string> name("Ada");
  Behavior size = name->mapB([](std::string_view name) { return name.size(); });
  static_assert(std::same_as<decltype(size), Behavior<size_t>>);
  Behavior both = LkReactive::dataCallB(
      [](std::string name, double size) { return name + std::to_string(int(size)); }, name, size);
  static_assert(std::same_as<decltype(both), Behavior<std::string>>);
  Variable<Behavior<std::string>> latest(both);
  Behavior followed = latest->mapSwitchB([](Behavior<std::string> latest) { return latest; });
  static_assert(std::same_as<decltype(followed), Behavior<std::string>>);
  name->set("Grace");
  EXPECT_THAT(followed, Reads("Grace5"));
}

}  // namespace
}  // namespace talvo
