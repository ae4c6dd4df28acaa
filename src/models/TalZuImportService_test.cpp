#include "models/TalZuImportService.h"

#include "core/Format.h"
#include "images/PicturesFixture.h"
#include "import/ImportMessages.h"
#include "models/ModelsFixture.h"
#include "models/TalLibraryService.h"
#include "models/TalPhotoActions.h"
#include "models/TalZuAccountService.h"
#include "util/LkFileUtils.h"

namespace talvo {
namespace {

struct TalZuImportServiceTest : ModelsFixture {
  /// Returns how many photos the library has, for whoever is signed in.
  size_t countPhotos() {
    auto library = make<ZuCatalogService>(catalogId, *ZuAccountService::currentUser());
    const Value rows = dataOf(library->shared()->indexStore().queryP("SELECT docId FROM coreInfo"));
    library->close();
    return Parameter<Rows>::read(rows).size();
  }
  /// Begins to import a memory card with five photos, until the library has the first one. Returns
  /// the card's folder.
  std::string importCard() {
    const std::string card = device.disk().root() + "/card";
    EXPECT_TRUE(LkFileUtils::mkdir(card).isData());
    for (int i = 0; i < 5; i++)
      EXPECT_TRUE(LkFileUtils::replaceFile(card + "/" + std::to_string(i) + ".png",
                                           pictures::pngOf(pictures::flag({41 + i, 40})))
                      .isData());
    TalZuImportService::importWorker()
        .requestP(ImportMessages::importFolder(catalogId, ada.id, card, {}))
        ->runUntilDone();
    EXPECT_TRUE(world.runUntil([&] { return countPhotos() > 0; }));
    return card;
  }
};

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

TEST_F(TalZuImportServiceTest, TellsWhatWasSkippedAlsoRightAfterAnotherImportWasCanceled) {
  auto status = TalZuImportService::makeImportStatusModel();
  send(status, "watchForAndReportImportErrors");
  world.runFor(1);
  importCard();
  const std::string movie = device.disk().root() + "/MVI_0001.AVI";
  ASSERT_TRUE(LkFileUtils::replaceFile(movie, "RIFF").isData());
  HxWorkerThread& worker = TalZuImportService::importWorker();
  worker.requestP(ImportMessages::cancelAllImportRequests({}))->runUntilDone();
  dataOf(worker.requestP(
      ImportMessages::importFilesAndFolders(catalogId, ada.id, Table::list({movie}), {})));
  world.runFor(1);
  EXPECT_THAT(errors(), testing::HasSubstr("1 file was invalid and was skipped."));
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

TEST_F(TalZuImportServiceTest, AsksToRepeatTheImportOfAMemoryCardThatWasRemoved) {
  auto state = TalZuAccountService::appStateModel();
  auto status = TalZuImportService::makeImportStatusModel();
  send(status, "watchForAndReportImportErrors");
  const std::string card = importCard();
  ASSERT_TRUE(LkFileUtils::moveToUniquelyNamedFile(card, card + " removed").isData());
  world.runFor(5);
  EXPECT_THAT(errors(), testing::AllOf(testing::HasSubstr(std::to_string(5 - countPhotos()) +
                                                          " files were not imported."),
                                       testing::Not(testing::HasSubstr("invalid"))));
  status->close();
  state->close();
}

TEST_F(TalZuImportServiceTest, TellsOnlyTheirUserAboutFilesThatASignOutSkips) {
  constexpr int kFiles = 5;
  const cloud::User ben = cloud.signUp("ben@example.com");
  auto state = TalZuAccountService::appStateModel();
  int photos = 0;
  size_t reports = 0;
  for (int steps = 1; steps < 400; steps += 1 + steps / 3) {
    const bool isBenNext = steps % 2 == 0;
    SCOPED_TRACE(formatText("%s steps, %s", steps, isBenNext ? "then Ben" : "then nobody"));
    const std::string card = device.disk().root() + "/" + std::to_string(steps);
    ASSERT_TRUE(LkFileUtils::mkdir(card).isData());
    for (int i = 0; i < kFiles; i++)
      ASSERT_TRUE(LkFileUtils::replaceFile(card + "/" + std::to_string(i) + ".png",
                                           pictures::pngOf(pictures::flag({41 + ++photos, 40})))
                      .isData());
    const size_t before = countPhotos();
    TalZuImportService::importWorker()
        .requestP(ImportMessages::importFolder(catalogId, ada.id, card, {}))
        ->runUntilDone();
    for (int i = 0; i < steps; i++) world.step();
    if (isBenNext) {
      signIn(cloud, ben);
      EXPECT_THAT(errors(), testing::Not(testing::HasSubstr("imported")));
    } else {
      ZuAccountService::setCurrentUser({});
      world.runFor(5);
    }
    const std::string atSignOut = errors();
    signIn(cloud, ada);
    const std::string shown = errors();
    if (!isBenNext) EXPECT_EQ(shown, atSignOut) << "told when it happened";
    const size_t skipped = kFiles - (countPhotos() - before);
    EXPECT_THAT(shown, testing::HasSubstr(skipped == 0   ? "errorQueue = {}"
                                          : skipped == 1 ? "1 file was not imported."
                                                         : std::to_string(skipped) +
                                                               " files were not imported."));
    reports += skipped > 0;
    TalErrors::removeAll();
  }
  EXPECT_GT(reports, 5);
  state->close();
}

TEST_F(TalZuImportServiceTest, TellsHowManyFilesAreMissingWhenTheirLibraryCloses) {
  auto state = TalZuAccountService::appStateModel();
  auto library = TalLibraryService::makeCatalogModel(catalogId);
  importCard();
  library->close();
  const std::string told = errors();
  EXPECT_THAT(told, testing::HasSubstr(std::to_string(5 - countPhotos()) + " files were not"));
  state->close();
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
