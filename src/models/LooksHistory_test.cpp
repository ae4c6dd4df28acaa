// Somebody who edits how photos look, on three devices: turns, crops and brightens them, leaves the
// editor at any moment, copies photos and resolves conflicts, while networks, devices and the
// service fail. In the end each photo has the look that was chosen last.
// All screens, the service and saved files show that look.
//
// To print the steps of a seed that fails: TEST_SEEDS=7 build/dev/models_test
// --gtest_filter='LooksHistory*'

#include "catalog/ZuCatConflicts.h"
#include "catalog/ZuCatCopying.h"
#include "images/Renditions.h"
#include "media/HxZuRenditionServer.h"
#include "media/LkExportJpegService.h"
#include "media/ZuCatOriginals.h"
#include "models/AppFixture.h"
#include "testing/Seeds.h"
#include "transfers/WompaMessages.h"

namespace talvo {
namespace {

struct LooksHistory : AppFixture {
  LooksHistory(uint64_t seed, std::string& told) : AppFixture(seed), random(seed), told(told) {
    told.clear();
  }
  void TestBody() override {}

  std::mt19937_64 random;
  std::string& told;
  size_t pick(size_t count) { return random() % count; }
  void tell(const std::string& line) { told += "\n" + std::to_string(world.now()) + " " + line; }

  App phone{*this, "phone", ann}, laptop{*this, "laptop", ann}, tablet{*this, "tablet", ann};

  struct Photo {
    std::string id, original;
    std::set<std::string> looks;  ///< those that no later choice has replaced
  };
  std::vector<Photo> photos;

  static std::string lookOf(const Table& document) {
    const auto look = DevelopSettings::of(document["develop"].tableOrEmpty());
    return std::to_string(look.userOrientation) + look.toXmp();
  }

  int edits = 0;
  void change(DevelopSettings& look) {
    const double left = static_cast<double>(pick(3)) / 4, top = static_cast<double>(pick(3)) / 4;
    const size_t kind = pick(4);
    if (kind == 0) look = {};
    if (kind == 2) look.crop = {left, top, left + 0.25, top + 0.5};
    if (kind == 3) look.contrast = static_cast<double>(pick(5)) / 4 - 0.5;
    if (kind == 1) look.turnRight();
    // Hardly any look comes twice: if the answer to an edit is lost, and another device then goes
    // back to the look before, the edit is sent again.
    if (kind != 1 || look.exposure == 0) look.exposure = ++edits / 50.0;
  }
  /// Returns what the editor sends for the photo with this look.
  static Table settingsFor(const Photo& photo, const DevelopSettings& look) {
    const Picture picture(photo.original);
    const Renditions made = Renditions::of(picture, look);
    const Size size = look.sizeOf(picture.size());
    return {{"xmpBase", look.toXmp()},
            {"userOrientation", look.userOrientation},
            {"croppedWidth", size.width},
            {"croppedHeight", size.height},
            {"preview", LkData::make(made.preview)},
            {"thumbnail", LkData::make(made.thumbnail)},
            {"highDpiThumbnail", LkData::make(made.thumbnail2x)}};
  }
  void edit(App& app, Photo& photo) {
    const Table before = app.device.document("asset", photo.id);
    // Nobody can edit a photo on a device before the device or the service has its original.
    if (!ZuCatOriginals::originalAvailable(before)) return;
    const Screen editor = app.library.open("loupe", {photo.id}).open("develop");
    DevelopSettings look = DevelopSettings::of(before["develop"].tableOrEmpty());
    change(look);
    world.runFor(static_cast<double>(pick(4) * 5));
    if (pick(6) == 0) {
      tell(app.name + " cancels an edit of " + photo.id);
      return pick(2) == 0 ? editor.send("cancel") : editor.close();
    }
    const PlainValues settings(Values{settingsFor(photo, look)});
    app.device.in([&] {
      app.models().back()->events.find("apply")->second(settings.values())->runUntilDone();
    });
    const size_t next = pick(8);
    if (next == 0) app.restart();
    if (next == 1) app.startAnew();
    if (next == 2) editor.close();
    // Reads the photo until it has the new look. A second later, another device's look may have
    // replaced it: if two devices send a look at the same moment, the service keeps the one that
    // arrives last, and soon both devices show that one.
    Table after;
    const bool isSaved = world.runUntil(
        [&] {
          after = app.device.document("asset", photo.id);
          return lookOf(after) == std::to_string(look.userOrientation) + look.toXmp();
        },
        1);
    world.runFor(1);
    tell(app.name + " edits " + photo.id + ": " + lookOf(after));
    if (next == 0 && !isSaved) return;  // the power failed before
    EXPECT_TRUE(isSaved);
    photo.looks.erase(lookOf(before));
    photo.looks.insert(lookOf(after));
  }
  void copy(App& app, const Photo& photo) {
    const std::string outcome = app.device.outcomeOf(
        [&] { return ZuCatCopying::copyPhotoP(*app.device.catalog, photo.id, {}); });
    tell(app.name + " copies " + photo.id + ": " + outcome);
    if (!outcome.starts_with("data, ")) return;
    const std::string id = outcome.substr(6);
    const Table document = app.device.document("asset", id);
    photos.push_back({id, photo.original, {lookOf(document)}});
  }
  /// Returns whether there was a conflict.
  bool resolveAll(App& app) {
    bool any = false;
    for (Photo& photo : photos) {
      const Table ours = app.device.document("asset", photo.id);
      if (!ours["_conflict"].isTable()) continue;
      any = true;
      const Table theirs = ours["_conflict"].table();
      using enum ZuCatConflicts::ResolveWith;
      const bool takesOurs = pick(2) == 0;
      const auto& [taken, left] = takesOurs ? std::pair(ours, theirs) : std::pair(theirs, ours);
      tell(app.name + " takes " + lookOf(taken) + ", not " + lookOf(left));
      EXPECT_TRUE(theirs["develop"].isTable()) << "there was nothing to choose";
      photo.looks.erase(lookOf(left));
      photo.looks.insert(lookOf(taken));
      app.device.dataOf([&] {
        return ZuCatConflicts::resolveConflictP(*app.device.catalog, photo.id,
                                                takesOurs ? local : server);
      });
    }
    return any;
  }
  void fail() {
    cloud::Fault fault{.method = pick(2) == 0 ? "PUT" : "GET", .path = "*", .times = 1 + pick(4)};
    fault.losesAnswer = pick(2) == 0;
    if (!fault.losesAnswer) fault.answer = HttpResponse{.status = 500, .body = std::string("oops")};
    cloud.faults().add(fault);
  }
  void step() {
    App& app = *apps[pick(apps.size())];
    Photo& photo = photos[pick(photos.size())];
    const size_t kind = pick(20);
    if (kind < 11) {
      edit(app, photo);
    } else if (kind < 14) {
      app.device.process->reachability().set(pick(3) == 0 ? "unreachable" : "wifi");
    } else if (kind < 15) {
      app.device.in([&] {
        Catalog::wompa().requestP(WompaMessages::purgeAllEligible(catalogId))->runUntilDone();
      });
    } else if (kind < 16) {
      resolveAll(app);
    } else if (kind < 17) {
      if (photos.size() < 4) copy(app, photo);
    } else if (kind < 18) {
      fail();
    } else {
      world.runFor(static_cast<double>(pick(60)));
    }
  }

