// Measures an index store for a library of photos, with requests from another thread. Compares each
// time with what SQLite alone needs for the same. An argument sets the number of photos; a million
// take some minutes.
//
// The tables are like those of a catalog: a photo has rows in eight of them, and twelve others
// examine each photo but have no row for it.

#include <cstdio>
#include <random>

#include "database/LkDatabase.h"
#include "docstore/DocStoreModules.h"
#include "docstore/slots/HxDocStore.h"
#include "indexstore/HxIndexStore.h"
#include "indexstore/HxIndexStoreImp.h"
#include "platform/linux/LinuxFiles.h"
#include "platform/linux/LinuxSystem.h"
#include "platform/linux/LinuxThreads.h"
#include "testing/OwnFolder.h"

using namespace talvo;

namespace {

// The map of the table "grid" has to emit its values in this order, one for each of the 13
// columns.
const std::vector<std::string> kGridColumns = {
    "aspectRatio", "captureDate", "displayDate", "timestamp", "copyTimestamp",
    "md5",         "eventName",   "eventNameLC", "favorites", "importedBy",
    "contentType", "duration",    "favoritedBy"};

// Used twice: the index store gets this function as its definition, and Library::fill() calls it
// to build the same tables with SQLite alone. A change here therefore affects both sides of the
// comparison.
HxIndexStoreSchema photoSchema() {
  HxIndexStoreSchema schema;
  auto isPhoto = [](const Table& photo) { return photo["type"] == "asset"; };
  schema.addTable(
      {.tableName = "grid", .fields = kGridColumns, .map = [=](const Table& photo, Emit& emit) {
         if (!isPhoto(photo)) return;
         std::string_view date = photo["captureDate"].text();
         // The day is the first ten characters of the date: "2014-03-07T05:00:00" gives
         // "2014-03-07". The content type 1001 lies in the range that kCount asks for, so that
         // query counts every photo.
         emit(photo["width"].number() / photo["height"].number(), date, date.substr(0, 10),
              photo["imported"], photo["imported"], photo["md5"], "", "",
              photo["favorite"].isTrue() ? 1 : 0, "", 1001, Value(), "");
       }});
  // Holds every column that kGrid selects, in the order that it sorts by. SQLite can thus answer
  // from the index alone, without sorting or visiting the table. A column added to kGrid has to be
  // added here too.
  schema.addIndex(
      "CREATE INDEX grid_order ON grid( captureDate DESC, docId, aspectRatio, md5, favorites, "
      "contentType, duration, displayDate, timestamp, copyTimestamp )");
  schema.addIndex("CREATE INDEX grid_days ON grid( displayDate, eventNameLC )");
  schema.addTable({.sql = "CREATE TABLE renditions( thumbnail, thumbnail2x, preview, master )",
                   .map = [=](const Table& photo, Emit& emit) {
                     if (isPhoto(photo)) emit(photo["md5"], Value(), photo["md5"]);
                   }});
  schema.addTable(
      {.sql = "CREATE TABLE tags( tag, kind, tagLC )", .map = [=](const Table& photo, Emit& emit) {
         if (!isPhoto(photo)) return;
         // A photo has two rows in this table, one for each call of `emit`.
         emit(photo["camera"], "camera", photo["camera"]);
         emit("Norway", "place", "norway");
       }});
  schema.addIndex("CREATE INDEX tags_tag ON tags( kind, tagLC )");
  for (std::string name : {"sources", "originals", "caches", "activity", "members"})
    schema.addTable({.sql = "CREATE TABLE " + name + "( sha256, captureDate )",
                     .map = [=](const Table& photo, Emit& emit) {
                       if (isPhoto(photo)) emit(photo["md5"], photo["captureDate"]);
                     }});
  // The library contains no albums, so these tables stay empty. They cost only the call of their
  // map for each document.
  for (int i = 0; i < 12; i++)
    schema.addTable({.sql = "CREATE TABLE others" + std::to_string(i) + "( name, state )",
                     .map = [](const Table& document, Emit& emit) {
                       if (document["type"] == "album") emit(document["name"]);
                     }});
  return schema;
}

constexpr const char* kGrid =
    "SELECT docId, aspectRatio, md5, favorites, captureDate, contentType, duration, displayDate, "
    "timestamp, copyTimestamp FROM grid ORDER BY captureDate DESC, docId";
const std::string kFirstPage = std::string(kGrid) + " LIMIT 100";
// Continues after the row with date ?1 and id ?2, rather than skipping rows by OFFSET. For the
// same date only greater ids follow; for earlier dates, all ids do. The first condition follows
// from the second, but gives SQLite a simple range in which to enter the index.
constexpr const char* kPageAfter =
    "SELECT docId, aspectRatio, md5, favorites, captureDate, contentType, duration, displayDate, "
    "timestamp, copyTimestamp FROM grid WHERE captureDate <= ?1 AND ( captureDate < ?1 OR docId > "
    "?2 ) ORDER BY captureDate DESC, docId LIMIT 100";
constexpr const char* kCount = "SELECT count(*) FROM grid WHERE contentType BETWEEN 1000 AND 1999";
constexpr const char* kDays =
    "SELECT displayDate, count(*) FROM grid GROUP BY displayDate ORDER BY displayDate";

// The number is the seed, so the same n gives the same photo each time. Writing, filling the
// tables of SQLite alone and changing favourites can thus make photos again instead of keeping
// them in memory. Another random draw before the id would change all ids.
Table photoAt(int n) {
  std::mt19937_64 random(static_cast<uint64_t>(n));
  char text[33];
  auto hex = [&] {
    snprintf(text, sizeof text, "%016lx%016lx", random(), random());
    return std::string(text);
  };
  std::string id = hex();
  std::string md5 = hex();
  // Reuses the buffer of `hex`, which is possible because `id` and `md5` are copies. From here on
  // it contains the date.
  snprintf(text, sizeof text, "%04d-%02d-%02dT%02d:%02d:%02d",
           2000 + static_cast<int>(random() % 20), 1 + static_cast<int>(random() % 12),
           1 + static_cast<int>(random() % 28), static_cast<int>(random() % 24),
           static_cast<int>(random() % 60), static_cast<int>(random() % 60));
  return {{"_id", id},
          {"_slot", "main"},
          {"type", "asset"},
          {"captureDate", text},
          {"width", 3000 + random() % 1000},
          {"height", 2000},
          {"md5", md5},
          {"imported", 400000000 + n},
          {"camera", "Fjord 7"},
          {"caption", "A photo of a fjord, with mountains behind it, as the sun sets"}};
}

// Runs the steps in a fixed order, because later ones build on earlier ones: fill() needs the
// documents and sets allTables_, which change() uses, and ask() needs filled tables.
class Library {
 public:
  explicit Library(int photos) : photos_(photos) {
    process_.provide<Files>(std::make_shared<LinuxFiles>(""));
    process_.provide<Randomness>(std::make_shared<LinuxRandomness>());
    DocStoreModules::addTo(process_.modules());
    // run() and ask() open the index store by this name.
    HxIndexStoreImp::addDefinition(process_.modules(), "Photos", &photoSchema);
  }

