// A user who scrolls through the photos of another device, opens, edits, exports and purges them,
// while the service, the network, the disk and the whole device fail. In the end, each picture is
// on the screen and shows the latest edit, each original can be downloaded, and each exported file
// is complete. No file was requested again and again without pauses.
//
// To print the steps of a seed that fails: TEST_SEEDS=7 build/dev/models_test
// --gtest_filter='MediaHistory*'

#include <deque>

#include "catalog/ZuCatCache.h"
#include "catalog/ZuCatPhotoInfo.h"
#include "catalog/ZuDevelopSession.h"
#include "core/Contains.h"
#include "images/Jpeg.h"
#include "media/HxZuRenditionServer.h"
#include "media/LkExportJpegService.h"
#include "media/ZuCatOriginals.h"
#include "models/AppFixture.h"
#include "testing/Seeds.h"
#include "transfers/WompaMessages.h"
#include "util/LkDirectoryEnumerator.h"

namespace talvo {
namespace {

using Picture = HxZuRenditionServer::Picture;

// Keeps its own record beside the app: the sizes that photos may show, the pictures that nobody
// else has, and the times of requests. run() plays random steps, ends all faults, waits, and
// compares the app with this record. The choices come from one generator, so another call of
// pick() changes the steps that follow it for the same seed.
struct MediaHistory : AppFixture {
  explicit MediaHistory(uint64_t seed) : AppFixture(seed), random(seed), seed(seed) {
    // Lets all requests arrive and just takes note of downloads. Failures come from the service's
    // faults, the reachability and the disk.
    world.network().fate = [this](const HttpRequest& request) {
      if (request.method == "GET") note(request.url);
      return sim::Network::Fate::arrives;
    };
  }
  // GoogleTest declares this as pure virtual. The test below makes these objects itself, one for a
  // seed, and calls run() instead.
  void TestBody() override {}

  std::mt19937_64 random;
  const uint64_t seed;
  size_t pick(size_t count) { return random() % count; }
  std::string told;
  // The number of the current step. It also makes contents distinct: an edit in step 7 is 407
  // wide, and a picture taken then is 1007 wide.
  int acts = 0;
  void tell(const std::string& line) {
    told += std::to_string(acts) + " " + std::to_string(world.now() - begun) + " " + line + "\n";
  }
  const double begun = world.now();

  App phone{*this, "phone", ann}, laptop{*this, "laptop", ann};
  Catalog& library() { return *laptop.device.catalog; }

  // `width` is that of the original, which edits don't change. The pairs in `widths` hold the
  // number of an edit and its width, and start with 0 and the original's width.
  struct Photo {
    int width;
    /// The widths that the photo may have now: that of the latest edit that was saved, and those of
    /// all later attempts.
    std::vector<std::pair<int, int>> widths;
  };
  std::map<std::string, Photo> photos;
  // There has to be a photo already, or pick() would divide by zero.
  std::string anyPhoto() {
    return std::next(photos.begin(), ptrdiff_t(pick(photos.size())))->first;
  }
  // The same width gives the same bytes, so the checks can make an original again instead of
  // keeping it.
  static std::string pngOf(int width) { return pictures::pngOf(pictures::flag({width, 120})); }

  // The laptop's photo library, from which new photos are imported automatically.

