// Measures the thread that draws the screens, with a library of 100,000 photos: how long it takes
// to open the grid, to import photos while the grid is open, and to show the pictures in its cells.
// Compares each time with the same work without the screens.

#include <ctime>

#include "App.h"
#include "accounts/ZuAccountService.h"
#include "bridge/HxModels.h"
#include "catalog/ZuCatAlbums.h"
#include "catalog/ZuCatCollectionQueries.h"
#include "images/Jpeg.h"
#include "images/Renditions.h"
#include "import/ImportMessages.h"
#include "models/Models.h"
#include "platform/HxSQLiteDatabase.h"
#include "util/HxDigest.h"
#include "util/LkFileUtils.h"

namespace talvo {
namespace {

// Runs the app with its models in a worker and prints how much work the screens cause. Screens
// fills a catalog, opens the models on it and takes the measurements in a fixed order, because
// each of them alters the library for the next. Grid plays the part of a screen: it listens to a
// model and reads the visible photos whenever a list arrives. Waiting always goes through the
// app's runUntil and runUntilDone, whose results serve as seconds.
constexpr size_t kPhotos = 100'000;
constexpr int kImported = 1000;  // at a time

/// Returns how many seconds of processor time this thread has used.
double worked() {
  timespec time;
  // This clock stands still while the thread sleeps and leaves out other threads, so waiting for a
  // worker doesn't count as work.
  clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
  return static_cast<double>(time.tv_sec) + static_cast<double>(time.tv_nsec) * 1e-9;
}

/// A grid of photos. Whenever the list changes, the grid reads only the photos that are visible.
class Grid {
 public:
  explicit Grid(HxModelHandle& library, const char* model = "allPhotos", Values arguments = {})
      : model_(library.openModel(model, std::move(arguments))) {
    // The handler holds a bare `this`, so a Grid has to stay at its address until its destructor
    // closes the model.
    model_->valueB()->onDataB([this](const Value& now) {
      // A value without a list of photos is passed over and doesn't count as a change.
      if (!now.isTable() || !now.table()["photos"].isTable()) return;
      photos = now.table()["photos"].table();
      changes++;
      look(kShown);
    });
  }
  ~Grid() { model_->close(); }

  // Reads two fields of each of the first `count` photos, or of all if there are fewer. The sum in
  // `width` gives the reads a result.
  void look(size_t count) {
    width = 0;
    for (const Value& photo : Args(photos.items().begin(), std::min(count, photos.length()))) {
      const Table shown = photo.table();
      if (shown["id"].isText()) width += shown["aspectRatio"].number();
    }
  }

  Table photos;
  // Grows by one with each list that arrives. measureChange compares it to learn that an edit has
  // reached the grid.
  int changes = 0;
  double width = 0;

 private:
  static constexpr size_t kShown = 100;
  const Ref<HxModelHandle> model_;
};

// Owns the app and all that is open in it. The members are initialized in the order of their
// declaration, so both ids exist before the constructor's body uses them, and `app_` outlives the
// models and the catalog declared after it.
class Screens {
 public:
  // The modules are added before the worker that runs the models is made, and the tokens are
  // stored before the catalog is opened for the user. The photos go in before the library model
  // opens, so that the model finds all 100,000.
  explicit Screens(const std::string& folder) : folder_(folder), app_(folder) {
    Models::addTo(app_.process.modules());
    ZuAccountService::setCurrentUser(ada_);
    const Ref<ZuUser> user = ZuUser::make(ada_);
    app_.runUntilDone(user->session().storeTokensP("refresh", "access"));
    models_ = make<HxModels>(make<HxWorkerThread>(Models::kWorker));
    catalog_ = make<ZuCatalogService>(catalogId_, user);
    photos_ = addPhotos(app_, *catalog_, kPhotos);
    library_ = models_->openModel("TalLibraryService.makeCatalogModel", {catalogId_});
    library_->postEvent("stopSync");  // there is no service
    enablePictureLoading();
  }

