#include "bridge/HxModels.h"

#include "bridge/DwUtils.h"
#include "core/LkLogging.h"
#include "core/ModuleRegistry.h"
#include "reactive/HxTimer_promises.h"
#include "testing/Simulated.h"

namespace talvo {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

std::string upper(std::string_view text) {
  std::string result(text);
  for (char& c : result) c = static_cast<char>(std::toupper(c));
  return result;
}

class HxModelsTest : public sim::Simulated {
 protected:
  HxModelsTest() { addModelsTo(device.process().modules()); }

  void addModelsTo(ModuleRegistry& registry) {
    registry.add("Models", [this](Module&) { HxModels::serveModels(makers()); });
    registry.add("TestModels", [](Module& module) {
      module.functions.emplace(
          "politely", Function([](Ref<HxModel> model) {
            model->valueB = model->valueB->mapB([](std::string text) { return text + ", please"; });
          }));
      module.functions.emplace("twice", Function([](std::string word) {
                                 return Value(LkReactive::constantB({word + " " + word}));
                               }));
      module.functions.emplace("number", Function([] { return Value(7); }));
    });
  }

  std::vector<ModelMaker> makers() {
    return {{"TestModels.wordModel(word)", "a word that can be changed",
             [this](std::string_view word) { return wordModel(word); }},
            {"TestModels.constantModel", "a word that can't",
             [] { return LkReactive::constantB("always"); }}};
  }

  Ref<HxModel> wordModel(std::string_view word) {
    VariableBehavior value = LkReactive::variableB(word);
    auto model = make<HxModel>(value);
    model->onEvent("say(word)", "changes the word",
                   [value](std::string_view next) { value->set(next); });
    auto sayLaterP = [this](std::string word, double seconds) {
      return HxTimer::afterDelayP(seconds)->mapDataP([this, word]() -> Outcome {
        if (word.empty()) return Outcome::error("No word");
        saidLater.push_back(word);
        return Outcome::data(true);
      });
    };
    model->onEvent("sayLater(word, seconds)", "changes the word after a while", sayLaterP);
    model->onOpen("saidLater(word, seconds)", "the same, and tells when it has",
                  [sayLaterP](std::string word, double seconds) {
                    return sayLaterP(word, seconds)->runUntilDoneP();
                  });
    model->onOpen("canceled(seconds)", "work that is canceled after a while", [](double seconds) {
      return HxTimer::afterDelayP(seconds)->mapP(LkPromises::canceledPromiseP())->runUntilDoneP();
    });
    model->onOpen("heard(seconds)", "true after a while",
                  [](double seconds) { return AnyPromise(HxTimer::afterDelayP(seconds)); });
    model->onEvent("fail", "always fails", [] { throw Error("Oops"); });
    model->onOpen("upper", "the word in upper case", [value, this] {
      auto sub = make<HxModel>(value->mapB(upper));
      sub->addCloseAction([this] { closed.push_back("upper"); });
      return sub;
    });
    model->onOpen("later", "a word that comes later",
                  [] { return LkPromises::resolvedPromiseP(Outcome::data("foo")); });
    model->addCloseAction([this] { closed.push_back("word"); });
    return model;
  }

  /// All values that the behaviour has had, in order.
  AnyBehavior watch(const AnyBehavior& value) {
    return value->onDataB([this](Value seen) { seen_.push_back(seen.toText()); });
  }
  std::vector<std::string> seen() {
    world.runUntilQuiet();
    return std::exchange(seen_, {});
  }

  std::vector<std::string> closed;
  std::vector<std::string> saidLater;

