// Measures the first sync of a library to a device, with its index. Compares it with the
// unavoidable work: yajl parses the same pages of the feed, and SQLite writes the same rows, one
// commit for each page. Then measures a library that is in sync: a cycle that finds nothing to do,
// and the time from an edit until its request is sent.
//
// Everything runs on one thread of the simulated world, so all times are processor time. The last
// argument of a benchmark says whether the documents are in the slot store. The largest library has
// 100,000 photos, or as many as SYNC_PHOTOS says. A million photos take 7 GB of memory and ten
// minutes:
//
//   SYNC_PHOTOS=1000000 scripts/bench sync

#include <benchmark/benchmark.h>
#include <sqlite3.h>
#include <yajl/yajl_parse.h>

#include <ctime>
#include <filesystem>
#include <fstream>

#include "accounts/AccountsModules.h"
#include "accounts/ZuAccountService.h"
#include "catalog/CatalogModules.h"
#include "catalog/ZuCatSyncStatus.h"
#include "core/Format.h"
#include "docstore/DocStoreModules.h"
#include "media/MediaModules.h"
#include "net/NetModules.h"
#include "platform/sim/World.h"
#include "runtime/HxCapabilities.h"
#include "runtime/RuntimeModules.h"
#include "service/ServiceAccess.h"
#include "sync/SyncModules.h"

namespace talvo {
namespace {

constexpr int kPage = 100;
const int kMost = std::getenv("SYNC_PHOTOS") ? std::stoi(std::getenv("SYNC_PHOTOS")) : 100'000;
const std::string kCatalog = "/v1.0/catalogs/" + std::string(32, '1');
const std::string kUser(32, '2');

double processorTime() { return static_cast<double>(std::clock()) / CLOCKS_PER_SEC; }

std::string idOf(int number) { return formatText("%032d", number); }
std::string timeOf(int number) {
  return formatText("2026-01-%02dT%02d:%02d:%02d.%06dZ", 1 + number / 1'000'000,
                    number / 40'000 % 24, number / 600 % 60, number % 60, number);
}

/// Returns the service's JSON record of a photo.
std::string entryOf(int number) {
  const std::string id = idOf(number), time = timeOf(number);
  const std::string asset = kCatalog + "/assets/" + id, revision = asset + "/revisions/" + id;
  std::string links;
  for (const char* type : {"144h", "thumbnail2x", "1024"})
    links += ",\"/rels/rendition_type/" + std::string(type) + "\":{\"href\":\"" + revision +
             "/renditions/" + id + "\"}";
  return R"({"_id":")" + id + R"(","type":"asset","id":"urn:spindara:asset:)" + id +
         R"(","created":")" + time + R"(","updated":")" + time +
         R"(","subtype":"jpeg","payload":{"captureDate":"20)" +
         formatText("%02d-%02d-%02d", number % 20, 1 + number % 12, 1 + number % 28) +
         R"(T08:07:06","caption":"Photo )" + std::to_string(number) +
         R"(","width":4000,"height":3000,"keywords":{"Norway":true,"fjord":true},"importSource":{)"
         R"("fileName":"IMG_0001.jpg","contentType":"image/jpeg","fileSize":4000000,"sha256":")" +
         id + id + R"(","importedBy":")" + kUser +
         R"(","importedOnDevice":"camera"}},"links":{"self":{"href":")" + asset +
         R"("},"/rels/first_revision":{"href":")" + revision +
         R"("},"/rels/latest_revision":{"href":")" + revision + R"(","created_by":"/)" + kUser +
         R"("},"/rels/master":{"href":")" + revision + "/master\"}" + links + "}}";
}

/// Returns one page of the feed, which begins with the photo `first`.
std::string pageFrom(int first, int count) {
  std::string updates;
  int last = std::min(first + kPage, count);
  for (int i = first; i < last; i++) updates += (updates.empty() ? "" : ",") + entryOf(i);
  return R"({"base":"https://api.localhost","updates":[)" + updates +
         R"(],"links":{"next":{"href":")" + kCatalog +
         "/updates?updated_since=" + std::to_string(last) + "\"}}}";
}

/// Lets SQLite call the system directly. The simulated disk intercepts each call, which takes
/// longer than the call itself.
void leaveSQLiteAlone() {
  sqlite3_vfs* system = sqlite3_vfs_find("unix");
  system->xSetSystemCall(system, nullptr, nullptr);
  sqlite3_vfs_register(system, /*makeDflt=*/1);
}

/// A device whose library has `count` photos.
struct Library {
  explicit Library(int count, bool usesSlotStore = false) : count(count) {
    leaveSQLiteAlone();
    if (usesSlotStore) HxCapabilities::setCapability("ZuDocStore.disable", "yes");
    cloud.serve("https://api.localhost",
                [this](const HttpRequest& request) { return answer(request); });
    device.process().provide(std::make_shared<ServiceAccess>(
        ServiceAccess{.url = "https://api.localhost", .clientId = "talvo", .clientSecret = "x"}));
    ModuleRegistry& modules = device.process().modules();
    RuntimeModules::addTo(modules);
    DocStoreModules::addTo(modules);
    NetModules::addTo(modules);
    AccountsModules::addTo(modules);
    CatalogModules::addTo(modules);
    MediaModules::addTo(modules);
    SyncModules::addTo(modules);
    ZuAccountService::setCurrentUser(kUser);
    user = ZuUser::make(kUser);
    user->session().storeTokensP("refresh", "access")->runUntilDone();
    catalog = make<ZuCatalogService>(kCatalog.substr(kCatalog.rfind('/') + 1), user);
  }
  ~Library() { close(); }
  /// Ends the app, but keeps its files.
  void close() {
    if (!catalog) return;
    catalog->close();
    user->close();
    catalog = nullptr;
    user = nullptr;
    device.end();
  }

