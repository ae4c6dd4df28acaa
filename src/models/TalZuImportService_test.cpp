#include "models/TalZuImportService.h"

#include "images/PicturesFixture.h"
#include "import/ImportMessages.h"
#include "models/ModelsFixture.h"
#include "models/TalPhotoActions.h"
#include "util/LkFileUtils.h"

namespace talvo {
namespace {

struct TalZuImportServiceTest : ModelsFixture {};

TEST_F(TalZuImportServiceTest, ShowsAnImportAndTellsWhatWasSkipped) {
  auto status = TalZuImportService::makeImportStatusModel();
  send(status, "watchForAndReportImportErrors");
  std::vector<std::string> shown;
  status->valueB->onDataB([&](Table value) {
    if (value["importStatusString"].isText()) shown.push_back(value["importStatusString"].toText());
  });
  world.runFor(1);

  const std::string card = device.disk().root() + "/card";
  ASSERT_TRUE(LkFileUtils::mkdir(card).isData());
  const std::pair<const char*, std::string> files[] = {
      {"a.png", pictures::pngOf(pictures::flag({41, 40}))},
      {"b.png", pictures::pngOf(pictures::flag({42, 40}))},
      {"c.png", pictures::pngOf(pictures::flag({42, 40}))},
      {"notes.txt", "Norway"}};
  for (const auto& [name, bytes] : files)
    ASSERT_TRUE(LkFileUtils::replaceFile(card + "/" + name, bytes).isData());
  dataOf(TalZuImportService::importWorker().requestP(
      ImportMessages::importFolder(catalogId, ada.id, card, {})));
  world.runFor(1);

  EXPECT_THAT(shown, testing::Contains("0 of 1"));
  EXPECT_EQ(shown.back(), "3 of 4");
  EXPECT_EQ(onOneLine(status->valueB->valueNow()), "{}");
  EXPECT_THAT(errors(),
              testing::HasSubstr("Now uploading 2 new photos. 1 file was a duplicate, and 1 file "
                                 "that was invalid was skipped."));
  status->close();
}

TEST_F(TalZuImportServiceTest, BlamesTheFullDiskAndNotThePhoto) {
  auto status = TalZuImportService::makeImportStatusModel();
  send(status, "watchForAndReportImportErrors");
  const std::string path = device.disk().root() + "/a.png";
  ASSERT_TRUE(LkFileUtils::replaceFile(path, pictures::pngOf(pictures::flag({41, 40}))).isData());
  world.runFor(1);
  device.disk().faults.room = 0;
  outcomeOf(TalZuImportService::importWorker().requestP(
      ImportMessages::importFile(catalogId, ada.id, path, {}, {})));
  world.runFor(1);
  device.disk().faults = {};
  EXPECT_THAT(errors(), testing::AllOf(testing::HasSubstr("Please free up space and try again."),
                                       testing::Not(testing::HasSubstr("invalid"))));
  status->close();
}

TEST_F(TalZuImportServiceTest, ShowsAnImportThatRunsAlready) {
  HxWorkerThread& worker = TalZuImportService::importWorker();
  const std::string path = device.disk().root() + "/a.png";
  ASSERT_TRUE(LkFileUtils::replaceFile(path, pictures::pngOf(pictures::flag({41, 40}))).isData());
  worker.requestP(ImportMessages::pauseImport())->runUntilDone();
  worker.requestP(ImportMessages::importFile(catalogId, ada.id, path, {}, {}))->runUntilDone();
  world.runFor(5);
  auto status = TalZuImportService::makeImportStatusModel();
  EXPECT_THAT(shown(status), testing::HasSubstr("0 of 1"));
  EXPECT_EQ(dataOf(TalPhotoActions::hasOngoingCatalogWorkP(*catalog)), true);
  worker.requestP(ImportMessages::resumeImport())->runUntilDone();
  EXPECT_EQ(shown(status, 5), "{}");
  EXPECT_EQ(dataOf(TalPhotoActions::hasOngoingCatalogWorkP(*catalog)), false);
  status->close();
}

}  // namespace
}  // namespace talvo
