// Every screen of the app stays open on two devices while their users change whatever they can, and
// while the network, the service and the disks fail. Again and again, each screen has to show the
// same as one that is opened at that moment. The screens are opened as an app opens them, by the
// names of their models. So new models are tried, too.
//
// To print the steps of a seed that fails: TEST_SEEDS=7 build/dev/models_test
// --gtest_filter='EveryScreen*'

#include <deque>
#include <regex>

#include "bridge/HxModels.h"
#include "core/Contains.h"
#include "models/Models.h"
#include "models/RandomAppFixture.h"
#include "testing/Seeds.h"
#include "util/HxDigest.h"

namespace talvo {
namespace {

/// Returns what a value shows, except for times, and for what screens don't follow: whether a photo
/// can be edited or deleted, whether an album that isn't shared allows downloads, and in grids, the
/// other fields of photos that still have the same place and shape.
std::string shownBy(const Value& value) {
  if (auto* image = value.as<LkImage>())
    return image->toText() + " " + HxDigest::digest(image->pixels().view(), "MD5").hex;
  if (!value.isTable()) return value.toText();
  const Table all = value.table();
  const std::regex left(all["aspectRatio"].isNumber()   ? "thumbnailMD5|favoritedCount|captureDate"
                        : all["activityData"].isTable() ? "listHash"
                        : all["canCaption"].isTrue()    ? "canDevelop|canDelete"
                        : all["albumId"].isText()       ? "allowDownloads"
                                                        : "displayDate|timestamp");
  std::string text = "{";
  for (auto [key, field] : all)
    if (!std::regex_match(key.toText(), left)) text += key.toText() + " = " + shownBy(field) + ", ";
  return text + "}";
}

struct EveryScreen : RandomAppFixture {
  using RandomAppFixture::RandomAppFixture;
  void addMoreTo(ModuleRegistry& modules) override {
    AppFixture::addMoreTo(modules);
    Models::addTo(modules);
  }

  std::string told;
  void tell(const std::string& line) { told += line.substr(0, 300) + "\n"; }

  const cloud::User ben = join();
  cloud::User join() {
    cloud::User user = cloud.signUp("ben@example.com", "secret", "Ben", "Example");
    letIn(user, "ben@example.com");
    return user;
  }
  App phone{*this, "phone", ann}, laptop{*this, "laptop", seed % 3 == 0 ? ann : ben};

  /// An open model. The functions below use it on the main thread of its device.
  struct Opened {
    std::string name;
    PlainValues arguments;
    int parent;  // the number of the model from which it was opened, or -1
    Ref<HxModelHandle> model;
    AnyBehavior value;
    std::map<std::string, std::string> events, actions;  // usages by name
  };
  struct Screens {
    App* app;
    Ref<HxModels> models;
    std::vector<Opened> open;
  };
  std::deque<Screens> all;

  void lookAround() {
    photos = phone.device.column("SELECT docId FROM coreInfo");
    albums = phone.device.column("SELECT docId FROM albums");
    comments = phone.device.column("SELECT docId FROM comment");
    days = phone.device.column("SELECT DISTINCT 'date\t' || displayDate FROM coreInfo");
  }
  Value argumentFor(const std::string& name, bool isOptional) override {
    return isOptional && pick(2) == 0 ? Value() : rightFor(name);
  }

  // Opening screens.

  /// Whether a model does something or answers once, instead of showing a value for some time.
  static bool isAction(const std::string& name) {
    static const std::regex kActions(
        "(accept|commit|confirm|copy|create|current|debug|decline|delete|duplicate|find|has|logout|"
        "prepare|remove|rename|report|request|save|share|sharingInfo|store|unshare|user|validate)"
        ".*|(facebook|google)Url|albumDetailViewAddToAlbum|photo(Exporting|Sharing)|setCoverImage");
    return std::regex_match(name, kActions);
  }
  /// Whether nothing would be left to try after this event or action.
  static bool endsAll(const std::string& name) {
    static const std::regex kEnds(
        "logout.*|(delete|leave)Catalog|declineInvitation|loginClosing|initLogin|webView.*");
    return std::regex_match(name, kEnds);
  }

  static Ref<HxModelHandle> openAgain(const Screens& screens, const Opened& screen,
                                      const Ref<HxModelHandle>& parent) {
    return parent ? parent->openModel(screen.name, screen.arguments.values())
                  : screens.models->openModel(screen.name, screen.arguments.values());
  }
  /// Opens a screen, and all that can be opened from it.
  void open(Screens& screens, const std::string& usage, int parent, std::vector<std::string> path) {
    const std::string name = usage.substr(0, usage.find('('));
    if (isAction(name) || contains(path, name)) return;
    path.push_back(name);
    Opened screen{name, PlainValues(argumentsFor(usage)), parent, {}, {}, {}, {}};
    screen.model =
        openAgain(screens, screen, parent < 0 ? nullptr : screens.open[size_t(parent)].model);
    screen.value = screen.model->valueB();
    const auto members = screen.model->membersP()->runUntilDoneP();
    world.runUntil([&] { return members->isResolved(); });
    const Table known = members->outcome()[0].tableOrEmpty();
    auto usagesOf = [&](const char* kind) {
      std::map<std::string, std::string> usages;
      for (auto [member, described] : known[kind].tableOrEmpty())
        usages[member.toText()] = described.table()[1].toText();
      return usages;
    };
    screen.events = usagesOf("events");
    screen.actions = usagesOf("models");
    const auto inner = screen.actions;
    std::erase_if(screen.actions, [](auto& action) { return !isAction(action.first); });
    const int number = static_cast<int>(screens.open.size());
    screens.open.push_back(std::move(screen));
    for (const auto& [selector, help] : inner) open(screens, help, number, path);
  }

