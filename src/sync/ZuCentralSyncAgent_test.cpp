#include "sync/ZuCentralSyncAgent.h"

#include "catalog/ZuCatAlbums.h"
#include "sync/SyncFixture.h"

namespace talvo {
namespace {

using testing::ElementsAre;

struct ZuCentralSyncAgentTest : SyncFixture {
  Device& phone = add("phone", ann);
};

TEST_F(ZuCentralSyncAgentTest, BringsEditsToTheOtherDevice) {
  Device& tablet = add("tablet", ann);
  settle();
  std::vector<std::string> photos;
  for (const char* date : {"2012-05-02T08:07:06", "2014-01-01T10:00:00", "2013-03-03T10:00:00"})
    photos.push_back(phone.import(date));
  const std::string album =
      phone.dataOf([&] { return ZuCatAlbums::createAlbumP(*phone.catalog, "Norway"); }).toText();
  phone.dataOf([&] {
    return ZuCatAlbums::addAssetsToAlbumP(*phone.catalog, album, Table::list({photos[1]}));
  });
  EXPECT_EQ(phone.outcomeOf([&] { return ZuCatSyncStatus::syncNowP(*phone.catalog); }),
            "data, true, true");

  EXPECT_EQ(tablet.outcomeOf([&] { return ZuCatSyncStatus::syncNowP(*tablet.catalog); }),
            "data, true, true");
  EXPECT_THAT(tablet.column("SELECT docId FROM coreInfo ORDER BY captureDate DESC"),
              ElementsAre(photos[1], photos[2], photos[0]));
  EXPECT_THAT(tablet.column("SELECT assetId FROM album_asset"), ElementsAre(photos[1]));
  EXPECT_EQ(tablet.document("album", album)["name"], "Norway");
  for (const std::string& photo : photos)
    EXPECT_EQ(cloud.contentsOf(catalogId)[photo].table()["files"].table()["/rels/master"],
              phone.document("asset", photo)["importSource"].table()["sha256"]);
  EXPECT_THAT(phone.column("SELECT docId FROM zuUploadStatus"), ElementsAre());
}

}  // namespace
}  // namespace talvo
