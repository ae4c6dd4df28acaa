/*
 * Tests the library's model from end to end: a test writes photos or documents to the catalog,
 * opens sub-models by name as a screen would, sends them events and checks the values and error
 * messages that come out. All tests use the model that the fixture's constructor opens. The two
 * that need another catalog close the library and then the old catalog before they make new ones.
 * Changes arrive asynchronously, so time has to pass in the simulated world between a write and
 * its check.
 */
#include "models/TalLibraryService.h"

#include "catalog/ZuCatPhotoInfo.h"
#include "models/ModelsFixture.h"
#include "models/TalFavoritesModel.h"

namespace talvo {
namespace {

struct TalLibraryServiceTest : ModelsFixture {
  // The base class is constructed first, so the catalog and its signed-in user exist when the
  // model is opened.
  TalLibraryServiceTest() { library = TalLibraryService::makeCatalogModel(catalogId); }
  void TearDown() override {
    // The model works on the catalog, so it is closed and released before the base class takes the
    // catalog down. A test that has replaced the library leaves the new one to be closed here.
    library->close();
    library = nullptr;
    CatalogFixture::TearDown();
  }
  // Reads the date from the photo's own info, so the check does not depend on how a track shows
  // it.
  Value captureDateOf(const std::string& photo) {
    return dataOf(ZuCatPhotoInfo::photoInfoP(*catalog, photo)).table()["captureDate"];
  }