  // The history.

  /// Compares each open screen with one that is opened now.
  void compare(const Screens& screens) {
    std::vector<Ref<HxModelHandle>> models;
    std::vector<AnyBehavior> values;
    for (const Opened& screen : screens.open) {
      models.push_back(
          openAgain(screens, screen, screen.parent < 0 ? nullptr : models[size_t(screen.parent)]));
      values.push_back(models.back()->valueB());
    }
    world.runFor(1);
    const auto epochs = screens.models->openModel("TalEpochModel.makeEpochModel");
    for (const char* event : {"signal", "scrollingStopped"}) epochs->postEvent(event);
    world.runFor(20);
    for (size_t i = 0; i < values.size(); i++) {
      const Opened& screen = screens.open[i];
      // These show something as it was when they were opened, or ask a question.
      if (contains(std::array{"develop", "trackEditModel", "trackSplitModel", "resolve",
                              "catalogInfo", "TalAnalytics.makeAnalyticsModel"},
                   screen.name))
        continue;
      auto text = [](const AnyBehavior& value) {
        return value->isErrorNow() ? value->errorNow() : shownBy(value->valueNow());
      };
      EXPECT_EQ(text(screen.value), text(values[i]))
          << screen.name << " " << shownBy(Table::list(screen.arguments.values())) << " on the "
          << screens.app->name;
    }
  }

  /// Sends an event to a new model, since some models keep what the user is about to do.
  void act(const Screens& screens) {
    const Opened& screen = screens.open[pick(screens.open.size())];
    const bool isEvent = pick(3) > 0;
    const auto& members = isEvent ? screen.events : screen.actions;
    if (members.empty()) return act(screens);
    const auto& [name, usage] =
        *std::next(members.begin(), static_cast<ptrdiff_t>(pick(members.size())));
    if (endsAll(name)) return;
    const PlainValues values(argumentsFor(usage));
    tell(screens.app->name + ": " + screen.name + "." + name + " " +
         shownBy(Table::list(values.values())));
    std::vector<const Opened*> path{&screen};
    while (path.back()->parent >= 0) path.push_back(&screens.open[size_t(path.back()->parent)]);
    Ref<HxModelHandle> model;
    for (const Opened* each : std::views::reverse(path)) model = openAgain(screens, *each, model);
    if (isEvent) {
      model->postEvent(name, values.values());
    } else {
      model->openModel(name, values.values());
    }
  }
  void step() {
    const Screens& screens = all[pick(all.size())];
    auto& process = *screens.app->device.process;
    const size_t kind = pick(100);
    if (kind < 6) {
      const bool isOn = process.reachability().status() == "wifi";
      tell(screens.app->name + (isOn ? ": no network" : ": network"));
      process.reachability().set(isOn ? "unreachable" : "wifi");
    } else if (kind < 9) {
      tell(screens.app->name + ": full disk");
      process.disk().faults.room = pick(2) * pick(200000);
    } else if (kind < 12) {
      const int status = std::array{500, 403, 404, 429}[pick(4)];
      tell("the service answers " + std::to_string(status));
      cloud.faults().add({.path = pick(2) == 0 ? "/v1.0/*" : "*/updates*",
                          .times = 1 + pick(9),
                          .answer = HttpResponse{.status = status}});
    } else if (kind < 18 && process.disk().faults.room == sim::Disk::kEndless) {
      tell(screens.app->name + ": another photo");
      screens.app->import(100 + static_cast<int>(pick(1000)));
    } else {
      screens.app->device.in([&] { act(screens); });
    }
    world.runFor(std::array{0.0, 0.01, 0.3, 5.0}[pick(4)]);
  }

  void run() {
    for (int width : {100, 101, 102}) phone.import(width);
    phone.library.open("albumsViewModel").open("createAlbum", {"Norway"});
    settle(5);
    lookAround();
    phone.library.open("albumsViewModel").send("addToAlbum", {albums[0], Table::list({photos[0]})});
    phone.library.open("comments", {photos[0]}).send("addComment", {"Nice"});
    settle();
    for (App* app : apps)
      app->device.in([&] {
        Screens& screens =
            all.emplace_back(app, make<HxModels>(make<HxWorkerThread>(Models::kWorker)));
        for (const ModelMaker& maker : Models::list()) open(screens, maker.usage.toText(), -1, {});
      });
    for (int round = 0; round < 5 && !HasFailure(); round++) {
      for (int i = 0; i < 12; i++) step();
      cloud.faults() = {};
      for (App* app : apps) {
        app->device.process->disk().faults = {};
        if (pick(3) > 0) app->device.process->reachability().set("wifi");
      }
      settle(300);
      tell("compared");
      for (const Screens& screens : all) screens.app->device.in([&] { compare(screens); });
      lookAround();
    }
    if (HasFailure()) std::cout << "seed " << seed << "\n" << told;
  }
  void TearDown() override {
    for (Screens& screens : all)
      screens.app->device.in([&] {
        screens.open.clear();
        screens.models->close();
        screens.models = nullptr;
      });
    AppFixture::TearDown();
  }
};

TEST(EveryScreenTest, ShowsTheSameAsANewOne) {
  for (uint64_t seed : seeds(2)) {
    EveryScreen screens(seed);
    screens.run();
    screens.TearDown();
    if (HasFailure()) break;
  }
}

}  // namespace
}  // namespace talvo
