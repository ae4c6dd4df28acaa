#pragma once

// Base of the tests for the whole app: users with their devices, on which the screens of a library
// are open, and the simulated cloud service. Nothing else is simulated.
//
//   struct AppTest : AppFixture {
//     App phone{*this, "phone", ann}, laptop{*this, "laptop", ann};  // close after the test
//   };
//   TEST_F(AppTest, ...) {
//     const std::string photo = phone.import(160);
//     phone.library.open("loupe", {photo}).send("setCaption", {"Fjord"});
//     laptop.library.open("loupe", {photo}).shows("Fjord");
//   }

#include <regex>

#include "bridge/PendingErrors.h"
#include "core/Contains.h"
#include "core/PlainValues.h"
#include "images/ImagesModules.h"
#include "images/Jpeg.h"
#include "images/PicturesFixture.h"
#include "import/ImportMessages.h"
#include "import/ImportModules.h"
#include "media/MediaModules.h"
#include "models/TalLibraryService.h"
#include "models/TalZuImportService.h"
#include "sync/SyncFixture.h"
#include "util/LkFileUtils.h"

namespace talvo {

struct AppFixture : SyncFixture {
  using SyncFixture::SyncFixture;
  void addMoreTo(ModuleRegistry& modules) override {
    ImagesModules::addTo(modules);
    MediaModules::addTo(modules);
    ImportModules::addTo(modules);
    PendingErrors::addWorkersTo(modules);
  }

  class App;

  /// Returns the settings that the picture editor sends.
  static Table edited(Size size) {
    auto picture = [&](int part) {
      return LkData::make(
          Jpeg::encode(pictures::flag({size.width / part, size.height / part}), 80));
    };
    return {{"xmpBase", ""},
            {"xmpLook", "dark"},
            {"userOrientation", 1},
            {"preview", picture(1)},
            {"thumbnail", picture(4)},
            {"highDpiThumbnail", picture(2)},
            {"croppedWidth", size.width},
            {"croppedHeight", size.height}};
  }

  /// Returns a value as text, such as "{image = picture 160 × 120, photoCount = 3, }".
  static std::string onOneLine(const Value& value) {
    if (!value.isTable()) return value.toText();
    std::string text = "{";
    for (auto [key, field] : value.table()) text += key.toText() + " = " + onOneLine(field) + ", ";
    return text + "}";
  }

  /// A model that is open on a device.
  class Screen {
    const Ref<HxModel>& model() const { return app_->models_[number_]; }
    template <class T>
    static const T& member(const std::map<std::string, T, std::less<>>& all,
                           const std::string& name) {
      auto found = all.find(name);
      if (found == all.end()) throw Error("There is no " + name);
      return found->second;
    }

   public:
    Screen() = default;
    Screen(App& app, size_t number) : app_(&app), number_(number) {}

    Screen open(const std::string& name, const Values& values = {}) const {
      const PlainValues arguments(values);
      return app_->keep([&] { return member(model()->models, name)(arguments.values()).model; });
    }
    /// Returns the result of a sub-model that is a promise.
    Value resultOf(const std::string& name, const Values& values = {}) const {
      const PlainValues arguments(values);
      return app_->device.dataOf(
          [&] { return member(model()->models, name)(arguments.values()).promise; });
    }
    void send(const std::string& name, const Values& values = {}) const {
      const PlainValues arguments(values);
      app_->device.in([&] {
        if (auto work = member(model()->events, name)(arguments.values())) work->runUntilDone();
      });
      app_->world.runFor(1);
    }
    /// Returns the model's present value, on one line.
    std::string text() const {
      return app_->device.in([&] {
        const AnyBehavior& value = model()->valueB;
        return value->isErrorNow() ? "error: " + value->errorNow() : onOneLine(value->valueNow());
      });
    }
    /// Returns the part of the value that has to be up to date: a grid only changes when its photos
    /// do. Screens don't follow times, nor whether a photo can be edited or deleted.
    std::string news() const {
      const std::string all = text();
      if (all.starts_with("{listHash")) return all.substr(0, all.find(','));
      return std::regex_replace(all,
                                std::regex("(displayDate|timestamp|listHash|canDelete) = [\\w ]+|"
                                           "canDevelop = \\{[^}]*\\}"),
                                "");
    }
    /// Waits until the model's value contains the text. Fails the test if it never does.
    void shows(const std::string& wanted) const {
      auto isThere = [&] { return text().find(wanted) != std::string::npos; };
      if (!app_->world.runUntil(isThere, 300)) ADD_FAILURE() << text() << " hasn't " << wanted;
    }
    void close() const {
      app_->device.in([&] { model()->close(); });
    }

   private:
    App* app_ = nullptr;
    size_t number_ = 0;
  };

  /// The app as somebody uses it on a device.
  class App {
   public:
    App(AppFixture& fixture, std::string name, const cloud::User& user)
        : name(std::move(name)),
          world(fixture.world),
          device(fixture.add(this->name, user)),
          libraryId_(fixture.catalogId) {
      fixture.apps.push_back(this);
      begin();
    }

    /// Opens any model: `keep([] { return TalSettings::mainSettingsModel(); })`.
    Screen keep(const auto& make) {
      device.in([&] { models_.push_back(make()); });
      return {*this, models_.size() - 1};
    }
    void closeAll() {
      device.in([&] {
        for (const auto& model : models_) model->close();
        models_.clear();
      });
    }
    /// Kills the app and starts it again.
    void restart() {
      device.in([&] { models_.clear(); });
      device.kill();
      device.start();
      begin();
    }
    /// Closes all screens, and opens the library again.
    void startAnew() {
      closeAll();
      begin();
    }

    /// Imports a picture of this width and returns its id. Pictures with different widths count as
    /// different photos.
    std::string import(int width) {
      const char* kPhotos = "SELECT docId FROM coreInfo";
      const std::vector<std::string> before = device.column(kPhotos);
      const std::string file = std::to_string(width) + ".png";
      device.dataOf([&] {
        const std::string path = device.process->disk().root() + "/" + file;
        const std::string picture = pictures::pngOf(pictures::flag({width, 120}));
        EXPECT_TRUE(LkFileUtils::replaceFile(path, picture).isData());
        return TalZuImportService::importWorker().requestP(
            ImportMessages::importFile(libraryId_, device.owner().id, path, {}, {}));
      });
      // There may be more than one new photo, if a copy was synced meanwhile.
      for (const std::string& id : device.column(kPhotos))
        if (!contains(before, id) &&
            device.document("asset", id)["importSource"].table()["fileName"] == file)
          return id;
      return "";
    }

    /// All models that were opened. May only be used on the device's main thread.
    std::vector<Ref<HxModel>>& models() { return models_; }

    const std::string name;  // "phone"
    sim::World& world;
    Device& device;
    Screen library;
    Screen errors;  // what the user has been told

   private:
    friend Screen;
    void begin() {
      library = keep([&] { return TalLibraryService::makeCatalogModel(libraryId_); });
      errors = keep([] { return TalErrors::pendingErrorsModel(); });
    }
    const std::string libraryId_;
    std::vector<Ref<HxModel>> models_;
  };

  void TearDown() override {
    for (App* app : apps) app->closeAll();
    SyncFixture::TearDown();
  }
  std::vector<App*> apps;
};

}  // namespace talvo
