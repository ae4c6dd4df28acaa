// Users work on several devices, only through the screens.

#include "bridge/HxModels.h"
#include "docstore/overlay/OverlayDatabase.h"
#include "models/AppFixture.h"
#include "models/DwLibrary.h"
#include "models/Models.h"
#include "models/TalLibraryInfo.h"
#include "models/TalLocalNotifications.h"
#include "platform/HxPlatformInfo.h"
#include "reactive/LkReactivePromiseBridge.h"
#include "testing/ErrorOf.h"
#include "transfers/AssetPicture.h"

namespace talvo {
namespace {

using testing::HasSubstr;
using testing::Not;

struct WholeAppTest : AppFixture {
  void addMoreTo(ModuleRegistry& modules) override {
    AppFixture::addMoreTo(modules);
    Models::addTo(modules);
  }
  App phone{*this, "phone", ann}, laptop{*this, "laptop", ann};

  /// Leaves no room on the device's disk, and no reserve that the app could use.
  static void fillDisk(App& app) {
    sim::Disk& disk = app.device.process->disk();
    std::filesystem::remove(disk.folders().paths.at("zorvaAppData") + "/Reserve");
    disk.faults.room = 0;
  }
};

TEST_F(WholeAppTest, SavesAPhotoThoughTheAppCloses) {
  const std::string photo = phone.import(160);
  const std::string folder = phone.device.process->disk().root() + "/saved";
  phone.device.in([&] {
    auto models = make<HxModels>(make<HxWorkerThread>(Models::kWorker));
    models->openModel("TalLibraryService.makeCatalogModel", {catalogId})
        ->openModel("loupe", {photo})
        ->openModel("saveToCameraRoll", {folder});
    models->close();
  });
  world.runFor(5);
  EXPECT_TRUE(std::filesystem::exists(folder) && !std::filesystem::is_empty(folder));
}

TEST_F(WholeAppTest, ImportsAPhotoOfALostDocumentOnceThereIsRoom) {
  phone.device.in([&] {
    const std::string folder = phone.device.catalog->shared()->originalsFolderDocuments();
    const std::string picture = pictures::pngOf(pictures::flag({160, 120}));
    EXPECT_TRUE(LkFileUtils::mkdir(folder).isData());
    EXPECT_TRUE(LkFileUtils::replaceFile(folder + "/found.png", picture).isData());
  });
  uint64_t& room = phone.device.process->disk().faults.room;
  room = 10 << 20;
  world.runFor(100);
  room = sim::Disk::kEndless;
  phone.restart();
  world.runFor(100);
  EXPECT_EQ(phone.device.column("SELECT docId FROM coreInfo").size(), 1);
}

TEST_F(WholeAppTest, ImportsAPhotoOfALostDocumentOnceThereIsMemory) {
  struct NoMemory final : Threads {
    void start(std::string, std::function<void()>, std::function<void()>) override {
      throw std::bad_alloc();
    }
    void setPriority(Priority) override {}
  };
  settle();
  phone.device.process->process().provide<Threads>(std::make_shared<NoMemory>());
  phone.device.outcomeOf([&] {
    Catalog& library = *phone.device.catalog->shared();
    const std::string path = library.originalsFolderDocuments() + "/found.png";
    const std::string picture = pictures::pngOf(pictures::flag({160, 120}));
    EXPECT_TRUE(LkFileUtils::replaceFile(path, picture).isData());
    return library.docStore().setLocalStateP(OverlayDatabase::kUnknownOriginals,
                                             Table::list({path}));
  });
  settle();
  EXPECT_THAT(phone.device.column("SELECT docId FROM coreInfo"), testing::IsEmpty());
  phone.restart();
  settle();
  EXPECT_EQ(phone.device.column("SELECT docId FROM coreInfo").size(), 1);
}

TEST_F(WholeAppTest, KeepsAnEditThoughTheDiskIsFullAndTheCacheCleared) {
  const std::string photo = phone.import(160);
  settle();
  auto editor = phone.library.open("loupe", {photo}).open("develop");
  editor.shows("encodedImagePath");
  const std::string shown = editor.text();
  const size_t start = shown.find("encodedImagePath = ") + 19;
  const std::string path = shown.substr(start, shown.find(',', start) - start);
  auto isThere = [&] {
    return phone.device.in([&] { return LkFileUtils::exists(path).has_value(); });
  };
  auto info = phone.keep([&] { return TalLibraryInfo::catalogInfoModel(catalogId, "Ann's"); });
  info.send("clearCache");
  settle();
  EXPECT_TRUE(isThere()) << path;

  Table unreadable = edited({400, 800});
  unreadable.set("xmpLook", 7);
  EXPECT_EQ(errorOf([&] { editor.send("apply", {unreadable}); }),
            "ZuDevelopSession:saveAndCloseP: develop look settings should be a string");
  fillDisk(phone);
  editor.send("apply", {edited({400, 800})});
  EXPECT_THAT(phone.errors.text(), HasSubstr("make sure that this device has enough free space"));
  phone.device.process->disk().faults = {};
  editor.send("apply", {edited({400, 800})});
  phone.library.open("allPhotos").shows("aspectRatio = 0.5");
  auto cell = laptop.library.open("thumbnailCell", {photo});
  auto epochs = laptop.library.open("makeEpochModel");
  for (const char* event : {"signal", "scrollingStopped"}) epochs.send(event);
  cell.shows("picture 200 × 400");
}

TEST_F(WholeAppTest, SaysThatTheDiskIsFullAndNotThatTheServiceIsAway) {
  const std::string photo = phone.import(160);
  auto sheet = phone.library.open("detailedStatusView");
  settle();
  fillDisk(phone);
  laptop.library.open("loupe", {photo}).send("setCaption", {"Fjord"});
  sheet.shows("Please free up space");
  phone.device.process->disk().faults = {};
  sheet.shows("showBigCloudyInsteadOfBar = true");
  phone.library.open("loupe", {photo}).shows("caption = Fjord");
}

TEST_F(WholeAppTest, GetsPhotosReadyToShare) {
  const std::string fjord = phone.import(160), town = phone.import(170);
  phone.library.open("loupe", {fjord}).send("setCaption", {"Fjord"});
  auto sharing = phone.library.open("photoSharing", {Table::list({town, fjord})});
  sharing.shows("result = {");
  EXPECT_THAT(sharing.text(), HasSubstr("progress = 1, "));
  EXPECT_THAT(sharing.text(), HasSubstr(fjord + " = {caption = Fjord, preview = "));
  EXPECT_THAT(sharing.text(), HasSubstr(town + " = {preview = "));
}

TEST_F(WholeAppTest, FindsThePageForReportingAPhoto) {
  const std::string photo = phone.import(160);
  settle();
  EXPECT_THAT(laptop.library.open("loupe", {photo}).resultOf("reportAbuseUrl").toText(),
              HasSubstr("/abuse_report"));
}

TEST_F(WholeAppTest, SyncsUntilTheLastModelOfALibraryCloses) {
  const std::string photo = phone.import(160);
  auto other = phone.keep([&] { return DwLibrary::makeLibraryModel(catalogId); });
  auto loupe = phone.library.open("loupe", {photo});
  other.close();
  loupe.send("setCaption", {"Fjord"});
  laptop.library.open("loupe", {photo}).shows("caption = Fjord");
}

TEST_F(WholeAppTest, WritesNothingWhileNobodyUsesIt) {
  phone.import(160);
  phone.library.open("allPhotos");
  world.runFor(600);
  constexpr uint64_t kRoom = 1 << 30;
  uint64_t& room = phone.device.process->disk().faults.room;
  room = kRoom;
  world.runFor(3600);
  EXPECT_EQ(kRoom - room, 0U);
}

TEST_F(WholeAppTest, GoesOnFetchingOriginalsWhenALibraryOpensAgain) {
  laptop.device.in([&] {
    auto computer = std::make_shared<HxPlatformInfo>(HxPlatformInfo::current());
    computer->isDesktop = true;
    laptop.device.process->process().provide(computer);
    LkPrefs::set("DownloadOriginals", true);
  });
  settle(1);
  laptop.library.close();
  laptop.library = laptop.keep([&] { return TalLibraryService::makeCatalogModel(catalogId); });
  const std::string photo = phone.import(160);
  settle();
  const Table document = laptop.device.document("asset", photo);
  EXPECT_TRUE(AssetFields::originalFilePath.in(document));
}

TEST_F(WholeAppTest, KeepsBothCaptionsOfAPhoto) {
  const std::string photo = phone.import(160);
  laptop.library.open("allPhotos").shows(photo);
  for (App* app : apps) app->device.process->reachability().set("unreachable");
  phone.library.open("loupe", {photo}).send("setCaption", {"Fjord"});
  laptop.library.open("loupe", {photo}).send("setCaption", {"Lake"});
  for (App* app : apps) {
    app->device.process->reachability().set("wifi");
    settle();
  }
  auto bar = laptop.library.open("conciseStatusBar");
  bar.shows("1 Conflict");
  auto conflicts = laptop.library.open("detailedStatusView").open("conflictedPhotos");
  conflicts.shows(photo);
  auto choice = conflicts.open("resolve", {photo});
  settle(5);
  EXPECT_THAT(choice.text(), HasSubstr("keepFirstOption = Keep Local Version"))
      << "the phone, where the photo comes from, has the other one";
  laptop.library.open("loupe", {photo}).send("toggleFavorite");
  choice.send("resolveConflict", {photo, "fork"});
  bar.shows("Up-to-date");
  settle();
  for (App* app : apps) {
    const auto photos =
        app->device.column("SELECT docId FROM coreInfo ORDER BY docId != '" + photo + "'");
    ASSERT_EQ(photos.size(), 2);
    app->library.open("loupe", {photos[0]}).shows("caption = Fjord");
    app->library.open("loupe", {photos[0]}).shows("isMyFavorite = true");
    app->library.open("loupe", {photos[1]}).shows("caption = Lake");
  }
}

TEST_F(WholeAppTest, OpensAndTakesCommentsWithoutANetwork) {
  const std::string photo = phone.import(160);
  phone.library.open("comments", {photo}).send("addComment", {"Nice"});
  phone.library.shows("Ann's Library");
  settle();
  phone.device.process->reachability().set("unreachable");
  cloud.kill();
  phone.restart();
  phone.device.process->reachability().set("unreachable");
  phone.library.shows("catalogName = Ann's Library");
  phone.library.open("allPhotos").shows(photo);
  auto comments = phone.library.open("comments", {photo});
  comments.shows("body = Nice");
  comments.send("addComment", {"And so green"});
  comments.shows("body = And so green");
  EXPECT_THAT(phone.library.text(), Not(HasSubstr("error")));
  cloud.start();
  phone.device.process->reachability().set("wifi");
  laptop.library.open("comments", {photo}).shows("body = And so green");
}

TEST_F(WholeAppTest, IsUpToDateOnlyOnceAllIsSent) {
  cloud.kill();
  const std::string photo = phone.import(160);
  phone.restart();
  cloud.start();
  EXPECT_EQ(phone.library.resultOf("hasOngoingCatalogWork"), true);
  phone.library.open("conciseStatusBar").shows("Up-to-date");
  EXPECT_TRUE(cloud.contentsOf(catalogId)[photo].isTable());
}

TEST_F(WholeAppTest, DoesWhatWasAskedThoughItsScreenCloses) {
  const std::string photo = phone.import(160);
  settle();
  auto loupe = laptop.library.open("loupe", {photo});
  loupe.resultOf("shareUrl");
  loupe.shows("isShared = true");
  for (const char* name : {"duplicateAsset", "unshare"})
    laptop.device.in([&] {
      auto shown = LkReactivePromiseBridge::promiseToBehavior(
          laptop.models().back()->models.find(name)->second({}).promise);
      world.runFor(0.01);
      shown->close();
    });
  loupe.close();
  settle();
  EXPECT_EQ(laptop.device.column("SELECT docId FROM coreInfo").size(), 2);
  laptop.library.open("loupe", {photo}).shows("isShared = false");
}

TEST_F(WholeAppTest, IsDoneWithAPhotoThatWasDeletedBeforeItsEdit) {
  const std::string photo = phone.import(160);
  auto bar = laptop.library.open("conciseStatusBar");
  auto loupe = laptop.library.open("loupe", {photo});
  settle();
  phone.library.open("loupe", {photo}).send("deleteAssetFromLibrary");
  settle();
  loupe.send("setCaption", {"Fjord"});
  settle();
  EXPECT_THAT(bar.text(), HasSubstr("Up-to-date"));
}

struct DeletedElsewhereTest : WholeAppTest {
  const std::string photo = phone.import(160);
};

TEST_F(DeletedElsewhereTest, APhotoTakesNoWorkWithoutAWord) {
  laptop.library.open("allPhotos").shows(photo);
  auto loupe = laptop.library.open("loupe", {photo});
  auto comments = loupe.open("comments"), editor = loupe.open("develop");
  comments.send("addComment", {"Nice"});
  EXPECT_THAT(laptop.errors.text(), HasSubstr("errorQueue = {}"));
  phone.library.open("loupe", {photo}).send("deleteAssetFromLibrary");
  settle();
  loupe.send("setCaption", {"Fjord"});
  comments.send("addComment", {"So green"});
  editor.send("apply", {edited({400, 800})});
  EXPECT_THAT(laptop.errors.text(), testing::ContainsRegex("(This photo was deleted.*){3}"));
}

TEST_F(DeletedElsewhereTest, APhotoThatIsImportedAgainStays) {
  constexpr const char* kPhotos = "SELECT docId FROM coreInfo";
  auto connect = [](App& app, bool isOn) {
    app.device.process->reachability().set(isOn ? "wifi" : "unreachable");
  };
  settle();
  for (const bool isSentLate : {false, true}) {  // the deletion, after the import
    connect(laptop, false);
    connect(phone, !isSentLate);
    const std::string before = phone.device.column(kPhotos).at(0);
    phone.library.open("loupe", {before}).send("deleteAssetFromLibrary");
    if (!isSentLate) settle();
    EXPECT_EQ(laptop.import(160), "");  // the laptop doesn't know yet
    connect(phone, true);
    settle();
    connect(laptop, true);
    settle();
    const std::vector<std::string> photos = phone.device.column(kPhotos);
    ASSERT_EQ(photos.size(), 1) << isSentLate;
    EXPECT_NE(photos[0], before);
    EXPECT_TRUE(AssetPicture::isOriginalSent(laptop.device.document("asset", photos[0])));
  }

  phone.library.open("loupe", {phone.device.column(kPhotos)[0]}).send("deleteAssetFromLibrary");
  settle();
  EXPECT_THAT(laptop.device.column(kPhotos), testing::IsEmpty());
}

TEST_F(WholeAppTest, EndsWhileScreensAreOpen) {
  phone.library.open("activityViewModel");
  phone.library.open("makeActivityBadgeModel");
  phone.keep([&] { return TalLocalNotifications::model(catalogId); });
  settle();
  phone.restart();
  phone.library.shows("Ann's Library");
}

struct NewPhoneTest : AppFixture {
  App phone{*this, "phone", ann};
  std::optional<App> newPhone;
};

TEST_F(NewPhoneTest, ImportsNoPhotosAgainThatTheOldPhoneHasImported) {
  constexpr int kPhotos = 5;
  for (int i = 0; i < kPhotos; i++) phone.import(160 + i);
  settle();
  newPhone.emplace(*this, "new phone", ann);
  newPhone->device.in([] {  // its photo library comes from a backup of the old phone
    const std::string folder = Universe::current().process().platform<PhotoLibrary>().folder;
    for (int i = 0; i < kPhotos; i++) {
      const std::string file = LkPathUtils::child(folder, std::to_string(i) + ".png");
      const std::string picture = pictures::pngOf(pictures::flag({160 + i, 120}));
      EXPECT_TRUE(LkFileUtils::replaceFile(file, picture).isData());
    }
  });
  newPhone->library.open("newUserSetup").send("setUpAutoImport");
  settle();
  EXPECT_EQ(newPhone->device.column("SELECT docId FROM coreInfo").size(), kPhotos);
  EXPECT_THAT(newPhone->device.column("SELECT docId FROM autoImportLog"), Not(testing::IsEmpty()));
}

}  // namespace
}  // namespace talvo