  void takePicture() {
    // Cameras use the same file names again and again.
    const bool isFilm = pick(2) == 0;
    // Three numbers and two endings make six names, so later pictures soon replace earlier ones.
    const std::string name = std::to_string(pick(3)) + (isFilm ? ".mp4" : ".png");
    const std::string number = std::to_string(10'000'000 + acts);
    // The film gets one more MP4 box, which players skip: 4 bytes of size, 4 of type and 8 digits
    // are the 16 bytes that the size states. The digits give films of different steps different
    // digests. The length 4 is needed because the size starts with zero bytes.
    const std::string bytes =
        isFilm ? film + std::string("\0\0\0\x10", 4) + "free" + number : pngOf(1000 + acts);
    const std::string path =
        LkPathUtils::child(Universe::current().process().platform<PhotoLibrary>().folder, name);
    // On a full disk no picture is taken, so nothing is expected of it. The time below keeps two
    // digits in all its parts: step 120 gives 04:12:30.
    if (!LkFileUtils::replaceFile(path, bytes).isData()) return;
    // The photo library distinguishes pictures with the same name by this date.
    (void)LkFileUtils::setFileAttributesAtPath(
        path, {.fileModificationDate = "20" + std::to_string(10 + pick(10)) +
                                       "-02-03T04:" + std::to_string(10 + acts / 50) + ":" +
                                       std::to_string(10 + acts % 50)});
  }
  void importTaken() {
    TalZuImportService::importWorker()
        .requestP(ImportMessages::autoImport(catalogId, ann.id))
        ->runUntilDone();
  }
  void takeShot() {
    const std::string bytes = pngOf(1000 + acts);
    // These bytes are in no file of the photo library. Once the import has succeeded, checkTaken()
    // insists on them. If it fails, nothing was promised.
    TalZuImportService::importWorker()
        .requestP(
            ImportMessages::importData(catalogId, ann.id, LkData::make(bytes), {}, {}, true, {}))
        ->observeP([this, digest = HxDigest::digest(bytes, "SHA256").hex](const Outcome& outcome) {
          if (outcome.isData()) onlyHere.insert(digest);
        })
        ->runUntilDone();
  }
  /// Deletes pictures from the photo library after the app has imported them, as users do.
  void deleteTaken() {
    if (laptop.device.process->disk().faults.room != sim::Disk::kEndless) return;
    // The digest decides, not the name: a file may have been replaced by a newer picture that
    // isn't imported yet, and that one has to stay.
    const auto known = laptop.device.column("SELECT sha256 FROM importSource");
    laptop.device.in([&] {
      LkDirectoryEnumerator files(Universe::current().process().platform<PhotoLibrary>().folder);
      while (auto path = files.nextFile()) {
        const std::string digest = HxDigest::digestFile(*path, "SHA256").hex;
        if (!contains(known, digest)) continue;
        EXPECT_TRUE(LkFileUtils::remove(*path).isData());
        onlyHere.insert(digest);
      }
    });
  }
  /// The digests of pictures that only the app still has.
  std::set<std::string> onlyHere;
  const std::string film = pictures::fileAt(pictures::kPhones / "movie1/VID_20191220_170832.mp4");

  // The times of the requests for each file.

  std::map<std::string, std::deque<double>> requests;
  // The most requests for one URL within 60 seconds, over the whole history.
  size_t most = 0;
  std::string mostUrl;
  // Leaves out other requests, such as those for updates, which may well be repeated.
  void note(const std::string& url) {
    if (url.find("/renditions/") == url.npos && url.find("/master") == url.npos) return;
    auto& times = requests[url];
    // The new time is added before old ones are dropped, so the deque never runs empty in the
    // loop. After requests at 0, 30 and 70 seconds, the first one is dropped and two count.
    times.push_back(world.now());
    while (times.front() < world.now() - 60) times.pop_front();
    if (times.size() > most) {
      most = times.size();
      mostUrl = url;
    }
  }

  // The laptop's screen.