  HttpResponse answer(const HttpRequest& request) {
    const double begun = processorTime();
    requests++;
    HttpResponse response{.status = 200,
                          .headers = {{"Content-Type", "application/json"}},
                          .body = std::string("{}")};
    const size_t since = request.url.find("updated_since=");
    if (request.method != "GET") {
      changes++;
      response.status = 503;
    } else if (request.url.ends_with(kCatalog)) {
      response.body = R"({"name":"Norway","links":{"/rels/albums":{"href":")" + kCatalog +
                      R"(/albums"},"/rels/catalog_spaces":{"href":")" + kCatalog +
                      R"(/spaces"},"/rels/updates":{"href":")" + kCatalog + "/updates\"}}}";
    } else if (request.url.find("/updates") != request.url.npos) {
      response.body = pageFrom(
          since == request.url.npos ? 0 : std::stoi(request.url.substr(since + 14)), count);
    }
    served += processorTime() - begun;
    return response;
  }

  void waitFor(const auto& promise) {
    promise->runUntilDone();
    world.runUntil([&] { return promise->isResolved(); }, 1e6);
    if (!promise->outcome().isData()) throw Error(promise->outcome().toText());
  }
  void syncNow() { waitFor(ZuCatSyncStatus::syncNowP(*catalog)); }
  int64_t countRows(const std::string& table) {
    auto answer = catalog->shared()->indexStore().queryP("SELECT count(*) FROM " + table);
    waitFor(answer);
    return Parameter<Rows>::read(answer->outcome()[0])[0].integer(0);
  }
  /// Brings every table of the index up to date.
  void index() {
    for (const char* table :
         {"coreInfo", "coreMD5", "tags", "zuUploadStatus", "zuUploadStatusForView",
          "cacheReferences", "missingOriginals", "albums", "album_asset", "comment"})
      countRows(table);
    if (countRows("importSource") != count) throw Error("Photos are missing");
  }

  const int count;
  int requests = 0, changes = 0;
  double served = 0;  // processor time of the stand-in for the service
  sim::World world;
  sim::SimulatedProcess& cloud = world.startProcess("cloud", false);
  sim::SimulatedProcess& device = world.startProcess("device", false);
  Universe::Entered entered{device.main()};
  Ref<ZuUser> user;
  Ref<ZuCatalogService> catalog;
};