  // The order matters. The changes wait for a grid of exactly kPhotos, so they come before the
  // imports and the pictures, which add more. The rows are read last, when the models and the
  // catalog are closed.
  void run() {
    const double opened = measureOpening();
    measureChanges();
    measureImports();
    measurePictures();
    epochs_->close();
    library_->close();
    catalog_->close();
    const double alone = measureRowsAlone();
    std::printf("the grid opened and read: %.0f ms; its rows by SQLite alone %.0f ms; ratio %.2f\n",
                opened * 1e3, alone * 1e3, opened / alone);
  }

 private:
  // Opens the grid nine times from scratch and returns the shortest time, the one least disturbed
  // by other work on the machine.
  double measureOpening() {
    std::vector<double> seconds;
    for (int round = 0; round < 9; round++) {
      std::optional<Grid> grid(*library_);
      seconds.push_back(app_.runUntil([&] {
        // The condition is tested repeatedly and holds only once the list is complete. Reading all
        // its photos then falls within the measured time.
        if (grid->photos.length() < kPhotos) return false;
        grid->look(kPhotos);
        return true;
      }));
    }
    return std::ranges::min(seconds);
  }

  // Reads the same number of rows directly from the database file, as the floor against which the
  // opening of the grid is judged.
  double measureRowsAlone() {
    app_.rest();
    std::string path;
    // Finds the database by its file name, wherever it lies below the folder.
    for (const auto& entry : std::filesystem::recursive_directory_iterator(folder_))
      if (entry.path().filename() == "index") path = entry.path();
    HxSQLiteDatabase index(path);
    // The columns come from the catalog's own constant, so this follows when they change. The
    // limit keeps the comparison fair, since the library holds more than kPhotos by now.
    auto rows = index.prepare("SELECT " + std::string(ZuCatCollectionQueries::kPhotoColumns) +
                              " FROM coreInfo ORDER BY captureDate DESC, coreInfo.docId LIMIT " +
                              std::to_string(kPhotos));
    std::vector<double> seconds;
    for (int round = 0; round < 9; round++) {
      const double start = app_.clock.monotonic();
      size_t sum = 0;
      // Each column of each row is fetched, and the sum is tested below, so the compiler can't
      // leave the reads out.
      while (rows.step())
        for (int column = 0; column < rows.columns(); column++)
          sum += rows.kind(column) == Value::Kind::text ? rows.text(column).size()
                                                        : static_cast<size_t>(rows.number(column));
      if (sum > 0) seconds.push_back(app_.clock.monotonic() - start);
      // Rewinds the statement, so that the next round steps through the rows again.
      rows.reset();
    }
    return std::ranges::min(seconds);
  }

  /// Measures for how long the screen can't draw when a single photo changes.
  void measureChanges() {
    // Changes a single document and returns when the change has been applied.
    auto edit = [this](const std::string& photo, const Table& overlay) {
      app_.runUntilDone(catalog_->shared()->docStore().applyOverlaysP(
          Table::list({Table{{"docType", "asset"}, {"docId", photo}, {"overlay", overlay}}})));
    };
    Grid grid(*library_);
    app_.runUntil([&] { return grid.photos.length() == kPhotos; });
    // The steps use separate ids: photos 0 to 8 are deleted and 50,000 to 50,008 get another date.
    // Nine photos added and nine deleted bring the library back to kPhotos.
    measureChange("a photo more in the open grid", grid,
                  [&](size_t) { addPhotos(app_, *catalog_, 1); });
    measureChange("a photo less", grid, [&](size_t i) { edit(photos_[i], {{"_deleted", true}}); });
    measureChange("a photo with another date", grid, [&](size_t i) {
      edit(photos_[kPhotos / 2 + i], {{"captureDate", "2010-06-15T12:00:00"}});
    });

    constexpr size_t kInAlbum = 10'000;
    auto idsFrom = [this](size_t first, size_t count) {
      Table ids;
      for (size_t i = 0; i < count; i++) ids.append(photos_[first + i]);
      return ids;
    };
    auto created = ZuCatAlbums::createAlbumP(*catalog_->shared(), "Album");
    app_.runUntilDone(created);
    const std::string album = created->outcome()[0].toText();
    auto add = [&](const Table& ids) {
      app_.runUntilDone(ZuCatAlbums::addAssetsToAlbumP(*catalog_->shared(), album, ids));
    };
    // The album starts with photos 50,000 to 59,999. Those added one by one below are 25,000 to
    // 25,008, so each is new to the album; one already in it might bring no change, and the wait
    // would not end.
    add(idsFrom(kPhotos / 2, kInAlbum));
    Grid inAlbum(*library_, "album", {album});
    app_.runUntil([&] { return inAlbum.photos.length() == kInAlbum; });
    measureChange("a photo more in an album of 10,000", inAlbum,
                  [&](size_t i) { add(idsFrom(kPhotos / 4 + i, 1)); });
  }

