/*
 * Checks the feed and its badge together on a catalog that is filled as a sync would fill it, and
 * checks the sentences on plain tables. The first two tests open both models, add server records,
 * let time run and compare what the models hold. Marking an item goes through the feed's event and
 * shows up in the badge. Values settle while the world runs, so a change has to be followed by a
 * run before its effect is read.
 */
#include "models/TalActivityModel.h"

#include "catalog/CatalogFixture.h"
#include "models/TalActivityModelStrings.h"
#include "testing/Documents.h"
#include "util/LkPrefs.h"

namespace talvo {
namespace {

struct TalActivityModelTest : CatalogFixture {
  /// Adds photos that another user has imported, as a sync would.
  void added(const std::string& user, int count, const char* time) {
    // The photos of one call share their user and creation time, and the tests expect them to come
    // out as one item.
    for (int i = 0; i < count; i++) {
      const Table source{{"importedBy", user}};
      const std::string id = addPhoto("2012-01-01T10:00:00", {{"importSource", source}});
      catalog->shared()->docStore().setServerValueP(
          "asset", id,
          {{"captureDate", "2012-01-01T10:00:00"},
           {"width", 3},
           {"height", 2},
           {"importSource", source},
           {"_serverProvidedMetadata", Table{{"created", time}}}},
          Table{{"clearLocalOverlay", true}});
    }
  }
  std::string shown(const Ref<HxModel>& model) {
    // This is longer than the 10 seconds after which a refresh counts as over and the 2 seconds in
    // which an empty feed may still be loading. A shorter run could find the rows and the badge
    // still held back.
    world.runFor(20);
    return onOneLine(model->valueB->valueNow());
  }
};

TEST_F(TalActivityModelTest, CountsWhatNobodyHasSeen) {
  const std::string ann(32, 'a'), ben(32, 'b');
  auto badge = TalActivityModel::makeActivityBadgeModel(catalog->shared());
  // Opening the feed starts a refresh. The badge waits for its end too, although it was opened
  // first, because both read the same state of the catalog.
  auto feed = TalActivityModel::makeActivityViewModel(catalog->shared());
  EXPECT_THAT(shown(feed), testing::HasSubstr("showEmptyState = true"));
  added(ann, 20, "2013-02-01T10:00:10Z");
  added(ben, 20, "2013-02-01T10:00:50Z");
  EXPECT_EQ(shown(badge), "nil");  // the user has never marked anything as seen
  // The call of `shown` for the badge has already run the world for the feed as well, so the rows
  // can be read without another run.
  const Table rows = feed->valueB->valueNow().table()["activityData"].table();
  ASSERT_EQ(rows.length(), 2);
  EXPECT_THAT(rows[1].table()["title"].toText(), testing::EndsWith(" added 20 photos."));
  EXPECT_EQ(rows[1].table()["thumbnailIds"].table().length(), 4);
  EXPECT_EQ(rows[1].table()["timestamp"], "February 01, 2013");

  // The event is declared as "markAsViewed(itemId)" but is found by its bare name. It takes the id
  // of a row and looks up the bookmark by itself.
  auto mark = [&](const Value& row) {
    (void)feed->events.find("markAsViewed")->second(Values{row.table()["id"]});
  };
  // The latest row comes first, so marking the second leaves one newer item. Marking the first
  // then leaves none, and a count of 0 is an absent value, not "0".
  mark(rows[2]);
  EXPECT_EQ(shown(badge), "1");
  mark(rows[1]);
  EXPECT_EQ(shown(badge), "nil");
  // When her item gets more photos, it becomes another item. A screen that shows the old item's
  // photos keeps them.
  auto photos = feed->models.find("activityCollectionInfo")->second(Values{rows[1].table()["id"]});
  auto photoCount = [&] {
    return photos.model->valueB->valueNow().table()["photos"].table().length();
  };
  // Gives the list time to arrive, since `photoCount` needs the model's value to be a table.
  world.runFor(1);
  EXPECT_EQ(photoCount(), 20);
  added(ann, 1, "2013-02-01T12:00:00Z");
  EXPECT_EQ(shown(badge), "1");
  EXPECT_EQ(photoCount(), 20);
  // The photos model follows the feed's items, which closing the feed closes, so it is closed
  // first.
  photos.model->close();
  badge->close();
  feed->close();
}

TEST_F(TalActivityModelTest, TellsWhatIsNewThoughSomebodysClockIsAhead) {
  const std::string ann(32, 'a'), ben(32, 'b');
  // Must be set before the feed is opened, which is when it is read. It makes the feed set a
  // bookmark, so the badge can count although the test hasn't marked anything yet.
  LkPrefs::set("debug_reset_activity_bookmark", true);
  world.runFor(1);  // until the user's profile is here
  auto badge = TalActivityModel::makeActivityBadgeModel(catalog->shared());
  auto feed = TalActivityModel::makeActivityViewModel(catalog->shared());
  // The favorite claims to be from 2031, while the server's own time for the record is in 2013.
  // The row is expected to show the server's time.
  catalog->shared()->docStore().setServerValueP(
      "asset", addPhoto("2012-01-01T10:00:00"),
      {{"captureDate", "2012-01-01T10:00:00"},
       {"width", 3},
       {"height", 2},
       {"favorites", Table{{ann, "2031-02-01T10:00:00.000Z"}}},
       {"_serverProvidedMetadata", Table{{"updated", "2013-02-01T10:00:00.000000Z"}}}},
      Table{{"clearLocalOverlay", true}});
  EXPECT_EQ(shown(badge), "1");
  const Table row = feed->valueB->valueNow().table()["activityData"].table()[1].table();
  EXPECT_EQ(row["timestamp"], "February 01, 2013");
  (void)feed->events.find("markAsViewed")->second(Values{row["id"]});
  EXPECT_EQ(shown(badge), "nil");
  // This item is two hours later by the server's time but years before the favorite's date. If the
  // bookmark just set had come from 2031, this item would sort before it and the badge would stay
  // empty.
  added(ben, 1, "2013-02-01T12:00:00Z");
  EXPECT_EQ(shown(badge), "1");
  badge->close();
  feed->close();
}

TEST_F(TalActivityModelTest, TellsItInSentencesWhateverPeopleAreCalled) {
  auto users = [](std::initializer_list<const char*> names) {
    Table list;
    for (const char* name : names) list.append(Table{{"fullName", name}});
    return list;
  };
  // The sentences depend only on how many photos there are, so the ids can be anything.
  const Table one = Table::list({"1"}), three = Table::list({"1", "2", "3"});
  // The album case has no album name and therefore falls back. The braces in the comment's text
  // must survive as typed. Five users give three names and 5 - 3 = 2 others. The last user has no
  // name but still counts as one, so the sentence has the substitute and not "Someone".
  const std::pair<Table, const char*> cases[] = {
      {{{"type", "new asset"}, {"users", users({"<img src=x>"})}, {"photos", three}},
       "<strong>&lt;img src=x&gt;</strong> added 3 photos."},
      {{{"type", "new asset in album"}, {"users", users({"Ann"})}, {"photos", one}},
       "Someone added to an album."},
      {{{"type", "new comment"},
        {"users", users({"Ann"})},
        {"comment", Table{{"body", "Nice {userName}"}}}},
       "<strong>Ann</strong> commented on a photo: <em>Nice {userName}</em>"},
      {{{"type", "new favorite"}, {"users", users({"Ann"})}, {"photos", three}},
       "<strong>Ann</strong> favorited 3 photos."},
      {{{"type", "new favorite"},
        {"users", users({"Ann", "Ben", "Cy", "Dee", "Eve"})},
        {"photos", one},
        {"yourPhotos", true}},
       "<strong>Ann</strong>, <strong>Ben</strong>, <strong>Cy</strong>, and 2 others favorited "
       "your photo."},
      {{{"type", "new asset"}, {"users", Table::list({Table()})}, {"photos", one}},
       "<strong>[removed user]</strong> added a photo."}};
  for (const auto& [item, sentence] : cases)
    EXPECT_EQ(TalActivityModelStrings::makeActivityString(item), sentence);
}

}  // namespace
}  // namespace talvo