// The unavoidable work, without the app.

struct Statement {
  Statement(sqlite3* database, const std::string& sql) {
    if (sqlite3_prepare_v2(database, sql.c_str(), -1, &handle, nullptr) != SQLITE_OK)
      throw Error(sqlite3_errmsg(database));
  }
  ~Statement() { sqlite3_finalize(handle); }
  Statement(const Statement&) = delete;
  bool step() const { return sqlite3_step(handle) == SQLITE_ROW; }
  sqlite3_stmt* handle;
};
void run(sqlite3* database, const char* sql) {
  if (sqlite3_exec(database, sql, nullptr, nullptr, nullptr) != SQLITE_OK)
    throw Error(sqlite3_errmsg(database));
}

/// Copies one of the device's databases: reads its rows, and writes them into another database in
/// the same order.
class Copy {
 public:
  Copy(const std::string& path, const std::string& target) {
    sqlite3_open(path.c_str(), &source_);
    sqlite3_open(target.c_str(), &target_);
    run(target_,
        "PRAGMA journal_mode = WAL; PRAGMA synchronous = NORMAL; PRAGMA cache_size = -65536");
    Statement schema(
        source_,
        "SELECT type, name, sql FROM sqlite_master WHERE sql IS NOT NULL ORDER BY type "
        "== 'index'");
    while (schema.step()) {
      auto text = [&](int column) {
        return std::string(
            reinterpret_cast<const char*>(sqlite3_column_text(schema.handle, column)));
      };
      run(target_, text(2).c_str());
      if (text(0) == "table") addTable(text(1));
    }
  }
  ~Copy() {
    tables_.clear();
    sqlite3_close(source_);
    sqlite3_close(target_);
  }
  /// Reads the next rows, up to this change counter, for `write`.
  void readUpTo(int64_t counter) {
    for (Table& table : tables_)
      while (!table.isDone && sqlite3_column_int64(table.rows->handle, table.counter) < counter) {
        for (int i = 0; i < table.columns; i++)
          table.values.push_back(sqlite3_value_dup(sqlite3_column_value(table.rows->handle, i)));
        table.isDone = !table.rows->step();
      }
  }
  void write() {
    run(target_, "BEGIN");
    for (Table& table : tables_)
      for (size_t i = 0; i < table.values.size();) {
        for (int column = 1; column <= table.columns; column++)
          sqlite3_bind_value(table.insert->handle, column, table.values[i++]);
        sqlite3_step(table.insert->handle);
        sqlite3_reset(table.insert->handle);
      }
    run(target_, "COMMIT");
  }
  void forgetWritten() {
    for (Table& table : tables_) {
      for (sqlite3_value* value : table.values) sqlite3_value_free(value);
      table.values.clear();
    }
  }

 private:
  struct Table {
    std::unique_ptr<Statement> rows, insert;
    int columns = 0;
    int counter = -1;  // the index of the column
    std::vector<sqlite3_value*> values;
    bool isDone = false;
  };
  void addTable(const std::string& name) {
    Table table;
    std::string places, order;
    {
      Statement all(source_, "SELECT * FROM " + name);
      table.columns = sqlite3_column_count(all.handle);
      for (int i = 0; i < table.columns; i++) {
        const std::string column = sqlite3_column_name(all.handle, i);
        if (table.counter < 0 && (column == "changeCounter" || column == "validRev")) {
          table.counter = i;
          order = column;
        }
        places += i == 0 ? "?" : ", ?";
      }
    }
    if (table.counter < 0) return;
    table.rows =
        std::make_unique<Statement>(source_, "SELECT * FROM " + name + " ORDER BY " + order);
    table.isDone = !table.rows->step();
    table.insert =
        std::make_unique<Statement>(target_, "INSERT INTO " + name + " VALUES( " + places + " )");
    tables_.push_back(std::move(table));
  }
  sqlite3* source_ = nullptr;
  sqlite3* target_ = nullptr;
  std::vector<Table> tables_;
};

