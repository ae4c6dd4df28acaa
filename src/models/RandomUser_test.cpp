// A user who opens random screens, sends them random events, and closes them. Meanwhile the
// network, the disk and the whole device fail, a friend signs in in between, and another device
// deletes photos. Whatever happens, nothing crashes, no event raises an error that only a
// programmer understands, and no object leaks. Nobody comments or likes in the other's name. No
// screen says of a photo that it was deleted while it is there. After a restart, each photo and
// caption that the app has accepted is still there, on this device and on another one.
//
// To print the steps of a seed that fails: TEST_SEEDS=7 build/dev/models_test
// --gtest_filter='RandomUser*'

#include <set>

#include "catalog/ZuCatDeletion.h"
#include "core/Contains.h"
#include "core/LkTableUtils.h"
#include "models/Models.h"
#include "models/RandomAppFixture.h"
#include "testing/Seeds.h"
#include "util/LkStringUtils.h"

namespace talvo {
namespace {

struct RandomUser : RandomAppFixture {
  using RandomAppFixture::RandomAppFixture;

  const bool isHostile = seed % 3 == 0;  // whether arguments can be anything
  std::string told;
  /// Some of the runs use the slot store for documents.
  const bool hasSlotStore = usesSlotStore = seed % 4 == 0;
  App phone{*this, "phone", ann}, laptop{*this, "laptop", ann};

  // What is on the phone, and what was deleted from it.

  std::set<std::string> deleted;

  void lookAround() {
    auto add = [](std::vector<std::string>& known, const std::vector<std::string>& now) {
      for (const std::string& id : now)
        if (!contains(known, id)) known.push_back(id);
    };
    add(photos, phone.device.column("SELECT docId FROM coreInfo"));
    add(albums, phone.device.column("SELECT docId FROM albums"));
    add(comments, phone.device.column("SELECT docId FROM comment"));
    days = phone.device.column("SELECT DISTINCT 'date\t' || displayDate FROM coreInfo");
  }

  // Arguments for models and events.

  Value anything() {
    switch (pick(12)) {
      case 0:
        return {};
      case 1:
        return std::string(pick(2) * 20000, 'x');
      case 2:
        return "'; DROP TABLE coreInfo; --";
      case 3:
        return "../../../etc/passwd";
      case 4:
        return std::string("\xff\xfe\0\n%s^1{userName}", 18);
      case 5:
        return std::array{-1.0, 0.0, 1e300, std::nan(""), HUGE_VAL, 2.5}[pick(6)];
      case 6:
        return pick(2) == 0;
      case 7:
        return Table();
      case 8:
        return Table::list({anything(), anything()});
      case 9:
        return Table{{"id", anything()}, {"name", anything()}};
      case 10:
        return pick(photos);
      default:
        return pick(albums);
    }
  }
  Value argumentFor(const std::string& name, bool) override {
    // A wrong folder would be created, even outside of the simulated disk.
    const bool isWrong = isHostile && name != "folder" && pick(3) == 0;
    return isWrong ? anything() : rightFor(name);
  }

  // The user's actions. They run on the phone's main thread.

  struct Open {
    std::string name;
    std::string photo;  // that it was opened for
  };
  std::map<HxModel*, Open> open;

  /// The values that a field may have now: the latest that was saved, and those of all later
  /// attempts.
  struct Expected {
    std::vector<std::pair<int, std::string>> values;
  };
  std::map<std::string, Expected> captions;               // by photo that was imported
  std::map<std::string, std::set<std::string>> speakers;  // by what they have said
  std::map<std::string, std::set<std::string>> admirers;  // by photo
  int acts = 0;

