// Measures how long the cloud service takes to store a small change and an original of 20 MB, and
// to return a page of the feed. Compares this with the time that the disk alone needs, since
// everything is on the disk before the service responds.

#include "service/Service.h"

#include <benchmark/benchmark.h>

#include "core/Format.h"
#include "platform/linux/LinuxFiles.h"
#include "platform/linux/LinuxSystem.h"
#include "platform/linux/LinuxThreads.h"
#include "testing/OwnFolder.h"

namespace talvo {
namespace {

// Sends requests directly to a cloud::Service that works in a folder on the real disk, and does
// comparable writing with SQLite or plain files alone. Bench supplies the process, the universe
// and the folder; ServiceBench adds the service, a user and a catalog. Each benchmark makes a
// bench of its own and so starts from a fresh folder. All are timed by the wall clock, since
// waiting for the disk uses hardly any processor time.
constexpr size_t kOriginal = 20'000'000;

/// A process with a temporary folder on the real disk, and a thread's state.
struct Bench {
  // Runs before the members of ServiceBench are initialized, so files and randomness are there
  // when the service is made.
  Bench() {
    process.provide<Files>(std::make_shared<LinuxFiles>(""));
    process.provide<Randomness>(std::make_shared<LinuxRandomness>());
  }
  // Ends the universe while all the members that it may use still exist.
  ~Bench() { universe.end(); }
  /// Returns an original with different bytes at each call.
  std::string_view original() {
    // Writes the raised counter over the eight bytes after the three-byte head, so the length
    // stays the same. The view shows the shared buffer, which the next call changes.
    std::memcpy(bytes.data() + 3, &++originals, sizeof originals);
    return bytes;
  }

  // The order of these members counts: `folder` refers into `own`, the process uses the clock, and
  // the universe needs the process.
  const OwnFolder own;
  const std::string& folder = own.path;
  SystemClock clock;
  Process process{{.clock = clock, .print = [](std::string_view line) {
                     std::fprintf(stderr, "%.*s\n", static_cast<int>(line.size()), line.data());
                   }}};
  Universe universe{process, "bench"};
  Universe::Entered entered{universe};
  std::string bytes = "\xff\xd8\xff" + std::string(kOriginal, 'x');
  uint64_t originals = 0;
};

// Creates the catalog at once, because the photos are stored beneath its address.
struct ServiceBench : Bench {
  ServiceBench() { send("PUT", kCatalog, R"({"name":"Norway"})"); }
  ~ServiceBench() { service->close(); }
  // Pads the number with zeros to 32 digits, so 7 becomes 31 zeros and a 7.
  static std::string id(uint64_t n) { return formatText("%032d", n); }
  // The asset and its revision share one id, so each `n` names a new asset with a single revision.
  static std::string revision(uint64_t n) {
    return kCatalog + "/assets/" + id(n) + "/revisions/" + id(n);
  }
  void send(const char* method, const std::string& url, std::string body = {},
            HttpHeaders headers = {}) {
    HttpResponse response =
        service->answer(ann.request(method, url, std::move(body), std::move(headers)));
    // Throws on a refusal, so that a request that failed quickly can't pass for a fast one.
    if (response.status >= 300) throw Error("Answered " + std::to_string(response.status));
  }
  void addPhoto(uint64_t n) {
    send("PUT", revision(n),
         R"({"subtype":"jpeg","payload":{"captureDate":"2014-02-03T04:05:06","notes":")" +
             std::string(400, 'x') + R"("}})");
  }

  static inline const std::string kCatalog = "/v1.0/catalogs/" + std::string(32, 'c');
  Ref<cloud::Service> service = make<cloud::Service>(cloud::Service::Options{.folder = folder});
  // Declared after the service, which has to exist to sign the user up.
  cloud::User ann = service->signUp("ann@example.com");
};

void smallChange(benchmark::State& state) {
  ServiceBench bench;
  uint64_t n = 0;
  // Counting up makes each pass store a new photo instead of repeating one.
  for (auto _ : state) bench.addPhoto(++n);
  state.SetItemsProcessed(state.iterations());
}

void smallChangeByDiskAlone(benchmark::State& state) {
  Bench bench;
  HxSQLiteDatabase database(bench.folder + "/database");
  database.exec("PRAGMA locking_mode = EXCLUSIVE; PRAGMA journal_mode = WAL");
  database.exec("CREATE TABLE documents( id TEXT PRIMARY KEY, value )");
  auto insert = database.prepare("INSERT INTO documents VALUES( ?, ? )");
  uint64_t n = 0;
  // No transaction is open, so SQLite commits each insert by itself, as the service has to store
  // each change by itself.
  for (auto _ : state) insert.run(ServiceBench::id(++n), std::string(600, 'x'));
  state.SetItemsProcessed(state.iterations());
}

void pageOfTheFeed(benchmark::State& state) {
  ServiceBench bench;
  for (uint64_t n = 1; n <= 100; n++) bench.addPhoto(n);
  for (auto _ : state) bench.send("GET", ServiceBench::kCatalog + "/updates");
  // The items are photos, 100 for each request, not requests.
  state.SetItemsProcessed(100 * state.iterations());
}

void original(benchmark::State& state) {
  ServiceBench bench;
  // The asset has to be there before its original is sent. Each pass then sends different bytes to
  // the same address.
  bench.addPhoto(1);
  for (auto _ : state)
    bench.send("PUT", ServiceBench::revision(1) + "/master", std::string(bench.original()),
               {{"Content-Type", "image/jpeg"}});
  state.SetBytesProcessed(static_cast<int64_t>(kOriginal) * state.iterations());
}

void originalByDiskAlone(benchmark::State& state) {
  Bench bench;
  Files& files = bench.process.platform<Files>();
  for (auto _ : state) {
    auto file = files.makeDraft(bench.folder);
    file->write(bench.original());
    // The contents are synced before the file gets its name, and the folder afterwards, because
    // the name is an entry in the folder.
    file->sync();
    // original() has just raised the counter, so each pass publishes under a new name.
    file->publish(bench.folder + "/" + std::to_string(bench.originals));
    files.syncFolder(bench.folder);
  }
  state.SetBytesProcessed(static_cast<int64_t>(kOriginal) * state.iterations());
}

BENCHMARK(smallChange)->UseRealTime();
BENCHMARK(smallChangeByDiskAlone)->UseRealTime();
BENCHMARK(pageOfTheFeed)->UseRealTime();
BENCHMARK(original)->UseRealTime()->Unit(benchmark::kMillisecond);
BENCHMARK(originalByDiskAlone)->UseRealTime()->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace talvo

BENCHMARK_MAIN();