  struct Cell {
    std::string photo;
    Picture picture;
    bool isPreview;
  };
  // At most the six latest. They stay open through later edits and failures, and run() looks at
  // those that are left.
  std::deque<Cell> cells;
  void show(const std::string& photo, bool isPreview) {
    HxZuRenditionServer& server = HxZuRenditionServer::of(library());
    cells.push_back(
        {photo, isPreview ? server.previewB(photo) : server.thumbnailB(photo), isPreview});
    if (cells.size() <= 6) return;
    // The oldest cell leaves the screen, so its picture is closed before it is dropped.
    cells.front().picture->close();
    cells.pop_front();
  }
  void edit(const std::string& id) {
    // A photo that the laptop hasn't synced yet can't be edited there.
    ZuCatPhotoInfo::photoInfoP(library(), id)
        ->mapDataP([this, id, number = acts](const Table& photo) {
          // This error ends the chain before saveP(), so no width is noted for an edit that never
          // began.
          if (!photo["width"].isNumber()) return Promise<void>(Outcome::error("not here"));
          return saveP(id, number);
        })
        ->observeP([this, id, number = acts](const Outcome& outcome) {
          // The edit may end some steps later, so the line names the step in which it began.
          told += "  edit " + std::to_string(number) + ": " + outcome.toText().substr(0, 90) + "\n";
          // A saved edit rules out what came before it, but not later attempts. With edits 7 and 9
          // under way, the end of 7 drops the original's width and leaves 407 and 409. A failed
          // edit drops nothing, and its own width stays possible.
          if (outcome.isData())
            std::erase_if(photos[id].widths, [&](auto& each) { return each.first < number; });
        })
        ->runUntilDone();
  }
  Promise<void> saveP(const std::string& id, int number) {
    const int width = 400 + number;
    // Noted before the save starts, since the picture may show before the outcome is known, or
    // though the outcome is an error.
    photos[id].widths.emplace_back(number, width);
    auto jpeg = [&](int side) {
      return make<DataBlob>(Jpeg::encode(pictures::flag({side, 120}), 80));
    };
    // The observer below holds the session until the save has ended, and closes it after a
    // failure, too.
    auto session = make<ZuDevelopSession>(library(), id);
    return session
        ->saveAndCloseP({.xmpBase = "",
                         .xmpLook = "look " + std::to_string(number),
                         .userOrientation = 1,
                         .preview = jpeg(width),
                         .thumbnail = jpeg(width),
                         .highDpiThumbnail = jpeg(width)})
        ->observeP([session](const Outcome&) { session->close(); });
  }
  std::string folder() { return laptop.device.process->disk().root() + "/exported"; }
  void exportSome() {
    Table ids;
    // One to three photos, and the same one may come twice.
    for (size_t i = 1 + pick(3); i > 0; i--) ids.append(anyPhoto());
    auto run = LkExportJpegService::exportMultiplePhotosP(library(), ids, folder(),
                                                          LkExportJpegService::Kind::original);
    // Only the result is of interest here.
    run.progressB->close();
    run.fileNameB->close();
    run.resultP
        ->observeP([this, number = acts](const Outcome& outcome) {
          const Table tally = outcome[0].tableOrEmpty();
          told += "  export " + std::to_string(number) + ": " + onOneLine(tally) + "\n";
        })
        ->runUntilDone();
  }

  void takeIn(App& app, int width) {
    const std::string id = app.import(width);
    // Without an id there is no photo to follow.
    if (!id.empty()) photos[id] = {width, {{0, width}}};
  }
  void restart() {
    // The pictures are let go while the process that they belong to still runs.
    laptop.device.in([&] { cells.clear(); });
    laptop.restart();
    begin();
  }
  // Has to follow each start of the laptop, because purging is enabled on the library that is open
  // now.
  void begin() {
    laptop.device.in([&] {
      LkPrefs::set("autoImport_includeVideos", true);
      ZuCatCache::setPurgeEnabled(library(), true);
    });
  }
  /// Checks that all pictures in the laptop's photo library were imported and have their originals.
  void checkTaken() {
    // The original's id by its digest. A row has 64 hexadecimal digits, a blank and the id, which
    // therefore starts at 65.
    std::map<std::string, std::string> known;
    for (const std::string& row :
         laptop.device.column("SELECT sha256 || ' ' || docId FROM importSource"))
      known[row.substr(0, 64)] = row.substr(65);
    laptop.device.in([&] {
      LkDirectoryEnumerator files(Universe::current().process().platform<PhotoLibrary>().folder);
      while (auto path = files.nextFile())
        EXPECT_TRUE(known.contains(HxDigest::digestFile(*path, "SHA256").hex))
            << *path << " wasn't taken in";
    });
    // These may be gone from the folder, so the loop above can't miss them.
    for (const std::string& digest : onlyHere)
      EXPECT_TRUE(known.contains(digest)) << digest << " was only here";
    for (auto& [sha256, id] : known) {
      const std::string path =
          laptop.device
              .dataOf([&, &photoId = id] {
                return ZuCatOriginals::originalDataPathP(library(), photoId).pathP;
              })
              .toText();
      laptop.device.in([&, &wanted = sha256, &photoId = id] {
        EXPECT_EQ(HxDigest::digestFile(path, "SHA256").hex, wanted)
            << "the original of " << photoId << " is lost: " << path;
      });
    }
  }

  // Changes the running agent and the preference together, so that they agree.
  void wantOriginals(bool isOn) {
    using namespace WompaMessages;
    library()
        .wompa()
        .requestP(isOn ? startOriginalsAgent(catalogId, ann.id) : stopOriginalsAgent(catalogId))
        ->runUntilDone();
    LkPrefs::set("DownloadOriginals", isOn);
  }