  void tell(const std::string& line) {
    told += std::to_string(acts) + " " + line.substr(0, 150) + "\n";
  }
  void complain(const std::string& what, const Error& error) {
    tell("  raises " + error.message());
    // The host's screens don't offer these actions in such a state.
    for (const char* reason : {"wasn't opened from an album", "prepared for multiple saves"})
      if (error.message().find(reason) != std::string::npos) return;
    const std::string& text = error.message();
    if (isHostile || (isLeaving && (text.starts_with("You have signed out") ||
                                    text.starts_with("This library has been closed"))))
      return;
    ADD_FAILURE() << "seed " << seed << ": " << what << ": " << error.message();
  }
  void noteDeletions(const std::string& what, const Values& values) {
    if (what.find("elete") == what.npos) return;
    for (const std::string& photo : photos)
      if (onOneLine(Table::list(values)).find(photo) != std::string::npos) deleted.insert(photo);
  }

  void openFrom(const Open& before, const ModelMaker& maker) {
    const Values values = argumentsFor(maker.usage.toText());
    const std::string what = before.name + std::string(maker.usage.name());
    tell(what + " " + onOneLine(Table::list(values)));
    noteDeletions(what, values);
    try {
      ModelSource source = maker(values);
      if (source.promise) source.promise->runUntilDone();
      if (!source.model) return;
      phone.models().push_back(source.model);
      const bool isForPhoto = maker.usage.toText().find("(assetId") != std::string::npos;
      open[source.model.get()] = {what + ".", isForPhoto ? values[0].toText() : before.photo};
    } catch (const Error& error) {
      complain(what, error);
    }
  }

  void send(HxModel& model, const EventHandler& event) {
    const Open& screen = open[&model];
    const Values values = argumentsFor(event.usage.toText());
    const std::string name(event.usage.name()), what = screen.name + name;
    tell(what + " " + onOneLine(Table::list(values)));
    noteDeletions(what, values);
    if (name == "deleteAssetFromLibrary") deleted.insert(screen.photo);
    // The service refuses a comment on anything but a photo for ever, so sync would never be done.
    if (name == "addComment" && !contains(photos, screen.photo)) return;
    const std::string user = ZuAccountService::getCurrentUserId().value_or("nobody");
    if (name == "addComment" && values[0].isText())
      speakers[LkStringUtils::toUtf8(values[0].text())].insert(user);
    if (name == "toggleFavorite") admirers[screen.photo].insert(user);
    const int number = acts;
    Expected* caption = nullptr;
    if (name == "setCaption" && captions.contains(screen.photo) &&
        (values[0].isText() || values[0].isAbsent())) {
      caption = &captions[screen.photo];
      caption->values.emplace_back(
          number, values[0].isText() ? LkStringUtils::toUtf8(values[0].text()) : "");
    }
    try {
      Promise<void> work = event(values);
      if (!work) return;
      work->observeP([this, caption, number](const Outcome& outcome) {
            if (!outcome.isData())
              told += "  act " + std::to_string(number) +
                      " fails: " + outcome.toText().substr(0, 200) + "\n";
            if (caption && outcome.isData())
              std::erase_if(caption->values, [&](auto& value) { return value.first < number; });
          })
          ->runUntilDone();
    } catch (const Error& error) {
      complain(what, error);
    }
  }

  /// Returns whether nothing is left to be tried after this event.
  static bool endsAll(const std::string& name) {
    return name.starts_with("logout") || name.starts_with("TEMP_") || name == "deleteCatalog" ||
           name == "leaveCatalog" || name == "declineInvitation";
  }

  void act() {
    auto& models = phone.models();
    // Prefers models that were opened recently to the library itself.
    HxModel& model = *models[std::max(pick(models.size()), pick(models.size()))];
    auto any = [&](const auto& members) {
      for (int i = 0; i < 9; i++) {
        auto it = std::next(members.begin(), static_cast<ptrdiff_t>(pick(members.size())));
        if (!endsAll(it->first)) return &it->second;
      }
      return static_cast<decltype(&members.begin()->second)>(nullptr);
    };
    const size_t kind = pick(10);
    if (kind == 0) {
      const std::vector<ModelMaker> makers = Models::list();
      openFrom({}, makers[pick(makers.size())]);
    } else if (kind < 5 && !model.models.empty()) {
      if (auto* maker = any(model.models)) openFrom(open[&model], *maker);
    } else if (kind < 9 && !model.events.empty()) {
      if (auto* event = any(model.events)) send(model, *event);
    } else if (models.size() > 12) {
      const size_t closed = 2 + pick(models.size() - 2);  // the library and the errors stay
      models[closed]->close();
      open.erase(models[closed].get());
      models.erase(models.begin() + static_cast<ptrdiff_t>(closed));
    }
  }

