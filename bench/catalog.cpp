// Measures a catalog of 100,000 photos, or as many as the argument says: how long it takes to open
// the view by days, and to add 1,000 photos to an album. Compares both with the time that SQLite
// alone needs for the same.

#include "App.h"
#include "accounts/ZuAccountService.h"
#include "catalog/ZuCatAlbums.h"
#include "catalog/ZuCatCollections.h"
#include "platform/HxSQLiteDatabase.h"
#include "util/LkIdGenerator.h"

namespace talvo {
namespace {

// An odd number, so that median() picks a true middle: seven sorted times have index 7 / 2 = 3,
// with three on either side.
constexpr int kRounds = 7;

/// The SQL statement with which the catalog's index provides the view by days.
constexpr const char* kDays =
    "SELECT displayDate, eventName, eventNameLC, MIN(captureDate) AS minCaptureDate FROM coreInfo "
    "GROUP BY displayDate, eventName ORDER BY displayDate DESC, case when eventName != '' then 1 "
    "else '9999-01-01' end, minCaptureDate DESC";

// Each round opens a view of its own. The clock starts after the view has been made and stops once
// its value is a table that is not marked as unknown, so placeholders shown while loading do not
// count as a result.
double measureDays(App& app, Catalog& catalog) {
  std::vector<double> seconds;
  for (int round = 0; round < kRounds; round++) {
    auto view = ZuCatCollections::rootCollectionInfoB(catalog, "date");
    seconds.push_back(app.runUntil([&] {
      const Value now = view->valueNow();
      return now.isTable() && !now.table()["isUnknown"].isTrue();
    }));
    // Closed before the next round, so that no earlier view is open while a later one is timed.
    view->close();
  }
  return median(seconds);
}

// What SQLite alone needs, with the catalog's own database files. The catalog has to be closed.

std::filesystem::path folderOfDatabases(const std::string& folder) {
  // Takes the first entry named exactly "index", at any depth, and returns the folder around it.
  // run() expects the file "database" in the same place.
  for (const auto& entry : std::filesystem::recursive_directory_iterator(folder))
    if (entry.path().filename() == "index") return entry.path().parent_path();
  throw Error("There is no index");
}

// Preparing the statement is part of the time in each round, not just running it.
double measureDaysAlone(App& app, HxSQLiteDatabase& index) {
  std::vector<double> seconds;
  for (int round = 0; round < kRounds; round++) {
    const double start = app.clock.monotonic();
    index.prepare(kDays).run();
    seconds.push_back(app.clock.monotonic() - start);
  }
  return median(seconds);
}

constexpr size_t kInAlbum = 1000;

// Needs at least kInAlbum ids, because the first 1,000 are taken by index. Every round makes a new
// album, so the same photos are new to it each time. Making the album happens before the clock
// starts; only adding the photos counts.
double measureAlbums(App& app, Catalog& catalog, const std::vector<std::string>& photos) {
  Table list;
  for (size_t i = 0; i < kInAlbum; i++) list.append(photos[i]);
  std::vector<double> seconds;
  for (int round = 0; round < kRounds; round++) {
    auto album = ZuCatAlbums::createAlbumP(catalog, "Album " + std::to_string(round));
    app.runUntilDone(album);
    const std::string albumId = album->outcome()[0].toText();
    seconds.push_back(app.runUntilDone(ZuCatAlbums::addAssetsToAlbumP(catalog, albumId, list)));
  }
  return median(seconds);
}

// Reads back membership documents that measureAlbums() has written, so that function has to run
// first.
constexpr const char* kMemberships = R"(
    SELECT docType, localOverlay FROM documents WHERE docType == 'album_asset' LIMIT ?)";
constexpr const char* kAddDocument = R"(
    INSERT INTO documents( docId, docType, changeCounter, localOverlay ) VALUES( ?, ?, ?, ? ))";

