// Imports photos and videos into a catalog through the import worker.

#include "catalog/CatalogFixture.h"
#include "catalog/ZuCatCache.h"
#include "catalog/ZuCatCopying.h"
#include "catalog/ZuCatPhotoInfo.h"
#include "documents/AssetFields.h"
#include "images/PicturesFixture.h"
#include "import/HxImport.h"
#include "import/ImportMessages.h"
#include "import/ImportModules.h"
#include "import/ImportSteps.h"
#include "import/ZuCatImport.h"
#include "media/LkAssetsLibraryImportService.h"
#include "media/MediaFixture.h"
#include "media/OriginalFiles.h"
#include "media/TemporaryFolder.h"
#include "platform/HxPlatformInfo.h"
#include "platform/PhotoLibrary.h"
#include "runtime/cache/LkDataCache.h"
#include "runtime/diagnostics/HxDiagnosticLog.h"
#include "testing/ErrorOf.h"
#include "util/HxDigest.h"
#include "util/LkData.h"
#include "util/LkDate.h"
#include "util/LkDirectoryEnumerator.h"
#include "util/LkFileUtils.h"
#include "util/LkPathUtils.h"

namespace talvo {
namespace {

using namespace ImportMessages;

// Sends requests to the import worker and keeps what it reports as short texts in `posts`, such as
// "imported a.png". Tests move the simulated world on with runFor or step, so they can cancel,
// sign out or break the disk at a chosen moment. The handlers below answer from the preferences,
// so a test plays the service by setting a preference.
struct ImportTest : CatalogFixture {
  ImportTest()
      : CatalogFixture([] {
          // Stands in for what the sync worker has heard from the service.
          for (std::string name :
               {WompaMessages::syncEnabledB.name, WompaMessages::existsOnZuB.name,
                WompaMessages::accessErrorB.name})
            HxRequestDispatcher::onMessage(name, [name](Value) { return LkPrefs::prefB(name); });
        }) {
    // The import's modules have to be registered before the worker gets its first request, which
    // is the one for its status.
    ImportModules::addTo(device.process().modules());
    setOwner(ada);
    worker = make<HxWorkerThread>(kWorker);
    status = worker->requestE(getStatusCallback());
    status->onDataE([this](std::string name, Value path, Value record) {
      // Messages about the queue's entries are left out, so that tests can compare the whole list
      // of posts.
      if (name.ends_with("QueueEntries")) return;
      std::string text = name;
      // The folder is cut off, so that expectations don't depend on where the simulated disk lies.
      if (path.isText()) text += " " + LkPathUtils::leafName(path.text());
      // The final message gets four counts in this order: success, duplicate, error, total.
      // "complete 2 1 2 5" means two photos added, one already there and two failures among five
      // files.
      if (name == "complete" || name == "canceled") {
        for (const char* key : {"success", "duplicate", "error", "total"})
          text += " " + record.table()[key].toText();
      }
      posts.push_back(text);
    });
    world.runFor(1);
  }
  void TearDown() override {
    // The status event and the worker are closed and released while the device and the catalog of
    // the base fixture still exist.
    status->close();
    status = nullptr;
    worker->close();
    worker = nullptr;
    CatalogFixture::TearDown();
  }
  Catalog& library() { return *catalog; }

  /// A picture that differs from all others by its width.
  static std::string picture(int width) { return pictures::pngOf(pictures::flag({width, 40})); }
  // Writes a file below the card, creates its folder if needed, and returns the full path. A file
  // of the same name is replaced, which some tests use to put a new picture under an old name.
  std::string put(const std::string& name, const std::string& bytes) {
    const std::string path = LkPathUtils::child(card, name);
    EXPECT_TRUE(LkFileUtils::mkdir(LkPathUtils::parent(path)).isData());
    EXPECT_TRUE(LkFileUtils::replaceFile(path, bytes).isData());
    return path;
  }
  /// Turns the device into a phone whose photo library is the card.
  void beAPhone() {
    auto phone = std::make_shared<HxPlatformInfo>();
    phone->isPhone = true;
    device.process().provide<HxPlatformInfo>(phone);
    device.process().provide<PhotoLibrary>(std::make_shared<PhotoLibrary>(PhotoLibrary{card}));
  }
  std::string importCard() {
    // Without this, posts.back() and the exact lists would include messages of an earlier import.
    posts.clear();
    std::string outcome = outcomeOf(worker->requestP(importFolder(catalogId, ada.id, card, {})));
    // The request's result may arrive before the last status messages, so they get a second to
    // come in.
    world.runFor(1);
    return outcome;
  }
  /// Expects that every photo has its original, with the right digest.
  void expectWholePhotos() {
    for (Row row : Parameter<Rows>::read(
             dataOf(library().indexStore().queryP("SELECT docId FROM importSource")))) {
      const Table photo = dataOf(ZuCatPhotoInfo::photoInfoP(library(), row.text(0))).table();
      using namespace AssetFields;
      const std::string path(*originalFilePath.in(photo));
      // The file on disk is digested anew and compared with the digest in the photo's document.
      // This finds a missing or incomplete original, and also one that belongs to another photo.
      EXPECT_EQ(HxDigest::digestFile(path, "SHA256").hex, *sha256.in(photo)) << path;
      auto cache = library().docStore().dataCache();
      // The document names its thumbnail by digest. The cache must really hold data under that
      // key, or the photo would point to nothing.
      EXPECT_TRUE(dataOf(cache->getP(std::string(*thumbnail.md5.in(photo)))).as<DataBlob>());
    }
  }
  /// Expects that a photo that has lost its file doesn't get that of the next "photo.png".
  void expectNoOtherFile(const std::string& id) {
    const Table photo = dataOf(ZuCatPhotoInfo::photoInfoP(library(), id)).table();
    const std::string path(*AssetFields::originalFilePath.in(photo));
    EXPECT_TRUE(LkFileUtils::remove(path).isData());
    // The callers have imported the picture of width 41 under this name. Width 42 makes this one
    // new, so it is added and not taken for a duplicate, as the count of one success confirms.
    put("photo.png", picture(42));
    importCard();
    EXPECT_EQ(posts.back(), "complete 1 0 0 1");
    // The new original must be stored under another path. At this one, the photo that has lost its
    // file would show the wrong picture.
    EXPECT_FALSE(LkFileUtils::exists(path));
  }

