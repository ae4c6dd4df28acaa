#include "extras/HxZuAlbumAssetUploader.h"

#include "transfers/slots/SlotStoreFixture.h"

namespace talvo {
namespace {

using testing::ElementsAre;

struct HxZuAlbumAssetUploaderTest : SlotStoreFixture {
  HxZuAlbumAssetUploaderTest() : SlotStoreFixture(HxZuAlbumAssetUploadUtils::generateIndexSchema) {}
  void SetUp() override { openLibrary(); }

  void addAlbum(int number) {
    ask("PUT", "/albums/" + id(number), R"({"name":"Norway"})");
    download("/albums/" + id(number));
  }
  /// Adds an asset to an album on this device.
  void addMembership(int number, int album, int asset) {
    store->applyOverlayP({{"_id", id(number)},
                          {"_slot", "main"},
                          {"type", "album_asset"},
                          {"album", Table{{"_id", id(album)}}},
                          {"asset", Table{{"_id", id(asset)}}}});
  }
  int membershipsOnService() {
    int count = 0;
    for (auto [id, document] : cloud.contentsOf(SlotStoreFixture::id(1)))
      count += document.table()["type"] == "album_asset";
    return count;
  }
};

TEST_F(HxZuAlbumAssetUploaderTest, SendsFiftyAtATime) {
  addAlbum(10);
  for (int i = 100; i < 220; i++) addAsset(i);
  for (int i = 100; i < 220; i++) addMembership(i + 1000, 10, i);
  addMembership(5000, 10, 999);  // an asset that the service doesn't have
  std::vector<size_t> sizes;
  world.network().fate = [&](const HttpRequest& request) {
    if (request.url.ends_with("/assets")) {
      Table body = LkJsonDecoder::decodeWebSafeJson(request.body.view()).table();
      sizes.push_back(body["assets"].table().length());
    }
    return sim::Network::Fate::arrives;
  };
  auto uploader = make<HxZuAlbumAssetUploader>(*catalog, index);
  world.runFor(10);
  EXPECT_THAT(sizes, ElementsAre(50, 50, 20));
  EXPECT_EQ(membershipsOnService(), 120);
  EXPECT_EQ(uploader->sendDiagnosticLogData().weight, 505);
}

TEST_F(HxZuAlbumAssetUploaderTest, AlbumsThatTheServiceRefusesDontHoldUpTheOthers) {
  addAsset(100);
  for (int album = 10; album < 16; album++) {
    addAlbum(album);
    addMembership(album + 1000, album, 100);
  }
  for (int album = 10; album < 15; album++) ask("DELETE", "/albums/" + id(album));
  auto uploader = make<HxZuAlbumAssetUploader>(*catalog, index);
  EXPECT_TRUE(world.runUntil([&] { return membershipsOnService() == 1; }, 600));
}

}  // namespace
}  // namespace talvo