  void step() {
    acts++;
    auto& process = *phone.device.process;
    const size_t kind = pick(100);
    if (kind < 4) {
      const bool isOn = process.reachability().status() == "wifi";
      tell(isOn ? "no network" : "network");
      process.reachability().set(isOn ? "unreachable" : "wifi");
    } else if (kind < 8) {
      const bool isFull = process.disk().faults.room != sim::Disk::kEndless;
      tell(isFull ? "room" : "full disk");
      process.disk().faults.room = isFull ? sim::Disk::kEndless : pick(2) * pick(200000);
    } else if (kind < 10) {
      tell("killed");
      restart();
    } else if (kind < 13) {
      const int status = std::array{500, 403, 404, 200, 0}[pick(5)];
      tell("the service answers " + std::to_string(status));
      cloud::Fault fault{.path = pick(2) == 0 ? "*" : "*/updates*", .times = 1 + pick(9)};
      if (status == 0) {
        fault.losesAnswer = true;
      } else {
        fault.answer = HttpResponse{.status = status, .headers = {}, .body = std::string("<html>")};
      }
      cloud.faults().add(fault);
    } else if (kind < 14) {
      changeUser();
    } else if (kind < 15) {
      if (photos.size() > 3) deleteElsewhere(pick(photos).toText());
    } else if (kind < 18) {
      tell("another photo");
      if (process.disk().faults.room == sim::Disk::kEndless) takeIn(100 + acts);
    } else {
      if (pick(5) == 0) {
        process.disk().faults = {};  // so that it can be asked
        lookAround();
      }
      phone.device.in([&] { act(); });
    }
    world.runFor(std::array{0.0, 0.01, 0.3, 5.0}[pick(4)]);
  }
  void deleteElsewhere(const std::string& photo) {
    tell("the laptop deletes " + photo);
    deleted.insert(photo);
    laptop.device.in([&] { ZuCatDeletion::deletePhotoP(*laptop.device.catalog, photo); });
  }
  void takeIn(int width) { captions[phone.import(width)].values = {{0, ""}}; }
  void restart() {
    open.clear();
    phone.restart();
  }
  /// Signs the user out and another one in, while the screens are still open.
  void changeUser() {
    isLeaving = true;
    phone.device.process->disk().faults = {};
    auto actSome = [&] {
      for (size_t i = pick(6); i > 0; i--) {
        acts++;
        phone.device.in([&] { act(); });
        world.runFor(std::array{0.0, 0.01, 0.3}[pick(3)]);
      }
    };
    tell("signs out");
    phone.device.in([&] { ZuAccountService::setCurrentUser({}); });
    actSome();
    const bool isBen = pick(2) == 0;
    tell(isBen ? "Ben signs in" : "Ann signs in");
    phone.device.handTo(isBen ? ben : ann);
    actSome();
    if (pick(3) == 0) {
      tell("killed");
      restart();
    } else {
      open.clear();
      phone.startAnew();
    }
    isLeaving = false;
  }
  bool isLeaving = false;
  const cloud::User ben = cloud.signUp("ben@example.com", "secret", "Ben", "Example");

