// Originals that get lost before the service has them.

#include "images/PicturesFixture.h"
#include "media/ImportMessages.h"
#include "media/MediaModules.h"
#include "sync/SyncFixture.h"
#include "util/LkFileUtils.h"
#include "util/LkPathUtils.h"

namespace talvo {
namespace {

// Takes one photo through the loss of its original: the upload is held back, the card is emptied
// and the app's own file is deleted, until the photo counts as lost. A second import of the same
// bytes must then clear that status and bring the original to the service. The order matters,
// because the app's file has to vanish while it is still the only copy.
struct LostOriginalsTest : SyncFixture {
  static void putOnCard(const std::string& path, const std::string& bytes) {
    EXPECT_TRUE(LkFileUtils::mkdir(LkPathUtils::parent(path)).isData());
    EXPECT_TRUE(LkFileUtils::replaceFile(path, bytes).isData());
  }
};

TEST_F(LostOriginalsTest, GoOutOnceTheirPhotoIsImportedAgain) {
  Device& phone = add("phone", ann);
  MediaModules::addTo(phone.process->process().modules());
  const std::string path = phone.process->disk().root() + "/card/IMG_0001.PNG";
  const std::string bytes = pictures::pngOf(pictures::flag({400, 300}));
  auto worker = phone.in([] { return make<HxWorkerThread>(ImportMessages::kWorker); });
  auto import = [&] {
    phone.in([&] { putOnCard(path, bytes); });
    EXPECT_EQ(phone.outcomeOf([&] {
      return worker->requestP(ImportMessages::importFile(catalogId, ann.id, path, {}, {}));
    }),
              "data, true");
    phone.in([&] { EXPECT_TRUE(LkFileUtils::remove(path).isData()); });  // the card is pulled out
  };
  auto statusOf = [&](const std::string& photo) {
    const Table document = phone.document("asset", photo);
    return std::string(AssetFields::originalStatus.in(document).value_or("none"));
  };

  // Set before the import, so that the original can't reach the service in the meantime.
  const int fault = cloud.faults().add({.method = "PUT", .path = "*/master", .losesRequest = true});
  import();
  settle();
  const std::string photo = phone.column("SELECT docId FROM importSource").at(0);
  // Something deletes the app's file.
  phone.in([&] {
    const Table document = phone.document("asset", photo);
    EXPECT_TRUE(
        LkFileUtils::remove(std::string(*AssetFields::originalFilePath.in(document))).isData());
  });
  cloud.faults().takeBack(fault);
  settle(1000);
  EXPECT_EQ(statusOf(photo), "lost");

  import();
  settle();
  // The text "none" stands for a missing status: the import has removed the mark, not replaced it.
  EXPECT_EQ(statusOf(photo), "none");
  const Table files = cloud.contentsOf(catalogId)[photo].table()["files"].table();
  // The service's entry is the SHA-256 digest of the content, so this also proves that the bytes
  // are the right ones.
  EXPECT_EQ(files["/rels/master"], HxDigest::digest(bytes, "SHA256").hex);
  phone.in([&] {
    worker->close();
    worker = nullptr;
  });
}

}  // namespace
}  // namespace talvo
