/*
 * Checks comments on a simulated catalog, together with the features that share its photos and
 * users, such as the activity feed, favorites and the diagnostic report. Changes are made through
 * the catalog's functions, or arrive through `write` as if from the service. Time has to pass with
 * `world.runFor` before a behavior shows them. Tables count their items from 1, but the values of
 * a behavior or an outcome count from 0.
 */
#include "catalog/ZuCatComments.h"

#include "catalog/CatalogFixture.h"
#include "catalog/ZuCatActivity.h"
#include "catalog/ZuCatAlbums.h"
#include "catalog/ZuCatExports.h"
#include "catalog/ZuCatFavorites.h"
#include "catalog/ZuCatPhotoInfo.h"
#include "catalog/ZuCatSharing.h"
#include "core/Format.h"
#include "runtime/diagnostics/HxDiagnosticLog.h"
#include "testing/ErrorOf.h"
#include "util/LkUndoManager.h"

namespace talvo {
namespace {

struct ZuCatCommentsTest : CatalogFixture {
  Catalog& library() { return *catalog; }
  // Lets time pass first, because a behavior that asks the index is absent until the index has
  // answered. The behavior is closed afterwards, so it can be read only once.
  Values now(const AnyBehavior& behavior, double seconds = 1) {
    world.runFor(seconds);
    Values values = behavior->valuesNow();
    behavior->close();
    return values;
  }
  /// A comment that came from the service.
  void comment(int number, const std::string& asset, const Value& space, const std::string& author,
               const char* created = "2013-01-01T10:00:00Z") {
    write("comment", formatText("%032d", number),
          {{"body", "Oh"},
           {"created", created},
           {"asset", Table{{"_id", asset}}},
           {"space", Table{{"_id", space}}},
           {"author", Table{{"_id", author}, {"first_name", "Ben"}}}});
  }
  const std::string ben = std::string(32, 'b');
};

TEST_F(ZuCatCommentsTest, BelongToTheCatalogOrToASharedAlbum) {
  using namespace ZuCatComments;
  const std::string photo = addPhoto("2013-01-01T10:00:00");
  const std::string album(dataOf(ZuCatAlbums::createAlbumP(library(), "Norway")).text());
  EXPECT_EQ(outcomeOf(addCommentP(library(), album, photo, "Oh")), "error, Album is not shared");
  // The empty text is raised by the call itself, before there is a promise. The album that isn't
  // shared is a failed outcome instead.
  EXPECT_EQ(errorOf([&] { addCommentP(library(), "", photo, ""); }),
            "ZuCatalogService:addCommentP: The comment body must be a non-empty string");
  dataOf(ZuCatSharing::shareAlbumP(library(), album));

  dataOf(addCommentP(library(), album, photo, "First"));
  // Comments are listed oldest first, so the two need different times to have a certain order.
  world.runFor(1);
  dataOf(addCommentP(library(), album, photo, "Second"));
  Table comments = now(getCommentsOnAlbumAssetB(library(), album, photo))[0].table();
  EXPECT_EQ(comments[2].table()["body"], "Second");
  EXPECT_EQ(comments[1].table()["author"].table()["id"], ada.id);

  // A space of 0 puts the comment on the photo in the catalog. Comment 0 is Ada's, and 1 and 2 are
  // Ben's. With her two in the album that makes 2 + 3 = 5 comments, of which 2 + 1 = 3 are her
  // own.
  for (int i = 0; i < 3; i++) comment(i, photo, 0, i == 0 ? ada.id : ben);
  Values counts = now(getNumCommentsOnAssetB(library(), photo));
  EXPECT_EQ(counts[0], 5);
  EXPECT_EQ(counts[1], 3);
  EXPECT_EQ(now(getNumCommentsOnAssetB(library(), photo, {album}))[0], 2);

  // The album doesn't have the photo, so its comments are archived until it does.
  Table groups = now(getCommentsOnAssetB(library(), photo, {"all"}))[0].table();
  EXPECT_EQ(groups[1].table()["source"], "archived");
  dataOf(ZuCatAlbums::addAssetsToAlbumP(library(), album, Table::list({photo})));
  groups = now(getCommentsOnAssetB(library(), photo, {"all"}))[0].table();
  EXPECT_EQ(groups[1].table()["albumName"], "Norway");
  EXPECT_EQ(groups[2].table()["source"], "catalog");
  EXPECT_EQ(groups[2].table()["comments"].table().length(), 3);
}

// Neither album is ever given the photo, so both groups count as archived. Each comment's text is
// the name of its album, so a comment listed under the wrong album would fail the comparison.
TEST_F(ZuCatCommentsTest, AreListedUnderTheirOwnAlbumThoughItNoLongerHasThePhoto) {
  const std::string photo = addPhoto("2013-01-01T10:00:00");
  for (const char* name : {"Norway", "Sweden"}) {
    const std::string album(dataOf(ZuCatAlbums::createAlbumP(library(), name)).text());
    dataOf(ZuCatSharing::shareAlbumP(library(), album));
    dataOf(ZuCatComments::addCommentP(library(), album, photo, name));
  }
  const Table groups =
      now(ZuCatComments::getCommentsOnAssetB(library(), photo, {"archived"}))[0].table();
  ASSERT_EQ(groups.length(), 2);
  for (const Value& group : groups.items()) {
    const Table comments = group.table()["comments"].table();
    ASSERT_EQ(comments.length(), 1);
    EXPECT_EQ(comments[1].table()["body"], group.table()["albumName"]);
  }
}

TEST_F(ZuCatCommentsTest, ShowInTheFeedWithEverythingElse) {
  device.timeZone().name = "Asia/Tokyo";
  const std::string ann = std::string(32, 'a');
  auto added = [&](const std::string& user, int count, const char* time) {
    for (int i = 0; i < count; i++) {
      Table overlay{{"importSource", Table{{"importedBy", user}}}};
      std::string id = addPhoto("2012-01-01T10:00:00", overlay);
      // Stores the values as the service's version, with the time that the feed goes by, and drops
      // the local overlay that `addPhoto` made.
      catalog->shared()->docStore().setServerValueP(
          "asset", id,
          {{"captureDate", "2012-01-01T10:00:00"},
           {"width", 3},
           {"height", 2},
           {"importSource", Table{{"importedBy", user}}},
           {"_serverProvidedMetadata", Table{{"created", time}}}},
          Table{{"clearLocalOverlay", true}});
    }
  };
  // The two batches are 40 seconds apart within one minute. In Tokyo, nine hours ahead, both fall
  // on 2 February shortly after 07:00, not on 1 February.
  added(ann, 20, "2013-02-01T22:00:10Z");
  added(ben, 20, "2013-02-01T22:00:50Z");
  const std::string mine = addPhoto("2012-01-01T10:00:00");
  Behavior<Table> feed = ZuCatActivity::activityB(library(), 5);
  world.runFor(20);
  Table items = feed->valueNow().table();
  // There is one item for each of the two users. The 20 photos in the first show that the batches
  // weren't joined into one of 40.
  ASSERT_EQ(items.length(), 2);
  EXPECT_EQ(items[1].table()["photos"].table().length(), 20);

  // This is later than both batches, so it comes first. The feed has been open since before the
  // comment, so it has to update by itself.
  comment(1, mine, 0, ben, "2013-02-02T10:00:00Z");
  world.runFor(20);
  items = feed->valueNow().table();
  ASSERT_EQ(items.length(), 3);
  EXPECT_EQ(items[1].table()["type"], "new comment");
  EXPECT_EQ(items[1].table()["yourPhotos"], true);
  EXPECT_EQ(items[1].table()["users"].table()[1].table()["firstName"], "Ben");
  feed->close();
}

TEST_F(ZuCatCommentsTest, StandBesideFavoritesAndFlags) {
  using namespace ZuCatFavorites;
  // Ben's heart is there from the start, so Ada's makes two, and one remains when hers is undone.
  const std::string photo = addPhoto("2013-01-01T10:00:00", {{"favorites", Table{{ben, true}}}});
  Behavior<int64_t> count = countFavoritesB(library(), photo);
  Behavior<bool> isMine = isMyFavoriteB(library(), photo);
  world.runFor(1);
  toggleMyFavorite(library(), photo);
  world.runFor(1);
  EXPECT_EQ(count->valueNow(), 2);
  EXPECT_EQ(isMine->valueNow(), true);
  // Undoing restores the favourite with its old date, which other devices know.
  auto since = [&] {
    world.runFor(1);
    const Table info = dataOf(ZuCatPhotoInfo::photoInfoP(library(), photo)).table();
    return info["favorites"].table()[ada.id].toText();
  };
  // Each call of `since` lets a second pass, so a heart that the undo made anew would have a later
  // date than `before`.
  const std::string before = since();
  toggleMyFavorite(library(), photo);
  EXPECT_EQ(since(), "nil");
  // The latest step is undone first: here the removal of the heart, and with the next call its
  // first setting.
  LkUndoManager::undo();
  EXPECT_EQ(since(), before);
  LkUndoManager::undo();
  world.runFor(1);
  EXPECT_EQ(count->valueNow(), 1);
  EXPECT_EQ(errorOf([&] { setMyFlagP(library(), photo, "maybe"); }),
            "bad argument #2 (flagStatusArg expected, got string)");
  EXPECT_THROW(myFlagStatusB(library(), ""), Error);
  outcomeOf(setMyFlagP(library(), photo, "pick"));
  EXPECT_EQ(now(myFlagStatusB(library(), photo))[0], "pick");
  // The undo stack isn't part of the fixture, so steps left on it could reach into later tests.
  LkUndoManager::clearStack();

  const std::string id(
      dataOf(ZuCatExports::recordExportP(
                 library(), {.photoId = photo, .serviceId = "mail", .serviceName = "Mail"}))
          .text());
  Table exported = dataOf(ZuCatPhotoInfo::photoInfoP(library(), photo)).table()["exports"].table();
  EXPECT_EQ(exported[id].table()["userId"], ada.id);
}

TEST_F(ZuCatCommentsTest, AppearInTheDiagnosticReport) {
  // The catalog's name only arrives after the report was started.
  auto [page, progress] = HxDiagnosticLog::generateHtmlReportP("Talvo");
  // The angle brackets check that the report escapes the name. Otherwise a browser would take
  // `<Library>` for a tag.
  write("catalog", catalogId, {{"name", "Ada's <Library>"}});
  page->runUntilDone();
  world.runFor(30);
  ASSERT_TRUE(page->isResolved());
  EXPECT_THAT(page->outcome()[0].toText(), testing::HasSubstr("Catalog: Ada's &lt;Library&gt;"));
  progress->close();
}

}  // namespace
}  // namespace talvo