  /// Opens some screens on the laptop: of the library, and of a photo.
  std::vector<Screen> openScreens(const std::string& photo) {
    std::vector<Screen> opened;
    for (const char* name :
         {"activityViewModel", "albumList", "albumsViewModel", "allPhotos", "backgroundModel",
          "conciseStatusBar", "detailedStatusView", "favorites", "favoritesViewModel",
          "makeActivityBadgeModel", "photoAddToNewAlbum", "photoDeletion", "showCloudyButtonModel",
          "tracksArray", "viewMenuOptionsAvailability"})
      opened.push_back(laptop.library.open(name));
    for (const char* grouping : {"addedBy", "events", "keywords", "zuUploadStatus"})
      opened.push_back(laptop.library.open("tracksArray", {grouping}));
    for (const char* name :
         {"assetDateEditModel", "comments", "largeCell", "loupe", "previewImage"})
      if (!deleted.contains(photo)) opened.push_back(laptop.library.open(name, {photo}));
    return opened;
  }

  void expectNobodySpeaksForOthers() {
    for (const auto& [id, value] : cloud.contentsOf(catalogId)) {
      const Table document = value.table();
      if (document["type"] == Document::kComment)
        EXPECT_THAT(speakers[document["body"].toText()],
                    testing::Contains(LkTableUtils::derefOpt(document, "author", "_id").toText()))
            << document["body"].toText();
      const Value favorites = LkTableUtils::derefOpt(document, "payload", "favorites");
      for (const auto& [user, since] : favorites.tableOrEmpty())
        EXPECT_THAT(admirers[id.toText()], testing::Contains(user.toText())) << id.toText();
    }
  }

  void run() {
    letIn(ben, "ben@example.com");
    for (int i = 0; i < 4; i++) takeIn(100 + i);
    phone.library.open("albumsViewModel").open("createAlbum", {"Norway"});
    world.runFor(1);
    lookAround();
    const std::string shown = photos[0];
    const std::vector<Screen> screens = openScreens(shown);
    for (int i = 0; i < 150; i++) step();

    cloud.faults() = {};
    phone.device.process->disk().faults = {};
    phone.device.process->reachability().set("wifi");
    world.runFor(5);
    lookAround();
    phone.device.handTo(ben);
    settle(60);
    phone.device.handTo(ann);
    restart();
    settle(600);
    const std::vector<Screen> fresh = openScreens(shown);
    settle(10);
    for (size_t i = 0; i < fresh.size(); i++)
      EXPECT_EQ(screens[i].news(), fresh[i].news()) << "on a screen that stayed open";
    for (App* app : apps) {
      if (usesSlotStore) break;  // its photos wait for ever, since it sends no pictures
      const Screen bar = app->library.open("conciseStatusBar");
      settle(20);
      EXPECT_THAT(bar.text(), testing::ContainsRegex("Up-to-date|Conflict"))
          << "on the " << app->name;
    }
    for (const std::string& photo : photos) {
      if (deleted.contains(photo)) continue;
      for (App* app : apps) {
        const Table document = app->device.document("asset", photo);
        EXPECT_TRUE(document["_deleted"].isAbsent() && document["width"].isNumber())
            << photo << " is lost on the " << app->name;
        if (!captions.contains(photo)) continue;  // a copy, which says what the photo said
        const std::string caption = document["caption"].textOrEmpty();
        const auto& may = captions[photo].values;
        EXPECT_TRUE(std::ranges::any_of(may, [&](auto& value) { return value.second == caption; }))
            << photo << " says '" << caption << "'";
      }
    }
    expectNobodySpeaksForOthers();
    for (App* app : apps)
      for (const std::string& line : app->device.process->printed())
        if (!isHostile && line.find("Error in") != std::string::npos &&
            line.find("JSON") == std::string::npos)  // which the service has garbled
          ADD_FAILURE() << line;
    if (HasFailure()) std::cout << "seed " << seed << "\n" << told;
  }
};

TEST(RandomUserTest, CanDoNoHarm) {
  for (uint64_t seed : seeds(4)) {
    RandomUser user(seed);
    user.run();
    user.TearDown();
    if (HasFailure()) break;
  }
}

}  // namespace
}  // namespace talvo
