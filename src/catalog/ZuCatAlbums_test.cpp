/*
 * Runs the album and sharing functions on the fixture's catalog and compares their outcomes, often
 * as text such as "error, NameExists". Changes go through the public functions, and the results
 * are read from behaviours or straight from the index with SQL. Behaviours need `world.runFor`
 * before they are read, since the index answers later. Some calls are deliberately not awaited, to
 * show that changes wait for each other.
 */
#include "catalog/ZuCatAlbums.h"

#include "catalog/CatalogFixture.h"
#include "catalog/ZuCatAlbumSharing.h"
#include "catalog/ZuCatSharing.h"
#include "testing/ErrorOf.h"

namespace talvo {
namespace {

using namespace ZuCatAlbums;

struct ZuCatAlbumsTest : CatalogFixture {
  Catalog& library() { return *catalog; }
  std::string makeAlbum(const char* name) {
    return std::string(dataOf(createAlbumP(library(), name)).text());
  }
  /// The names in a list of albums.
  std::string names(const Behavior<Table>& list) {
    // Without this the index wouldn't have answered yet, and the list would still be empty.
    world.runFor(1);
    std::string text;
    for (const Value& album : list->valueNow().table().items())
      text += album.table()["name"].toText() + " ";
    // Each name is followed by a space, also the last: "NORWAY Italy ".
    return text;
  }
  // Closes the behaviour after reading it, so each call needs a fresh one. `names` leaves its list
  // open.
  std::string valueOf(const AnyBehavior& behavior) {
    world.runFor(1);
    std::string text = behavior->valueNow().toText();
    behavior->close();
    return text;
  }
};

TEST_F(ZuCatAlbumsTest, HaveNamesOfTheirOwn) {
  const std::string norway = makeAlbum("Norway");
  EXPECT_EQ(outcomeOf(createAlbumP(library(), "norway")), "error, NameExists");
  makeAlbum("Italy");
  // The message has the name as it was typed, though it was compared in lower case.
  EXPECT_EQ(outcomeOf(renameAlbumP(library(), norway, "ITALY")), "error, NameExists, ITALY");
  // The order "NORWAY Italy " below needs the rename to be later than the creation of Italy.
  world.runFor(1);
  // Only the case changes, and the album's own id is left out of the search, so the name isn't
  // taken.
  EXPECT_EQ(outcomeOf(renameAlbumP(library(), norway, "NORWAY")), "data, true");
  EXPECT_EQ(outcomeOf(albumNameForIdP(library(), norway)), "data, NORWAY");
  EXPECT_EQ(outcomeOf(albumNameForIdP(library(), "x")), "error, noSuchAlbum");
  EXPECT_EQ(names(albumsDateSortedB(library())), "NORWAY Italy ");
  outcomeOf(deleteAlbumP(library(), norway));
  EXPECT_EQ(names(albumsDateSortedB(library())), "Italy ");
  // An album's name isn't its id. A document with such an id could never be sent.
  EXPECT_EQ(outcomeOf(deleteAlbumP(library(), "Italy")), "error, Not a uuid: Italy");
  // The error is thrown by the call itself, so there is no promise whose outcome could be
  // compared.
  EXPECT_EQ(errorOf([&] { createAlbumP(library(), ""); }),
            "ZuCatalogService:createAlbumP: The album name must be a non-empty string");
}

TEST_F(ZuCatAlbumsTest, AreThereAtOnceWhenTheirListIsShownAgain) {
  makeAlbum("Norway");
  for (auto listB : {&albumsDateSortedB, &albumsCaptureDateSortedB}) {
    Behavior<Table> list = listB(library());
    EXPECT_EQ(names(list), "Norway ");
    // Closing the only use of the list ends its query, so the next call has to start anew.
    list->close();
    world.runFor(1);
    // Reads the value without running the world first. A list that had to wait for the index would
    // have length 0 here, so 1 shows that the cached answer is used.
    EXPECT_EQ(listB(library())->valueNow().table().length(), 1);
  }
}

TEST_F(ZuCatAlbumsTest, HoldPhotosOnceAndShowACover) {
  const std::string norway = makeAlbum("Norway");
  const std::string early = addPhoto("2012-01-01T10:00:00");
  const std::string late = addPhoto("2013-01-01T10:00:00");
  const Table both = Table::list({early, late});
  EXPECT_EQ(dataOf(addAssetsToAlbumP(library(), norway, both)).table().length(), 2);
  // Both photos are members by now, so none is reported as new.
  EXPECT_EQ(dataOf(addAssetsToAlbumP(library(), norway, both)).table().length(), 0);
  EXPECT_EQ(outcomeOf(addAssetsToAlbumP(library(), "x", both)), "error, invalidAlbum");
  // No cover has been chosen yet, so the later capture date decides.
  EXPECT_EQ(valueOf(albumCoverImageB(library(), norway)), late);
  outcomeOf(setAlbumCoverImageP(library(), norway, early));
  EXPECT_EQ(valueOf(albumCoverImageB(library(), norway)), early);

  // Another device has added the same photo.
  write("album_asset", std::string(32, 'd'),
        {{"album", Table{{"_id", norway}}}, {"asset", Table{{"_id", early}}}});
  // The early photo has two memberships now. Both must go, or the query below would find it again
  // beside the late one.
  outcomeOf(removeAssetsFromAlbumP(library(), norway, Table::list({early})));
  EXPECT_EQ(rowsOf("SELECT assetId FROM album_asset WHERE albumId == ?", {norway}), late);
  // The chosen cover was among the removed photos, so the latest photo takes its place.
  EXPECT_EQ(valueOf(albumCoverImageB(library(), norway)), late);
}

TEST_F(ZuCatAlbumsTest, ChangeInTurnWhenPeopleTapTwice) {
  // Isn't awaited, so the second call arrives while this one may still be under way. It must wait
  // its turn and then find the name taken.
  createAlbumP(library(), "Norway");
  EXPECT_EQ(outcomeOf(createAlbumP(library(), "Norway")), "error, NameExists");
  // The promise of the first call wasn't kept, so the id comes from the index.
  const std::string norway = rowsOf("SELECT id FROM albums");
  const Table photos = Table::list({addPhoto("2012-01-01T10:00:00")});
  // If both calls ran side by side, each could find the photo missing, and there would be two
  // memberships instead of one.
  addAssetsToAlbumP(library(), norway, photos);
  outcomeOf(addAssetsToAlbumP(library(), norway, photos));
  EXPECT_EQ(rowsOf("SELECT count(*) FROM album_asset"), "1");

  // Shares twice without waiting. A single unsharing must still leave no row behind.
  for (int i = 0; i < 2; i++) ZuCatSharing::shareAlbumP(library(), norway);
  EXPECT_EQ(outcomeOf(ZuCatSharing::unshareAlbumP(library(), norway)), "data, true");
  EXPECT_EQ(rowsOf("SELECT count(*) FROM space_album"), "0");
}

TEST_F(ZuCatAlbumsTest, TakePhotosOutOfTheFavorites) {
  // Two users like this photo. Only the entry of the signed-in user may disappear.
  const std::string photo = addPhoto(
      "2012-01-01T10:00:00", {{"favorites", Table{{ada.id, true}, {std::string(32, 'b'), true}}}});
  outcomeOf(removeAssetsFromAlbumP(library(), "favorites" + ada.id, Table::list({photo})));
  EXPECT_EQ(rowsOf("SELECT favoritedUsers FROM coreInfo"), std::string(32, 'b'));
  EXPECT_EQ(valueOf(getAlbumNameB(library(), "favorites" + ada.id)), "My Favorites");
}

TEST_F(ZuCatAlbumsTest, AreSharedAtOnceOrLater) {
  using namespace ZuCatSharing;
  const std::string norway = makeAlbum("Norway");
  EXPECT_EQ(outcomeOf(unshareAlbumP(library(), norway)), "error, album is not shared");
  // A wrong type is refused by a throw from the call, before there is a behaviour.
  EXPECT_EQ(errorOf([&] { isAssetOrAlbumSharedB(library(), "comment", norway); }),
            "docType must be 'asset' or 'album'");
  EXPECT_EQ(outcomeOf(ZuCatAlbumSharing::setRequireLoginForAlbumP(library(), norway, true)),
            "error, AlbumNotShared");
  // The same address in two spellings must give one invitation, stored in lower case.
  const Table people = Table::list({"Ben@example.com", "ben@example.com"});
  outcomeOf(ZuCatAlbumSharing::inviteUsersToAlbumP(library(), norway, people));
  EXPECT_EQ(rowsOf("SELECT userEmail FROM space_user"), "ben@example.com");
  // Nothing has called `shareAlbumP` here: the invitation itself has shared the album.
  EXPECT_EQ(valueOf(isAlbumSharedB(library(), norway)), "true");
  EXPECT_EQ(valueOf(ZuCatAlbumSharing::getAllowDownloadsForAlbumB(library(), norway)), "true");
  outcomeOf(ZuCatAlbumSharing::setRequireLoginForAlbumP(library(), norway, true));
  EXPECT_EQ(valueOf(ZuCatAlbumSharing::getRequireLoginForAlbumB(library(), norway)), "true");
  EXPECT_EQ(outcomeOf(unshareAlbumP(library(), norway)), "data, true");
  EXPECT_EQ(valueOf(isAlbumSharedB(library(), norway)), "false");

  const std::string kAsset = std::string(32, 'a');
  // Puts the photo straight into the service, not through this catalog, so that the service knows
  // it when it is shared.
  cloud.answer(ada.request(
      "PUT",
      "/v1.0/catalogs/" + catalogId + "/assets/" + kAsset + "/revisions/" + std::string(32, '1'),
      R"({"subtype":"jpeg","payload":{}})"));
  auto created = createSharedAssetUrlP(library(), kAsset);
  outcomeOf(created);
  EXPECT_THAT(created->outcome()[1].toText(), testing::HasSubstr("/shares/"));
  EXPECT_EQ(created->outcome()[2], true);
  EXPECT_EQ(dataOf(sharedAssetUrlP(library(), kAsset)), created->outcome()[1]);
  EXPECT_EQ(outcomeOf(unshareAssetAndWaitP(library(), kAsset)), "data, true");
  EXPECT_EQ(dataOf(isAssetSharedP(library(), kAsset)), false);

  // The service doesn't have this photo's space yet.
  const std::string photo = addPhoto("2012-05-02T08:07:06");
  dataOf(shareAssetP(library(), photo));
  EXPECT_EQ(outcomeOf(unshareAssetAndWaitP(library(), photo)), "data, true");
  // The id belongs to a photo, so it can't be shared as an album.
  EXPECT_THAT(outcomeOf(shareAlbumP(library(), photo)), testing::StartsWith("error, "));
  EXPECT_EQ(outcomeOf(shareAlbumP(library(), std::string(32, 'b'))),
            "error, There is no such album");
  // After all this sharing and unsharing, no space may be left in a state other than deleted.
  EXPECT_EQ(rowsOf("SELECT docId FROM zuUploadStatus WHERE docType == 'space' AND zuUploadStatus "
                   "!= 'deleted'"),
            "");
}

}  // namespace
}  // namespace talvo
