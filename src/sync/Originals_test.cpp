// Originals on their way through the whole system: imported, uploaded, lost, purged and downloaded.

#include <filesystem>

#include "catalog/ZuCatCache.h"
#include "catalog/ZuCatCaptions.h"
#include "catalog/ZuCatDeletion.h"
#include "core/LkTableUtils.h"
#include "images/ImagesModules.h"
#include "images/PicturesFixture.h"
#include "import/ImportMessages.h"
#include "import/ImportModules.h"
#include "import/ZuCatImport.h"
#include "media/ZuCatOriginals.h"
#include "sync/SyncFixture.h"
#include "transfers/WompaMessages.h"
#include "util/LkFileUtils.h"
#include "util/LkPathUtils.h"

namespace talvo {
namespace {

// Follows originals between a simulated card, a phone, sometimes a tablet, and the service. The
// tests import a photo, hold requests back with faults, let the world run, and then compare the
// files on the disk, the path in the document and the digest on the service. import() leaves the
// photo's id in `photo`, which most helpers read, so it has to come first. A missing path or
// status reads as "none"; after a purge, this path shows that the phone has given up its copy.
struct OriginalsTest : SyncFixture {
  void addMoreTo(ModuleRegistry& modules) override {
    ImagesModules::addTo(modules);
    ImportModules::addTo(modules);
  }

  /// Imports the photo from a card, which is pulled out at once.
  void import(Device& device) { import(device, bytes); }
  void import(Device& device, const std::string& original) {
    const std::string path = device.process->disk().root() + "/card/IMG_0001.PNG";
    device.in([&] {
      EXPECT_TRUE(LkFileUtils::mkdir(LkPathUtils::parent(path)).isData());
      EXPECT_TRUE(LkFileUtils::replaceFile(path, original).isData());
    });
    EXPECT_EQ(device.outcomeOf([&] {
      return make<HxWorkerThread>(ImportMessages::kWorker)
          ->requestP(ImportMessages::importFile(catalogId, ann.id, path, {}, {}));
    }),
              "data, true");
    device.in([&] { EXPECT_TRUE(LkFileUtils::remove(path).isData()); });
    // The photo is found by its content, so importing the same bytes again leads back to a photo
    // with that digest, whichever device made it. at(0) throws if there is none.
    const std::string digest = HxDigest::digest(original, "SHA256").hex;
    photo = device.column("SELECT docId FROM importSource WHERE sha256 == '" + digest + "'").at(0);
  }
  void import() { import(phone); }
  /// Imports another photo, and lets the world go this many steps on after the service has got its
  /// original.
  void importAndSend(int number, int steps) {
    import(phone, bytes + std::to_string(number));
    auto isSent = [&] {
      return !cloud.served().empty() && cloud.served().back().request.url.ends_with("/master");
    };
    // Requests of earlier rounds must not count, or an older original would end the wait at once.
    cloud.served().clear();
    ASSERT_TRUE(world.runUntil(isSent, 300));
    // The condition counts down while it is checked: with steps = 2 it is false twice and then
    // true. With 0 the world stops at the first check.
    world.runUntil([&] { return steps-- == 0; });
  }
  /// Returns the paths of all originals that the phone has.
  std::vector<std::string> originalsOnPhone() {
    std::vector<std::string> found;
    const auto& folders = phone.process->disk().folders().paths;
    for (const char* folder : {"spindaraDocuments", "spindaraCaches"})
      for (const auto& entry : std::filesystem::recursive_directory_iterator(folders.at(folder)))
        if (entry.path().extension() == ".PNG") found.push_back(entry.path());
    return found;
  }
  std::string pathNow() {
    const Table document = phone.document("asset", photo);
    return std::string(AssetFields::originalFilePath.in(document).value_or("none"));
  }
  /// Makes the photo name a file outside of the app's folders, as after the user has copied these
  /// from another place. Returns its path.
  std::string namesOtherPlace() {
    // The name contains the photo's id, so a test can do this with two photos without overwriting
    // the first file.
    const std::string path = phone.process->disk().root() + "/" + photo + ".PNG";
    phone.in([&] {
      EXPECT_TRUE(LkFileUtils::copy(pathNow(), path).isData());
      Table overlay;
      AssetFields::originalFilePath.set(overlay, path);
      phone.writeP(Document::kAsset, photo, overlay);
    });
    return path;
  }
  std::string statusNow() {
    const Table document = phone.document("asset", photo);
    return std::string(AssetFields::originalStatus.in(document).value_or("none"));
  }
  bool isShown(Device& device) {
    // Compares the whole list, so this is also false if the device shows a second photo.
    return device.column("SELECT docId FROM coreInfo") == std::vector{photo};
  }
  /// Deletes a file or folder of the phone's library while the app isn't running.
  void losesOnPhone(const std::string& name) {
    phone.kill();
    const std::string documents = phone.process->disk().folders().paths.at("spindaraDocuments");
    const std::string library = documents + "/" + catalogId + "/Catalog.zucat/";
    // remove_all() returns how many entries it has removed, so a wrong name fails here instead of
    // making the test meaningless.
    EXPECT_GT(std::filesystem::remove_all(library + name), 0) << library << name;
    phone.start();
  }
  Value masterOnService() {
    // The result is the original's SHA-256 digest, or absent as long as the service lacks the
    // photo or its file.
    return LkTableUtils::derefOpt(cloud.contentsOf(catalogId), photo, "files", "/rels/master");
  }

