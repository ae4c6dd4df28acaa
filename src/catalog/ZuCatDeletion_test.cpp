// Deleting photos and copying them: no photo ever loses its only original.

#include "catalog/ZuCatDeletion.h"

#include <random>

#include "catalog/CatalogFixture.h"
#include "catalog/ZuCatAlbums.h"
#include "catalog/ZuCatCopying.h"
#include "catalog/ZuCatPhotoInfo.h"
#include "catalog/ZuCatSelection.h"
#include "catalog/ZuFilePaths.h"
#include "documents/AssetFields.h"
#include "util/LkDirectoryEnumerator.h"
#include "util/LkFileUtils.h"
#include "util/LkPathUtils.h"

namespace talvo {
namespace {

// Empty if the document has no path, as for a photo that was added without a file.
std::string originalOf(const Table& photo) {
  return std::string(AssetFields::originalFilePath.in(photo).value_or(""));
}

struct ZuCatDeletionTest : CatalogFixture {
  Catalog& library() { return *catalog; }
  Table photoOf(const std::string& id) {
    return dataOf(ZuCatPhotoInfo::photoInfoP(library(), id)).table();
  }
  /// Adds a photo whose original lies in a folder of the catalog.
  std::string import(const std::string& bytes, const std::string& folder,
                     const Table& overlay = {}) {
    const std::string day = ZuFilePaths::originalsFolderForDate(folder, "2012-05-02");
    EXPECT_TRUE(LkFileUtils::mkdir(day).isData());
    // Photos of one folder share the day and the name photo.jpg, so each file needs a name of its
    // own. The path it got is in `saved[0]`.
    Outcome saved =
        LkFileUtils::saveToUniquelyNamedFile(bytes, LkPathUtils::child(day, "photo.jpg"));
    const std::string photo = addPhoto("2012-05-02T08:07:06", overlay);
    write("asset", photo, {{"_localOnly", Table{{"originalFilePath", saved[0]}}}});
    return photo;
  }
};

TEST_F(ZuCatDeletionTest, LeavesACopyItsOriginal) {
  setOwner(ada);
  // The original starts in the caches folder, so the check further down shows that copying chose
  // the documents folder itself and didn't just stay beside the source.
  const std::string photo = import("one", library().originalsFolderCaches());
  const std::string album(dataOf(ZuCatAlbums::createAlbumP(library(), "Norway")).text());
  dataOf(ZuCatAlbums::addAssetsToAlbumP(library(), album, Table::list({photo})));
  write("asset", photo, {{"caption", "Fjord"}, {"favorites", Table{{ada.id, true}}}});

  const std::string copy(dataOf(ZuCatCopying::copyPhotoP(library(), photo)).text());
  const std::string original = originalOf(photoOf(photo));
  // Deleting the source after copying proves that the copy has a file of its own: the source's
  // path must be gone while the copy's can still be read.
  dataOf(ZuCatDeletion::deletePhotoP(library(), photo));
  EXPECT_FALSE(LkFileUtils::exists(original));

  const Table copied = photoOf(copy);
  EXPECT_EQ(copied["caption"], "Fjord");
  EXPECT_TRUE(copied["favorites"].isAbsent());
  EXPECT_EQ(LkFileUtils::readFile(originalOf(copied))[0].toText(), "one");
  // The copy's original wasn't uploaded yet, so it must not be where files are purged.
  EXPECT_TRUE(originalOf(copied).starts_with(library().originalsFolderDocuments()));
  // The join leaves out album entries whose photo is no longer in the catalog, so only the copy
  // remains, in the album that its source was in.
  EXPECT_EQ(rowsOf("SELECT assetId FROM album_asset, coreInfo ON coreInfo.docId == assetId"), copy);

  const std::string unknown(32, 'b');
  EXPECT_EQ(outcomeOf(ZuCatDeletion::deletePhotoP(library(), unknown)), "error, No such photo");
  // This photo is in the catalog but has no file, which is a different error from an unknown id.
  EXPECT_EQ(outcomeOf(ZuCatCopying::copyPhotoP(library(), addPhoto("2012-05-02T08:07:06"))),
            "error, originalNotFound");
}

TEST_F(ZuCatDeletionTest, DeletesTheUsersOwnPhotosBeforeTheFirstSync) {
  // No owner is set, and the photo names no importer, so it counts as the user's own. That is
  // checked before the owner is asked for, which lets the deletion go through without a sync.
  const std::string photo = addPhoto("2012-05-02T08:07:06");
  auto canDelete = ZuCatDeletion::canDeletePhotosB(library(), Table::list({photo}));
  // The answer comes from a scan that reads the photo's document, so it is unknown until the world
  // has run.
  world.runFor(1);
  EXPECT_EQ(canDelete->valueNow(), true);
  canDelete->close();
  dataOf(ZuCatDeletion::deletePhotoP(library(), photo));
  EXPECT_EQ(rowsOf("SELECT docId FROM coreInfo"), "");
}

TEST_F(ZuCatDeletionTest, DeletesPhotosAndTheirCommentsUpToOneThatIsMissing) {
  setOwner(ada);
  Table photos;
  for (int i = 0; i < 3; i++) {
    photos.append(addPhoto("2012-05-02T08:07:06"));
    // Tables count from 1, so the comment for round 0 belongs to `photos[1]`.
    write("comment", LkIdGenerator::uuidInLowercaseHex(),
          {{"asset", Table{{"_id", photos[i + 1]}}}, {"created", "2012-05-03"}, {"body", "Nice"}});
  }
  // The missing id is third. The two photos before it are still waiting to be written together
  // when the error turns up; they must be deleted first, and the fourth id must not be reached.
  const Table ids = Table::list({photos[1], photos[2], std::string(32, 'b'), photos[3]});
  EXPECT_EQ(outcomeOf(ZuCatDeletion::deletePhotosP(library(), ids)), "error, No such photo");
  EXPECT_EQ(rowsOf("SELECT docId FROM coreInfo"), photos[3]);
  EXPECT_EQ(rowsOf("SELECT assetId FROM comment"), photos[3]);
}

TEST_F(ZuCatDeletionTest, AnswersOtherRequestsBetweenTheFilesOfDeletedPhotos) {
  const Table photos = Table::list({import("one", library().originalsFolderDocuments()),
                                    import("two", library().originalsFolderDocuments())});
  const std::string first = originalOf(photoOf(photos[1].toText()));
  const std::string second = originalOf(photoOf(photos[2].toText()));
  const auto deletion = ZuCatDeletion::deletePhotosP(library(), photos);
  // Stops as soon as the first file is gone. The deletion waits for the comments of a photo before
  // it goes on to the next, so other work gets its turn there and the second file must still
  // exist. Deleting all files in one go would fail here.
  EXPECT_TRUE(world.runUntil([&] { return !LkFileUtils::exists(first); }, 10));
  EXPECT_TRUE(LkFileUtils::exists(second));
  dataOf(deletion);
  EXPECT_FALSE(LkFileUtils::exists(second));
}

TEST_F(ZuCatDeletionTest, PutsACopyIntoAllAlbumsHoweverMany) {
  const std::string photo = import("one", library().originalsFolderDocuments());
  constexpr int kAlbums = 120;
  for (int i = 0; i < kAlbums; i++) {
    const std::string album = LkIdGenerator::uuidInLowercaseHex();
    // Albums and their entries are written as plain documents, without the calls that create
    // albums and add photos to them.
    write("album", album, {{"name", "Album " + std::to_string(i)}});
    write("album_asset", LkIdGenerator::uuidInLowercaseHex(),
          {{"album", Table{{"_id", album}}}, {"asset", Table{{"_id", photo}}}});
  }
  const std::string copy(dataOf(ZuCatCopying::copyPhotoP(library(), photo)).text());
  // DISTINCT counts albums and not entries, so an album that got the copy twice can't make up for
  // one that was left out.
  EXPECT_EQ(rowsOf("SELECT count( DISTINCT albumId ) FROM album_asset WHERE assetId == ?", {copy}),
            std::to_string(kAlbums));
}

TEST_F(ZuCatDeletionTest, ACopyThatFailsLeavesNoFile) {
  const std::string photo = import("one", library().originalsFolderDocuments());
  auto countFiles = [&] {
    LkDirectoryEnumerator files(library().originalsFolderDocuments());
    size_t count = 0;
    while (files.nextFile()) count++;
    return std::to_string(count);
  };
  // Each round lets one disk operation fail, one step later than the round before. If `worksFor`
  // is still above zero afterwards, the copy ended before its fault came, so every point of
  // failure has been tried.
  for (uint64_t steps = 0, isOver = 0; !isOver; steps++) {
    world.runFor(1);
    device.disk().faults = {.worksFor = steps, .failsFor = 1};
    outcomeOf(ZuCatCopying::copyPhotoP(library(), photo));
    isOver = device.disk().faults.worksFor > 0;
    device.disk().faults = {};
    // There is one file and one photo at the start. A failed copy must add neither and a
    // successful one both, so the numbers have to match after each round, whether or not the copy
    // got past its fault.
    ASSERT_EQ(countFiles(), rowsOf("SELECT count(*) FROM coreInfo")) << steps;
  }
}

TEST_F(ZuCatDeletionTest, IsForTheOwnerAndWhoImported) {
  cloud::User ben = cloud.signUp("ben@example.com", "secret", "Ben");
  const std::string his = LkIdGenerator::uuidInLowercaseHex();
  const std::string url = "/v1.0/catalogs/" + his;
  cloud.answer(ben.request("PUT", url, R"({"name":"Ben's Library"})"));
  cloud.answer(ben.request("POST", url, R"({"users":["+mailto:ada@example.com"]})"));
  // The fixture's catalog is replaced by one that Ben created and shared, so that the user is a
  // member but not the owner.
  catalog->close();
  catalog = make<ZuCatalogService>(his, user);

  setOwner(ben);
  const Table byBen{{"importSource", Table{{"importedBy", ben.id}}}};
  // Without an importer in the document, the photo counts as imported by the user who is signed
  // in.
  const std::string mine = addPhoto("2012-05-02T08:07:06");
  const std::string bens = addPhoto("2012-05-02T08:07:06", byBen);
  EXPECT_EQ(dataOf(ZuCatDeletion::canDeletePhotosP(library(), Table::list({bens}))), false);
  EXPECT_EQ(dataOf(ZuCatDeletion::canDeletePhotosP(library(), Table::list({bens, mine}))), true);
  // The limit is above the one photo selected at a time, so the scan reaches the end of the list
  // and answers false for Ben's photo. With a limit of 1 it would answer "maybe".
  auto canDeleteSelected = ZuCatDeletion::canDeleteSelectedPhotosB(library(), 2);
  for (const std::string& selected : {bens, mine}) {
    dataOf(ZuCatSelection::setSelectedPhotosP(library(), Table::list({selected})));
    world.runFor(1);
    EXPECT_EQ(canDeleteSelected->valueNow(), selected == mine);
  }
  canDeleteSelected->close();
  EXPECT_EQ(outcomeOf(ZuCatDeletion::deletePhotoP(library(), bens)), "error, permissionDenied");

  // Ben's photo comes first and is skipped, the user's own is still deleted, and the promise fails
  // only at the end. The outcome is read directly because its error is a table of ids and not a
  // message.
  auto both = ZuCatDeletion::deletePhotosP(library(), Table::list({bens, mine}));
  outcomeOf(both);
  EXPECT_TRUE(both->outcome().isError());
  EXPECT_EQ(both->outcome()[0].table()[bens], "permissionDenied");
  EXPECT_EQ(rowsOf("SELECT docId FROM coreInfo"), bens);
}

// Kills a process at random points while it deletes 100 photos, and starts it again until none are
// left. Each life first checks that every photo still listed has its file. That holds only if the
// documents are changed before the files are deleted.
TEST_F(ZuCatDeletionTest, NeverLeavesAListedPhotoWithoutItsOriginal) {
  // Holds the objects of another device until its process ends.
  struct Held final : ModuleState {
    void releaseObjects() override {
      catalog = nullptr;
      user = nullptr;
    }
    Ref<ZuUser> user;
    Ref<ZuCatalogService> catalog;
  };
  constexpr int kPhotos = 100;
  // A fixed seed gives the same sequence of lifetimes in each run, so a failure can be repeated.
  std::minstd_rand random(1);
  size_t left = kPhotos;
  for (int life = 0; left > 0 && life < 100; life++) {
    sim::SimulatedProcess& phone = world.startProcess("phone");
    addModulesTo(phone);
    {
      Universe::Entered entered(phone.main());
      auto& held = phone.main().state<Held>();
      held.user = signIn(cloud, ada);
      held.catalog = make<ZuCatalogService>(catalogId, held.user);
      // The fixture's helpers work on `catalog`, so the phone's catalog takes its place while the
      // process is set up. The second swap puts the fixture's own back and leaves the phone's in
      // `held`, where it lives on while the deletion runs.
      std::swap(catalog, held.catalog);
      // Only the first life imports photos. Later ones find what the last life left on the phone's
      // disk.
      if (life == 0) {
        setOwner(ada);
        for (int i = 0; i < kPhotos; i++)
          import(std::to_string(i), library().originalsFolderDocuments());
      }
      Table ids;
      for (Row row : Parameter<Rows>::read(
               dataOf(library().indexStore().queryP("SELECT docId FROM coreInfo"))))
        ids.append(row.value(0));
      // Counted before this life deletes anything, so the loop ends in the life that finds the
      // catalog empty.
      left = ids.length();
      for (auto [place, id] : ids)
        ASSERT_TRUE(LkFileUtils::exists(originalOf(photoOf(std::string(id.text())))));
      // Nobody waits for the result, since the process is meant to die while the deletion is under
      // way.
      ZuCatDeletion::deletePhotosP(library(), ids);
      std::swap(catalog, held.catalog);
    }
    // Up to 2999 steps, so a life may end before the first write, between two files or after
    // several groups of ten.
    for (auto steps = random() % 3000; steps > 0; steps--) world.step();
    phone.kill();
  }
  EXPECT_EQ(left, 0u);
}

}  // namespace
}  // namespace talvo