/// Writes the same documents and index rows again, with new ids, into the same tables.
double measureAlbumsAlone(App& app, HxSQLiteDatabase& documents, HxSQLiteDatabase& index) {
  // Reads at most kInAlbum rows; the only parameter of both statements is the limit.
  auto read = [](HxSQLiteDatabase& database, const char* sql) {
    auto statement = database.prepare(sql);
    statement.bind(kInAlbum);
    return statement.gatherArrayOfArray();
  };
  const Table stored = read(documents, kMemberships);
  const Table rows = read(index, "SELECT * FROM album_asset LIMIT ?");
  // Both statements are prepared once, outside the timed part, and used again in all rounds.
  auto addDocument = documents.prepare(kAddDocument);
  auto addRow = index.prepare("INSERT INTO album_asset VALUES( ?, ?, ?, ?, ?, ? )");
  // A negative cache size counts KiB, so this is 64 MiB. Only the connection to the index gets
  // these settings here.
  index.exec("PRAGMA synchronous = NORMAL; PRAGMA cache_size = -65536");
  // Goes on counting through all rounds, from 1,000,000 to 1,006,999, so no two of the added
  // documents share a number.
  int64_t counter = 1'000'000;
  std::vector<double> seconds;
  for (int round = 0; round < kRounds; round++) {
    std::vector<std::string> ids;
    for (size_t i = 0; i < kInAlbum; i++) ids.push_back(LkIdGenerator::uuidInLowercaseHex());
    const double start = app.clock.monotonic();
    // One transaction per database. Without them SQLite would commit after each of the 1,000
    // inserts, and the commits would dominate the time.
    documents.exec("BEGIN");
    for (size_t i = 0; i < kInAlbum; i++) {
      // Places in these tables count from 1: for i = 0, stored[1] is the first row, document[1]
      // its docType and document[2] its localOverlay.
      const Table document = stored[i + 1].table();
      addDocument.run(ids[i], document[1], counter++, document[2]);
    }
    documents.exec("COMMIT");
    index.exec("BEGIN");
    for (size_t i = 0; i < kInAlbum; i++) {
      const Table row = rows[i + 1].table();
      // Column 1 is the old id, which the new one replaces. The other five are copied as they
      // were.
      addRow.run(ids[i], row[2], row[3], row[4], row[5], row[6]);
    }
    index.exec("COMMIT");
    seconds.push_back(app.clock.monotonic() - start);
  }
  return median(seconds);
}

// The order matters: the catalog has to write its files, then close them, before SQLite alone can
// measure with the same files and the same memberships.
void run(const std::string& folder, int count) {
  App app(folder);
  const std::string ada = LkIdGenerator::uuidInLowercaseHex();
  ZuAccountService::setCurrentUser(ada);
  auto catalog = make<ZuCatalogService>(LkIdGenerator::uuidInLowercaseHex(), ZuUser::make(ada));
  const auto photos = addPhotos(app, *catalog, count);
  // The count is not used. The query is there so that the index has dealt with the new photos
  // before the first round is timed.
  app.runUntilDone((**catalog).indexStore().queryP("SELECT count(*) FROM coreInfo"));
  std::printf("%d photos\n", count);

  const double days = measureDays(app, *catalog);
  const double albums = measureAlbums(app, *catalog, photos);
  catalog->close();
  catalog = nullptr;
  // The workers close their files a moment later.
  app.rest();
  const auto place = folderOfDatabases(folder);
  HxSQLiteDatabase documents(place / "database"), index(place / "index");
  const double daysAlone = measureDaysAlone(app, index);
  const double albumsAlone = measureAlbumsAlone(app, documents, index);
  std::printf("1,000 photos into an album: %.0f ms; SQLite alone %.0f ms; ratio %.2f\n",
              albums * 1e3, albumsAlone * 1e3, albums / albumsAlone);
  std::printf("the days: %.1f ms; SQLite alone %.1f ms; ratio %.2f\n", days * 1e3, daysAlone * 1e3,
              days / daysAlone);
}

}  // namespace
}  // namespace talvo

int main(int count, char** arguments) {
  // The temporary OwnFolder lives until the end of the whole expression, and so until run() has
  // returned.
  talvo::run(talvo::OwnFolder().path, count > 1 ? std::atoi(arguments[1]) : 100'000);
}