  void run() {
    documents_ = HxDocStore::atPath(folder_.path + "/documents");
    index_ = make<HxIndexStore>(documents_, "Photos");
    std::printf("%d photos\n", photos_);
    double seconds = timed([&] { writeAll(); });
    std::printf("  (written in %.1f s)\n", seconds);
    fill();
    ask();
    change();
  }

 private:
  template <class F>
  double timed(F work) {
    double start = clock_.monotonic();
    work();
    return clock_.monotonic() - start;
  }
  // Tests the condition before each round, so it returns at once if there is nothing to wait for.
  void runUntil(const std::function<bool()>& condition) {
    while (!condition()) {
      loop_.universe().round();
      std::this_thread::yield();  // others may need this processor
    }
  }
  void wait(const AnyPromise& promise) {
    promise->runUntilDone();
    runUntil([&] { return promise->isResolved(); });
    // A failed request ends the benchmark, so that its time is not reported as a result.
    if (!promise->outcome().isData()) throw Error(promise->outcome().message());
  }
  // The limit is only printed beside the ratio; nothing is compared with it.
  static void report(const char* what, double ours, double raw, double limit) {
    std::printf("%-40s %10.3f ms, SQLite %10.3f ms: %.2f times as long (at most %.1f)\n", what,
                ours * 1e3, raw * 1e3, ours / raw, limit);
  }

