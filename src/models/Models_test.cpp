#include "models/Models.h"

#include "bridge/HxModels.h"
#include "catalog/ZuCatAlbums.h"
#include "core/Contains.h"
#include "models/ModelsFixture.h"
#include "util/LkData.h"
#include "util/LkPathUtils.h"

namespace talvo {
namespace {

using testing::HasSubstr;
using testing::Not;

/// A user who opens every model and sends every event, and only knows what `help` says. So new
/// models and events are tested, too, as soon as there are examples for their parameters.
struct ModelsTest : ModelsFixture {
  ModelsTest() {
    Models::addTo(device.process().modules());
    device.process().modules().add("Host", [](Module& module) {
      module.functions.emplace("adapt", Function([](Ref<HxModel> model) { return Value(model); }));
    });
  }

  /// Returns the parameters' names in a usage such as "rename(id: string, [name: string])".
  static std::vector<std::string> parametersOf(const std::string& usage) {
    std::vector<std::string> names;
    size_t start = usage.find('(');
    while (start != usage.npos && usage[start + 1] != ')') {
      start = usage.find_first_not_of(" ([", start + 1);
      names.push_back(usage.substr(start, usage.find_first_of(":.,)]", start) - start));
      start = usage.find(',', start);
    }
    return names;
  }
  Values examplesFor(const std::string& usage) {
    Values values;
    for (const std::string& name : parametersOf(usage)) {
      EXPECT_TRUE(examples.contains(name)) << usage << " needs an example for " << name;
      values.append(Values{examples[name]});
    }
    return values;
  }

  /// Returns whether an event or model has to come last, because it ends something that others
  /// need.
  static bool endsSomething(const std::string& name) {
    return std::ranges::any_of(std::initializer_list<const char*>{"delete", "leave", "logout"},
                               [&](const char* word) { return name.find(word) != name.npos; });
  }

  /// Sends an event. If it fails, the user has to be told, unless there was nothing to do.
  void send(const Ref<HxModelHandle>& model, std::string_view event, const Values& values) {
    const size_t printed = device.printed().size();
    const std::string before = told();
    device.disk().faults.room = room;
    model->postEvent(event, values);
    world.runFor(0.1);
    device.disk().faults = {};
    for (size_t i = printed; i < device.printed().size(); i++) {
      const std::string& line = device.printed()[i];
      if (line.find(" failed: ") != line.npos && line.find("no conflict") == line.npos)
        EXPECT_TRUE(told() != before) << line;
    }
  }
  std::string told() {
    auto newer = TalvoErrors::pendingErrorsModel();
    const std::string text = shown(newer, 0.1) + errors();
    newer->close();
    return text;
  }

  void look(const Ref<HxModelHandle>& model, const std::string& usage,
            const std::vector<std::string>& path) {
    const AnyBehavior value = model->valueB();
    world.runFor(0.1);
    if (value->isErrorNow()) EXPECT_THAT(value->errorNow(), Not(HasSubstr(usage)));
    if (const auto members = model->membersP(); outcomeOf(members).starts_with("data")) {
      const Table known = members->outcome()[0].table();
      for (auto [name, described] : known["events"].table()) {
        if (endsSomething(name.toText()) != isEnding) continue;
        const Values values = examplesFor(described.table()[1].toText());
        EXPECT_EQ(outcomeOf(model->checkEventP(name.text(), values)), "data, true") << name.text();
        send(model, name.text(), values);
        events++;
      }
      for (auto [selector, described] : known["models"].table()) {
        const std::string name = selector.toText(), help = described.table()[1].toText();
        // Some models open each other.
        if (contains(path, name) || (endsSomething(name) && !isEnding)) continue;
        auto next = path;
        next.push_back(name);
        look(model->openModel(name, examplesFor(help)), help, next);
      }
    }
    model->close();
    screens++;
  }

  /// Adds a photo and an album, and sets an example for each parameter.
  void makeExamples() {
    const std::string photo = addPhoto("2012-05-02T08:07:06");
    const Value album = dataOf(ZuCatAlbums::createAlbumP(*catalog, "Norway"));
    const std::string folder = LkPathUtils::getStandardFilePath("temp");
    const Value picture = LkData::make("a JPEG");
    examples = {{"albumId", album},
                {"appState", "Library"},
                {"assetId", photo},
                {"assetIds", Table::list({photo})},
                {"assetUrls", Table::list({"photo.jpg"})},
                {"channel", "Library"},
                {"commentId", photo},
                {"date", "2012-05-02T09:00:00"},
                {"emails", Table::list({"ben@example.com"})},
                {"extra", Table()},
                {"filter", Table()},
                {"folder", folder},
                {"function", "Host.adapt"},
                {"grouping", "date"},
                {"id", 1},
                {"info", Table()},
                {"isAllowed", true},
                {"isShared", true},
                {"itemId", photo},
                {"libraryId", catalogId},
                {"limit", 10},
                {"md5", photo},
                {"name", "Summer"},
                {"onlyMine", true},
                {"provider", "zorvaId"},
                {"requestTime", 1},
                {"resolveWith", "local"},
                {"row", Table{{"email", "ben@example.com"}}},
                {"settings", Table{{"userOrientation", 6},
                                   {"preview", picture},
                                   {"thumbnail", picture},
                                   {"highDpiThumbnail", picture}}},
                {"text", "Lovely"},
                {"token", "token"},
                {"trackId", "date\t2012-05-02"},
                {"url", "resource:///ivq_workflow.html"}};
  }