 private:
  std::vector<std::string> seen_;
};

TEST_F(HxModelsTest, ShowsAValueAndTakesEvents) {
  auto models = make<HxModels>(make<HxWorkerThread>("Models"));
  auto model = models->openModel("TestModels.wordModel | TestModels.politely", {"foo"});
  Behavior value = watch(model->valueB("baz"));
  EXPECT_THAT(seen(), ElementsAre("baz", "foo, please"));
  model->postEvent("say", {"floon"});
  model->postEvent("fail");
  model->postEvent("unheard of");
  model->postEvent("say", {"bleen"});
  EXPECT_THROW(model->postEvent("say", {Value(model)}), Error);
  EXPECT_THAT(seen(), ElementsAre("floon, please", "bleen, please"));
  EXPECT_THAT(device.printed(),
              ElementsAre(HasSubstr("Event fail of model"), HasSubstr("for event: unheard of")));
  model->close();
  EXPECT_THAT(seen(), ElementsAre());
  EXPECT_THAT(closed, ElementsAre("word"));
}

TEST_F(HxModelsTest, KeepsWhatIsShownAndSentOutOfLogs) {
  device.process().shared<LogDefaults>().level = Log::Level::DEBUG;
  auto models = make<HxModels>(make<HxWorkerThread>("Models"));
  auto word = models->openModel("TestModels.wordModel", {"S3CRET"});
  Behavior value = watch(word->openModel("upper")->valueB());
  word->postEvent("say", {"S3CRET too"});
  EXPECT_THAT(seen(), ElementsAre("nil", "S3CRET", "S3CRET TOO"));
  std::string log;
  for (const std::string& line : device.printed()) log += line + "\n";
  EXPECT_THAT(log, HasSubstr("HxModels_receiveEvent"));
  EXPECT_THAT(log, testing::Not(HasSubstr("S3CRET")));
}

TEST_F(HxModelsTest, OpensSubModels) {
  auto models = make<HxModels>(make<HxWorkerThread>("Models"));
  auto word = models->openModel("TestModels.wordModel", {"foo"});
  auto sub = word->openModel("upper");
  Behavior value = watch(sub->valueB());
  EXPECT_THAT(seen(), ElementsAre("nil", "FOO"));
  word->postEvent("say", {"bleen"});
  word = nullptr;  // kept open by its sub-model
  EXPECT_THAT(seen(), ElementsAre("BLEEN"));
  EXPECT_THAT(closed, ElementsAre());
  value = nullptr;
  sub = nullptr;
  seen();
  EXPECT_THAT(closed, ElementsAre("upper", "word"));
}

TEST_F(HxModelsTest, ClosingAModelClosesItsSubModelsAndClosingAValueItsModel) {
  auto models = make<HxModels>(make<HxWorkerThread>("Models"));
  auto word = models->openModel("TestModels.wordModel", {"foo"});
  auto first = word->openModel("upper");
  auto second = word->openModel("upper");
  Behavior value = first->valueB();
  seen();
  value->close();
  seen();
  EXPECT_THAT(closed, ElementsAre("upper"));
  word->close();
  seen();
  EXPECT_EQ(closed.size(), 3);

  // A screen may still hold a handle that it has closed.
  EXPECT_THROW(word->postEvent("say", {"bleen"}), Error);
  EXPECT_THROW(word->openModel("upper"), Error);
  EXPECT_THROW(word->valueB(), Error);
  models->close();
  EXPECT_THROW(models->openModel("TestModels.wordModel", {"foo"}), Error);
}

TEST_F(HxModelsTest, OneShotModelsAndFailures) {
  auto models = make<HxModels>(make<HxWorkerThread>("Models"));
  auto word = models->openModel("TestModels.wordModel", {"foo"});
  struct Case {
    Ref<HxModelHandle> model;
    std::string value;
  };
  const Case cases[] = {
      {models->openModel("TestModels.constantModel"), "always"},
      {models->openModel("TestModels.twice", {"foo"}), "foo foo"},
      {models->openModel("TestModels.number"), "valueB should be a behavior"},
      {word->openModel("later"), "foo"},
      {word->openModel("nonsense"), "No submodel support for selector nonsense"},
      {models->openModel("TestModels.nonsense"), "There is no model TestModels.nonsense"},
      {models->openModel("Nonsense.wordModel"), "There is no model Nonsense.wordModel"},
      {models->openModel("TestModels.wordModel", {7}),
       "TestModels.wordModel(word: string): word is 7"},
  };
  std::vector<AnyBehavior> values;
  for (auto& [model, value] : cases) values.push_back(model->valueB("waiting"));
  seen();
  for (size_t i = 0; i < std::size(cases); i++) {
    const AnyBehavior& value = values[i];
    EXPECT_EQ(value->isErrorNow() ? value->errorNow() : value->valueNow().toText(), cases[i].value);
    EXPECT_TRUE(value->isDone());
  }
}

TEST_F(HxModelsTest, AReleasePrintsAnErrorInACallbackOnce) {
  sim::SimulatedProcess& release = world.startProcess("release", /*debug=*/false);
  addModelsTo(release.process().modules());
  Universe::Entered inRelease(release.main());
  auto models = make<HxModels>(make<HxWorkerThread>("Models"));
  auto word = models->openModel("TestModels.wordModel", {"foo"});
  Behavior value = word->valueB("waiting")->onDataB([](std::string_view shown) {
    if (shown != "waiting") throw Error("Oops");
  });
  for (int i = 0; i < 2; i++) {
    word->postEvent("say", {std::to_string(i)});
    world.runUntilQuiet();
  }
  EXPECT_THAT(release.printed(), ElementsAre("Error in 'onDataB': Oops"));
  word->close();
  models->close();
  world.runUntilQuiet();  // the model still uses this test when it closes
}

TEST_F(HxModelsTest, ChangesAreCarriedOutAlsoWhenTheProgramEnds) {
  auto models = make<HxModels>(make<HxWorkerThread>("Models"));
  auto word = models->openModel("TestModels.wordModel", {"foo"});
  word->postEvent("sayLater", {"", 1});
  word->postEvent("sayLater", {"floon", 10});
  word->openModel("saidLater", {"bye", 20});
  word = nullptr;
  models = nullptr;
  universe.end();
  world.runFor(21);
  EXPECT_THAT(saidLater, ElementsAre("floon", "bye"));
  EXPECT_THAT(
      device.printed(),
      ElementsAre(HasSubstr("Event sayLater of model TestModels.wordModel failed: No word")));
}

TEST_F(HxModelsTest, AModelClosesAlsoAfterItsWorkWasCanceled) {
  auto models = make<HxModels>(make<HxWorkerThread>("Models"));
  auto word = models->openModel("TestModels.wordModel", {"hi"});
  Behavior value = word->openModel("canceled", {5})->valueB("waiting");
  world.runFor(6);
  EXPECT_FALSE(value->isErrorNow());
  EXPECT_EQ(value->valueNow(), "waiting");
  value->close();
  word->close();
  world.runFor(1);
  EXPECT_THAT(closed, ElementsAre("word"));
}

TEST_F(HxModelsTest, AModelClosesOnceItsEventsAreDone) {
  auto models = make<HxModels>(make<HxWorkerThread>("Models"));
  auto word = models->openModel("TestModels.wordModel", {"hi"});
  auto upper = word->openModel("upper");
  world.runUntilQuiet();
  word->postEvent("sayLater", {"bye", 5});
  upper->close();
  word->close();
  world.runFor(4);
  EXPECT_THAT(closed, ElementsAre("upper")) << "what it still does needs what it holds";
  world.runFor(2);
  EXPECT_THAT(saidLater, ElementsAre("bye"));
  EXPECT_THAT(closed, ElementsAre("upper", "word"));
  models->close();
}

TEST_F(HxModelsTest, AModelClosesOnceWhatWasOpenedToChangeSomethingIsDone) {
  auto models = make<HxModels>(make<HxWorkerThread>("Models"));
  auto word = models->openModel("TestModels.wordModel", {"hi"});
  auto said = word->openModel("saidLater", {"bye", 5});
  auto heard = word->openModel("heard", {50});
  word->close();
  world.runFor(4);
  EXPECT_THAT(closed, ElementsAre());
  world.runFor(2);
  EXPECT_THAT(saidLater, ElementsAre("bye"));
  EXPECT_THAT(closed, ElementsAre("word")) << "nobody waits for what changes nothing";
  models->close();
}

TEST_F(HxModelsTest, TellsWhatAModelCanDo) {
  auto models = make<HxModels>(make<HxWorkerThread>("Models"));
  auto word = models->openModel("TestModels.wordModel", {"foo"});
  EXPECT_EQ(outcomeOf(word->checkEventP("say", {"bar"})), "data, true");
  EXPECT_EQ(outcomeOf(word->checkEventP("say")), "error, say(word: string): word is missing");
  EXPECT_EQ(outcomeOf(word->checkEventP("sing")), "error, There is no event sing");
  auto members = word->membersP()->runUntilDoneP();
  world.runUntilQuiet();
  const Table table = members->outcome()[0].table();
  EXPECT_EQ(table["events"].table()["sayLater"].table()[1],
            Value("sayLater(word: string, seconds: number)"));
  EXPECT_TRUE(table["models"].table()["upper"].isTable());
}

TEST_F(HxModelsTest, ExtendsModels) {
  VariableBehavior said = LkReactive::variableB("1");
  auto base = make<HxModel>(said);
  base->onOpen("changeValue(text)", "changes the value", [said](std::string_view text) {
    said->set(text);
    return LkReactive::constantB("changed");
  });
  base->onOpen("changePromise(text)", "promises something", [](std::string text) {
    return LkPromises::resolvedPromiseP(Outcome::data("Promises " + text + " promises"));
  });
  auto prefix = [](std::string words) {
    return [words](const Value& value) { return Value(words + value.toText()); };
  };
  DwUtils::Extension extension;
  extension.valueMapFn = prefix("You said ");
  extension.extendedModels["changeValue"].valueMapFn = prefix("What I'm hearing from you is ");
  extension.extendedModels["changePromise"].valueMapFn = prefix("You did not just say ");
  ModelSource extended = DwUtils::extendModel(base, extension);
  EXPECT_EQ(extended.model->valueB->valueNow(), Value("You said 1"));
  ModelSource changed = extended.model->models.at("changeValue")(Value("that's what I said"));
  EXPECT_EQ(changed.model->valueB->valueNow(), Value("What I'm hearing from you is changed"));
  EXPECT_EQ(extended.model->valueB->valueNow(), Value("You said that's what I said"));
  ModelSource promised = extended.model->models.at("changePromise")(Value("change"));
  EXPECT_EQ(promised.promise->outcome()[0], Value("You did not just say Promises change promises"));

  EXPECT_THROW(DwUtils::extendModel(Ref<HxModel>(), {}), Error);
  DwUtils::Makers makers;
  EXPECT_THROW(DwUtils::aggregateModels(makers, {&base->models, &extended.model->models}), Error);
  extended.model->close();
  EXPECT_TRUE(base->hasBeenOrWillBeClosed());
}

}  // namespace
}  // namespace talvo