  /// Returns whether a picture looks like the JPEG.
  static bool isLike(const Value& shown, const std::string& jpeg) {
    const auto* image = shown.as<LkImage>();
    const Bitmap wanted = Picture(jpeg).pixels();
    const auto [width, height] = wanted.size();
    return image && Size(int(image->width), int(image->height)) == wanted.size() &&
           std::memcmp(image->pixels().view().data(), wanted.row(0),
                       size_t(4) * size_t(width) * size_t(height)) == 0;
  }
  void check(App& app, const Photo& photo, const Table& there) {
    const Table document = app.device.document("asset", photo.id);
    const std::string name = app.name + ", " + photo.id + " " + lookOf(document);
    EXPECT_TRUE(photo.looks.contains(lookOf(document))) << name << " wasn't chosen last";
    const auto look = DevelopSettings::of(document["develop"].tableOrEmpty());
    const Picture picture(photo.original);
    const Renditions wanted = Renditions::of(picture, look);

    const Table files = there["files"].table();
    const Value preview = files["/rels/rendition_type/1024"];
    // The simulated service makes a missing picture by copying the original.
    if (preview == HxDigest::digest(photo.original, "SHA256").hex) return;
    EXPECT_EQ(preview.toText(), HxDigest::digest(wanted.preview, "SHA256").hex) << name;
    for (const bool isPreview : {true, false})
      app.device.in([&] {
        HxZuRenditionServer& server = HxZuRenditionServer::of(*app.device.catalog);
        const auto shown = isPreview ? server.previewB(photo.id) : server.thumbnailB(photo.id);
        const std::string& jpeg = isPreview ? wanted.preview : wanted.thumbnail2x;
        EXPECT_TRUE(world.runUntil([&] { return isLike(shown->valueNow(), jpeg); }, 100))
            << name << " is shown as " << shown->valueNow().toText();
        shown->close();
      });

    const std::string folder = app.device.process->disk().root() + "/" + photo.id;
    app.device.dataOf([&] {
      return LkExportJpegService::exportMultiplePhotosP(*app.device.catalog,
                                                        Table::list({photo.id}), folder,
                                                        LkExportJpegService::Kind::photo)
          .resultP;
    });
    for (const auto& entry : std::filesystem::directory_iterator(folder))
      EXPECT_EQ(pictures::colorsOf(Picture(pictures::fileAt(entry.path())).pixels()),
                pictures::colorsOf(look.applyTo(picture.pixels())))
          << name;
  }
  void run() {
    for (const int width : {100, 120}) {
      const std::string id = phone.import(width);
      const Table document = phone.device.document("asset", id);
      photos.push_back({id, pictures::pngOf(pictures::flag({width, 120})), {lookOf(document)}});
    }
    settle(pick(2) == 0 ? 60 : 1);
    for (int i = 0; i < 25; i++) step();
    for (App* app : apps) app->device.process->reachability().set("wifi");
    bool isResolved = false;
    for (int i = 0; i < 10 && !isResolved; i++) {
      settle(300);
      isResolved = true;
      for (App* app : apps) {
        if (resolveAll(*app)) isResolved = false;
        settle(100);
      }
    }
    EXPECT_TRUE(isResolved);
    const Table there = cloud.contentsOf(catalogId);
    for (const Photo& photo : photos)
      for (App* app : apps) check(*app, photo, there[photo.id].table());
  }
};

TEST(LooksHistoryTest, EndsWithTheLooksThatWereChosenLast) {
  std::string story;
  for (uint64_t seed : seeds(2)) {
    LooksHistory history(seed, story);
    history.run();
    history.TearDown();
    if (HasFailure()) {
      std::cout << "seed " << seed << story << "\n";
      break;
    }
  }
}

}  // namespace
}  // namespace talvo