  /// Tries all models that the host can open. Those that end something come last.
  void lookAtAll() {
    makeExamples();
    auto models = make<HxModels>(make<HxWorkerThread>(Models::kWorker));
    for (bool isLast : {false, true}) {
      isEnding = isLast;
      for (const ModelMaker& maker : Models::list()) {
        const std::string name(maker.usage.name()), usage = maker.usage.toText();
        look(models->openModel(name, examplesFor(usage)), usage, {name});
      }
    }
    models->close();
    examples.clear();
  }

  std::map<std::string, Value> examples;
  uint64_t room = sim::Disk::kEndless;  // on the disk, for each event
  bool isEnding = false;
  int screens = 0, events = 0;
};

TEST_F(ModelsTest, LeaveNothingBehind) {
  lookAtAll();
  EXPECT_GT(screens, 200);
  EXPECT_GT(events, 100);
}

TEST_F(ModelsTest, TellOfWhateverAFullDiskRefuses) {
  room = 0;
  lookAtAll();
}

TEST_F(ModelsTest, FinishChangesToAlbumsThoughTheLibraryCloses) {
  makeExamples();
  auto models = make<HxModels>(make<HxWorkerThread>(Models::kWorker));
  const Value album = examples["albumId"], photo = examples["assetId"];
  const std::pair<const char*, Values> changes[] = {
      {"createAlbum", {"Sweden"}},
      {"renameAlbum", {album, "Norge"}},
      {"albumDetailViewAddToAlbum", {album, examples["assetIds"]}}};
  for (const auto& [change, values] : changes) {
    auto library = models->openModel("TalLibraryService.makeCatalogModel", {catalogId});
    library->openModel("albumsViewModel")->openModel(change, values);
    library->close();
    world.runFor(1);
  }
  auto library = models->openModel("TalLibraryService.makeCatalogModel", {catalogId});
  const AnyBehavior albums = library->openModel("albumList")->valueB(),
                    photos = library->openModel("album", {album})->valueB();
  world.runFor(1);
  EXPECT_THAT(onOneLine(albums->valueNow()), AllOf(HasSubstr("Sweden"), HasSubstr("Norge")));
  EXPECT_THAT(onOneLine(photos->valueNow()), HasSubstr(photo.toText()));
  models->close();
  examples.clear();
}

TEST_F(ModelsTest, RemoveAPersonFromALibraryThoughTheAppCloses) {
  const std::string library = "/v1.0/catalogs/" + catalogId, ben = "ben@example.com";
  cloud.answer(ada.request("POST", library, R"({"users":["+mailto:)" + ben + R"("]})"));
  auto people = [&] {
    return std::string(cloud.answer(ada.request("GET", library + "/users")).body.view());
  };
  EXPECT_THAT(people(), HasSubstr(ben));
  auto models = make<HxModels>(make<HxWorkerThread>(Models::kWorker));
  models->openModel("TalZuAccountService.libraryListModel")
      ->openModel("catalogInfo", {catalogId, "Norway"})
      ->openModel("removeEmail", {Table{{"email", ben}}});
  models->close();
  world.runFor(5);
  EXPECT_THAT(people(), Not(HasSubstr(ben)));
}

TEST_F(ModelsTest, OfAClosedLibrarySayWhatToDo) {
  makeExamples();
  auto models = make<HxModels>(make<HxWorkerThread>(Models::kWorker));
  const auto library = models->openModel("TalLibraryService.makeCatalogModel", {catalogId});
  const auto newer = models->openModel("TalvoModels.makeLibraryModel", {catalogId});
  const auto loupe = library->openModel("loupe", {examples["assetId"], {}});
  world.runFor(1);
  ZuAccountService::setCurrentUser({});
  world.runFor(1);
  auto expectAdvice = [&](const Ref<HxModelHandle>& model, const std::string& name,
                          const std::string& advice) {
    const AnyBehavior value = model->valueB();
    world.runFor(0.1);
    EXPECT_EQ(value->isErrorNow() ? value->errorNow() : "(no error)", advice) << name;
    model->close();
  };
  for (const auto& from : {library, newer, loupe}) {
    const Table members = dataOf(from->membersP()).table();
    EXPECT_FALSE(members["models"].table().empty());
    for (auto [name, described] : members["models"].table())
      expectAdvice(from->openModel(name.text(), examplesFor(described.table()[1].toText())),
                   name.toText(), "This library has been closed. Please open it again.");
  }
  for (const char* name : {"TalLibraryService.makeCatalogModel", "TalvoModels.makeLibraryModel"})
    expectAdvice(models->openModel(name, {catalogId}), name,
                 "You have signed out. Please sign in and try again.");
  for (const auto& model : {loupe, newer, library}) model->close();
  models->close();
  examples.clear();
}

}  // namespace
}  // namespace talvo