  void writeAll() {
    // Writes in hundreds, while fill() makes photos in thousands. Both sides have the same photos
    // if the number is a multiple of 1,000.
    for (int n = 0; n < photos_; n += 100) {
      Table bulk;
      for (int i = n; i < n + 100; i++) bulk.append(photoAt(i));
      Promise written = documents_->bulkSetDocValueP(bulk);
      // Waits at every tenth bulk only (n = 0, 1000, 2000), so that the documents' thread has work
      // queued but the queue stays short.
      if (n % 1000 == 0) wait(written);
    }
    wait(documents_->docChangeCounterP());
  }

  void fill() {
    auto schema = photoSchema();
    // SQLite ignores what follows the dashes, but the index store goes by the names in the text.
    // So one cheap query brings all tables up to date.
    allTables_ = "SELECT 1 FROM grid LIMIT 1 -- waits for all that are named";
    for (auto& [name, table] : schema.tables()) allTables_ += " " + name;
    // This is the first query since the documents were written, so its time includes filling every
    // table.
    double ours = timed([&] { wait(index_->queryP(allTables_)); });

    double raw = 0;
    HxSQLiteDatabase database(folder_.path + "/raw");
    database.exec(
        "PRAGMA journal_mode = WAL; PRAGMA synchronous = NORMAL; PRAGMA cache_size = -65536");
    for (auto& [name, table] : schema.tables()) {
      database.exec(table.sql);
      // Two places for the id and the photo's number, then one for each column of the schema: a
      // table of two columns gets "?, ?, ?, ?".
      std::string places = "?, ?";
      for (size_t i = 0; i < table.columns; i++) places += ", ?";
      auto insert = database.prepare("INSERT INTO " + name + " VALUES( " + places + " )");
      for (int n = 0; n < photos_; n += 1000) {
        std::vector<Values> rows;
        // Making the photos and running the maps is not timed. The time for SQLite alone contains
        // just the inserts, the commits and, below, the indexes.
        for (int i = n; i < n + 1000; i++) {
          Table photo = photoAt(i);
          Emit emit(table.columns);
          table.map(photo, emit);
          // The emitted values lie in one flat list. A photo with two rows in a table of three
          // columns has six values, cut at 0 and 3.
          for (size_t row = 0; row < emit.values().size(); row += table.columns)
            rows.push_back({photo["_id"], i}),
                rows.back().append({&emit.values()[row], table.columns});
        }
        raw += timed([&] {
          database.exec("BEGIN");
          for (const Values& row : rows) {
            insert.bindByPosition(row);
            insert.step();
          }
          database.exec("COMMIT");
        });
      }
    }
    // An empty database in memory, made from the same schema, tells which indexes to create.
    // Indexes that SQLite makes itself have no SQL text and are left out.
    Table indexes = schema.openOrCreateDatabaseAtPath(":memory:")
                        ->gatherArrayOfArray(
                            "SELECT sql FROM sqlite_master WHERE type == 'index' AND sql NOT NULL");
    // The indexes are built after all rows are in, and their time is added to that of the inserts.
    for (const Value& row : indexes.items())
      raw += timed([&] { database.exec(row.table()[1].toText()); });
    report("all tables filled", ours, raw, 3);
  }

  /// Returns the median time of several runs.
  template <class F>
  double usual(int times, F work) {
    std::vector<double> seconds;
    for (int i = 0; i < times; i++) seconds.push_back(timed(work));
    // Only the middle place has to be right, so a full sort is not needed. For an even number this
    // is the upper of the two middle times: index 250 of 500.
    std::ranges::nth_element(seconds, seconds.begin() + times / 2);
    return seconds[static_cast<size_t>(times / 2)];
  }

  // Fetches every column of every row, because stepping alone would leave out the cost of getting
  // the values.
  static void readAll(HxSQLiteStatement& statement) {
    size_t sum = 0;
    while (statement.step())
      for (int column = 0, end = statement.columns(); column < end; column++)
        sum += statement.kind(column) == Value::Kind::text
                   ? statement.text(column).size()
                   : static_cast<size_t>(statement.number(column));
    if (sum == 1) std::puts("");  // keeps the compiler from removing the loop
  }

