/*
 * Runs the uploader against a simulated service and moves the time forward by hand with
 * `world.runFor`. The provider's bytes, media type and failures can be changed while the uploader
 * runs, because the test and the uploader refer to the same `Pictures` object. Results are read
 * from the files that have arrived at the service, the marks under `_localOnly` in the asset's
 * document, and the uploader's diagnostic data.
 */
#include "extras/HxZuBinaryUploader.h"

#include "runtime/HxCapabilities.h"
#include "transfers/slots/HxZuBinaryUploadUtils.h"
#include "transfers/slots/SlotStoreFixture.h"
#include "util/LkData.h"

namespace talvo {
namespace {

using testing::ElementsAre;

/// Returns the bytes that the test has set, or an error for assets in `fails`.
struct Pictures final : BinaryProvider {
  // Renditions and masters share `jpeg`, so changing it affects both kinds; `raw` is for proxies
  // alone.
  Binary getRenditionP(const Table& asset, std::string_view) override { return give(asset, jpeg); }
  Binary getProxyP(const Table& asset, std::string_view) override { return give(asset, raw); }
  Binary getMasterP(const Table& asset) override { return give(asset, jpeg); }
  Binary give(const Table& asset, const Value& bytes) const {
    if (fails.contains(asset["_id"].toText())) return Outcome::error("no disk");
    return Outcome::data(bytes, contentType);
  }
  Value jpeg = "\xff\xd8\xff picture";
  // The zero byte is appended to a std::string, because a conversion from a character pointer
  // would stop before it.
  Value raw = std::string("II*") + '\0';
  Value contentType;
  std::set<std::string> fails;
};

struct HxZuBinaryUploaderTest : SlotStoreFixture {
  HxZuBinaryUploaderTest() : SlotStoreFixture(HxZuBinaryUploadUtils::generateIndexSchema) {}
  void SetUp() override {
    // Two renditions, one proxy and the master make four binaries per photo. The counts expected
    // below follow from this.
    HxCapabilities::setCapability("HxZuBinaryUploader.renditionTypes", "144h,1024");
    HxCapabilities::setCapability("HxZuBinaryUploader.proxyTypes", "2048");
    openLibrary();
  }
  void TearDown() override {
    // Without this, the member would keep its reference until the fixture is destroyed, which is
    // after the base's `TearDown`.
    pictures = nullptr;
    SlotStoreFixture::TearDown();
  }
  Ref<HxZuBinaryUploader> start(
      std::optional<HxZuBinaryUploader::Order> order = HxZuBinaryUploader::Order::renditionsFirst) {
    return make<HxZuBinaryUploader>(HxZuBinaryUploader::Arguments{.catalog = *catalog,
                                                                  .docStore = store,
                                                                  .indexStore = index,
                                                                  .binaryProvider = pictures,
                                                                  .uploadSequence = order});
  }
  Ref<Pictures> pictures = make<Pictures>();
};

TEST_F(HxZuBinaryUploaderTest, SendsWhatIsMissing) {
  addAsset(10);
  auto uploader = start();
  std::vector<bool> seen;
  Behavior isUploading = uploader->currentlyUploadingBinariesForAssetB(id(10));
  Behavior sink = isUploading->onDataB([&](bool now) { seen.push_back(now); });
  world.runFor(5);
  EXPECT_EQ(filesOnService(10).count(), 4);
  // The first value is the state at subscription. The four uploads then show as one busy period,
  // not as four.
  EXPECT_THAT(seen, ElementsAre(false, true, false));

  download("/assets/" + id(10));
  // Forgets the uploads and the download, so that the list stays empty unless the uploader sends
  // something again.
  cloud.served().clear();
  world.runFor(200);
  EXPECT_TRUE(cloud.served().empty());
}

TEST_F(HxZuBinaryUploaderTest, MarksWhatCanNeverBeSent) {
  addAsset(10);
  addAsset(11);
  pictures->jpeg = "text";
  pictures->contentType = "text/plain";
  pictures->raw = {};
  // Photo 11 has three binaries with bytes (144h, 1024 and the master), and each of these answers
  // is used once. A further attempt within the first `runFor(5)` would get 415 and leave a mark.
  for (int status : {403, 404, 413})  // these may pass
    cloud.faults().add({.method = "PUT",
                        .path = "*" + id(11) + "*",
                        .times = 1,
                        .answer = HttpResponse{.status = status}});
  auto uploader = start();
  world.runFor(5);
  EXPECT_EQ(onOneLine(document(10)["_localOnly"]),
            R"({master = {error = "415",},proxy = {["2048"] = {missing = true,},},)"
            R"(renditions = {["1024"] = {error = "415",},["144h"] = {error = "415",},},})");
  EXPECT_EQ(onOneLine(document(11)["_localOnly"]), R"({proxy = {["2048"] = {missing = true,},},})");
  cloud.served().clear();
  pictures->jpeg = "\xff\xd8\xff picture";
  pictures->contentType = {};
  world.runFor(70);
  // Photo 10 stays without files although the provider now has good bytes, because its marks rule
  // out another attempt. Photo 11's three unmarked binaries are retried, while its proxy remains
  // marked as missing.
  EXPECT_EQ(filesOnService(10).count(), 0);
  EXPECT_EQ(filesOnService(11).count(), 3);
}

TEST_F(HxZuBinaryUploaderTest, PhotosThatAlwaysFailDontHoldUpTheOthers) {
  // Now a photo has three binaries: one rendition, the proxy and the master.
  HxCapabilities::setCapability("HxZuBinaryUploader.renditionTypes", "144h");
  for (int i = 10; i < 35; i++) addAsset(i);
  for (int i = 10; i < 30; i++) pictures->fails.insert(id(i));
  auto uploader = start(HxZuBinaryUploader::Order::photosFirst);
  ASSERT_TRUE(world.runUntil([&] { return filesOnService(34).count() == 3; }, 3600));
  EXPECT_EQ(filesOnService(10).count(), 0);
}

TEST_F(HxZuBinaryUploaderTest, SendsSingleBinariesOnRequest) {
  addAsset(10);
  auto uploader = start(std::nullopt);
  EXPECT_EQ(outcomeOf(uploader->uploadOneBinaryP(id(10), "rendition", "144h")), "data, true");
  EXPECT_EQ(outcomeOf(uploader->uploadOneBinaryP(id(10), "master")), "data, true");
  EXPECT_EQ(filesOnService(10).count(), 2);
  pictures->fails.insert(id(10));
  for (int i = 0; i < 12; i++) outcomeOf(uploader->uploadOneBinaryP(id(10), "master"));
  Table body = uploader->sendDiagnosticLogData().body.table();
  // `nUploads` counts attempts, including failed ones: one master sent and twelve failed give 13.
  EXPECT_EQ(onOneLine(body["binaryRenditionStatus"]),
            R"({[""] = {nFails = 12,nUploads = 13,},["144h"] = {nFails = 0,nUploads = 1,},})");
  // Twelve failures leave ten entries, since the list of errors is limited in length.
  EXPECT_EQ(body["recentErrors"].table().length(), 10);
  uploader->startUploading();
  pictures->fails.clear();
  world.runFor(5);
  // The two files sent on request are joined by the 1024 rendition and the 2048 proxy.
  EXPECT_EQ(filesOnService(10).count(), 4);
}

TEST_F(HxZuBinaryUploaderTest, MayBeDestroyedWhenAnUploadBegins) {
  addAsset(10);
  auto uploader = start(std::nullopt);
  Behavior isUploading = uploader->currentlyUploadingBinariesForAssetB(id(10));
  Behavior sink = isUploading->onDataB([&](bool now) {
    // The false that is delivered on subscribing must not close the uploader before the upload has
    // begun.
    if (!now) return;
    uploader->close();
    uploader = nullptr;
  });
  // The callback runs inside this call and drops the test's reference to the uploader, as the next
  // line proves. The upload that has begun must still finish, and its file arrive.
  uploader->uploadOneBinaryP(id(10), "master");
  EXPECT_FALSE(uploader);
  world.runFor(5);
  EXPECT_EQ(filesOnService(10).count(), 1);
}

}  // namespace
}  // namespace talvo