  // Stands for a memory card, or for the phone's photo library after beAPhone.
  const std::string card = device.disk().root() + "/card";
  Ref<HxWorkerThread> worker;
  Event status;
  // Grows with each import of a test, unless the test or importCard clears it.
  std::vector<std::string> posts;
};

// Three pictures, two of them equal, and two files that can't be imported: this gives 2 successes,
// 1 duplicate, 2 errors and 5 files in total.
TEST_F(ImportTest, TakesInAFolderAndTellsWhatBecameOfEachFile) {
  put("a.png", picture(41));
  put("trip/b.png", picture(42));
  put("trip/again.png", picture(42));
  put("notes.txt", "Norway");
  put("broken.png", "no picture");
  EXPECT_EQ(importCard(), "data, true");
  // The test doesn't depend on the order in which the folder is read. Whichever of the two equal
  // files comes first is imported, and the other is the duplicate.
  EXPECT_THAT(posts, testing::UnorderedElementsAre(
                         "importStarted", "imported a.png",
                         testing::AnyOf("imported b.png", "imported again.png"),
                         testing::AnyOf("duplicate b.png", "duplicate again.png"),
                         "failed broken.png", "failed notes.txt", "complete 2 1 2 5"));
  EXPECT_EQ(rowsOf("SELECT count(*) FROM coreInfo"), "2");
  expectWholePhotos();

  // The second time, the three pictures are duplicates. The two bad files are tried and counted as
  // errors again.
  EXPECT_EQ(importCard(), "data, true");
  EXPECT_EQ(posts.back(), "complete 0 3 2 5");
}

// The last argument of importFile names a preference that receives the id of the new photo. It is
// set after the photo has been added, so a failed import must leave it absent.
TEST_F(ImportTest, TakesInOneFileAndTellsWhenItCant) {
  auto import = [&](const std::string& path) {
    posts.clear();
    std::string outcome =
        outcomeOf(worker->requestP(importFile(catalogId, ada.id, path, {}, "newPhoto")));
    world.runFor(1);
    return outcome;
  };
  // A file that is gone is told by the status alone, and the request itself succeeds. A file that
  // exists but is no picture also makes the request fail, as the next case shows.
  EXPECT_EQ(import(card + "/gone.png"), "data, true");
  EXPECT_THAT(posts, testing::ElementsAre("importStarted", "failed gone.png", "complete 0 0 1 1"));
  EXPECT_EQ(import(put("notes.txt", "Norway")), "error, Invalid filepath");
  EXPECT_THAT(posts, testing::ElementsAre("importStarted", "failed notes.txt", "complete 0 0 1 1"));
  EXPECT_TRUE(LkPrefs::get("newPhoto").isAbsent());
  EXPECT_EQ(import(put("a.png", picture(41))), "data, true");
  EXPECT_EQ(LkPrefs::get("newPhoto").toText(), rowsOf("SELECT docId FROM importSource"));
}

TEST_F(ImportTest, TakesInNoFileThatIsStillBeingWritten) {
  beAPhone();
  const std::string path = put("a.png", picture(41));
  // The same file is given once by its path and once by its URL, because hasGrown finds the
  // current size in a different way for each.
  const ImportItem items[] = {{.filePath = path},
                              {.assetUrl = LkAssetsLibraryImportService::urlOf(path)}};
  LkImportStats stats;
  for (const ImportItem& item : items) {
    const Promise<Table> reading = HxImport::analyzeAssetMapper(item);
    // The reading has to be finished before the file grows. The 8 bytes appended next then make
    // the file larger than the size in the analysis, which is what hasGrown compares.
    dataOf(reading);
    device.disk().openToAppend(path)->write("the rest");
    EXPECT_EQ(
        outcomeOf(ImportSteps::importItemP(library(), item, reading, stats.addImportStatEntry())),
        "error, The file is still being written");
  }
  EXPECT_EQ(rowsOf("SELECT count(*) FROM importSource"), "0");
}

// Without a name, the kind of file has to be found from its bytes, for a film as well as for a
// picture.
TEST_F(ImportTest, TakesInBytesWithOrWithoutAName) {
  const std::string film = pictures::fileAt(pictures::kPhones / "movie1/VID_20191220_170832.mp4");
  using Name = std::optional<std::string>;
  for (const auto& [name, bytes] :
       {std::pair(Name(), picture(41)), {Name("shot.png"), picture(42)}, {Name(), film}})
    EXPECT_EQ(outcomeOf(worker->requestP(importData(catalogId, ada.id, LkData::make(bytes), name,
                                                    {}, /*isFromInAppCamera=*/true, {}))),
              "data, true");
  world.runFor(1);
  EXPECT_EQ(rowsOf("SELECT count(*) FROM importSource"), "3");
  expectWholePhotos();
}

// The generated picture carries no date of its own, so the file's modification date is all that is
// known. It has to survive the copying into the catalog.
TEST_F(ImportTest, KeepsTheDateOfAFileThatContainsNone) {
  const char* kDate = "2003-03-08T00:30:00";
  const std::string path = put("a.png", picture(41));
  EXPECT_TRUE(LkFileUtils::setFileAttributesAtPath(path, {.fileModificationDate = kDate}).isData());
  EXPECT_EQ(outcomeOf(worker->requestP(importFile(catalogId, ada.id, path, {}, "newPhoto"))),
            "data, true");
  const std::string id = LkPrefs::get("newPhoto").toText();
  const Table photo = dataOf(ZuCatPhotoInfo::photoInfoP(library(), id)).table();
  const auto original =
      LkFileUtils::fileAttributesAtPath(std::string(*AssetFields::originalFilePath.in(photo)));
  // The date is written without a time zone, so it is compared as local time.
  EXPECT_EQ(LkDate::formatDateTimeAsLocal(original->fileModificationDate), kDate);
}

TEST_F(ImportTest, ListsWhatIsWantedOfAPhonesLibrary) {
  beAPhone();
  // The files contain no pictures, so the list has to go by the names. The capital letters of
  // "b.DNG" must make no difference.
  for (const char* name : {"a.png", "b.DNG", "c.cr2", "d.mp4"}) put(name, "any");
  auto count = [](const LkAssetsLibraryImportService::Options& options) {
    return LkAssetsLibraryImportService::getAssetsListP(options)->outcome()[0].table().length();
  };
  EXPECT_EQ(count({}), 4);
  EXPECT_EQ(count({.includeVideos = false}), 3);
  // Leaves out both raw files, "b.DNG" and "c.cr2", so 2 of 4 remain. Leaving out videos drops
  // just "d.mp4".
  EXPECT_EQ(count({.includeRaws = false}), 2);
}

// Canceling drops files that wait, since they can be imported from the card again. A shot from the
// app's own camera exists nowhere else, so it has to be imported nevertheless.
TEST_F(ImportTest, KeepsAShotThatWaitsWhenImportsAreCanceled) {
  for (int i = 0; i < 5; i++) put(std::to_string(i) + ".png", picture(41 + i));
  // Keeps the import busy with five files, so that the shot has to wait behind them. runUntilDone
  // returns while the import is still going on.
  worker->requestP(importFolder(catalogId, ada.id, card, {}))->runUntilDone();
  const auto shot = LkData::make(picture(50));
  const auto taken = worker->requestP(importData(catalogId, ada.id, shot, {}, {}, true, {}));
  taken->runUntilDone();
  EXPECT_EQ(outcomeOf(worker->requestP(cancelAllImportRequests(catalogId))), "data, true");
  EXPECT_EQ(outcomeOf(taken), "data, true");
  world.runFor(1);
  // The shot has no name, so it is looked for by its digest. How many of the five other pictures
  // got in before the cancel doesn't matter.
  EXPECT_EQ(rowsOf("SELECT count(*) FROM importSource WHERE sha256 == ?",
                   {HxDigest::digest(shot->view(), "SHA256").hex}),
            "1");
  EXPECT_THAT(posts.back(), testing::StartsWith("canceled"));
}

// Shots go through four troubles here: bytes that are no picture, a full disk, a sign-out while
// the import is paused, and a disk that can't even keep the shot. The pictures of widths 41, 42
// and 43 must be in the catalog at the end.
TEST_F(ImportTest, KeepsAShotUntilTheLibraryHasIt) {
  auto takeBytes = [&](const std::string& bytes) {
    return outcomeOf(worker->requestP(
        importData(catalogId, ada.id, LkData::make(bytes), "shots/DSC.png", {}, true, {})));
  };
  auto take = [&](int width) { return takeBytes(picture(width)); };
  takeBytes("no picture");
  // Demands more free space than the disk has, so the import of the next shot stops with
  // "LowDiskSpace". Setting the preference to nothing further down ends this.
  LkPrefs::set("HxZuPurgeSettings_minimumSpaceOverride", 1e9);
  take(41);
  EXPECT_THAT(posts, testing::Contains("failedLowDiskSpace DSC.png"));
  LkPrefs::set("HxZuPurgeSettings_minimumSpaceOverride", {});
  take(42);
  outcomeOf(worker->requestP(pauseImport()));
  // Paused, the worker can't import this shot before the user signs out. It has to be kept until
  // the same user is back and the import resumes.
  worker->requestP(importData(catalogId, ada.id, LkData::make(picture(43)), {}, {}, true, {}))
      ->runUntilDone();
  world.runFor(1);
  ZuAccountService::setCurrentUser({});
  world.runFor(1);
  // The catalog belongs to the user who signed in before, so a new one is opened after the second
  // sign-in.
  catalog->close();
  user = signIn(cloud, ada);
  catalog = make<ZuCatalogService>(catalogId, user);
  world.runFor(1);
  outcomeOf(worker->requestP(resumeImport()));
  world.runFor(1);
  // The three rows are widths 41, 42 and 43. Two of them were named "DSC.png" and so give two such
  // messages, while the last was taken without a name.
  EXPECT_EQ(rowsOf("SELECT count(*) FROM importSource"), "3");
  EXPECT_THAT(posts, testing::Contains("imported DSC.png").Times(2));
  EXPECT_THAT(posts, testing::Contains("failed DSC.png").Times(1)) << "though it is tried again";
  EXPECT_EQ(LkPrefs::get(skippedFilesKey(ada.id)), Value()) << "the sign-out only delayed it";

  // With room for 100 bytes the shot can't be kept for later either. The request must then fail,
  // so that the caller doesn't let go of the bytes.
  device.disk().faults = {.room = 100};
  EXPECT_THAT(take(44), testing::StartsWith("error, ")) << "whoever has it hears of it";
  device.disk().faults = {};
  expectWholePhotos();
}

TEST_F(ImportTest, WritesALargeOriginalBeforeItsRenditions) {
  // Renditions without a photo would be purged, and a large original may take minutes.
  auto add = [&] {
    const std::string path = card + "/film.mov", sha256 = HxDigest::digest("film", "SHA256").hex;
    // The size claims 5 GB although the file holds 4 bytes, so the photo counts as large without
    // filling the disk. The digest is that of the real bytes, which expectWholePhotos compares.
    const Table source{{"fileName", "film.mov"}, {"fileSize", 5e9}, {"sha256", sha256}};
    const auto jpeg = LkData::make("picture");
    return outcomeOf(
        ZuCatImport::addPhotoP(library(), {.imageInfo = {{"captureDate", "2012-05-02T08:07:06"},
                                                         {"importSource", source},
                                                         {"video", Table{{"videoCodec", "avc1"}}}},
                                           .thumbData = jpeg,
                                           .previewData = jpeg,
                                           .originalPath = path}));
  };
  EXPECT_THAT(add(), testing::StartsWith("error, ")) << "the card is gone";
  world.runFor(1);
  // The original couldn't be copied, so nothing may have reached the cache. A key here would mean
  // that a rendition was written first.
  EXPECT_TRUE(dataOf(library().docStore().dataCache()->enumerateKeysP()).table().empty());
  put("film.mov", "film");
  EXPECT_THAT(add(), testing::StartsWith("data, "));
  expectWholePhotos();
}

// A file given as alreadyCopiedPath is handed over to addPhotoP. When the import stops for lack of
// space, nobody else would delete it.
TEST_F(ImportTest, LeavesNoCopyOfAPhonesFilmWhenTheDiskIsFull) {
  const std::string copy = put("film.mov", "film");
  LkPrefs::set("HxZuPurgeSettings_minimumSpaceOverride", 1e9);
  EXPECT_EQ(outcomeOf(ZuCatImport::addPhotoP(
                library(),
                {.imageInfo = {}, .thumbData = {}, .previewData = {}, .alreadyCopiedPath = copy})),
            "error, LowDiskSpace");
  EXPECT_FALSE(LkFileUtils::exists(copy));
}

// Lets one disk operation fail, a little later in each round, and then imports the same file again
// with a working disk. Whatever the first attempt left behind, the second must end with the photo
// in the catalog once.
TEST_F(ImportTest, GoesOnWhenTheDiskFailsAtAnyStep) {
  int width = 41;
  // Up to 8 the failing operation moves on by one, then the gaps widen: 8, 10, 12, 14, 16, 19.
  // This keeps the test short while it still reaches the end of an import.
  for (uint64_t steps = 0, isWhole = 0; !isWhole; steps += 1 + steps / 8) {
    // The name stays the same, but each round has a new width, so photos of earlier rounds don't
    // count as duplicates.
    put("photo.png", picture(width++));
    device.disk().faults = {.worksFor = steps, .failsFor = 1};
    importCard();
    // If some of the working operations are left over, the import ended before the failure was
    // due. Later failures would change nothing, so this was the last round.
    isWhole = device.disk().faults.worksFor > 0;
    device.disk().faults = {};
    // The failure may also come after the photo was added. Then the second import finds a
    // duplicate, "0 1 0 1", and otherwise it adds the photo, "1 0 0 1".
    const bool isImported = testing::Value(posts, testing::Contains("imported photo.png"));
    importCard();
    EXPECT_THAT(posts.back(), isImported ? "complete 0 1 0 1" : "complete 1 0 0 1") << steps;
    // EXPECT_THAT doesn't end the test. Stopping here keeps later rounds from burying the step
    // that failed first.
    ASSERT_FALSE(HasFailure());
  }
  expectWholePhotos();
  // The failed imports have left no files behind.
  size_t originals = 0;
  LkDirectoryEnumerator files(library().originalsFolderDocuments());
  while (files.nextFile()) originals++;
  // A surplus file would be the original of a failed attempt, which no photo refers to and nobody
  // would find.
  EXPECT_EQ(std::to_string(originals), rowsOf("SELECT count(*) FROM importSource"));
}

/// A system without memory for another thread.
struct NoMemory final : Threads {
  // Throws as a thread's start does when memory is short, so the import meets the failure where it
  // needs a thread.
  void start(std::string, std::function<void()>, std::function<void()>) override {
    throw std::bad_alloc();
  }
  void setPriority(Priority) override {}
};

TEST_F(ImportTest, GoesOnAfterMemoryHasRunOut) {
  put("photo.png", picture(41));
  // Points to the device without owning it, since the owner passed first is empty. The process can
  // take this pointer later and will never delete the device, which belongs to the fixture.
  const std::shared_ptr<Threads> threads(std::shared_ptr<void>(), &device);
  device.process().provide<Threads>(std::make_shared<NoMemory>());
  importCard();
  EXPECT_EQ(posts.back(), "complete 0 0 1 1");
  EXPECT_EQ(LkPrefs::get(skippedFilesKey(ada.id)), 1) << "the user is asked to import it again";
  // Brings back the device's own threads, and the same file can be imported without a restart.
  device.process().provide<Threads>(threads);
  importCard();
  EXPECT_EQ(posts.back(), "complete 1 0 0 1");
}

// Builds a photo whose original is lost for good, and imports the file again. The photo must keep
// its id and get the file back.
TEST_F(ImportTest, GivesAPhotoItsLostOriginalBack) {
  put("photo.png", picture(41));
  importCard();
  const std::string id = rowsOf("SELECT docId FROM importSource");
  const Table photo = dataOf(ZuCatPhotoInfo::photoInfoP(library(), id)).table();
  EXPECT_TRUE(LkFileUtils::remove(std::string(*AssetFields::originalFilePath.in(photo))).isData());
  // Everything except the original has been uploaded.
  const Table sent{{"revId", "sent"}};
  // The service's version says that the original is lost but still knows its digest, by which the
  // import recognizes the file.
  dataOf(library().docStore().setServerValueP(
      "asset", id,
      {{"captureDate", "2012-05-02T08:07:06"},
       {"importSource", Table{{"originalStatus", "lost"},
                              {"fileName", "photo.png"},
                              {"sha256", *AssetFields::sha256.in(photo)}}}},
      {{"clearLocalOverlay", true}}));
  // The local part agrees that the original is missing, while the three renditions count as
  // uploaded. Otherwise the photo's status would be about them too.
  write("asset", id,
        {{"_localOnly", Table{{"originalFilePath", "missing"},
                              {"recoveryEffort", "situation hopeless"},
                              {"thumbnail", sent},
                              {"thumbnail2x", sent},
                              {"preview", sent}}}});
  // Checks the preparation. ImportSteps restores an original on the status "originalLost", so with
  // another status the rest would test something else.
  ASSERT_EQ(rowsOf("SELECT zuUploadStatus FROM zuUploadStatusForView"), "originalLost");
  importCard();
  // A recovered photo is neither a success nor a duplicate nor an error. It shows up in the total
  // alone, and there is no message about the file.
  EXPECT_THAT(posts, testing::ElementsAre("importStarted", "complete 0 0 0 1"));
  EXPECT_EQ(rowsOf("SELECT docId FROM importSource"), id);
  const Table restored = dataOf(ZuCatPhotoInfo::photoInfoP(library(), id)).table();
  EXPECT_EQ(AssetFields::importedFilePath.in(restored), card + "/photo.png")
      << "should it get lost again";
  expectWholePhotos();
}

// Here the file has just vanished, and no document says that it is lost. Importing the same asset
// again must still restore it, and add no second photo.
TEST_F(ImportTest, GivesAPhotoFromAPhonesLibraryItsLostOriginalBack) {
  beAPhone();
  const Table urls = Table::list({LkAssetsLibraryImportService::urlOf(put("a.png", picture(41)))});
  auto importIt = [&] {
    EXPECT_EQ(outcomeOf(worker->requestP(importAssets(catalogId, ada.id, urls, {}, {}))),
              "data, true");
  };
  importIt();
  const std::string id = rowsOf("SELECT docId FROM importSource");
  const Table photo = dataOf(ZuCatPhotoInfo::photoInfoP(library(), id)).table();
  EXPECT_TRUE(LkFileUtils::remove(std::string(*AssetFields::originalFilePath.in(photo))).isData());
  importIt();
  // A second photo would make the query return two ids, so this also checks that there is still
  // one.
  EXPECT_EQ(rowsOf("SELECT docId FROM importSource"), id);
  expectWholePhotos();
}

// The photo is in the catalog already, but with a full disk the import can't find that out.
// importItemP then asks checkSpaceP, so the user hears of the disk and not of some other error.
TEST_F(ImportTest, TellsThatTheDiskIsFullAlsoOfAPhotoThatItHas) {
  beAPhone();
  const Table urls = Table::list({LkAssetsLibraryImportService::urlOf(put("a.png", picture(41)))});
  auto importIt = [&] {
    posts.clear();
    outcomeOf(worker->requestP(importAssets(catalogId, ada.id, urls, {}, {})));
    world.runFor(1);
  };
  importIt();
  // Set after the first import, which needs the room to store the photo.
  device.disk().faults = {.room = 100};
  importIt();
  EXPECT_THAT(posts, testing::Contains(testing::StartsWith("failedLowDiskSpace")));
  device.disk().faults = {};
}

TEST_F(ImportTest, APhotoThatHasLostItsFileDoesntGetThatOfAnother) {
  put("photo.png", picture(41));
  importCard();
  const std::string id = rowsOf("SELECT docId FROM importSource");
  expectNoOtherFile(id);
}

// The same as above for a photo made by copyPhotoP. The copy's own document is looked up, as it
// must not lead to a stranger's file either.
TEST_F(ImportTest, ACopyThatHasLostItsFileDoesntGetThatOfAnother) {
  put("photo.png", picture(41));
  importCard();
  const std::string id = rowsOf("SELECT docId FROM importSource");
  const std::string copy = dataOf(ZuCatCopying::copyPhotoP(library(), id)).toText();
  expectNoOtherFile(copy);
}

// An automatic import remembers what it has seen and looks at the rest. The total in the final
// message tells how many files it considered new.
TEST_F(ImportTest, TakesWhatIsNewInAPhonesLibraryByItself) {
  beAPhone();
  auto importNew = [&] {
    posts.clear();
    EXPECT_EQ(outcomeOf(worker->requestP(autoImport(catalogId, ada.id))), "data, true");
    world.runFor(1);
    return posts.back();
  };
  put("a.png", picture(41));
  put("b.png", picture(42));
  EXPECT_EQ(importNew(), "complete 2 0 0 2");
  put("c.png", picture(43));
  put("copy of a.png", picture(41));
  // "c.png" is added. The copy of "a.png" is in the total, but isn't reported as a duplicate,
  // because the user didn't ask for it.
  EXPECT_EQ(importNew(), "complete 1 0 0 2");
  EXPECT_EQ(importNew(), "complete 0 0 0 0");
  // Cameras use the same names again, and some don't know the date.
  EXPECT_TRUE(LkFileUtils::setFileAttributesAtPath(put("b.png", picture(44)),
                                                   {.fileModificationDate = "1980-01-01T00:00:00"})
                  .isData());
  // "b.png" now has other contents and a date long before the previous imports. Neither the known
  // name nor the old date may hide it.
  EXPECT_EQ(importNew(), "complete 1 0 0 1");
  // At first only a placeholder, until the phone has fetched the photo itself.
  auto fetch = [&](const std::string& bytes) {
    // The placeholder and the real photo get the same name and date, so the import can't rely on
    // these two to see that the file has changed.
    EXPECT_TRUE(LkFileUtils::setFileAttributesAtPath(
                    put("d.png", bytes), {.fileModificationDate = "2012-05-02T08:07:06Z"})
                    .isData());
  };
  fetch("");
  // The empty file fails once. The next import tries it again but counts no error, and the photo
  // is taken as soon as its bytes are there.
  EXPECT_EQ(importNew(), "complete 0 0 1 1");
  EXPECT_EQ(importNew(), "complete 0 0 0 1") << "the user has already heard of it";
  fetch(picture(45));
  EXPECT_EQ(importNew(), "complete 1 0 0 1");
  expectWholePhotos();
}

// Two folders with one photo each. If reading fails somewhere, the list must still have the photo
// of the other folder, and the second value must tell the error.
TEST_F(ImportTest, TakesWhatCanBeReadOfAPhonesLibrary) {
  beAPhone();
  put("a/1.png", picture(41));
  put("b/2.png", picture(42));
  for (uint64_t steps = 1; steps < 8; steps++) {
    device.disk().faults = {.worksFor = steps, .failsFor = 1};
    const Outcome outcome = LkAssetsLibraryImportService::getAssetsListP()->outcome();
    // The failure is used up, so it did occur during the listing. With larger values of steps the
    // listing may end before, and then both photos are expected.
    const bool hasFailed = device.disk().faults.failsFor == 0;
    device.disk().faults = {};
    ASSERT_TRUE(outcome.isData()) << steps << outcome.toText();
    EXPECT_EQ(outcome[0].table().length(), hasFailed ? 1 : 2) << steps;
    EXPECT_EQ(outcome[1].isText(), hasFailed) << steps;
  }
}

// A canceled automatic import must not mark "a.png" as seen, or later ones would pass it over.
TEST_F(ImportTest, TakesWhatIsNewAlsoAfterAnImportWasCanceled) {
  beAPhone();
  put("a.png", picture(41));
  auto importNew = [&] { return worker->requestP(autoImport(catalogId, ada.id)); };
  importNew()->runUntilDone();
  // Sent right after the import was started, so that it may still be at work.
  worker->requestP(cancelAllImportRequests(catalogId))->runUntilDone();
  EXPECT_EQ(outcomeOf(importNew()), "data, true");
  world.runFor(1);
  put("b.png", picture(42));
  EXPECT_EQ(outcomeOf(importNew()), "data, true");
  EXPECT_EQ(rowsOf("SELECT count(*) FROM importSource"), "2");
}

// Two users take turns with the same catalog on one device. Ben signs in while Ada's import is at
// any of many stages, and no photo may be lost or reported as failed.
TEST_F(ImportTest, TakesWhatIsNewAlsoForWhoSignsInMeanwhile) {
  beAPhone();
  cloud::User ben = cloud.signUp("ben@example.com");
  size_t photos = 0;
  for (int steps = 0; steps < 300; steps += 1 + steps / 4) {
    for (const cloud::User* each : {&ada, &ben}) {
      put(std::to_string(photos) + ".png", picture(41 + static_cast<int>(photos)));
      photos++;
      signIn(cloud, *each);
      worker->requestP(autoImport(catalogId, each->id))->runUntilDone();
      // Ada's import gets this many steps before Ben takes over. Ben's isn't cut short, because
      // runFor follows the loop.
      for (int i = 0; i < steps && each == &ada; i++) world.step();
    }
    world.runFor(5);
    auto shared = make<ZuCatalogService>(catalogId, ZuUser::make(ben.id));
    const Value rows =
        dataOf(shared->shared()->indexStore().queryP("SELECT docId FROM importSource"));
    // `photos` counts the files of all rounds so far. Equality means that each was taken exactly
    // once, whichever user's import did it.
    EXPECT_EQ(Parameter<Rows>::read(rows).size(), photos) << steps;
    shared->close();
  }
  EXPECT_THAT(posts, testing::Not(testing::Contains(testing::StartsWith("failed"))))
      << "nothing is wrong with a photo whose user has left";
  for (const cloud::User* each : {&ada, &ben})
    EXPECT_EQ(LkPrefs::get(skippedFilesKey(each->id)), Value()) << "the next import takes them";
}

// Cancels an automatic import after more and more steps. Its request must still resolve with
// success, for a caller that waits would otherwise hang or show an error.
TEST_F(ImportTest, CanBeCanceledAtAnyMoment) {
  beAPhone();
  for (int i = 0; i < 5; i++) put(std::to_string(i) + ".png", picture(41 + i));
  for (int steps = 0; steps < 400; steps += 1 + steps / 5) {
    auto request = worker->requestP(autoImport(catalogId, ada.id));
    request->runUntilDone();
    for (int i = 0; i < steps; i++) world.step();
    EXPECT_EQ(outcomeOf(worker->requestP(cancelAllImportRequests(catalogId))), "data, true");
    ASSERT_EQ(outcomeOf(request), "data, true") << steps;
  }
  world.runFor(5);
  EXPECT_THAT(posts, testing::Not(testing::Contains(testing::StartsWith("failed"))))
      << "what is in work goes to its end";
  // Photos that were added before a cancel have to be complete, so a cancel may not fall between a
  // photo and its file.
  expectWholePhotos();
}

// The next file is read while the previous one is stored, so a copy of the film can exist before
// its turn comes. If the import is canceled then, that copy has to go.
TEST_F(ImportTest, LeavesNoCopyOfAPhonesFilmWhenCanceled) {
  beAPhone();
  const std::string film = pictures::fileAt(pictures::kPhones / "movie1/VID_20191220_170832.mp4");
  const Table urls = Table::list({LkAssetsLibraryImportService::urlOf(put("a.png", picture(41))),
                                  LkAssetsLibraryImportService::urlOf(put("b.mp4", film))});
  bool isInWork = false;
  // Tries one step more each time, until the cancel comes while "a.png" is in work. That is the
  // moment in which the film may have been read ahead.
  for (int steps = 0; !isInWork; steps++) {
    posts.clear();
    // Pausing lets both files enter the queue first, so the steps counted below begin with the
    // work itself.
    outcomeOf(worker->requestP(pauseImport()));
    worker->requestP(importAssets(catalogId, ada.id, urls, {}, {}))->runUntilDone();
    world.runFor(1);
    outcomeOf(worker->requestP(resumeImport()));
    for (int i = 0; i < steps; i++) world.step();
    outcomeOf(worker->requestP(cancelAllImportRequests(catalogId)));
    world.runFor(5);
    isInWork = testing::Value(posts, testing::Contains(testing::StartsWith("imported a.png")));
  }
  LkDirectoryEnumerator copies(
      LkPathUtils::child(LkPathUtils::getStandardFilePath("caches"), "FromPhotoLibrary"));
  // The folder holds the copies made for reading. One file found here would be a film that takes
  // up space for nothing.
  EXPECT_FALSE(copies.nextFile());
}

// Puts a film where a killed import would have left its copy, and then imports a film of the same
// name. The old file must neither disturb the import nor stay.
TEST_F(ImportTest, DeletesTheCopyOfAFilmThatAKilledImportHasLeft) {
  beAPhone();
  const std::string film = pictures::fileAt(pictures::kPhones / "movie1/VID_20191220_170832.mp4");
  const std::string left =
      LkPathUtils::child(temporaryFolder("FromPhotoLibrary")[0].text(), "b.mp4");
  EXPECT_TRUE(LkFileUtils::replaceFile(left, film).isData());
  const Table urls = Table::list({LkAssetsLibraryImportService::urlOf(put("b.mp4", film))});
  outcomeOf(worker->requestP(importAssets(catalogId, ada.id, urls, {}, {})));
  EXPECT_THAT(posts, testing::Contains(testing::StartsWith("imported b.mp4")));
  EXPECT_FALSE(LkFileUtils::exists(left));
}

// Like CanBeCanceledAtAnyMoment, but with files from a folder, and with an eye on the log: a photo
// that is broken off halfway would print an error.
TEST_F(ImportTest, BringsThePhotoInWorkToItsEndWhenCanceled) {
  for (int i = 0; i < 5; i++) put(std::to_string(i) + ".png", picture(41 + i));
  for (int steps = 0; steps < 400; steps += 1 + steps / 5) {
    worker->requestP(importFolder(catalogId, ada.id, card, {}))->runUntilDone();
    for (int i = 0; i < steps; i++) world.step();
    outcomeOf(worker->requestP(cancelAllImportRequests(catalogId)));
    world.runFor(5);
    ASSERT_THAT(device.printed(), testing::Each(testing::Not(testing::HasSubstr("Error"))));
  }
  expectWholePhotos();
}

// Checks the figures that the diagnostic report has on one import of 106 files, 105 of which are
// pictures.
TEST_F(ImportTest, TellsDevelopersHowALargeImportWent) {
  LkPrefs::set("HxTroubleshooting_automationOutputEnabled", true);
  for (int i = 0; i < 105; i++) put(std::to_string(i) + ".png", picture(41 + i));
  put("notes.txt", "Norway");
  outcomeOf(worker->requestP(pauseImport()));
  auto importing = worker->requestP(importFolder(catalogId, ada.id, card, {}));
  importing->runUntilDone();
  // The import stays paused for 2000 seconds. At one checkpoint in 900 seconds this makes two, and
  // the short rest of the test adds no third.
  world.runFor(2000);
  outcomeOf(worker->requestP(resumeImport()));
  outcomeOf(importing);
  world.runFor(20);
  auto report = HxDiagnosticLog::generateHtmlReportP("Talvo").page;
  outcomeOf(report);
  const Table metrics = report->outcome()[1].table()["ImportMetrics"].table();
  // Has to be an ASSERT, since the next line reads the first entry and there must be one.
  ASSERT_EQ(metrics.count(), 1);
  const Table run = (*metrics.begin()).value.table();
  EXPECT_EQ(run["InProgress"], false);
  EXPECT_TRUE(run["ImportThreadPeakMemoryAfter"].isNumber());
  EXPECT_TRUE(run["PeakAppMemoryBefore_VM"].isNumber());
  EXPECT_EQ(run["TimedCheckpointData"].table().count(), 2) << "one in 15 minutes";
  // The first four names are those that ImportSteps passes to timed and timedNow. Renaming a step
  // there has to be repeated here.
  for (const char* step :
       {"analyzeAssetP", "verify file size", "filterDuplicates", "addPhoto", "reportStatus"})
    EXPECT_TRUE(run["TotalTimings"].table()[step].isNumber()) << step;
  const Table tenths = run["tenthsCheckpointData"].table();
  EXPECT_EQ(tenths.count(), 10);
  double count = 0;
  for (auto [name, tenth] : tenths) {
    count += tenth.table()["TotalCount"].number();
    EXPECT_GT(tenth.table()["threadStats"].table().length(), 1) << name.toText();
  }
  // The tenths together have to count the pictures exactly, with none lost or counted twice where
  // one tenth ends and the next begins.
  EXPECT_EQ(count, 105);
}

// An access error stops the import and the remaining files are remembered as skipped. That the
// catalog doesn't exist on the service is no reason to stop.
TEST_F(ImportTest, GoesOnUnlessTheServiceRefusesTheCatalog) {
  for (int i = 0; i < 5; i++) put(std::to_string(i) + ".png", picture(41 + i));
  LkPrefs::set(WompaMessages::syncEnabledB.name, true);
  LkPrefs::set(WompaMessages::accessErrorB.name, "4300");
  importCard();
  const std::string imported = rowsOf("SELECT count(*) FROM importSource");
  // How many photos get in before the import stops isn't fixed, so the test asks just that some
  // are missing and that the skipped ones make up the difference to 5.
  EXPECT_NE(imported, "5");
  EXPECT_EQ(LkPrefs::get(skippedFilesKey(ada.id)), 5 - std::stoi(imported));
  LkPrefs::set(WompaMessages::accessErrorB.name, {});
  LkPrefs::set(WompaMessages::existsOnZuB.name, false);
  importCard();
  EXPECT_EQ(rowsOf("SELECT count(*) FROM importSource"), "5") << "that may pass";
}

TEST_F(ImportTest, StopsWhenTheDiskIsFullOrItIsCanceled) {
  for (int i = 0; i < 5; i++) put(std::to_string(i) + ".png", picture(41 + i));
  LkPrefs::set("HxZuPurgeSettings_minimumSpaceOverride", 1e9);
  importCard();
  // The first photo finds the disk full, and the other four aren't tried, as they would fail too.
  // So there is one message, and the counts are 1 error of 5.
  EXPECT_THAT(posts,
              testing::ElementsAre("importStarted", testing::StartsWith("failedLowDiskSpace"),
                                   "canceled 0 0 1 5"));
  LkPrefs::set("HxZuPurgeSettings_minimumSpaceOverride", {});
  posts.clear();
  auto request = worker->requestP(importFolder(catalogId, ada.id, card, {}));
  // Asked for before the import has had time to work, the cancel must still reach it, and both
  // requests have to resolve.
  auto canceled = worker->requestP(cancelAllImportRequests(catalogId));
  request->runUntilDone();
  EXPECT_EQ(outcomeOf(canceled), "data, true");
  EXPECT_EQ(outcomeOf(request), "data, true");
  world.runFor(1);
  EXPECT_THAT(posts.back(), testing::StartsWith("canceled"));
  // A cancel applies to what was waiting then. The same folder can be imported afterwards, and all
  // five photos get in.
  EXPECT_EQ(importCard(), "data, true");
  EXPECT_EQ(rowsOf("SELECT count(*) FROM importSource"), "5");
  // The digest is checked before anything is looked up. "12" has 2 characters in place of 64.
  EXPECT_EQ(errorOf([&] { (void)ZuCatImport::hasPhotoBySha256P(library(), "12"); }),
            "ZuCatalogService:hasPhotoBySha256P: sha256 must be a 64-byte hex string");
}

// The check sits in TearDown, because it needs the first process to have ended. A second process
// then reads how many files were left over.
struct ImportUntilTheAppEnds : ImportTest {
  void startPausedImport() {
    for (int i = 0; i < 5; i++) put(std::to_string(i) + ".png", picture(41 + i));
    // Paused first, so that none of the five files is imported and the expected number is exactly
    // 5.
    outcomeOf(worker->requestP(pauseImport()));
    worker->requestP(importFolder(catalogId, ada.id, card, {}))->runUntilDone();
    world.runFor(1);
  }
  void TearDown() override {
    ImportTest::TearDown();
    // Cleared after the first process is gone, so a disk that stores nothing also affects what
    // that process does at its end.
    device.disk().faults = {};
    sim::SimulatedProcess& next = world.startProcess("main");
    // Makes the new process the current one. The preferences read below are then those that it has
    // loaded from the disk.
    const Universe::Entered inNext(next.main());
    addModulesTo(next);
    ImportModules::addTo(next.process().modules());
    const Ref<ZuUser> again = signIn(cloud, ada);
    auto nextWorker = make<HxWorkerThread>(kWorker);
    world.runFor(1);
    EXPECT_EQ(LkPrefs::get(skippedFilesKey(ada.id)), 5);
    nextWorker->close();
    again->close();
    next.end();
  }
};

TEST_F(ImportUntilTheAppEnds, RemembersWhatItHasNotImported) { startPausedImport(); }

// Since nothing can be written at the end, the number must already have been stored while the
// import was waiting.
TEST_F(ImportUntilTheAppEnds, RemembersWhatItHasNotImportedWhenItIsKilled) {
  startPausedImport();
  device.disk().faults = {.worksFor = 0};  // nothing is stored from now on
}

struct ImportBesidePurge : MediaFixture {};

// Clears the cache again and again during an import. The purge must spare renditions that were
// just written, even if their photo isn't in the catalog yet.
TEST_F(ImportBesidePurge, AnImportGoesOnWhileTheCacheIsCleared) {
  ImportModules::addTo(device.process().modules());
  const std::string card = device.disk().root() + "/card";
  EXPECT_TRUE(LkFileUtils::mkdir(card).isData());
  for (int i = 0; i < 12; i++)
    EXPECT_TRUE(
        LkFileUtils::replaceFile(card + "/" + std::to_string(i) + ".jpg", jpeg(400 + i, 300))
            .isData());
  auto worker = make<HxWorkerThread>(kWorker);
  auto imported = worker->requestP(importFolder(catalogId, ada.id, card, {}));
  imported->runUntilDone();
  while (!imported->isResolved()) {
    purgeAll();
    world.runFor(1);
  }
  world.runFor(200);
  Rows photos = Parameter<Rows>::read(
      dataOf(library().indexStore().queryP("SELECT thumbnail, thumbnail2x, preview FROM coreMD5")));
  EXPECT_EQ(photos.size(), 12);
  // These are the digests of the three renditions of each photo. 12 photos make 36 entries that
  // must still be in the cache.
  for (Row photo : photos)
    for (size_t i = 0; i < 3; i++) EXPECT_TRUE(hasPreview(photo.value(i).toText()));
  worker->close();
}

// Imports a known photo again while its original moves between the documents and the caches. The
// import must not take the file for lost and store it a second time.
TEST_F(ImportBesidePurge, ADuplicateBringsNoSecondFileWhileTheOriginalIsMoved) {
  ImportModules::addTo(device.process().modules());
  const std::string path = device.disk().root() + "/photo.jpg";
  EXPECT_TRUE(LkFileUtils::replaceFile(path, jpeg(400, 300)).isData());
  auto worker = make<HxWorkerThread>(kWorker);
  auto importP = [&] {
    return worker->requestP(importFile(catalogId, ada.id, path, {}, {}))->runUntilDoneP();
  };
  outcomeOf(importP());
  const std::string id = rowsOf("SELECT docId FROM importSource");
  link(id, "/rels/master", "/photo.jpg", contentsOf(path));
  auto place = OriginalsPlace::documents;
  for (int steps = 0; steps < 100; steps++) {
    // Changes the folder in each round, beginning with the caches, so both directions are tried,
    // each with a growing head start for the import.
    place = place == OriginalsPlace::caches ? OriginalsPlace::documents : OriginalsPlace::caches;
    const Table photo = document(id);
    auto again = importP();
    for (int i = 0; i < steps; i++) world.step();
    auto moved = moveOriginalP(Ref<DocumentStore>(&library().docStore()), library().indexStore(),
                               photo, kBaseOriginal, place);
    outcomeOf(moved);
    outcomeOf(again);
    world.runFor(1);
    const auto inDocuments = filesIn(library().originalsFolderDocuments());
    const auto inCaches = filesIn(library().originalsFolderCaches());
    // Both folders are counted together: 2 files would be a needless copy, and 0 would be a lost
    // original.
    ASSERT_EQ(inDocuments.size() + inCaches.size(), 1) << "after " << steps << " steps";
  }
  worker->close();
}

// An original that the service has may lie in the caches. When it is imported again without a
// connection, it moves to the documents, and returns once the service has answered.
TEST_F(ImportBesidePurge, AnOriginalThatIsImportedAgainOfflineLeavesTheCaches) {
  ImportModules::addTo(device.process().modules());
  const std::string card = device.disk().root() + "/card";
  EXPECT_TRUE(LkFileUtils::mkdir(card).isData());
  device.process().provide(std::make_shared<PhotoLibrary>(PhotoLibrary{card}));
  ZuCatCache::setPurgeEnabled(library(), true);
  auto worker = make<HxWorkerThread>(kWorker);
  size_t photos = 0;
  for (const bool isPicked : {false, true}) {  // in the phone's photo library
    const std::string path = card + "/" + std::to_string(photos++) + ".jpg";
    // `photos` has just been raised, so the heights are 301 and 302, and the second picture is no
    // duplicate of the first.
    const std::string bytes = jpeg(400, 300 + static_cast<int>(photos));
    EXPECT_TRUE(LkFileUtils::replaceFile(path, bytes).isData());
    auto import = [&] {
      const Table urls = Table::list({LkAssetsLibraryImportService::urlOf(path)});
      outcomeOf(isPicked ? worker->requestP(importAssets(catalogId, ada.id, urls, {}, {}))
                         : worker->requestP(importFile(catalogId, ada.id, path, {}, {})));
    };
    import();
    const std::string digest = HxDigest::digest(bytes, "SHA256").hex;
    link(rowsOf("SELECT docId FROM importSource WHERE sha256 == '" + digest + "'"), "/rels/master",
         "/" + digest, bytes);
    world.runFor(100);
    // The original has been linked to the service, so it may now be in the caches, together with
    // that of the round before.
    EXPECT_EQ(filesIn(library().originalsFolderCaches()).size(), photos);

    // Another device may have deleted the photo. Until the service is asked, this may be the only
    // copy, and the system may delete what is among the caches.
    world.network().fate = [](const HttpRequest&) { return sim::Network::Fate::answerLost; };
    const double start = world.now();
    import();
    // The import may not wait for the service's answer, which doesn't come. It has to put the file
    // in the documents and go on.
    EXPECT_LT(world.now() - start, 5) << "the next photos would have to wait";
    world.runFor(200);
    // Just the photo imported again has left the caches. In the second round this makes 1 file
    // there and 1 in the documents.
    EXPECT_EQ(filesIn(library().originalsFolderCaches()).size(), photos - 1);
    EXPECT_EQ(filesIn(library().originalsFolderDocuments()).size(), 1);
    world.network().fate = nullptr;
    world.runFor(200);
    EXPECT_EQ(filesIn(library().originalsFolderCaches()).size(), photos) << "it is safe again";
  }
  worker->close();
}

}  // namespace
}  // namespace talvo