  // Runs on the laptop. Of 25 draws, 9 scroll, 4 open a photo, 4 take pictures, and 2 each edit,
  // export and switch the originals on or off. Shots and purges get one each.
  void act() {
    const std::string photo = anyPhoto();
    const size_t kind = pick(25);
    if (kind < 9) {
      tell("scrolls to " + photo);
      show(photo, false);
    } else if (kind < 13) {
      tell("opens " + photo);
      show(photo, true);
    } else if (kind < 15) {
      tell("edits " + photo);
      edit(photo);
    } else if (kind < 17) {
      tell("exports");
      exportSome();
    } else if (kind < 21) {
      tell("takes pictures");
      // There may be none. The import runs all the same, and takes in what earlier ones missed.
      for (size_t i = pick(3); i > 0; i--) takePicture();
      importTaken();
    } else if (kind < 22) {
      tell("takes a shot");
      takeShot();
    } else if (kind < 23) {
      tell("purges");
      library().wompa().requestP(WompaMessages::purgeAllEligible(catalogId))->runUntilDone();
    } else {
      const bool isOn = pick(2) == 0;
      tell(isOn ? "wants all originals" : "wants no originals");
      wantOriginals(isOn);
    }
  }
  size_t missingBytes = 0;  // in the file that was cut off last
  void failSomehow() {
    // The app believes the service if it says that something doesn't exist. So only files may seem
    // to be missing.
    const bool isForFiles = pick(3) > 0;
    cloud::Fault fault{.method = isForFiles ? "GET" : "*",
                       .path = !isForFiles    ? "*"
                               : pick(2) == 0 ? "*/renditions/*"
                                              : "*/master",
                       .times = 1 + pick(30)};
    const size_t which = pick(7);
    if (which == 0) {
      fault.losesAnswer = true;
    } else if (which == 6) {
      // A proxy passes on less and less of the file, as if it were whole.
      fault.spoil = [this](HttpResponse& answer) {
        // The count goes on from one fault to the next: the first answer lacks 1 byte, the second
        // 2. A body that is shorter than the count becomes empty. The copy is needed because the
        // body is replaced while it is read.
        const std::string body(answer.body.view());
        answer.body = body.substr(0, body.size() - std::min(body.size(), ++missingBytes));
      };
    } else if (which == 1 && isForFiles) {
      fault.answer = HttpResponse{
          .status = 404, .headers = {{"X-Result-Code", "1000"}}, .body = std::string("{}")};
    } else {
      // Cases 2 to 5 come here, and case 1 if the fault isn't just for files. So case 3 answers
      // 404, and case 5 answers 200 with a page that isn't what was asked for.
      const int status = std::array{500, 500, 404, 403, 200}[which - 1];
      fault.answer = HttpResponse{.status = status,
                                  .headers = {{"Content-Type", "text/html"}},
                                  .body = std::string("<html>")};
    }
    tell("the service fails " + std::to_string(fault.times) + " times with " +
         (fault.answer  ? std::to_string(fault.answer->status)
          : fault.spoil ? "less than all"
                        : "silence") +
         " at " + fault.path);
    // Earlier faults that aren't used up stay in place, so several can be active at once.
    cloud.faults().add(fault);
  }
  void step() {
    // Counts first, so that edits start at 1 and come after the 0 of the imported width.
    acts++;
    auto& process = *laptop.device.process;
    // Of 100 draws, 10 change the network, 6 the room on the disk, 3 kill the app, 7 make the
    // service fail, 3 add a photo on the phone and 3 delete pictures. The other 68 are the user's.
    const size_t kind = pick(100);
    if (kind < 10) {
      const char* way = std::array{"wifi", "wwan", "unreachable"}[pick(3)];
      tell(way);
      process.reachability().set(way);
    } else if (kind < 16) {
      // Endless room, 1,048,576,000 bytes, or less than 200,000 bytes, in which even small files
      // may not fit.
      const uint64_t room =
          std::array{sim::Disk::kEndless, uint64_t{1000} << 20, uint64_t{pick(200000)}}[pick(3)];
      tell("room for " + std::to_string(room));
      process.disk().faults.room = room;
    } else if (kind < 19) {
      tell("killed");
      restart();
    } else if (kind < 26) {
      failSomehow();
    } else if (kind < 29) {
      tell("another photo");
      takeIn(phone, 100 + acts);
    } else if (kind < 32) {
      tell("deletes what was taken in");
      deleteTaken();
    } else {
      laptop.device.in([&] { act(); });
    }
    // Without a pause, the next step meets work that is still under way. The pauses are about 10
    // seconds on average, so 120 steps take some 20 minutes of simulated time.
    world.runFor(std::array{0.0, 0.05, 1.0, 10.0, 40.0}[pick(5)]);
  }