  // The outcome says only that the purge ran: it is "data, true" even when an original was kept.
  // Tests have to look at the path or the file afterwards.
  std::string purge() {
    return phone.outcomeOf(
        [&] { return Catalog::wompa().requestP(WompaMessages::purgeAllEligible(catalogId)); });
  }
  /// What the service says of something that it doesn't have.
  const HttpResponse kUnknown{
      .status = 404, .headers = {{"X-Result-Code", "1000"}}, .body = std::string("{}")};

  Device& phone = add("phone", ann);
  const std::string bytes = pictures::pngOf(pictures::flag({400, 300}));
  // Members are initialised in the order of their declaration, so this has to stay below `bytes`.
  const std::string sha256 = HxDigest::digest(bytes, "SHA256").hex;
  std::string photo;
};

TEST_F(OriginalsTest, LostOnesGoOutOnceTheirPhotoIsImportedAgain) {
  const int fault = cloud.faults().add({.method = "PUT", .path = "*/master", .losesRequest = true});
  import();
  settle();
  phone.in([&] { EXPECT_TRUE(LkFileUtils::remove(pathNow()).isData()); });
  cloud.faults().remove(fault);
  settle(1000);
  // The loss has to be noticed before the second import, which is what sets this test apart from
  // the next one.
  EXPECT_EQ(statusNow(), "lost");

  import();
  settle();
  EXPECT_EQ(statusNow(), "none");
  EXPECT_EQ(masterOnService(), sha256);
}

TEST_F(OriginalsTest, GoOutWhenTheirPhotoIsImportedAgainBeforeTheyAreMissed) {
  const int fault = cloud.faults().add({.method = "PUT", .path = "*/master", .losesRequest = true});
  import();
  settle();
  // The world doesn't settle before the next import, and the fault is still in force, so the photo
  // gets its file back before an upload can miss it.
  phone.in([&] { EXPECT_TRUE(LkFileUtils::remove(pathNow()).isData()); });
  import();
  cloud.faults().remove(fault);
  settle(1000);
  EXPECT_EQ(masterOnService(), sha256);
}

TEST_F(OriginalsTest, AreTakenFromWhoeverHasThemWhileTheServiceDoesnt) {
  Device& tablet = add("tablet", ann);
  // The pattern needs something after the revision's id, so it catches renditions and originals
  // but not the request that creates the photo. The tablet can therefore learn of the photo while
  // its files are missing.
  const int fault =
      cloud.faults().add({.method = "PUT", .path = "*/revisions/*/*", .losesRequest = true});
  import();
  settle();
  // The phone is gone, and Ann has deleted the photo from the card, since the tablet has it.
  phone.in([] { ZuAccountService::setCurrentUser({}); });
  import(tablet);
  cloud.faults().remove(fault);
  settle(1000);
  EXPECT_EQ(masterOnService(), sha256);
  EXPECT_TRUE(isShown(tablet));
}

TEST_F(OriginalsTest, GivePicturesAnewThatNobodyHas) {
  Device& tablet = add("tablet", ann);
  // Only the smaller pictures are held back. The original can reach the service, and new pictures
  // can be made from it after the phone has lost its library.
  const int fault =
      cloud.faults().add({.method = "PUT", .path = "*/renditions/*", .losesRequest = true});
  import();
  settle();
  EXPECT_FALSE(isShown(tablet));
  losesOnPhone("");  // the documents, too
  phone.in([&] { ZuCatCache::setPurgeEnabled(*phone.catalog, true); });
  cloud.faults().remove(fault);
  settle(1000);
  EXPECT_TRUE(isShown(phone));
  EXPECT_TRUE(isShown(tablet));
  EXPECT_EQ(masterOnService(), sha256);
}

TEST_F(OriginalsTest, GivePicturesAnewThatAreLostBeforeTheyAreSent) {
  Device& tablet = add("tablet", ann);
  const int fault =
      cloud.faults().add({.method = "PUT", .path = "*/renditions/*", .losesRequest = true});
  import();
  settle();
  // The document and the original stay on the phone, unlike in the test above, so the pictures can
  // be made from the local file.
  losesOnPhone("previewCache");
  cloud.faults().remove(fault);
  settle(1000);
  EXPECT_TRUE(isShown(tablet));
  EXPECT_FALSE(LkTableUtils::derefOpt(cloud.contentsOf(catalogId), photo, "files",
                                      "/rels/rendition_type/1024")
                   .isAbsent());
}

TEST_F(OriginalsTest, StayWhenTheAppQuitsWhileTheyComeIn) {
  // The app ends after any number of steps. The thread that adds the photo ends first, the one that
  // writes documents later.
  Device& tablet = add("tablet", ann);
  Table info{{"captureDate", "2012-05-02T08:07:06"}};
  AssetFields::fileSize.set(info, static_cast<double>(bytes.size()));
  AssetFields::sha256.set(info, sha256);
  const PlainValues imageInfo{Value(info)};
  std::vector<std::string> photos;
  // Each round gives the app one more step before it ends, until a photo survives the restart.
  // That is the earliest moment at which the document is stored, and its original must be there by
  // then.
  for (int steps = 0; photos.empty(); steps++) {
    tablet.in([&] {
      const Ref<DataBlob> picture = LkData::make(bytes);
      ZuCatImport::addPhotoP(*tablet.catalog, {.imageInfo = imageInfo.values()[0].table(),
                                               .thumbData = picture,
                                               .previewData = picture,
                                               .originalData = picture});
    });
    for (int i = 0; i < steps; i++) world.step();
    // The device's objects are dropped before the process ends. This is an orderly end, not the
    // sudden one of kill().
    tablet.drop();
    tablet.process->end();
    tablet.start();
    photos = tablet.column("SELECT docId FROM importSource");
  }
  const Table document = tablet.document("asset", photos[0]);
  EXPECT_TRUE(tablet.process->disk().attributes(
      std::string(AssetFields::originalFilePath.in(document).value_or("none"))));
}

TEST_F(OriginalsTest, LieInOnePlaceWheneverTheirLibraryCloses) {
  std::vector<std::string> paths;
  // Each round switches the sync off one step later after the service got the original, so that
  // the closing falls between different steps of storing the result.
  for (int steps = 0; steps < 25; steps++) {
    importAndSend(steps, steps);
    phone.in([&] { ZuCatSyncStatus::setSyncEnabled(*phone.catalog, false); });
    settle(5);
    paths.push_back(pathNow());
    // There must be exactly one file for each photo so far: both a forgotten copy and a missing
    // file fail.
    ASSERT_THAT(originalsOnPhone(), testing::UnorderedElementsAreArray(paths)) << steps;
    ASSERT_THAT(phone.process->printed(),
                testing::Not(testing::Contains(testing::HasSubstr("Error in"))))
        << steps;
    phone.in([&] { ZuCatSyncStatus::setSyncEnabled(*phone.catalog, true); });
    settle(60);
    // The file may have moved while the sync was on again, so the next round has to compare with
    // its present path.
    paths.back() = pathNow();
  }
}

TEST_F(OriginalsTest, GoWithTheirPhotosWheneverTheAppIsKilled) {
  constexpr size_t kPhotos = 3;
  int number = 0;
  size_t left = 0;
  // Rounds go on beyond 60 steps while photos are left. As the app gets two more steps each time,
  // the deletion gets further before the kill.
  for (int steps = 0; left > 0 || steps < 60; steps += 2) {
    // The number is appended to the picture's bytes, which gives each photo its own digest. Photos
    // that survived a kill are deleted again first, before new ones come.
    if (left == 0)
      for (size_t i = 0; i < kPhotos; i++) import(phone, bytes + std::to_string(number++));
    phone.in([&] {
      Table photos;
      for (const std::string& id : phone.column("SELECT docId FROM coreInfo")) photos.append(id);
      // Nobody waits for the deletion, because the kill has to interrupt it.
      ZuCatDeletion::deletePhotosP(*phone.catalog, photos);
    });
    for (int i = 0; i < steps; i++) world.step();
    phone.kill();
    phone.start();
    left = phone.column("SELECT docId FROM coreInfo").size();
  }
  settle(1000);
  EXPECT_THAT(originalsOnPhone(), testing::IsEmpty());
}

TEST_F(OriginalsTest, GoWithPhotosThatAreDeletedWhenTheyHaveJustBeenSent) {
  for (int steps = 0; steps < 25; steps++) {
    // The service has the original by now, but the phone may not have handled the answer yet. The
    // deletion meets that upload at a different step in each round.
    importAndSend(steps, steps);
    phone.outcomeOf([&] { return ZuCatDeletion::deletePhotoP(*phone.catalog, photo); });
    settle();
    ASSERT_THAT(originalsOnPhone(), testing::IsEmpty()) << steps;
  }
}

TEST_F(OriginalsTest, StayWhenTheUserHasCopiedTheAppsFolderFromAnotherPlace) {
  phone.process->reachability().set("unreachable");
  import();
  const std::string before = namesOtherPlace();
  phone.in([&] { ZuCatCache::setPurgeEnabled(*phone.catalog, true); });
  settle(1000);
  // The document names this file, and now it's gone. Only the copy in the app's own folders is
  // left to send, provided that the purge hasn't taken it for a leftover.
  phone.in([&] { EXPECT_TRUE(LkFileUtils::remove(before).isData()); });
  phone.process->reachability().set("wifi");
  settle(1000);
  EXPECT_EQ(masterOnService(), sha256);
}

TEST_F(OriginalsTest, StayInTheOtherPlaceWhenTheirPhotoIsPurgedOrDeletedInACopyOfTheAppsFolder) {
  import();
  const std::string before = namesOtherPlace();
  settle();
  purge();
  settle();
  EXPECT_EQ(pathNow(), "none");
  // The photo has given up its path, but a file outside of the app's folders isn't the app's to
  // delete. The second half checks the same for a deleted photo.
  EXPECT_TRUE(phone.process->disk().attributes(before));

  import(phone, bytes + "2");
  const std::string another = namesOtherPlace();
  phone.dataOf([&] { return ZuCatDeletion::deletePhotoP(*phone.catalog, photo); });
  EXPECT_TRUE(phone.process->disk().attributes(another));
}

TEST_F(OriginalsTest, MakeRoomOnceTheServiceHasThemAndComeBack) {
  import();
  const std::string path = pathNow();
  // Nothing has settled since the import, so the fault comes in time to keep the original from the
  // service.
  const int fault = cloud.faults().add({.method = "PUT", .path = "*/master", .losesRequest = true});
  EXPECT_EQ(purge(), "data, true");
  settle();
  EXPECT_EQ(pathNow(), path) << "the only copy";
  cloud.faults().remove(fault);
  settle(1000);
  EXPECT_EQ(masterOnService(), sha256);
  EXPECT_EQ(purge(), "data, true");
  settle();
  EXPECT_EQ(pathNow(), "none");
  // The phone has no file any more, so these bytes have to come from the service.
  EXPECT_EQ(
      phone.dataOf([&] { return ZuCatOriginals::originalDataP(*phone.catalog, photo); }).toText(),
      bytes);
}

TEST_F(OriginalsTest, AreTakenAgainOnceTheServiceHasLostThem) {
  import();
  settle();
  purge();
  settle();
  EXPECT_EQ(pathNow(), "none");
  // Downloads are told that there is no such file, and uploads don't arrive. So the copy from the
  // next import is the only one, and the purge must leave it.
  cloud.faults().add({.method = "GET", .path = "*/master", .answer = kUnknown});
  cloud.faults().add({.method = "PUT", .path = "*/master", .losesRequest = true});
  auto readP = [&] { return ZuCatOriginals::originalDataP(*phone.catalog, photo); };
  EXPECT_THAT(phone.outcomeOf(readP), testing::StartsWith("error"));

  import();
  settle();
  purge();
  settle();
  EXPECT_EQ(phone.dataOf(readP).toText(), bytes) << "the only copy";
  cloud.faults() = {};
  settle(1000);
  purge();
  settle();
  // A purge spares an original that the service lacks, so the missing path proves that the upload
  // has happened.
  EXPECT_EQ(pathNow(), "none") << "it hasn't been sent again";
}

TEST_F(OriginalsTest, GoOutAgainWhenTheServiceHasLostThem) {
  import();
  settle();
  // Added before the link becomes invalid, or the phone could send the original again before the
  // purge is tested.
  const int fault = cloud.faults().add({.method = "PUT", .path = "*/master", .losesRequest = true});
  cloud.changeLink(catalogId, photo, "/rels/master", {{"invalid", true}});
  settle();
  purge();
  settle();
  EXPECT_TRUE(phone.process->disk().attributes(pathNow())) << "the only copy";
  cloud.faults().remove(fault);
  settle(1000);
  purge();
  settle();
  EXPECT_EQ(pathNow(), "none") << "it hasn't been sent again";
}

TEST_F(OriginalsTest, StayWhenTheServiceIsSetBackToATimeBeforeThem) {
  // The library itself has to be in the backup, and only the photo must be missing from it.
  settle();
  backUpService();
  import();
  settle();
  restoreService();
  // The purge comes right after the restore, before the phone has had time to learn that the
  // service has lost the photo.
  purge();
  settle(1000);
  EXPECT_EQ(masterOnService(), sha256);
  purge();
  settle();
  EXPECT_EQ(pathNow(), "none") << "it hasn't been sent again";
}

TEST_F(OriginalsTest, AreTakenAgainOnceTheServiceIsSetBackToATimeBeforeThem) {
  settle();
  backUpService();
  import();
  settle();
  // Here the purge comes before the restore, so neither side has the original until the photo is
  // imported again.
  purge();
  settle();
  EXPECT_EQ(pathNow(), "none");
  restoreService();
  import();
  settle(1000);
  EXPECT_EQ(masterOnService(), sha256);
}

TEST_F(OriginalsTest, GoOutAgainAfterAnotherDeviceHasSentTheirLostPhotoAgain) {
  Device& tablet = add("tablet", ann);
  settle();
  backUpService();
  // The service takes no pictures from the phone, and makes them itself.
  cloud.faults().add({.method = "PUT",
                      .path = "*/renditions/*",
                      .times = 3,
                      .answer = HttpResponse{.status = 415, .headers = {}, .body = {}}});
  import();
  settle();
  EXPECT_EQ(masterOnService(), sha256);
  restoreService();
  // The edit makes the tablet find out that the photo is lost and send it again. The original was
  // imported on the phone, which then has to add it to a photo that another device has restored.
  tablet.dataOf([&] { return ZuCatCaptions::setAssetCaptionP(*tablet.catalog, photo, "Fjord"); });
  settle(1000);
  EXPECT_EQ(masterOnService(), sha256);
  const Value files = LkTableUtils::derefOpt(cloud.contentsOf(catalogId), photo, "files");
  // The service has a picture again as well, although it refused the phone's first three.
  EXPECT_TRUE(files.table()["/rels/rendition_type/1024"].isText());
}

TEST_F(OriginalsTest, GoOutAgainAlsoIfAnotherDeviceHadEditedTheirLostPhoto) {
  Device& tablet = add("tablet", ann);
  settle();
  backUpService();
  import();
  settle();
  // This edit is made before the service is set back, so the restored service knows neither the
  // photo nor its edit.
  tablet.dataOf([&] { return developP(*tablet.catalog, photo, "warm"); });
  settle();
  restoreService();
  tablet.dataOf([&] { return ZuCatCaptions::setAssetCaptionP(*tablet.catalog, photo, "Fjord"); });
  settle(1000);
  EXPECT_EQ(masterOnService(), sha256);
}

TEST_F(OriginalsTest, StayWhenTheServiceHasLostTheirPhoto) {
  cloud.faults().add({.method = "PUT", .path = "*/master", .losesRequest = true});
  import();
  settle();
  cloud.faults() = {};
  // This fault has no limit and names no method, so requests for photos keep getting this answer
  // while the world settles. The phone must not take it for a deletion and drop its file.
  cloud.faults().add({.path = "*/assets/*", .answer = kUnknown});
  settle(1000);
  EXPECT_TRUE(phone.process->disk().attributes(pathNow()));
}

}  // namespace
}  // namespace talvo
