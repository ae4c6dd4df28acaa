#include "catalog/ZuCatalogService.h"

#include "catalog/CatalogFixture.h"
#include "catalog/ZuCatActivity.h"
#include "catalog/ZuCatAlbumSharing.h"
#include "catalog/ZuCatAlbums.h"
#include "catalog/ZuCatCatalog.h"
#include "catalog/ZuCatCollections.h"
#include "catalog/ZuCatDeletion.h"
#include "catalog/ZuCatSelection.h"
#include "catalog/ZuCatSharing.h"
#include "catalog/ZuCatSyncStatus.h"
#include "testing/ErrorOf.h"

namespace talvo {
namespace {

struct ZuCatalogServiceTest : CatalogFixture {};

TEST_F(ZuCatalogServiceTest, IsSharedByAllHandlesOfAThread) {
  auto other = make<ZuCatalogService>(catalogId, user);
  EXPECT_EQ(other->shared(), catalog->shared());
  catalog->close();
  catalog->close();
  EXPECT_FALSE(other->shared()->hasBeenOrWillBeClosed());
  other = nullptr;  // dropping is as good as closing
  EXPECT_TRUE(catalog->shared()->hasBeenOrWillBeClosed());

  auto next = make<ZuCatalogService>(catalogId, user);
  EXPECT_NE(next->shared(), catalog->shared());
  auto direct = Catalog::openDirectly(catalogId, user);
  EXPECT_NE(direct, next->shared());
  next->close();
  EXPECT_FALSE(direct->hasBeenOrWillBeClosed());
  direct->close();
}

TEST_F(ZuCatalogServiceTest, ClosesWhenItsUserIsNoLongerSignedIn) {
  ZuAccountService::setCurrentUser(std::string(32, 'b'));
  world.runUntilQuiet();
  EXPECT_TRUE(catalog->shared()->hasBeenOrWillBeClosed());
  EXPECT_EQ(errorOf([&] { make<ZuCatalogService>(catalogId, user); }),
            "ZuCatalogService: zuUser is not current user");
  EXPECT_NE(errorOf([&] { make<ZuCatalogService>("../" + catalogId, user); }), "no error");

  // A handle that the previous user's screen has left open doesn't close the next user's catalog.
  const Ref<ZuUser> next = ZuUser::make(std::string(32, 'b'));
  auto theirs = make<ZuCatalogService>(catalogId, next);
  EXPECT_NE(errorOf([&] { make<ZuCatalogService>(catalogId, user); }), "no error");
  EXPECT_FALSE(theirs->shared()->hasBeenOrWillBeClosed());
  theirs->close();
  next->close();
}

TEST_F(ZuCatalogServiceTest, IsFreedWhenClosedThoughAScreenStillShowsItsValues) {
  const std::string photo = addPhoto("2012-05-02T08:07:06");
  const std::string album(dataOf(ZuCatAlbums::createAlbumP(*catalog, "Norway")).text());
  outcomeOf(ZuCatAlbums::addAssetsToAlbumP(*catalog, album, Table::list({photo})));
  outcomeOf(ZuCatSharing::shareAlbumP(*catalog, album));
  outcomeOf(ZuCatSelection::setSelectedPhotosP(*catalog, Table::list({photo})));

  const std::map<const char*, std::function<AnyBehavior(Catalog&)>> values{
      {"cover", [&](Catalog& open) { return ZuCatAlbums::albumCoverImageB(open, album); }},
      {"link", [&](Catalog& open) { return ZuCatSharing::sharedAlbumUrlB(open, album); }},
      {"login",
       [&](Catalog& open) { return ZuCatAlbumSharing::getRequireLoginForAlbumB(open, album); }},
      {"deletion",
       [&](Catalog& open) { return ZuCatDeletion::canDeletePhotosB(open, Table::list({photo})); }},
      {"selection", [](Catalog& open) { return ZuCatDeletion::canDeleteSelectedPhotosB(open); }},
      {"progress", [](Catalog& open) { return ZuCatSyncStatus::uploadingToZuProgressB(open); }},
      {"isEmpty", [](Catalog& open) { return ZuCatCollections::catalogIsEmptyB(open); }},
      {"activity", [](Catalog& open) { return ZuCatActivity::activityB(open); }},
      {"access", [](Catalog& open) { return ZuCatCatalog::canAccessB(open); }}};
  for (const auto& [name, valueOf] : values) {
    Ref<Catalog> open = Catalog::openDirectly(catalogId, user);
    const Weak<Catalog> closed(open);
    const AnyBehavior shown = valueOf(*open);
    world.runFor(10);
    open->close();
    open = nullptr;
    world.runFor(10);
    EXPECT_FALSE(closed) << name;
    shown->close();
  }
}

TEST_F(ZuCatalogServiceTest, RemembersHowTheServiceCouldBeReached) {
  for (int i = 0; i < 12; i++) {
    device.reachability().set(i % 2 ? "wifi" : "unreachable");
    world.runFor(1);
  }
  Table log = catalog->shared()->zuHostReachabilityLog();
  EXPECT_EQ(log.length(), 10);
  EXPECT_EQ(log[10].table()["status"], "wifi");
}

}  // namespace
}  // namespace talvo