  // Makes nine changes and prints the median of their longest busy stretches. A stretch is the
  // processor time between two tests of the condition: readings of 1.000, 1.002 and 1.009 s give
  // stretches of 2 and 7 ms, of which 7 counts.
  void measureChange(const char* what, const Grid& grid,
                     const std::function<void(size_t)>& change) {
    std::vector<double> longest;
    for (size_t i = 0; i < 9; i++) {
      // Read before the change, because change(i) may run the app itself and the new list could
      // arrive meanwhile.
      const int before = grid.changes;
      change(i);
      double last = worked();
      longest.push_back(0);
      app_.runUntil([&] {
        const double now = worked();
        // std::exchange returns the previous reading and stores the new one as the start of the
        // next stretch.
        longest.back() = std::max(longest.back(), now - std::exchange(last, now));
        return grid.changes != before;
      });
    }
    std::printf("%s: its thread is busy for %.2f ms\n", what, median(longest) * 1e3);
  }

  // Makes 1000 JPEG files whose pattern depends on both `i` and `number`, so that the files of a
  // card differ from each other. The sum is cut to a byte: with i = 199 and number = 1 it is x +
  // y, so x = 100 and y = 50 give 150.
  std::vector<std::string> card(int number) {
    std::vector<std::string> files;
    Bitmap pixels({432, 288});
    for (int i = 0; i < kImported; i++) {
      for (int y = 0; y < pixels.size().height; y++)
        for (int x = 0; x < pixels.rowBytes(); x++)
          pixels.row(y)[x] = static_cast<uint8_t>(x * (i + 1) / 200 + y * (number + 1) / 2);
      files.push_back(Jpeg::encode(pixels, Jpeg::kRenditionQuality));
    }
    return files;
  }

  // Writes a card to its own folder and then has the worker import it. Only the request is timed,
  // not the making of the files.
  double import(int number) {
    const std::string path = folder_ + "/card" + std::to_string(number);
    std::filesystem::create_directories(path);
    int i = 0;
    for (const std::string& file : card(number))
      (void)LkFileUtils::saveToUniquelyNamedFile(file, formatText("%s/%04d.jpg", path, i++));
    return app_.runUntilDone(
        importer_->requestP(ImportMessages::importFolder(catalogId_, ada_, path, {})));
  }

  void measureImports() {
    std::vector<double> closed, open;
    // Imports with the grid closed and open take turns, so that the growing library weighs on both
    // alike. The closed ones use cards 0, 2 and 4, the open ones 1, 3 and 5, and no import meets
    // the folder of another.
    for (int round = 0; round < 3; round++) {
      closed.push_back(import(2 * round));
      Grid grid(*library_);
      // Waits for the first list, so that the opening of the grid isn't counted as part of the
      // import.
      app_.runUntil([&] { return !grid.photos.empty(); });
      open.push_back(import(2 * round + 1));
    }
    const double with = std::ranges::min(open), without = std::ranges::min(closed);
    std::printf("%d photos imported: with the grid open %.2f s, closed %.2f s; ratio %.2f\n",
                kImported, with, without, with / without);
  }

  /// Lets the pictures load, as the host does when the models ask for it.
  void enablePictureLoading() {
    epochs_ = models_->openModel("TalEpochModel.makeEpochModel");
    epochs_->valueB()->onDataB([this](const Value& waiting) {
      if (!waiting.isTable()) return;
      // One value can carry both triggers, so each is tested and answered by itself.
      if (waiting.table()["primaryTrigger"].isTrue()) epochs_->postEvent("signal");
      if (waiting.table()["scrollingStoppedTrigger"].isTrue())
        epochs_->postEvent("scrollingStopped");
    });
  }