double plainWork(Library& library) {
  std::vector<std::string> paths;
  const std::string root = library.device.disk().root();
  for (const auto& entry : std::filesystem::recursive_directory_iterator(root)) {
    std::string head(15, '\0');
    if (entry.is_regular_file() && std::ifstream(entry.path()).read(head.data(), 15) &&
        head == "SQLite format 3")
      paths.push_back(entry.path());
  }
  std::vector<std::unique_ptr<Copy>> copies;
  for (const std::string& path : paths)
    copies.push_back(std::make_unique<Copy>(path, path + ".plain"));
  double time = 0;
  for (int first = 0; first < library.count; first += kPage) {
    const std::string page = pageFrom(first, library.count);
    for (const auto& copy : copies) copy->readUpTo(first + kPage + 10);
    const double begun = processorTime();
    yajl_handle parser = yajl_alloc(nullptr, nullptr, nullptr);
    yajl_parse(parser, reinterpret_cast<const unsigned char*>(page.data()), page.size());
    yajl_complete_parse(parser);
    yajl_free(parser);
    for (const auto& copy : copies) copy->write();
    time += processorTime() - begun;
    for (const auto& copy : copies) copy->forgetWritten();
  }
  return time;
}

void firstSync(benchmark::State& state) {
  for (auto _ : state) {
    const bool usesSlotStore = state.range(1) != 0;
    Library library(static_cast<int>(state.range(0)), usesSlotStore);
    const double begun = processorTime();
    ZuCatSyncStatus::setSyncEnabled(*library.catalog, true);
    library.syncNow();
    library.index();
    const double time = processorTime() - begun - library.served;
    state.SetIterationTime(time);
    if (usesSlotStore) continue;
    library.close();
    const double plain = plainWork(library);
    state.counters["plain_s"] = plain;
    state.counters["ratio"] = time / plain;
  }
}
BENCHMARK(firstSync)
    ->Args({10'000, 0})
    ->Args({kMost, 0})
    ->Args({10'000, 1})
    ->Args({kMost, 1})
    ->Iterations(1)
    ->UseManualTime()
    ->Unit(benchmark::kSecond);

/// Measures the time from an edit until its request is sent. The second argument is the number of
/// photos that are still waiting to be sent.
void inSync(benchmark::State& state) {
  Library library(static_cast<int>(state.range(0)), state.range(2) != 0);
  DocumentStore& store = library.catalog->shared()->docStore();
  for (int i = 0; i < state.range(1); i += kPage) {
    Table edits;
    for (int j = i; j < i + kPage; j++)
      edits.append(Table{{"docType", "asset"},
                         {"docId", "a" + idOf(j).substr(1)},
                         {"overlay", Table{{"captureDate", "2012-05-02T08:07:06"}}}});
    library.waitFor(store.applyOverlaysP(edits));
  }
  ZuCatSyncStatus::setSyncEnabled(*library.catalog, true);
  library.syncNow();
  library.world.runFor(60);
  auto time = [&] { return processorTime() - library.served; };
  if (state.range(1) == 0) {  // otherwise there is always something to do
    constexpr int kCycles = 20;
    const double begun = time();
    for (int i = 0; i < kCycles; i++) library.syncNow();
    state.counters["idle_ms"] = 1000 * (time() - begun) / kCycles;
  }
  int album = 900'000'000;
  for (auto _ : state) {
    library.world.runFor(2);  // the cycle of the previous edit, which this service refuses
    const double begun = time();
    const int before = library.changes;
    store.editP("album", idOf(album++), {{"name", "Norway"}});
    library.world.runUntil([&] { return library.changes > before; }, 100);
    state.SetIterationTime(time() - begun);
  }
}
BENCHMARK(inSync)
    ->Args({1'000, 0, 0})
    ->Args({kMost, 0, 0})
    ->Args({1'000, 100'000, 0})
    ->Args({1'000, 0, 1})
    ->Args({kMost, 0, 1})
    ->Iterations(20)
    ->UseManualTime()
    ->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace talvo

BENCHMARK_MAIN();
