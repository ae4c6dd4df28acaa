/*
 * Runs whole export and share batches on a simulated device and checks the files, tallies and
 * reasons they leave behind. `edited` prepares photos whose originals are on the disk, while
 * `addPhoto` alone gives a photo without one, which `link` can then offer for download. Batches
 * work in the background of `world`, so how long a test lets it run before it pauses, cancels or
 * signs out decides how far the batch has come. In the outcome of a batch that ended early, the
 * first value is the record or the ids, and the second is the reason.
 */
#include "media/LkExportJpegService.h"

#include "catalog/ZuCatCatalog.h"
#include "catalog/ZuCatImport_duplicates.h"
#include "media/LkAssetsLibraryImportService.h"
#include "media/LkShareJpegService.h"
#include "media/MediaFixture.h"
#include "media/MediaModules.h"
#include "platform/Mail.h"
#include "platform/PhotoLibrary.h"
#include "reactive/HxTimer_promises.h"
#include "runtime/workers/HxRequestDispatcher.h"
#include "util/HxDigest.h"
#include "util/LkDate.h"
#include "util/LkPathUtils.h"
#include "util/LkSystemNotifications.h"

namespace talvo {
namespace {

using LkExportJpegService::Kind;

struct LkExportJpegServiceTest : MediaFixture {
  LkExportJpegServiceTest() { MediaModules::addTo(device.process().modules()); }
  /// Adds a photo of that name, which the user has turned upside down. Its original is on this
  /// device.
  std::string edited(const char* name) {
    const std::string photo = addPhoto(
        "2012-05-02T08:07:06",
        {{"importSource", Table{{"fileName", name}}}, {"develop", Table{{"userOrientation", 3}}}});
    // The file is named after the photo's id, so photos that share a `fileName` still have
    // separate originals.
    const std::string path = LkPathUtils::child(library().originalsFolderDocuments(), photo);
    // Tests call this for several photos, so making a folder that already exists has to count as
    // success.
    EXPECT_TRUE(LkFileUtils::mkdir(library().originalsFolderDocuments()).isData());
    EXPECT_TRUE(LkFileUtils::replaceFile(path, jpeg(80, 60)).isData());
    // The path is written last, when the file it points to is complete.
    write("asset", photo, {{"_localOnly", Table{{"originalFilePath", path}}}});
    return photo;
  }
  const std::string folder = device.disk().root() + "/exported";
};

TEST_F(LkExportJpegServiceTest, SavesPhotosWithTheirEdits) {
  // The first two photos compete for one file name. The third has neither a file nor a link to
  // download it from, so it has to be counted as unavailable without stopping the others.
  const Table photos = Table::list(
      {edited("IMG_0042.JPG"), edited("IMG_0042.JPG"), addPhoto("2012-05-02T08:07:06")});
  auto run = LkExportJpegService::exportMultiplePhotosP(library(), photos, folder, Kind::photo);
  // The refused call must leave the first export alone, which is why the tally of `run` is read
  // only afterwards.
  auto second = LkExportJpegService::exportMultiplePhotosP(library(), photos, folder, Kind::photo);
  EXPECT_EQ(outcomeOf(second.resultP), "error, another_export_in_progress");
  const Table tally = dataOf(run.resultP).table();
  EXPECT_EQ(tally["completed"], 2);
  EXPECT_EQ(tally["originalUnavailable"], 1);
  // The number that avoids a clash comes after " Edited", and the extension keeps its capitals.
  EXPECT_THAT(filesIn(folder),
              testing::UnorderedElementsAre("IMG_0042 Edited.JPG", "IMG_0042 Edited-2.JPG"));
  const std::string file = contentsOf(folder + "/IMG_0042 Edited.JPG");
  // The turn by 3 is the `userOrientation` that `edited` sets, so this checks that the edit is in
  // the pixels themselves.
  EXPECT_EQ(pictures::colorsOf(Picture(file).pixels()),
            pictures::colorsOf(pictures::flag({80, 60}).turned(3)));
}

TEST_F(LkExportJpegServiceTest, SavesToAMemoryCardThatDoesNotAllowAllNames) {
  const Table photos = Table::list({edited("At 10:15.png")});
  for (const bool isCard : {false, true}) {
    // All four exports go to the same folder, so names from the disk and from the card are listed
    // together below. Only the card replaces the colon. A rendered PNG becomes ".jpg", while its
    // original keeps ".png".
    device.disk().faults.hasNoColons = isCard;
    for (const Kind kind : {Kind::photo, Kind::original})
      dataOf(LkExportJpegService::exportMultiplePhotosP(library(), photos, folder, kind).resultP);
  }
  EXPECT_THAT(filesIn(folder),
              testing::UnorderedElementsAre("At 10:15 Edited.jpg", "At 10:15.png",
                                            "At 10_15 Edited.jpg", "At 10_15.png"));
}

TEST_F(LkExportJpegServiceTest, TellsWhetherAFilmWasTooLargeOrTheServiceAway) {
  const std::string film =
      addPhoto("2012-05-02T08:07:06", {{"importSource", Table{{"fileSize", 500e6}}}});
  link(film, "/rels/master", "/master", "");
  EXPECT_TRUE(LkFileUtils::mkdir(library().originalsFolderDocuments()).isData());
  // The film has 500,000,000 bytes. With 2,000,000,000 free it fits, so the export tries the
  // download and fails there. With 200,000,000 free it can't fit, which has to be noticed before
  // anything is requested.
  for (const auto& [room, reason] :
       {std::pair(2'000'000'000, "networkError"), {200'000'000, "deviceFull"}}) {
    device.disk().faults.room = room;
    // Forgets the requests of the previous round, as the check below is about this round alone.
    requests.clear();
    const auto run = LkExportJpegService::exportMultiplePhotosP(library(), Table::list({film}),
                                                                folder, Kind::original);
    EXPECT_EQ(dataOf(run.resultP).table()[reason], 1) << reason;
    EXPECT_EQ(requests.empty(), std::string_view(reason) == "deviceFull") << "downloaded in vain";
  }
}

TEST_F(LkExportJpegServiceTest, SavesAPhotoWhoseOriginalIsJustBeingMoved) {
  const std::string photo = edited("a.jpg");
  const std::string path = fieldOf(photo, "_localOnly", "originalFilePath"), newPath = path + "2";
  purgeAll();  // starts the worker
  // While the test holds this claim, the export has to wait for the original instead of reading
  // it.
  auto claim = fileLocks->claim(path);
  const auto run = LkExportJpegService::exportMultiplePhotosP(library(), Table::list({photo}),
                                                              folder, Kind::original);
  // Gives the export time to reach the claimed file before the file moves.
  world.runFor(1);
  EXPECT_TRUE(LkFileUtils::move(path, newPath).isData());
  // The document gets the new path before the claim is released. An export that kept using the
  // path from before its wait would find no file there.
  write("asset", photo, {{"_localOnly", Table{{"originalFilePath", newPath}}}});
  claim = nullptr;
  EXPECT_EQ(dataOf(run.resultP).table()["completed"], 1);
}

TEST_F(LkExportJpegServiceTest, SavesToAPhonesLibraryWhatIsNotImportedAgain) {
  const std::string here = edited("a.jpg"), elsewhere = addPhoto("2012-05-02T08:07:06");
  link(elsewhere, "/rels/master", "/master", jpeg(60, 40));
  auto save = [&](const Table& photos, Kind kind) {
    return dataOf(LkExportJpegService::exportMultiplePhotosP(library(), photos, "", kind).resultP)
        .table();
  };
  // No photo library has been provided to the process yet, so even a photo whose original is here
  // fails.
  EXPECT_EQ(save(Table::list({here}), Kind::saveOriginals)["miscError"], 1) << "without a library";
  ASSERT_TRUE(LkFileUtils::mkdir(folder).isData());
  device.process().provide(std::make_shared<PhotoLibrary>(PhotoLibrary{folder}));
  // `here` is rendered from its local original, which counts as `existedLocally`. `elsewhere` has
  // to be fetched through its link first, which counts as `downloaded`.
  const Table tally = save(Table::list({here, elsewhere}), Kind::saveEditedPhotos);
  EXPECT_EQ(tally["completed"], 2);
  EXPECT_EQ(tally["downloaded"], 1);
  EXPECT_EQ(tally["existedLocally"], 1);
  save(Table::list({here, elsewhere}), Kind::saveOriginals);
  std::vector<std::string> contents;
  const Table saved = dataOf(LkAssetsLibraryImportService::getAssetsListP()).table();
  for (const Value& asset : saved.items()) {
    const std::string url = asset.table()["url"].toText();
    contents.push_back(contentsOf(folder + "/" + asset.table()["filename"].toText()));
    // A saved photo must be recognized both by its URL in the library and by the hash of its
    // bytes, or the automatic import would bring it back as a new photo.
    EXPECT_TRUE(dataOf(ZuCatImport::hasAutoImportedPhotoAtUrlP(library(), url)).isTrue()) << url;
    const std::string sha256 = HxDigest::digest(contents.back(), "SHA256").hex;
    EXPECT_TRUE(dataOf(ZuCatImport::hasAutoImportedPhotoWithSha256P(library(), sha256)).isText());
  }
  EXPECT_EQ(std::ranges::count(contents, jpeg(60, 40)), 2) << "it has no edits";
  EXPECT_EQ(std::ranges::count(contents, jpeg(80, 60)), 1);
  // Two photos saved twice make four files: two equal originals of `elsewhere`, one original of
  // `here`, and the rendered version of `here`, which matches neither count above.
  EXPECT_EQ(contents.size(), 4);
}

TEST_F(LkExportJpegServiceTest, CanBeCanceledBetweenPhotos) {
  ASSERT_TRUE(LkFileUtils::mkdir(folder).isData());
  const Table photos = Table::list({edited("a.jpg"), edited("b.jpg")});
  auto run = LkExportJpegService::exportMultiplePhotosP(library(), photos, folder, Kind::original);
  // The pause is requested before the first photo is done, but takes effect only after it. That's
  // why "a.jpg" is there after five seconds and "b.jpg" isn't.
  LkExportJpegService::pauseMultipleExport();
  world.runFor(5);
  EXPECT_THAT(filesIn(folder), testing::ElementsAre("a.jpg"));
  LkExportJpegService::cancelMultipleExport();
  outcomeOf(run.resultP);
  EXPECT_EQ(run.resultP->outcome()[1], "Cancelled");
  // Canceling keeps what has already been exported, and keeps it whole.
  EXPECT_EQ(contentsOf(folder + "/a.jpg"), jpeg(80, 60));
}

TEST_F(LkExportJpegServiceTest, OriginalsShowAsNewButKeepTheirDate) {
  const std::string photo = edited("a.jpg");
  const std::string original = fieldOf(photo, "_localOnly", "originalFilePath");
  // An old date on the original makes it possible to tell below which of the two dates the export
  // took over.
  EXPECT_TRUE(LkFileUtils::setFileAttributesAtPath(original,
                                                   {.fileModificationDate = "2003-03-08T00:30:00"})
                  .isData());
  dataOf(LkExportJpegService::exportMultiplePhotosP(library(), Table::list({photo}), folder,
                                                    Kind::original)
             .resultP);
  const auto exported = LkFileUtils::fileAttributesAtPath(folder + "/a.jpg");
  // The copy counts as modified now, within a minute, while its creation date is the modification
  // date of the original.
  EXPECT_NEAR(exported->fileModificationDate, LkDate::timeNow(), 60);
  EXPECT_EQ(LkDate::formatDateTimeAsLocal(*exported->fileCreationDate), "2003-03-08T00:30:00");
}

TEST_F(LkExportJpegServiceTest, WhoHearsOfItsEndMayBeginTheNext) {
  const Table photos = Table::list({edited("a.jpg"), edited("b.jpg")});
  auto exportP = [&] {
    return LkExportJpegService::exportMultiplePhotosP(library(), photos, folder, Kind::original)
        .resultP;
  };
  // The second export begins inside the callback that hears of the end of the first. By then the
  // first must have given up its place, or the second would fail with
  // "another_export_in_progress".
  const AnyPromise next = exportP()->mapP([&](const Outcome&) { return exportP(); });
  next->runUntilDone();
  LkExportJpegService::pauseMultipleExport();
  world.runFor(5);
  // Ends the first export while it is paused, so it is a cancellation that starts the second one.
  // The second must not inherit the pause or the cancellation, and exports both photos.
  LkExportJpegService::cancelMultipleExport();
  EXPECT_EQ(dataOf(next).table()["completed"], 2);
}

TEST_F(LkExportJpegServiceTest, EndsWhenTheUserSignsOut) {
  // Each round signs out one step of `world` later than the round before, to hit the export at
  // many different moments. Round 0 signs out while the export is paused.
  for (int steps = 0; steps < 25; steps++) {
    const Table photos = Table::list({edited("a.jpg"), edited("b.jpg"), edited("c.jpg")});
    auto run =
        LkExportJpegService::exportMultiplePhotosP(library(), photos, folder, Kind::original);
    run.resultP->runUntilDone();
    for (int i = 0; i < steps; i++) world.step();
    if (steps == 0) {
      LkExportJpegService::pauseMultipleExport();
      world.runFor(5);
    }
    ZuAccountService::setCurrentUser({});
    world.runFor(5);
    // The test stops here if the promise is still open, because the next line reads its outcome.
    ASSERT_TRUE(run.resultP->isResolved()) << steps;
    EXPECT_EQ(run.resultP->outcome()[1], "NoAccess") << steps;
    // The next round needs a user who is signed in, and a catalog that belongs to this new
    // session.
    user->close();
    user = signIn(cloud, ada);
    catalog = make<ZuCatalogService>(catalogId, user);
  }
}

TEST_F(LkExportJpegServiceTest, EndsWhenItsLibraryCantBeUsedAlsoWhilePaused) {
  const Table photos = Table::list({edited("a.jpg"), edited("b.jpg")});
  // This error is there before the export begins, whereas the second half of the test takes the
  // library away during a pause.
  library().accessErrorB().set(Value(4300));
  auto run = LkExportJpegService::exportMultiplePhotosP(library(), photos, folder, Kind::original);
  outcomeOf(run.resultP);
  EXPECT_EQ(run.resultP->outcome()[1], "NoAccess");
  library().accessErrorB().set(Value(false));
  run = LkExportJpegService::exportMultiplePhotosP(library(), photos, folder, Kind::original);
  run.resultP->runUntilDone();
  LkExportJpegService::pauseMultipleExport();
  world.runFor(5);
  // Nobody resumes the export after this, so it has to notice the loss of its library by itself.
  outcomeOf(ZuCatCatalog::deleteLocalCatalogAndAssetsP(library()));
  world.runFor(5);
  ASSERT_TRUE(run.resultP->isResolved());
  EXPECT_EQ(run.resultP->outcome()[1], "NoAccess");
}

struct RecordingMail final : Mail {
  bool compose(const std::string& subject, const std::string& attachment) override {
    // Notes whether the attachment exists at the moment the mail is opened: "Norway 1" means that
    // it did.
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
  // Waits for the first mail, so that one photo is shared before the connection goes. The second
  // then fails with "NoNetwork", which ends the batch before the third.
  world.runUntil([&] { return !mail->subjects.empty(); });
  device.reachability().set("unreachable");
  host.kill();
  outcomeOf(run->resultP);
  EXPECT_EQ(run->resultP->outcome()[0].table().length(), 1);
  EXPECT_EQ(run->resultP->outcome()[1], "NoNetwork");
  EXPECT_THAT(mail->subjects, testing::ElementsAre("Norway 1"));
  EXPECT_EQ(dataOf(LkShareJpegService::serviceAuthenticationStatusP("flickr")), "unauthorized");
}

TEST_F(LkExportJpegServiceTest, GoesOnOnceThePhonesUserHasSignedInToTheService) {
  std::string status = "unauthorized";
  int sent = 0, asked = 0;
  // Stands in for the real worker, which refuses "flickr" at all times, so that the test can
  // change the status.
  device.process().modules().add("LkShareJpegServiceImp", [&](Module&) {
    HxRequestDispatcher::onMessage("serviceAuthenticationStatus",
                                   [&](const std::string&) { return status; });
    HxRequestDispatcher::onMessage("shareToService", [&] {
      sent++;
      // At two seconds a photo, the five seconds of `send` are enough for about three of the six,
      // so the batch is still unfinished at the second trip to the background.
      return HxTimer::afterDelayP(2);
    });
  });
  Table photos;
  for (int i = 0; i < 6; i++) {
    const std::string photo = edited("a.jpg");
    link(photo, "/rels/rendition_type/1024", "/" + photo, jpeg(80, 60));
    photos.append(photo);
  }
  auto send = [&](const char* notice) {
    LkSystemNotifications::broadcast(device.process(), notice);
    world.runFor(5);
  };
  auto run =
      LkShareJpegService::shareMultiplePhotosP(library(), "flickr", photos, [&] { asked++; });
  world.runUntil([&] { return sent == 1; });
  send("didEnterBackground");
  send("didBecomeActive");
  // The status was "unauthorized" on leaving and still is on return, so the batch stays paused and
  // doesn't ask.
  EXPECT_EQ(sent, 1) << "nobody has signed in";
  status = "authorized";
  send("didBecomeActive");
  EXPECT_GT(sent, 1);
  EXPECT_EQ(asked, 0);
  send("didEnterBackground");
  send("didBecomeActive");
  // This time the service was authorized when the app left, so the ordinary rule applies: the
  // batch stays paused and asks.
  EXPECT_EQ(asked, 1) << "nothing was wrong with the service";
  LkShareJpegService::resumeMultipleShare();
  EXPECT_EQ(dataOf(run->resultP).table().length(), 6);
}

}  // namespace
}  // namespace talvo
