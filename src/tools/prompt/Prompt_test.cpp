/*
 * Types lines at a prompt in a simulated world and compares what it prints. The fixture serves
 * three small models and collects the printed lines and their topics. The tests cover printing,
 * error messages, waiting, saving, help and the rules for the line editor. At the end, random
 * scripts are run to see that the script engine still works after each.
 */
#include "tools/prompt/Prompt.h"

#include "core/ModuleRegistry.h"
#include "images/Jpeg.h"
#include "reactive/HxTimer_promises.h"
#include "reactive/LkReactivePromiseBridge.h"
#include "testing/Seeds.h"
#include "testing/Simulated.h"
#include "tools/ToolsModules.h"
#include "tools/debugger/RandomScriptFixture.h"
#include "tools/lint/LkLuaDecompiler.h"
#include "tools/lint/VisibleNames.h"
#include "util/LkFileUtils.h"
#include "util/LkPathUtils.h"

namespace talvo {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

// Connects a prompt to models that the simulated device serves. The same list from makers() goes
// to both sides, so the prompt checks calls against the usages that are really served.
class PromptTest : public sim::Simulated {
 protected:
  PromptTest() {
    ModuleRegistry& registry = device.process().modules();
    ToolsModules::addTo(registry);
    // The worker thread of the prompt's HxModels, further below, has the same name as this module.
    registry.add("Models", [](Module&) { HxModels::serveModels(makers()); });
  }

  static std::vector<ModelMaker> makers() {
    return {{"TalAlbum.albumModel(title)", "an album", albumModel},
            {"TalAlbum.iconModel", "a picture",
             [] { return LkReactive::constantB(make<LkImage>(2, 1, std::string(8, '\xff'))); }},
            {"TalAlbum.brokenModel", "an album that can't be read",
             [] { return LkReactive::constantErrorB("The disk is full"); }}};
  }
  // A static function, so that it can be passed as the maker of its own sub-model `next`. The
  // handlers share the variable `album`, which holds the state.
  static Ref<HxModel> albumModel(std::string_view title) {
    VariableBehavior album = LkReactive::variableB(Table{{"title", title}, {"photos", 0}});
    auto model = make<HxModel>(album);
    model->onEvent("rename(title)", "gives the album another name",
                   [album](std::string_view title) {
                     // The events change a copy and set that as the new value, so the value that
                     // was seen before stays as it was for the comparison.
                     Table changed = album->valueNow().table().copy();
                     changed.set("title", title);
                     album->set(changed);
                   });
    // Ends when the number of photos equals the count. From 0, import(2) sets 1 after a second and
    // 2 after another, then it stops.
    model->onEvent("import(count)", "adds photos, one a second", [album](int count) {
      return LkPromises::repeatUntilP([album, count] {
        return HxTimer::afterDelayP(1)->mapDataP([album, count] {
          Table changed = album->valueNow().table().copy();
          changed.set("photos", changed["photos"].number() + 1);
          album->set(changed);
          return changed["photos"] == Value(count);
        });
      });
    });
    // The cover is just the number that was passed, which makes the expected output short.
    model->onOpen("cover(size)", "its picture",
                  [](int size) { return LkReactive::constantB(size); });
    model->onOpen("next(title)", "the album after it", albumModel);
    return model;
  }

  void TearDown() override {
    // The prompt must be closed and released while the simulated world still exists.
    prompt->close();
    prompt = nullptr;
    Simulated::TearDown();
  }

  /// Runs lines until one fails. Returns what was printed; after a failure, its message is the last
  /// line.
  std::vector<std::string> type(std::initializer_list<const char*> lines) {
    for (const char* line : lines) {
      std::string outcome = outcomeOf(prompt->evaluateP(line));
      // Changes are printed at idle steps, so these must run before the next line is typed.
      world.runUntilQuiet();
      if (outcome.starts_with("error")) {
        // The outcome of a failure reads "error, " and then the message; the first 7 characters
        // are cut off.
        printed.push_back(outcome.substr(7));
        break;
      }
    }
    return std::exchange(printed, {});
  }

