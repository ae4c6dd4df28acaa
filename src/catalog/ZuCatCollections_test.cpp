/*
 * Runs the catalog's collections, selection and grid encoders in a simulated world, and checks how
 * files are named. The fixture's tests write documents, then ask once with dataOf, or watch a
 * behaviour while the world's clock runs. Helpers reduce the resulting tables to lists of ids, so
 * that an expectation shows both content and order. The test of file names needs no catalog and
 * works through a table of cases.
 */
#include "catalog/ZuCatCollections.h"

#include <random>

#include "catalog/CatalogFixture.h"
#include "catalog/CollectionId.h"
#include "catalog/ZuCatCollectionQueries.h"
#include "catalog/ZuCatEvents.h"
#include "catalog/ZuCatHelperFns.h"
#include "catalog/ZuCatSelection.h"
#include "core/Format.h"
#include "testing/ErrorOf.h"

namespace talvo {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

struct ZuCatCollectionsTest : CatalogFixture {
  Catalog& library() { return *catalog; }

  // Sets the name on a copy, because tests use one overlay for several photos. The parameter wins
  // over an "eventName" in the overlay.
  std::string addPhoto(std::string_view captureDate, const char* eventName = "",
                       const Table& overlay = {}) {
    Table all = overlay.copy();
    all.set("eventName", eventName);
    return CatalogFixture::addPhoto(captureDate, all);
  }
  /// Returns the value that the behaviour has after three seconds, and closes it.
  Value settled(const AnyBehavior& behavior) {
    // Live queries answer only as simulated time passes. Read at once, the behaviour would still
    // have its starting value.
    world.runFor(3);
    Value value = behavior->valueNow();
    behavior->close();
    return value;
  }
  /// The ids of a view's collections, with "/" between their fields.
  std::vector<std::string> collections(std::string_view view, const PhotoScope& scope = {}) {
    Value info = settled(ZuCatCollections::rootCollectionInfoB(library(), view, scope));
    std::vector<std::string> ids;
    for (const Value& entry : info.table()["collections"].table().items()) {
      ids.emplace_back(entry.table()["id"].text());
      // Real ids have tabs between their fields. Whoever passes a result back to a query has to
      // restore them first, which works only while no field contains a "/" itself.
      std::ranges::replace(ids.back(), '\t', '/');
    }
    return ids;
  }
  // Keeps the order of the table, so that ElementsAre also checks the sorting.
  std::vector<std::string> photosIn(const Value& info) {
    std::vector<std::string> ids;
    for (const Value& photo : info.table()["photos"].table().items())
      ids.emplace_back(photo.table()["id"].text());
    return ids;
  }
  // Asks the same question in three ways. The live count has to equal the single one, and the view
  // has items exactly if that count isn't 0. Every case that calls this therefore tests three
  // queries.
  Value count(std::string_view view, std::vector<std::string> filter) {
    const PhotoScope scope{.filter = std::move(filter)};
    const auto& builder = ZuCatCollectionQueries::getBuilder(view);
    const Value once = dataOf(builder.queryCollectionCountP(library(), scope));
    EXPECT_EQ(settled(ZuCatCollections::rootCollectionCountB(library(), view, scope)), once);
    EXPECT_EQ(dataOf(builder.queryHasAnyItemsP(library(), scope)), once != 0);
    return once;
  }
};

TEST_F(ZuCatCollectionsTest, GroupsByDaysAndEvents) {
  // "Trip" and "trip" have to form one event, although a photo without an event lies between them.
  const std::string eighth = addPhoto("2013-02-08T10:00:00", "Trip");
  const std::string seventh = addPhoto("2013-02-07T10:00:00");
  const std::string fifth = addPhoto("2013-02-05T10:00:00", "trip");
  addPhoto("2013-02-01T10:00:00");
  // The event stands below 7 February even though its last photo is from the 8th. Its place fits
  // its first day, the 5th.
  EXPECT_THAT(
      collections("date"),
      ElementsAre("date/2013-02-07", "date/trip/2013-02-05/2013-02-08/trip", "date/2013-02-01"));
  EXPECT_THAT(collections("dateEventsOnly"), ElementsAre("date/trip/2013-02-05/2013-02-08/trip"));
  EXPECT_THAT(collections("events"), ElementsAre("event/trip/2013-02-05/2013-02-08/trip"));

  const std::string trip = CollectionId::make({"date", "trip", "2013-02-05", "2013-02-08", "trip"});
  Value info = dataOf(ZuCatCollections::collectionInfoP(library(), "date", trip));
  // Inside a collection the earliest photo comes first, while the list of collections starts with
  // the latest.
  EXPECT_THAT(photosIn(info), ElementsAre(fifth, eighth));
  EXPECT_EQ(info.table()["assetCount"], 2);
  EXPECT_EQ(info.table()["eventName"], "trip");
  info = settled(ZuCatCollections::collectionInfoB(library(), "date", "date\t2013-02-07"));
  EXPECT_THAT(photosIn(info), ElementsAre(seventh));

  // A tab in the name would look like the end of a field in the collection's id. The new name
  // therefore has to arrive as "A name", with the tab turned into a space and the outer spaces
  // gone.
  outcomeOf(ZuCatEvents::renameEventP(library(), " A\tname ", Table::list({eighth, fifth})));
  std::vector<std::string> events = collections("events");
  ASSERT_EQ(events.size(), 1);
  // Turns the readable form back into a real id, so that the renamed event can be looked up by it.
  std::ranges::replace(events[0], '/', '\t');
  EXPECT_THAT(photosIn(dataOf(ZuCatCollections::collectionInfoP(library(), "events", events[0]))),
              ElementsAre(fifth, eighth));
  Table nearby = dataOf(ZuCatEvents::nearbyEventsP(library(), "date\t2013-02-01")).table();
  EXPECT_EQ(nearby.length(), 1);
  // Lists count from 1, so this is the first and only entry.
  EXPECT_EQ(nearby[1], "A name");
}

TEST_F(ZuCatCollectionsTest, CountsWhatMatchesAllFilters) {
  const Table liked{{"favorites", Table{{ada.id, true}}}};
  const Table video{{"importSource", Table{{"contentType", "video/mp4"}}}};
  // A copy, since `liked` itself has to remain an overlay without a video.
  Table likedVideo = liked.copy();
  likedVideo.set("importSource", video["importSource"]);
  addPhoto("2013-01-01T10:00:00", "", liked);
  addPhoto("2013-01-01T10:00:01", "", likedVideo);
  for (int i = 0; i < 3; i++) addPhoto("2013-01-02T10:00:00");

  // There are five photos: a liked one, a liked video and three plain ones. A photo has to pass
  // all filters, so "photos" with "favorites" leaves 1 of the 4 and 2 that pass them singly, and
  // "photos" with "videos" leaves none. An unknown filter name excludes nothing.
  struct {
    std::vector<std::string> filter;
    int count;
  } cases[] = {{{}, 5},
               {{"photos"}, 4},
               {{"videos"}, 1},
               {{"favorites"}, 2},
               {{"photos", "favorites"}, 1},
               {{"favorites", "videos"}, 1},
               {{"photos", "videos"}, 0},
               {{"badFilterName"}, 5}};
  for (auto& [filter, expected] : cases) EXPECT_EQ(count("date", filter), expected);
  EXPECT_THAT(collections("date", {.filter = {"videos"}}), ElementsAre("date/2013-01-01"));
  // An album id made of "favorites" and a user's id stands for the photos that this user likes,
  // here two.
  EXPECT_EQ(photosIn(dataOf(ZuCatCollections::globalGridCollectionInfoP(
                         library(), {.albumId = "favorites" + ada.id})))
                .size(),
            2);
  // Unlike the scope above, this list sorts by likes without selecting, so the three photos that
  // nobody likes are in it too.
  EXPECT_EQ(photosIn(settled(ZuCatCollections::favoritesCollectionInfoB(library(), "FAVS"))).size(),
            5);
  // The error has to come from the call itself. errorOf would give "no error" if it only showed up
  // later in the behaviour.
  EXPECT_NE(errorOf([&] { ZuCatCollections::rootCollectionInfoB(library(), "moods"); }),
            "no error");
}

TEST_F(ZuCatCollectionsTest, ShowsAPhotoOnceHoweverOftenItWasNamed) {
  const std::string norway = LkIdGenerator::uuidInLowercaseHex();
  const std::string photo = addPhoto("2013-01-01T10:00:00");
  const std::string other = addPhoto("2013-01-02T10:00:00");
  // Two devices have put the photo into the album.
  for (const char* digit : {"1", "2"})
    write("album_asset", std::string(31, '0') + digit,
          {{"album", Table{{"_id", norway}}}, {"asset", Table{{"_id", photo}}}});
  // The two album_asset documents differ only in their own ids. A plain join would give the photo
  // twice, so both the list and the count are checked.
  const PhotoScope album{.albumId = norway};
  EXPECT_THAT(photosIn(dataOf(ZuCatCollections::globalGridCollectionInfoP(library(), album))),
              ElementsAre(photo));
  EXPECT_EQ(settled(ZuCatCollections::rootCollectionCountB(library(), "date", album)), 1);
  // Names one photo twice, and the earlier photo first. The answer drops the repetition and sorts
  // by date, so the order of the ids has no effect.
  const Table ids = Table::list({photo, other, photo});
  EXPECT_THAT(photosIn(dataOf(ZuCatCollections::adHocCollectionInfoP(library(), ids))),
              ElementsAre(other, photo));
  // The scope narrows the list of ids further: `other` is named but isn't in the album.
  EXPECT_THAT(photosIn(dataOf(ZuCatCollections::adHocCollectionInfoP(library(), ids, album))),
              ElementsAre(photo));
}

TEST_F(ZuCatCollectionsTest, ShowsATagOnceHoweverItIsWritten) {
  for (const char* tag : {"beach", "Beach", "BEACH"})
    addPhoto("2013-01-01T10:00:00", "", {{"keywords", Table{{tag, true}}}});
  // The three spellings share one collection, whose id has the tag in lower case.
  EXPECT_THAT(collections("keywords"), ElementsAre("keywords/beach"));
}

TEST_F(ZuCatCollectionsTest, ShowsThePhotosOfEachPersonWhoAddedSome) {
  // One person is a user of the catalog with an empty name, the other isn't among its users at
  // all.
  const std::string nameless(32, 'b'), stranger(32, 'c');
  write("catalog", catalogId,
        {{"catalogUsers",
          Table::list({Table{{"_id", ada.id}, {"full_name", "Ada Example"}, {"role", "owner"}},
                       Table{{"_id", nameless}, {"full_name", ""}}})}});
  std::vector<std::string> photos;
  for (const std::string& importer : {std::string(), stranger, ada.id, nameless})
    photos.push_back(
        addPhoto("2013-01-01T12:00:00", "", {{"importSource", Table{{"importedBy", importer}}}}));

  const Value people = settled(ZuCatCollections::rootCollectionInfoB(library(), "addedBy"));
  std::vector<std::string> shown;
  for (const Value& person : people.table()["collections"].table().items()) {
    // Looks up each collection by the very id that the list has given, so an id that leads to the
    // wrong photos is noticed.
    const Value info = dataOf(
        ZuCatCollections::collectionInfoP(library(), "addedBy", person.table()["id"].text()));
    EXPECT_EQ(info.table()["assetCount"], 1) << person.table()["id"].toText();
    for (const std::string& photo : photosIn(info)) shown.push_back(photo);
  }
  // The order of the people doesn't matter here. The comparison fails both for a photo that no
  // collection shows and for one that two of them show.
  EXPECT_THAT(shown, testing::UnorderedElementsAreArray(photos));
}

TEST_F(ZuCatCollectionsTest, GivesWhatAnEncoderMakesOfTheGrid) {
  // The encoder is registered before the first query, which finds it by module and function as
  // "PhotoGrid.years".
  device.process().modules().add("PhotoGrid", [](Module& module) {
    module.functions.emplace("years", Function([](const Rows& rows) {
                               std::string years;
                               // Column 4 holds the date, of which "2013-" remains. Joined in the
                               // order of the rows, these pieces show which photos arrived and
                               // that the latest came first.
                               for (const Row& row : rows) years += row.text(4).substr(0, 5);
                               return years;
                             }));
  });
  const std::string liked = addPhoto("2011-01-01T10:00:00");
  addPhoto("2013-01-01T10:00:00");
  write("asset", liked, {{"favorites", Table{{ada.id, true}}}});
  using ZuCatCollections::encodedGridB;
  EXPECT_EQ(settled(encodedGridB(library(), "PhotoGrid.years")), "2013-2011-");
  EXPECT_EQ(settled(encodedGridB(library(), "PhotoGrid.years", {.albumId = "favorites" + ada.id})),
            "2011-");
}

TEST_F(ZuCatCollectionsTest, KnowsAnEmptyCatalogFromAnUnknownOne) {
  Behavior<bool> isEmpty = ZuCatCollections::catalogIsEmptyB(library());
  Behavior<Table> grid = ZuCatCollections::globalGridCollectionInfoB(library());
  // No time has passed yet, so the index can't have answered. Neither behaviour may claim that
  // there are no photos.
  EXPECT_EQ(isEmpty->valueNow(), false);
  EXPECT_EQ(grid->valueNow().table()["photosUnknown"], true);
  world.runFor(2);
  EXPECT_EQ(isEmpty->valueNow(), true);
  EXPECT_TRUE(grid->valueNow().table()["photosUnknown"].isAbsent());
  const std::string photo = addPhoto("2013-01-01T10:00:00");
  world.runFor(3);
  // The behaviour stays live after its first true and has to take it back when a photo arrives.
  EXPECT_EQ(isEmpty->valueNow(), false);
  EXPECT_THAT(photosIn(grid->valueNow()), ElementsAre(photo));
  grid->close();
}

TEST_F(ZuCatCollectionsTest, RemembersTheSelection) {
  using namespace ZuCatSelection;
  std::vector<std::string> photos;
  for (int i = 0; i < 3; i++) photos.push_back(addPhoto("2013-01-0" + std::to_string(i + 1)));
  Behavior<int64_t> selected = selectedPhotosCountB(library());
  Behavior<Value> isOne = hasExactlyOneSelectedPhotoB(library());
  outcomeOf(setSelectedPhotosP(library(), Table::list({photos[0], photos[1]})));
  world.runFor(1);
  EXPECT_EQ(selected->valueNow(), 2);
  EXPECT_EQ(isOne->valueNow(), false);

  write("album_asset", std::string(32, '1'),
        {{"album", Table{{"_id", "norway"}}}, {"asset", Table{{"_id", photos[1]}}}});
  // Of the two selected photos only photos[1] is in the album, so it alone remains.
  outcomeOf(intersectSelectionWithSourceP(library(), "date", "grid", {.albumId = "norway"}));
  EXPECT_EQ(dataOf(getSelectedPhotosP(library())).table().items()[0], photos[1]);
  outcomeOf(toggleSelectedPhotoP(library(), photos[2]));
  EXPECT_EQ(dataOf(selectedPhotosCountP(library())), 2);
  // None of the photos has an event, so nothing selected is part of this view.
  outcomeOf(intersectSelectionWithSourceP(library(), "events"));
  EXPECT_EQ(dataOf(selectedPhotosCountP(library())), 0);
}

TEST_F(ZuCatCollectionsTest, AnOpenGridAgreesWithOneThatIsAskedAnew) {
  // The fixed seed gives the same choices in each run, so a failing round can be repeated.
  std::mt19937 random(1);
  // Nine days for twenty or more photos make equal dates certain, which also tests the order of
  // ties.
  auto anyDate = [&] { return formatText("2013-02-%02d", static_cast<int>(random() % 9 + 1)); };
  std::vector<std::string> photos;
  for (int i = 0; i < 20; i++) photos.push_back(addPhoto(anyDate()));
  auto open = ZuCatCollections::globalGridCollectionInfoB(library());
  std::vector<std::pair<Value, std::string>> shown;
  for (int round = 0; round < 40; round++) {
    // Makes zero to three changes. A round without any checks that the open grid keeps its
    // content.
    for (size_t i = random() % 4; i > 0; i--) {
      // The push_back below may move the strings and leave this reference dangling, so don't use
      // it after that call.
      const std::string& photo = photos[random() % photos.size()];
      switch (random() % 4) {
        case 0:
          photos.push_back(addPhoto(anyDate()));
          break;
        case 1:
          // The id stays in `photos`, so later rounds may also change a photo that is already
          // deleted.
          write("asset", photo, {{"_deleted", true}});
          break;
        case 2:
          write("asset", photo, {{"captureDate", anyDate()}});
          break;
        default:
          write("asset", photo, {{"favorites", Table{{ada.id, Table{{"rating", 1}}}}}});
      }
    }
    // Gives the open grid time to take in the changes before it is compared.
    world.runFor(3);
    const Value now = open->valueNow();
    const Value anew = dataOf(ZuCatCollections::globalGridCollectionInfoP(library()));
    ASSERT_EQ(onOneLine(now), onOneLine(anew)) << round;
    shown.emplace_back(now, onOneLine(now));
  }
  // Checks the values of earlier rounds again. Their text would differ if the open grid changed a
  // table that it had already handed out.
  for (auto& [value, text] : shown) EXPECT_EQ(onOneLine(value), text);
  open->close();
}

TEST(ZuCatHelperFnsTest, NamesFilesSafely) {
  // A path is cut to its last part, and the ending replaces only the last extension: "fake.x.jpg"
  // with "_proxy.dng" gives "fake.x_proxy.dng". For ".." the time of capture serves instead, so
  // 11:10:09 gives "111009". Slashes in a malformed date are dropped, so the result can't lead to
  // another directory. With neither name nor date, "photo" is used.
  struct {
    const char* document;
    const char* ending;
    const char* name;
  } cases[] = {
      {R"({ importSource = { fileName = "/a/b/fake.x.jpg" } })", "", "fake.x.jpg"},
      {R"({ importSource = { fileName = "fake.x.jpg" } })", "_proxy.dng", "fake.x_proxy.dng"},
      {R"({ importSource = { fileName = "fake" } })", "_proxy.dng", "fake_proxy.dng"},
      {R"({ importSource = { fileName = ".." }, captureDate = "2004-11-02T11:10:09Z" })", "",
       "111009"},
      {R"({ captureDate = "2004-11-02T11/../../x" })", ".jpg", "11.....jpg"},
      {"{}", ".jpg", "photo.jpg"}};
  sim::World world;
  Universe::Entered entered(world.startProcess("main").main());
  for (auto [document, ending, name] : cases)
    EXPECT_EQ(ZuCatHelperFns::importFileNameFromPhotoInfo(tableOf(document), ending), name);
}

}  // namespace
}  // namespace talvo