  Ref<HxModel> library;
};

TEST_F(TalLibraryServiceTest, ShowsThePhotosAndMakesAlbumsOfThem) {
  auto grid = open(library, "allPhotos");
  // An empty list, not an absent one: the grid already knows that there are no photos.
  EXPECT_EQ(shown(grid), "{photos = {},}");
  const std::string first = addPhoto("2012-05-02T08:07:06"),
                    second = addPhoto("2012-05-03T08:07:06");
  world.runFor(1);
  const Value both = grid->valueB->valueNow();
  ASSERT_EQ(both.table()["photos"].table().length(), 2);
  // Tables count from 1 and the latest photo comes first, so the photo of May 3 is item 1.
  EXPECT_EQ(both.table()["photos"].table()[1].table()["id"], second);
  write("asset", first, {{"favorites", Table{{ada.id, true}}}});
  world.runFor(1);
  EXPECT_EQ(grid->valueB->valueNow(), both) << "the grid looks the same";

  auto adding = open(library, "photoAddToNewAlbum");
  const std::string album =
      resultOf(adding, "createAlbum", {"Norway", Table::list({first})}).toText();
  auto photos = open(library, "album", {album});
  EXPECT_THAT(shown(photos), testing::HasSubstr(first));
  // Differs from "Norway" only in case, which is enough to count as the same name.
  auto taken = adding->models.find("createAlbum")->second(Values{"norway", Table::list({second})});
  EXPECT_EQ(outcomeOf(taken.promise), "error, NameExists");
  EXPECT_THAT(errors(), testing::HasSubstr("An album named norway already exists."));

  auto albums = open(library, "albumsViewModel");
  EXPECT_THAT(shown(albums), testing::HasSubstr("name = \"Norway\""));
  auto cell = open(albums, "albumListCellViewModelForAlbumId", {album});
  // Watches from the start, so that even the first value, when the cover is not yet known, must
  // not claim that there is none.
  cell->valueB->onDataB(
      [](const Table& now) { EXPECT_NE(now["coverImage"], "< none >") << "before it is known"; });
  EXPECT_THAT(shown(cell), testing::HasSubstr("photoCount = 1"));
  auto renamed = open(albums, "renameAlbum", {album, "  "});
  EXPECT_EQ(shown(renamed), "{Error = \"InvalidName\",}");
  renamed->close();
  // Leaves no room on the disk, so the valid name "Sweden" cannot be saved and the user has to be
  // told why. The faults are removed again before the writes below.
  device.disk().faults.room = 0;
  renamed = open(albums, "renameAlbum", {album, "Sweden"});
  EXPECT_THAT(shown(renamed),
              testing::HasSubstr("make sure that this device has enough free space"));
  device.disk().faults = {};
  auto settings = open(albums, "albumSharingViewModel", {album});
  auto rows = [&] {
    // The switch takes effect asynchronously, so the rows are read a second later. There is 1 row
    // while sharing is off and there are 4 once it is on.
    world.runFor(1);
    return settings->valueB->valueNow().table()["sections"].table()[2].table()["rows"].table();
  };
  EXPECT_EQ(rows().length(), 1);
  send(settings, "setSharingEnabled", {true});
  EXPECT_EQ(rows().length(), 4);
  // Supplies the link that the album's space gets from the service. It contains a quote and an
  // ampersand on purpose: it ends up in a single-quoted href, where a bare ' would end the
  // attribute. So ' must become &#x27; and & must become &amp;.
  write("space", rowsOf("SELECT spaceId FROM space_album"),
        {{"links", Table{{"/rels/web_space", Table{{"href", "https://a.example/?a='&b"}}}}}});
  EXPECT_THAT(resultOf(settings, "sharingInfo").table()["emailBodyText"].toText(),
              testing::HasSubstr("<a href='https://a.example/?a=&#x27;&amp;b'>"));
  for (const auto& model : {grid, adding, photos, albums, cell, renamed, settings}) model->close();
}

TEST_F(TalLibraryServiceTest, SeemsEmptyOnlyOnceThatIsSure) {
  EXPECT_THAT(shown(library), testing::HasSubstr("hasAnyAssets = false"));
  library->close();
  catalog->close();
  // A new service for the same library starts without what the old one had in memory.
  catalog = make<ZuCatalogService>(catalogId, user);
  addPhoto("2012-05-02T08:07:06");
  world.runFor(5);
  // Nobody has queried the index for photos since then.
  library = TalLibraryService::makeCatalogModel(catalogId);
  // Checks each value from the moment of opening. A false that turns true a little later would
  // fail, as the screen would seem empty for that time.
  library->valueB->onDataB([](const Table& now) { EXPECT_EQ(now["hasAnyAssets"], true); });
  world.runFor(5);
}

TEST_F(TalLibraryServiceTest, ShowsFavoritesUntilOthersAreKnown) {
  const std::string ben(32, 'b');
  const std::string own = addPhoto("2012-05-02T08:07:06", {{"favorites", Table{{ada.id, true}}}});
  const std::string other = addPhoto("2012-05-03T08:07:06", {{"favorites", Table{{ben, true}}}});
  auto grid = open(library, "favorites");
  EXPECT_THAT(shown(grid), testing::HasSubstr(other));
  // From here on, each value of the grid must have photos, including those during the switches
  // below.
  grid->valueB->onDataB([](const Table& now) { EXPECT_TRUE(now["photos"].isTable()); });
  auto choice = open(library, "favoritesViewModel");
  // True asks for the user's own favourites only, so the photo that only Ben likes has to go.
  send(choice, "setFavoritesFilter", {true});
  const auto showsOwn =
      testing::AllOf(testing::HasSubstr(own), testing::Not(testing::HasSubstr("id = \"" + other)));
  EXPECT_THAT(shown(grid), showsOwn);
  // Ben has made the same choice on this device before.
  send(choice, "setFavoritesFilter", {false});
  // The stored text now names Ben, but Ada is signed in. It must be read as the choice of one's
  // own favourites, which shows hers and not his.
  LkPrefs::set(TalFavoritesModel::favoritesViewPrefKey(&**catalog), "favorites" + ben);
  EXPECT_THAT(shown(grid), showsOwn);
  choice->close();
  grid->close();
}

TEST_F(TalLibraryServiceTest, MovesATrackFromWhereItIsNow) {
  const std::string photo = addPhoto("2012-03-03T10:00:00");
  const std::string later = addPhoto("2012-03-03T12:00:00+05:00");
  auto tracks = open(library, "tracksArray");
  world.runFor(2);
  const Table track = tracks->valueB->valueNow().table()[1].table();
  EXPECT_EQ(track["displayTitle"], "Mar 3, 2012");

  auto edit = open(library, "trackEditModel", {track["id"]});
  world.runFor(1);
  // The track's first photo is from March 3, 10:00. Moving it to March 1, 07:00 is a shift of -2
  // days and 3 hours, which is announced as about -2 days.
  send(edit, "dateChanged", {"2012-03-01T07:00:00"});
  EXPECT_THAT(shown(edit),
              testing::HasSubstr("All items in the track will be adjusted by about -2 days"));
  // Still edits the same photos, although the track has moved to another day.
  for (const char* date : {"2012-03-04T11:00:00", "2012-03-05T12:00:00"})
    edit->events.find("setDate")->second(Values{date})->runUntilDone();
  world.runFor(2);
  // Each date shifts the whole track by the distance from its first photo. March 3, 10:00 to March
  // 4, 11:00 is 25 hours, and on to March 5, 12:00 another 25. The later photo moves from 12:00 to
  // 13:00 and then 14:00, and keeps its offset of +05:00.
  EXPECT_EQ(captureDateOf(photo), "2012-03-05T12:00:00");
  EXPECT_EQ(captureDateOf(later), "2012-03-05T14:00:00+05:00");
  // Sets the date right after opening, without time for the photos to load first. The shift from
  // 12:00 to 13:00 is one hour, so the later photo goes from 14:00 to 15:00.
  auto atOnce = open(library, "trackEditModel", {"date\t2012-03-05"});
  send(atOnce, "setDate", {"2012-03-05T13:00:00"});
  EXPECT_EQ(captureDateOf(later), "2012-03-05T15:00:00+05:00");
  atOnce->close();
  send(edit, "setEventName", {"Norway"});
  EXPECT_THAT(shown(tracks), testing::HasSubstr("eventName = \"Norway\""));

  // Another device deletes the first photo, so that there is no date to start from.
  catalog->shared()->docStore().setServerValueP("asset", photo, {{"_deleted", true}},
                                                Table{{"clearLocalOverlay", true}});
  // The shift is counted from the first photo's date. As that is gone, the user must get an error
  // and not a shift from some other start.
  send(edit, "setDate", {"2012-03-07T15:00:00"});
  EXPECT_THAT(errors(), testing::HasSubstr("Error Setting Date and Time"));
  edit->close();
  tracks->close();
}

TEST_F(TalLibraryServiceTest, SaysWhereAnOriginalStillIs) {
  // Names another device as the source, and no original is stored here, so each action that needs
  // the original has to fail with a reason.
  const Table byBen{{"importSource", Table{{"importedOnDevice", "Ben's phone"}}}};
  const std::string photo = addPhoto("2012-05-02T08:07:06", byBen);
  auto loupe = open(library, "loupe", {photo});
  const std::string why = "Talvo needs to finish uploading the original from Ben's phone.";
  EXPECT_THAT(shown(loupe), testing::HasSubstr("Before you can develop this photo, " + why));
  auto copy = loupe->models.find("duplicateAsset")->second({});
  EXPECT_EQ(outcomeOf(copy.promise), "error, noOriginal");
  EXPECT_THAT(errors(), testing::HasSubstr("Before you can duplicate this photo, " + why));
  auto saved = loupe->models.find("saveToCameraRoll")->second({});
  EXPECT_EQ(outcomeOf(saved.promise), "error, not_completed");
  EXPECT_THAT(errors(), testing::HasSubstr("Failed to save photo."));
  auto others = open(library, "photoExporting", {Table::list({photo})});
  world.runFor(5);
  // Exporting reports the failure as the error of its own value, while the loupe's actions above
  // add to the list of errors.
  EXPECT_EQ(others->valueB->errorNow(), "Could not save 1 photo because an error occurred.");
  others->close();
  // The outcome keeps its code noOriginal, but the message must change: waiting for an upload is
  // no use once the photo is deleted.
  catalog->shared()->docStore().setServerValueP("asset", photo, {{"_deleted", true}});
  copy = loupe->models.find("duplicateAsset")->second({});
  EXPECT_EQ(outcomeOf(copy.promise), "error, noOriginal");
  EXPECT_THAT(errors(), testing::HasSubstr("This photo was deleted"));
  loupe->close();
}

TEST_F(TalLibraryServiceTest, SharesNoPhotoWithoutAPicture) {
  const std::string fresh = addPhoto("2012-05-02T08:07:06");
  const Table preview{{"preview", Table{{"md5", "that the data cache has lost"}}}};
  const std::string lost = addPhoto("2012-05-02T08:07:06", {{"_localOnly", preview}});
  // The first photo has no preview on record. The second has one on record that the cache cannot
  // supply. Both must end in an error within a second and not stay pending.
  for (const std::string& photo : {fresh, lost}) {
    auto sharing = open(library, "photoSharing", {Table::list({photo})});
    world.runFor(1);
    EXPECT_TRUE(sharing->valueB->isErrorNow());
    sharing->close();
  }
}

TEST_F(TalLibraryServiceTest, SaysWhichPhotosCouldNotBeDeleted) {
  cloud::User ben = cloud.signUp("ben@example.com", "secret", "Ben");
  library->close();
  catalog->close();
  const std::string his = LkIdGenerator::uuidInLowercaseHex();
  catalog = make<ZuCatalogService>(his, user);
  // Ada is signed in but Ben owns this library, so she may delete only the photos that she added.
  setOwner(ben);
  library = TalLibraryService::makeCatalogModel(his);
  const Table byBen{{"importSource", Table{{"importedBy", ben.id}}}};
  Table photos;
  // Photos 1 to 3 are Ben's and the last 2 are not. canDelete is therefore true, but the result is
  // an error, with 2 deleted and 3 kept.
  for (int i = 0; i < 5; i++)
    photos.append(addPhoto("2012-05-02T08:07:06", i < 3 ? byBen : Table()));
  auto deletion = open(library, "photoDeletion");
  send(deletion, "setAssets", {photos});
  EXPECT_EQ(shown(deletion), "{canDelete = true,}");
  send(deletion, "deleteAssets", {photos});
  EXPECT_EQ(shown(deletion), "{canDelete = true,result = \"error\",}");
  EXPECT_THAT(errors(),
              testing::HasSubstr("2 photos were deleted. However, 3 of these photos were added by "
                                 "other users, and were not deleted. You can delete only the "
                                 "photos you add."));
  deletion->close();
  // Item 1 is one of Ben's photos that were kept, so deleting it alone must fail too.
  auto loupe = open(library, "loupe", {photos[1]});
  send(loupe, "deleteAssetFromLibrary");
  EXPECT_THAT(errors(), testing::HasSubstr("these photos were added by other users."));
  loupe->close();
}

TEST_F(TalLibraryServiceTest, OpensWithoutANetwork) {
  addPhoto("2012-05-02T08:07:06");
  cloud.kill();
  // Opened while the service is down. What is stored on the device has to be enough, and after a
  // long wait the failed requests must not have turned the value into an error.
  auto again = TalLibraryService::makeCatalogModel(catalogId);
  EXPECT_THAT(shown(again, 90), testing::HasSubstr("hasAnyAssets = true"));
  EXPECT_FALSE(again->valueB->isErrorNow()) << again->valueB->errorNow();
  again->close();
  cloud.start();
}

TEST_F(TalLibraryServiceTest, GreetsANewUserByNameOnly) {
  auto setup = open(library, "newUserSetup");
  // An absent name passes this check and the placeholder does not, so the greeting may come
  // without a name until the profile is read.
  setup->valueB->onDataB([](const Table& now) { EXPECT_NE(now["firstName"], "(unknown)"); });
  EXPECT_THAT(shown(setup), testing::HasSubstr("firstName = \"Ada\""));
}

}  // namespace
}  // namespace talvo