  std::vector<std::string> printed;
  // type() doesn't empty this list, so a test that looks at topics clears it first.
  std::vector<std::string> topics;
  // The prompt asks for the form at each output, so a test can change it between two lines. It is
  // declared before the prompt, which refers to it.
  ReadableForm form;
  Ref<Prompt> prompt = make<Prompt>(Prompt::Setup{
      .makers = makers(),
      .models = make<HxModels>(make<HxWorkerThread>("Models")),
      .print =
          [this](const std::vector<std::string>& lines, const std::string& topic) {
            printed.insert(printed.end(), lines.begin(), lines.end());
            topics.push_back(topic);
          },
      .form = [this] { return form; },
      .showsChanges = true,
  });
};

TEST_F(PromptTest, TellsWhatExpressionsGiveAndWhatChanges) {
  // Each returned value gets a line of its own, even nil, while the assignment prints nothing.
  EXPECT_THAT(type({"6 * 7", "x = 5", "x, nil, 'Müller'"}),
              ElementsAre("42", "5", "nil", "Müller"));
  // The lines begin with "album" although the model opened before the assignment, because the
  // prompt looks for the name at the idle step.
  EXPECT_THAT(type({"album = open('TalAlbum.albumModel', 'Norway')"}),
              ElementsAre("album.photos  0", "album.title   Norway"));
  EXPECT_THAT(type({"album:rename('北京')"}), ElementsAre("album.title  北京"));
  // The cover is printed once, as the result. The look around that follows finds the same value in
  // `seen` and adds nothing.
  EXPECT_THAT(type({"album.value.title", "album:open('cover', 40)"}), ElementsAre("北京", "40"));
  EXPECT_THAT(type({"album"}), ElementsAre("photos  0", "title   北京"));
  // A plain print puts its values on one line with two spaces between them; a model and its value
  // print alike, as a table.
  EXPECT_THAT(type({"print(1, 'x')", "print(album)", "print(album.value)"}),
              ElementsAre("1  x", "photos  0", "title   北京", "photos  0", "title   北京"));
  // A model can be passed instead of its value.
  EXPECT_THAT(type({"size = album:open('cover', 40)", "album:open('cover', size)", "size = nil"}),
              ElementsAre("size  40", "40"));
  topics.clear();
  // The changes come before the result of the wait, since a look around prints them before it
  // checks conditions. Both changes are of photos alone, so both have the same topic.
  EXPECT_THAT(type({"album:import(2)", "wait(function() return album.value.photos == 2 end)"}),
              ElementsAre("album.photos  1", "album.photos  2", "true"));
  // Both lines have the same topic, so the second can replace the first.
  EXPECT_EQ(topics[0], topics[1]);
  // A sub-model keeps the model that opened it.
  type({"next = album:open('next', 'Oslo'):open('next', 'Bergen')"});
  // No variable refers to the model in between, opened with 'Oslo'. The last one still answers to
  // events because it holds its parent.
  EXPECT_THAT(type({"next:rename('Lofoten')", "next = nil"}), ElementsAre("next.title  Lofoten"));
  // A model closes when no variable refers to it any more.
  EXPECT_EQ(universe.liveObjects()["HxModelHandle"], 1);
  // With the last variable gone, the handle is closed too, and nothing is printed about it.
  EXPECT_THAT(type({"album = nil"}), IsEmpty());
  EXPECT_EQ(universe.liveObjects()["HxModelHandle"], 0);
}

TEST_F(PromptTest, SaysWhatWouldBeRight) {
  type({"album = open('TalAlbum.albumModel', 'Norway')"});
  // Each line is typed on its own, with the message that must be the whole output. The album
  // opened before stays available for all of them.
  const std::pair<const char*, const char*> cases[] = {
      {"opne 'x'", "There is no opne; did you mean open?"},
      {"open 'albumModel'", "There is no model albumModel; did you mean TalAlbum.albumModel?"},
      {"x = *", "unexpected symbol near '*'"},
      {"open()", "open(name: string, arguments...): name is missing"},
      {"open 'TalAlbum.albumModel'", "TalAlbum.albumModel(title: string): title is missing"},
      {"open 'TalAlbum.brokenModel'", "The disk is full"},
      {"album:renam('x')", "The model albumModel has no event renam; did you mean rename?"},
      {"album:rename(7)", "rename(title: string): title is 7"},
      {"album:rename()", "rename(title: string): title is missing"},
      {"album:open 'covr'", "The model albumModel has no sub-model covr; did you mean cover?"},
      {"album:open 'cover'", "cover(size: whole number): size is missing"},
      {"album.open 'cover'", "Put a colon before open, not a dot"},
      {"album:cover(40)",
       "The model albumModel has no event cover; cover is a sub-model: "
       "use open(\"cover\")"},
      {"album.title",
       "The model albumModel has no event title; title is in its value: use value.title"},
      {"wait(album)",
       "wait takes a function or a promise, such as wait(function() return x.value end)"},
      {"help 'saev'", "There is no help about saev; did you mean save?"},
      {"save({}, 'x')",
       "save takes a text, data or a picture; json(value) makes a text of any value"},
  };
  for (auto& [line, message] : cases) EXPECT_THAT(type({line}), ElementsAre(message)) << line;
}

TEST_F(PromptTest, WaitsNoLongerThanItSays) {
  type({"album = open('TalAlbum.albumModel', 'Norway')"});
  // Simulated time, which passes without real waiting.
  double begin = world.now();
  EXPECT_THAT(
      type({"wait(function() return album.value.photos > 0 end, 5)"}),
      ElementsAre("Gave up waiting after 5 seconds. The values are:\nalbum.value\n  photos  "
                  "0\n  title   Norway"));
  EXPECT_NEAR(world.now() - begin, 5, 0.5);
  // Colours are turned on to show that the prompt uses them for values but leaves them out of
  // error messages.
  form.colours = Colours::all;
  EXPECT_THAT(type({"icon = open 'TalAlbum.iconModel'"}), ElementsAre(HasSubstr("\x1b")));
  // The function returns nothing, so the wait runs out of time. Its message describes the picture
  // in words, although the form now asks for colours.
  EXPECT_THAT(type({"wait(function() end, 5)"}), ElementsAre(HasSubstr("picture 2 × 1")));
  // An error in the condition ends the wait with that error instead of trying on until the time is
  // over.
  EXPECT_THAT(type({"wait(function() return nothing.value end)"}),
              ElementsAre("There is no nothing"));
  // The condition is also checked without any change of a model.
  ScriptEngine::current().setGlobal("isLate",
                                    Function([this, begin] { return world.now() > begin + 9; }));
  EXPECT_THAT(type({"wait(isLate)"}), ElementsAre("true"));
  // The field is there already, so the first check returns it.
  EXPECT_THAT(type({"waitFor(album, 'title')"}), ElementsAre("Norway"));
}

TEST_F(PromptTest, SavesAndHelps) {
  std::string path = LkPathUtils::child(LkPathUtils::getStandardFilePath("temp"), "title.txt");
  // As a global variable, the path needs no quoting within the typed lines.
  ScriptEngine::current().setGlobal("path", path);
  // `save` returns the path, which the prompt prints like any other value.
  EXPECT_THAT(type({"save('Müller', path)", "json({a = {1, 2}})"}),
              ElementsAre(path, R"({"a":[1,2]})"));
  EXPECT_EQ(LkFileUtils::readFile(path).message(), "Müller");
  ScriptEngine::current().setGlobal("picture", make<LkImage>(2, 1, std::string(8, '\xff')));
  type({"save(picture, path)"});
  // The picture has replaced the text and was encoded as JPEG in spite of the file's ending .txt.
  EXPECT_EQ(Jpeg::readHeader(LkFileUtils::readFile(path).message()).size, (Size{2, 1}));

  // The usage takes 37 columns with its spaces and is filled up to 39, where the purpose begins.
  EXPECT_THAT(type({"help()"}),
              testing::Contains("  TalAlbum.albumModel(title: string)   an album"));
  type({"album = open('TalAlbum.albumModel', 'Norway')"});
  // Here 29 columns are filled up to 39. The event is listed under the variable's name, not as
  // albumModel.
  EXPECT_THAT(
      type({"help(album)"}),
      testing::Contains("  album:rename(title: string)          gives the album another name"));
}

TEST_F(PromptTest, KnowsWhatIsUnfinished) {
  auto isUnfinished = prompt->rules().isUnfinished;
  // More input could complete these: an open block, a long string, a call and an assignment.
  for (const char* text : {"for i = 1, 2 do", "save([[a", "f(", "x ="})
    EXPECT_TRUE(isUnfinished(text)) << text;
  // Complete lines, and wrong ones that no further line could mend. A string in single quotes
  // can't go on after the end of its line, and the last text begins like compiled Lua.
  for (const char* text : {"", "x", "x = 5", "f()", "x y", "end", "open 'x", "\x1bLua"})
    EXPECT_FALSE(isUnfinished(text)) << text;
}

TEST_F(PromptTest, CompletesNames) {
  type({"album = open('TalAlbum.albumModel', 'Norway')", "list = {first = {second = 1}}"});
  // The number is the position where the completed name begins. In "x = ope" that is 4, the place
  // of the "o"; after an opening quote or a colon it is the next character.
  const std::tuple<const char*, size_t, std::vector<std::string>> cases[] = {
      {"x = ope", 4, {"open"}},
      {"open \"TalAlbum.a", 6, {"TalAlbum.albumModel"}},
      {"album:", 6, {"import", "rename", "open", "close"}},
      {"album.value.ti", 12, {"title"}},
      {"show(album:open('", 17, {"cover", "next"}},
      {"list.first.s", 11, {"second"}},
      {"nothing.first", 8, {}},
      {"_G.op", 3, {}},  // _G contains itself
  };
  for (auto& [text, start, names] : cases) {
    auto completion = prompt->rules().complete(text);
    EXPECT_EQ(completion.start, start) << text;
    EXPECT_EQ(completion.names, names) << text;
  }
}

/// Runs random scripts at the prompt, completes names in them, and checks them for faults.
struct RandomTyper : PromptTest {
  // The seed determines the scripts, so a failure can be repeated with the seed that the trace
  // shows.
  explicit RandomTyper(uint64_t seed) : scripts(seed) {}
  RandomScript scripts;