  static std::string shown(const Picture& picture) {
    return picture->isErrorNow() ? "error: " + picture->errorNow() : picture->valueNow().toText();
  }
  bool looksRight(const std::string& id, const std::string& picture) {
    // An edit that failed or hasn't reported may show or not, so any width that is still possible
    // will do.
    return std::ranges::any_of(photos[id].widths, [&](auto& each) {
      return picture == "picture " + std::to_string(each.second) + " × 120";
    });
  }
  void check(App& app) {
    const std::string where = " on the " + app.name;
    std::map<std::string, Picture> previews;
    app.device.in([&] {
      // All previews are opened before the wait, so that they share one minute.
      for (auto& [id, photo] : photos)
        previews.emplace(id, HxZuRenditionServer::of(*app.device.catalog).previewB(id));
    });
    world.runFor(60);
    app.device.in([&] {
      for (auto& [id, preview] : previews) {
        EXPECT_TRUE(looksRight(id, shown(preview))) << id << " shows " << shown(preview) << where;
        preview->close();
      }
      previews.clear();
    });
    for (auto& [id, photo] : photos) {
      const std::string path =
          app.device
              .dataOf([&, &photoId = id] {
                return ZuCatOriginals::originalDataPathP(*app.device.catalog, photoId).pathP;
              })
              .toText();
      // Edits must not have touched the original, so it is compared byte for byte with the picture
      // that was imported.
      EXPECT_TRUE(pictures::fileAt(path) == pngOf(photo.width))
          << "the original of " << id << " is lost" << where << ": " << path;
    }
  }

  void run() {
    for (int i = 0; i < 6; i++) takeIn(phone, 100 + i);
    takeIn(laptop, 110);
    // The first photos get two minutes to reach both devices before anything fails.
    settle(120);
    begin();
    for (int i = 0; i < 120; i++) step();
    tell("all is well again");
    cloud.faults() = {};
    laptop.device.process->disk().faults = {};
    laptop.device.process->reachability().set("wifi");
    laptop.device.in([&] {
      // Takes in pictures whose import failed or was cut short before. This has to come after the
      // faults have ended.
      importTaken();
      wantOriginals(true);
    });
    settle(900);
    laptop.device.in([&] {
      // These cells were opened while things failed. They have to recover by themselves, so they
      // are read before check() opens any preview anew.
      for (Cell& cell : cells) {
        const std::string picture = shown(cell.picture);
        EXPECT_TRUE(looksRight(cell.photo, picture))
            << cell.photo << " still shows " << picture << (cell.isPreview ? " (preview)" : "");
        cell.picture->close();
      }
      cells.clear();
    });
    EXPECT_THAT(laptop.device.column("SELECT photoId FROM missingOriginals"), testing::IsEmpty());
    check(laptop);
    check(phone);
    checkTaken();
    laptop.device.in([&] {
      LkDirectoryEnumerator files(folder());
      while (auto path = files.nextFile()) {
        // atoi reads the digits at the start of the name, so 103.png has to hold the picture that
        // is 103 wide. A file that an export left half written fails here, too.
        const int width = std::atoi(LkPathUtils::leafName(*path).c_str());
        EXPECT_TRUE(pictures::fileAt(*path) == pngOf(width)) << *path << " isn't whole";
      }
    });
    // Twelve in a minute are one every five seconds on average.
    EXPECT_LE(most, 12) << "requests in a minute for " << mostUrl;
    if (HasFailure()) std::cout << "seed " << seed << "\n" << told;
  }
};

TEST(MediaHistoryTest, LosesNothingAndRestsBetweenRequests) {
  for (uint64_t seed : seeds(2)) {
    MediaHistory history(seed);
    history.run();
    // GoogleTest calls this just for fixtures that it made itself, and this history is a local
    // object.
    history.TearDown();
    // Stops at the first seed that fails, so the printed steps are those of that seed.
    if (HasFailure()) break;
  }
}

}  // namespace
}  // namespace talvo