  void ask() {
    // Another connection can read while the index is closed.
    Promise middle = index_->queryP(
        "SELECT captureDate, docId FROM grid ORDER BY captureDate DESC, docId LIMIT 1 OFFSET " +
        std::to_string(photos_ / 2));
    wait(middle);
    // The date and id of the photo in the middle become ?1 and ?2 of kPageAfter, so that page
    // starts deep inside the grid.
    Rows last = Parameter<Rows>::read(middle->outcome()[0]);
    Values after{last[0].text(0), last[0].text(1)};
    // Keeps the index store's time for each query until SQLite's is known. The two cannot be
    // measured in turn, since the store has to be closed in between.
    struct {
      const char* what;
      std::string sql;
      Values arguments;
      int times;
      double limit;
      double ours = 0;
    } queries[] = {{"the whole grid", kGrid, {}, 100, 1.5},
                   {"100 photos from the start", kFirstPage, {}, 500, 2},
                   {"100 photos from the middle", kPageAfter, after, 500, 2},
                   {"a count", kCount, {}, 50, 2}};
    for (auto& query : queries)
      query.ours = usual(query.times, [&] { wait(index_->queryP(query.sql, query.arguments)); });
    index_->close();
    HxSQLiteDatabase database(folder_.path + "/documents.hxindex");
    for (auto& query : queries) {
      auto statement = database.prepare(query.sql);
      double raw = usual(query.times, [&] {
        statement.bindByPosition(query.arguments);
        readAll(statement);
      });
      report(query.what, query.ours, raw, query.limit);
    }
    database.close();
    // change() needs an open index store again.
    index_ = make<HxIndexStore>(documents_, "Photos");
  }

  // Here the comparison is not with SQLite alone: `quiet` is the time for the same changes without
  // live queries, and is passed in the place of SQLite's time.
  void change() {
    double quiet = favor({});
    report("10,000 favourites, with live queries", favor({kGrid, kDays, kCount}), quiet, 1.5);
    report("the same with ten live grids", favor(std::vector<std::string>(10, kGrid)), quiet, 2.5);
  }

  /// Changes 10,000 photos while the queries in `live` are open. Returns how long it takes until
  /// all tables are up to date.
  double favor(const std::vector<std::string>& live) {
    // The query that names all tables is open even when `live` is empty, so the quiet run has it
    // too.
    std::vector<Behavior<Rows>> screens{index_->queryB(allTables_)};
    for (const std::string& sql : live) screens.push_back(index_->queryB(sql));
    // Waits until each live query has its first rows, so that loading them is not counted.
    runUntil([&] {
      return std::ranges::all_of(
          screens, [](auto& screen) { return screen->valueNow().template as<RowsStorage>(); });
    });
    wait(index_->queryP(allTables_));
    // Each call has to change the photos really: it writes the opposite of what the previous call
    // wrote.
    isFavorite_ = !isFavorite_;
    return timed([&] {
      for (int n = 0; n < 10000; n += 100) {
        Table bulk;
        for (int i = n; i < n + 100; i++) {
          Table photo = photoAt(i);
          photo.set("favorite", isFavorite_);
          bulk.append(photo);
        }
        documents_->bulkSetDocValueP(bulk);
      }
      // The bulks are not awaited one by one. This query, sent after them, ends the measurement
      // when the tables have caught up.
      wait(index_->queryP(allTables_));
    });
  }

  // The order of the members matters: the process refers to the clock, and the threads and the
  // loop to the process. The stores come later, so they are released while the loop still exists.
  const int photos_;
  const OwnFolder folder_;
  SystemClock clock_;
  Process process_{{.clock = clock_, .print = [](std::string_view line) {
                      std::fprintf(stderr, "%.*s\n", static_cast<int>(line.size()), line.data());
                    }}};
  LinuxThreads threads_{process_};
  ThreadLoop loop_{process_, "bench"};
  Universe::Entered entered_{loop_.universe()};
  Ref<HxDocStore> documents_;
  Ref<HxIndexStore> index_;
  std::string allTables_;
  bool isFavorite_ = false;
};

}  // namespace

int main(int count, char** arguments) {
  // Without a buffer, each result appears as soon as it is known, even if the output goes to a
  // file.
  std::setbuf(stdout, nullptr);
  Library(count > 1 ? atoi(arguments[1]) : 100000).run();
}
