// A catalog of 100,000 photos, or as many as the argument says: the view by days, an album of 1,000
// photos, and beside each what SQLite needs for the same.

#include "App.h"
#include "accounts/ZuAccountService.h"
#include "catalog/ZuCatAlbums.h"
#include "catalog/ZuCatCollections.h"
#include "core/Format.h"
#include "platform/HxSQLiteDatabase.h"
#include "util/LkIdGenerator.h"

namespace talvo {
namespace {

constexpr int kRounds = 7;

double median(std::vector<double> seconds) {
  std::ranges::sort(seconds);
  return seconds[seconds.size() / 2];
}

/// The statement behind the view, as the catalog's index answers it.
constexpr const char* kDays =
    "SELECT displayDate, eventName, eventNameLC, MIN(captureDate) AS minCaptureDate FROM coreInfo "
    "GROUP BY displayDate, eventName ORDER BY displayDate DESC, case when eventName != '' then 1 "
    "else '9999-01-01' end, minCaptureDate DESC";

double measureDays(App& app, Catalog& catalog) {
  std::vector<double> seconds;
  for (int round = 0; round < kRounds; round++) {
    auto view = ZuCatCollections::rootCollectionInfoB(catalog, "date");
    seconds.push_back(app.runUntil([&] {
      const Value now = view->valueNow();
      return now.isTable() && !now.table()["isUnknown"].isTrue();
    }));
    view->close();
  }
  return median(seconds);
}

/// The catalog has closed; its worker lets go of the file soon.
double measureDaysAlone(App& app, const std::string& folder) {
  std::string path;
  for (const auto& entry : std::filesystem::recursive_directory_iterator(folder))
    if (entry.path().filename() == "index") path = entry.path();
  std::vector<double> seconds;
  HxSQLiteDatabase index(path);
  for (int round = 0; round < kRounds; round++) {
    const double start = app.clock.monotonic();
    index.prepare(kDays).run();
    seconds.push_back(app.clock.monotonic() - start);
  }
  return median(seconds);
}

/// As many rows as the album gets documents, a hundred at a time.
double writeAlone(App& app, HxSQLiteDatabase& database, const std::vector<std::string>& ids) {
  database.exec("CREATE TABLE IF NOT EXISTS rows( id PRIMARY KEY, type, document, counter )");
  auto insert = database.prepare("INSERT INTO rows VALUES( ?, ?, ?, ? )");
  const double start = app.clock.monotonic();
  for (size_t i = 0; i < ids.size(); i++) {
    if (i % kBatch == 0) database.exec("BEGIN IMMEDIATE");
    insert.run(LkIdGenerator::uuidInLowercaseHex(), "album_asset",
               "{\"album\":{\"_id\":\"" + ids[0] + "\"},\"asset\":{\"_id\":\"" + ids[i] + "\"}}",
               i);
    if (i % kBatch == kBatch - 1) database.exec("COMMIT");
  }
  return app.clock.monotonic() - start;
}

void measureAlbum(App& app, Catalog& catalog, const std::string& folder,
                  const std::vector<std::string>& photos) {
  constexpr size_t kPhotos = 1000;
  HxSQLiteDatabase database(folder + "/alone");
  database.exec("PRAGMA journal_mode = WAL");
  std::vector<double> ours, raw;
  for (int round = 0; round < kRounds; round++) {
    const std::vector<std::string> ids(photos.begin(), photos.begin() + kPhotos);
    Table list;
    for (const std::string& id : ids) list.append(id);
    auto album = ZuCatAlbums::createAlbumP(catalog, "Album " + std::to_string(round));
    app.runUntilDone(album);
    const std::string albumId = album->outcome()[0].toText();
    ours.push_back(app.runUntilDone(ZuCatAlbums::addAssetsToAlbumP(catalog, albumId, list)));
    raw.push_back(writeAlone(app, database, ids));
  }
  std::printf("1,000 photos into an album: %.0f ms; SQLite alone %.0f ms; ratio %.2f\n",
              median(ours) * 1e3, median(raw) * 1e3, median(ours) / median(raw));
}

void run(const std::string& folder, int count) {
  App app(folder);
  const std::string ada = LkIdGenerator::uuidInLowercaseHex();
  ZuAccountService::setCurrentUser(ada);
  auto catalog = make<ZuCatalogService>(LkIdGenerator::uuidInLowercaseHex(), ZuUser::make(ada));
  const auto photos = addPhotos(app, *catalog, count);
  app.runUntilDone((**catalog).indexStore().queryP("SELECT count(*) FROM coreInfo"));
  std::printf("%d photos\n", count);

  const double days = measureDays(app, *catalog);
  measureAlbum(app, *catalog, folder, photos);
  catalog->close();
  catalog = nullptr;
  const double start = app.clock.monotonic();
  app.runUntil([&] { return app.clock.monotonic() > start + 3; });
  const double alone = measureDaysAlone(app, folder);
  std::printf("the days: %.1f ms; SQLite alone %.1f ms; ratio %.2f\n", days * 1e3, alone * 1e3,
              days / alone);
}

}  // namespace
}  // namespace talvo

int main(int count, char** arguments) {
  talvo::run(talvo::OwnFolder().path, count > 1 ? std::atoi(arguments[1]) : 100'000);
}
