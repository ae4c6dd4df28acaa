#include "media/LkExportJpegService.h"

#include "catalog/ZuFilePaths.h"
#include "images/DevelopSettings.h"
#include "media/LkShareJpegService.h"
#include "media/MediaFixture.h"
#include "media/MediaModules.h"
#include "media/ZuCatImport.h"
#include "platform/HxPlatformInfo.h"
#include "platform/Mail.h"
#include "util/HxDigest.h"
#include "util/LkPathUtils.h"

namespace talvo {
namespace {

using LkExportJpegService::Kind;

struct LkExportJpegServiceTest : MediaFixture {
  LkExportJpegServiceTest() { MediaModules::addTo(device.process().modules()); }
  /// A photo of that name whose original is on this device, turned upside down by the user.
  std::string edited(const char* name) {
    const std::string photo = addPhoto(
        "2012-05-02T08:07:06",
        {{"importSource", Table{{"fileName", name}}}, {"develop", Table{{"userOrientation", 3}}}});
    const std::string path = LkPathUtils::child(library().originalsFolderDocuments(), photo);
    EXPECT_TRUE(LkFileUtils::mkdir(library().originalsFolderDocuments()).isData());
    EXPECT_TRUE(LkFileUtils::replaceFile(path, jpeg(80, 60)).isData());
    write("asset", photo, {{"_localOnly", Table{{"originalFilePath", path}}}});
    return photo;
  }
  const std::string folder = device.disk().root() + "/exported";
};

TEST_F(LkExportJpegServiceTest, SavesPhotosWithTheirEdits) {
  const Table photos = Table::list(
      {edited("IMG_0042.JPG"), edited("IMG_0042.JPG"), addPhoto("2012-05-02T08:07:06")});
  auto run = LkExportJpegService::exportMultiplePhotosP(library(), photos, folder, Kind::photo);
  auto second = LkExportJpegService::exportMultiplePhotosP(library(), photos, folder, Kind::photo);
  EXPECT_EQ(outcomeOf(second.resultP), "error, another_export_in_progress");
  const Table tally = dataOf(run.resultP).table();
  EXPECT_EQ(tally["completed"], 2);
  EXPECT_EQ(tally["originalUnavailable"], 1);
  EXPECT_THAT(filesIn(folder),
              testing::UnorderedElementsAre("IMG_0042 Edited.JPG", "IMG_0042 Edited-2.JPG"));
  const std::string file = contentsOf(folder + "/IMG_0042 Edited.JPG");
  EXPECT_EQ(pictures::colorsOf(Picture(file).pixels()),
            pictures::colorsOf(pictures::flag({80, 60}).turned(3)));
}

TEST_F(LkExportJpegServiceTest, WhatAPhoneSavesIsNotImportedAgain) {
  auto phone = std::make_shared<HxPlatformInfo>();
  phone->isPhone = true;
  device.process().provide<HxPlatformInfo>(phone);
  auto run = LkExportJpegService::exportMultiplePhotosP(library(), Table::list({edited("a.jpg")}),
                                                        folder, Kind::photo);
  EXPECT_EQ(dataOf(run.resultP).table()["completed"], 1);
  const std::string saved = HxDigest::digestFile(folder + "/a Edited.jpg", "SHA256").hex;
  EXPECT_TRUE(dataOf(ZuCatImport::hasAutoImportedPhotoWithSha256P(library(), saved)).isText());
}

TEST_F(LkExportJpegServiceTest, CanBeCanceledBetweenPhotos) {
  ASSERT_TRUE(LkFileUtils::mkdir(folder).isData());
  const Table photos = Table::list({edited("a.jpg"), edited("b.jpg")});
  auto run = LkExportJpegService::exportMultiplePhotosP(library(), photos, folder, Kind::original);
  LkExportJpegService::pauseMultipleExport();
  world.runFor(5);
  EXPECT_THAT(filesIn(folder), testing::ElementsAre("a.jpg"));
  LkExportJpegService::cancelMultipleExport();
  outcomeOf(run.resultP);
  EXPECT_EQ(run.resultP->outcome()[1], "Cancelled");
  EXPECT_EQ(contentsOf(folder + "/a.jpg"), jpeg(80, 60));
}

struct RecordingMail final : Mail {
  bool compose(const std::string& subject, const std::string& attachment) override {
    subjects.push_back(subject + " " + std::to_string(LkFileUtils::exists(attachment).has_value()));
    return true;
  }
  std::vector<std::string> subjects;
};

TEST_F(LkExportJpegServiceTest, SharesByMailUntilTheNetworkIsGone) {
  auto mail = std::make_shared<RecordingMail>();
  device.process().provide<Mail>(mail);
  const std::string first = edited("a.jpg"), second = edited("b.jpg"), third = edited("c.jpg");
  for (const auto& [photo, path] : {std::pair(first, "/1"), {second, "/2"}, {third, "/3"}})
    link(photo, "/rels/rendition_type/1024", path, jpeg(80, 60));
  write("asset", first, {{"caption", "Norway"}});
  auto run = LkShareJpegService::shareMultiplePhotosP(library(), "email",
                                                      Table::list({first, second, third}));
  world.runUntil([&] { return !mail->subjects.empty(); });
  device.reachability().set("unreachable");
  host.kill();
  outcomeOf(run->resultP);
  EXPECT_EQ(run->resultP->outcome()[0].table().length(), 1);
  EXPECT_EQ(run->resultP->outcome()[1], "NoNetwork");
  EXPECT_THAT(mail->subjects, testing::ElementsAre("Norway 1"));
  EXPECT_EQ(dataOf(LkShareJpegService::serviceAuthenticationStatusP("flickr")), "unauthorized");
}

}  // namespace
}  // namespace talvo