  /// Adds photos whose thumbnails are stored on the disk, but not in memory. Returns the arguments
  /// of `thumbnailCell` for each.
  std::vector<Values> storeThumbnails(const std::vector<Renditions>& photos) {
    auto files = catalog_->shared()->docStore().dataCache();
    std::vector<Values> cells;
    Table edits;
    AnyPromise written;
    for (const Renditions& photo : photos) {
      Table stored;
      for (auto [name, jpeg] :
           {std::pair{"thumbnail", &photo.thumbnail}, {"thumbnail2x", &photo.thumbnail2x}}) {
        // A file is stored under the digest of its bytes, and the same digest goes into the
        // photo's document, which ties the two together.
        const std::string md5 = HxDigest::digest(*jpeg, "MD5").hex;
        written = files->putP(md5, LkData::make(*jpeg));
        stored.set(name, Table{{"md5", md5}});
      }
      // The id is new for each photo, and the digest is that of the smaller thumbnail.
      cells.push_back({LkIdGenerator::uuidInLowercaseHex(), stored["thumbnail"].table()["md5"]});
      edits.append(Table{
          {"docType", "asset"},
          {"docId", cells.back()[0]},
          {"overlay", Table{{"captureDate", "2026-12-31T12:00:00"}, {"_localOnly", stored}}}});
      // std::exchange hands over the full batch and leaves an empty list for the next one.
      if (edits.length() == kBatch)
        app_.runUntilDone(
            catalog_->shared()->docStore().applyOverlaysP(std::exchange(edits, Table())));
    }
    app_.runUntilDone(written);
    return cells;
  }

  // Compares the time until all cells show their pictures with the time to decode the same files
  // directly on this thread. The renditions are made and stored before either clock starts.
  void measurePictures() {
    std::vector<double> ours, alone;
    for (int round = 0; round < 3; round++) {
      std::vector<Renditions> photos;
      for (const std::string& file : card(round)) photos.push_back(Renditions::of(Picture(file)));
      const std::vector<Values> wanted = storeThumbnails(photos);
      size_t shown = 0;
      std::vector<Ref<HxModelHandle>> cells;
      for (const Values& photo : wanted) {
        cells.push_back(library_->openModel("thumbnailCell", photo));
        // The handlers refer to the local `shown`, so the cells are closed before the round ends.
        cells.back()->valueB()->onDataB([&shown](const Value& cell) {
          if (!cell.isTable()) return;
          auto* picture = cell.table()["image"].as<LkImage>();
          // Only a picture of double height counts, so a cell that shows the smaller one first
          // isn't finished yet. The wait below ends at an exact number and relies on one such
          // picture from each cell.
          if (picture && picture->height == 2 * Renditions::kThumbnailHeight) shown++;
        });
      }
      ours.push_back(app_.runUntil([&] { return shown == wanted.size(); }));
      for (auto& cell : cells) cell->close();

      const double start = app_.clock.monotonic();
      // Decodes both sizes of each photo at full scale and drops the pixels.
      for (const Renditions& photo : photos)
        for (const std::string* jpeg : {&photo.thumbnail, &photo.thumbnail2x})
          (void)kJpegCodec.decode(*jpeg, 1);
      alone.push_back(app_.clock.monotonic() - start);
    }
    const double with = std::ranges::min(ours), without = std::ranges::min(alone);
    std::printf("the pictures of %d cells: %.0f ms; decoded alone %.0f ms; ratio %.2f\n", kImported,
                with * 1e3, without * 1e3, with / without);
  }

  const std::string folder_;
  App app_;
  const std::string ada_ = LkIdGenerator::uuidInLowercaseHex();
  const std::string catalogId_ = LkIdGenerator::uuidInLowercaseHex();
  Ref<HxModels> models_;
  Ref<ZuCatalogService> catalog_;
  std::vector<std::string> photos_;  // their ids
  Ref<HxModelHandle> library_, epochs_;
  Ref<HxWorkerThread> importer_ = make<HxWorkerThread>(ImportMessages::kWorker);
};

}  // namespace
}  // namespace talvo

int main() {
  // Writes each line out as it ends, so that results appear during the long run even when the
  // output goes to a pipe.
  std::setvbuf(stdout, nullptr, _IOLBF, 0);
  // The temporary folder lives until the end of this statement, and so outlasts run() and the
  // Screens object.
  talvo::Screens(talvo::OwnFolder().path).run();
}