  // Types five scripts one after the other into the same prompt, so that each one meets what the
  // earlier ones have left behind.
  void TestBody() override {
    ScriptEngine& engine = ScriptEngine::current();
    // Gives the scripts a function that takes time, besides those of the prompt.
    engine.setGlobal("afterDelayP", Function(HxTimer::afterDelayP));
    for (int i = 0; i < 5; i++) {
      const std::string text = scripts.next();
      SCOPED_TRACE(text);
      // Completes after each seventh character, which also cuts the text in the middle of names
      // and strings. The results aren't compared; the calls just have to return.
      for (size_t length = 0; length < text.size(); length += 7)
        prompt->rules().complete(std::string_view(text).substr(0, length));
      // The checks for faults are made for scripts that compile.
      if (engine.canRun(text)) {
        LkLuaDecompiler::findSeriousWarningsInLuaSource({text});
        LkLuaDecompiler::findWarningsInLuaSource({text});
        VisibleNames::at(2, CompiledScript::describe({text}));
      }
      // Stops a script that doesn't end by itself: the condition is false for 20 looks and true
      // from the 21st on.
      engine.stopWhen([looks = 0]() mutable { return ++looks > 20; });
      auto run = LkReactivePromiseBridge::promiseToBehavior(prompt->evaluateP(text));
      // Longer than the 30 seconds that `wait` waits by default, so such a wait can run out before
      // the run is closed.
      world.runFor(40);
      run->close();
      // The limit must go before the next line, or it would stop that script too.
      engine.stopWhen(nullptr);
      // Whatever the random script did, the engine must still run a simple one.
      EXPECT_EQ(outcomeOf(engine.runP({"return 6 * 7"})), "data, 42");
    }
  }
  using PromptTest::TearDown;
};

TEST(RandomTyperTest, CanDoNoHarm) {
  for (uint64_t seed : seeds(100)) {
    SCOPED_TRACE(seed);
    RandomTyper typer(seed);
    // The object is created by hand and not by the test framework, so its body and its TearDown
    // have to be called here.
    typer.TestBody();
    typer.TearDown();
    // Stops at the first seed that fails, so that the output is about one case.
    if (HasFailure()) break;
  }
}

}  // namespace
}  // namespace talvo
