// Measures how long it takes to write documents of 500 bytes, a hundred at a time, and to read them
// by id. Compares this with the time that SQLite alone needs, with the same journal settings and
// transactions.

#include <benchmark/benchmark.h>

#include <random>

#include "docstore/slots/HxDocStoreImp.h"
#include "platform/linux/LinuxFiles.h"
#include "platform/linux/LinuxThreads.h"
#include "testing/OwnFolder.h"

namespace talvo {
namespace {

// Has to be a multiple of kInBulk: the bulks take ids by index without checking for the end, and
// 100,000 / 100 = 1,000 bulks use each id once.
constexpr int kDocuments = 100000;
constexpr int kInBulk = 100;

/// A process with a temporary folder on the real disk, and a thread's state.
struct Bench {
  Bench() {
    process.provide<Files>(std::make_shared<LinuxFiles>(""));
    // The seed is fixed, so each Bench has the same ids and dates, and both stores get the same
    // keys.
    std::mt19937_64 random(1);
    for (int i = 0; i < kDocuments; i++) {
      // Two numbers of 16 hex digits and the closing zero.
      char id[33];
      snprintf(id, sizeof id, "%016lx%016lx", random(), random());
      ids.emplace_back(id);
      char day[20];
      snprintf(day, sizeof day, "2014-%02d-%02dT%02d", 1 + static_cast<int>(random() % 12),
               1 + static_cast<int>(random() % 28), static_cast<int>(random() % 24));
      captured.emplace_back(day);
    }
  }
  ~Bench() { universe.end(); }
  /// Returns the ids in another order than that in which the documents were written.
  const std::string& someId(int64_t i) const { return ids[(i * 7919) % kDocuments]; }

  // The order of the members matters: the process refers to the clock, the universe to the
  // process, and `entered` to the universe. They are destroyed in reverse, the folder last.
  const OwnFolder folder;
  SystemClock clock;
  Process process{{.clock = clock, .print = [](std::string_view) {}}};
  Universe universe{process, "bench"};
  Universe::Entered entered{universe};
  std::vector<std::string> ids;
  std::vector<std::string> captured;
};

// The argument chooses what is timed: 0 the writing, 1 the reading. For reading, the store is
// filled before the timed loop starts, so that the filling does not count.
void docStore(benchmark::State& state) {
  Bench bench;
  auto store = make<HxDocStoreImp>(bench.folder.path + "/database");
  int next = 0;
  // Writes the next hundred documents. `next` lives outside, so each call goes on where the last
  // one stopped.
  auto writeBulk = [&] {
    Table documents;
    for (int i = 0; i < kInBulk; i++, next++) {
      documents.append(Table{{"_id", bench.ids[next]},
                             {"_slot", "main"},
                             {"captured", bench.captured[next]},
                             {"favorite", next % 2 == 0},
                             {"notes", std::string(400, 'x')},
                             {"type", "asset"}});
    }
    store->bulkSetDocValue(documents);
  };
  if (state.range(0) == 0) {
    for (auto _ : state) writeBulk();
    state.SetItemsProcessed(kDocuments);
  } else {
    while (next < kDocuments) writeBulk();
    int64_t i = 0;
    // 7919 shares no factor with 100,000, so 100,000 reads ask for each document exactly once, in
    // leaps: i = 1 reads number 7,919 and i = 13 reads 102,947 - 100,000 = 2,947.
    for (auto _ : state) benchmark::DoNotOptimize(store->docValue(bench.someId(i++)));
    state.SetItemsProcessed(kDocuments);
  }
  store->close();
}

void rawSQLite(benchmark::State& state) {
  Bench bench;
  HxSQLiteDatabase database(bench.folder.path + "/raw");
  // The index on `captured` makes each insert maintain a second tree beside that of the primary
  // key.
  database.exec(
      "PRAGMA journal_mode = WAL; CREATE TABLE d( id TEXT PRIMARY KEY, rev, body, captured, fav ); "
      "CREATE INDEX c ON d( captured )");
  auto insert = database.prepare("INSERT OR REPLACE INTO d VALUES( ?, ?, ?, ?, ? )");
  const std::string body(500, 'x');
  int next = 0;
  auto writeBulk = [&] {
    // One transaction for each hundred rows, so there are as many commits as there are bulks.
    database.exec("BEGIN");
    for (int i = 0; i < kInBulk; i++, next++)
      insert.run(bench.ids[next], 1, body, bench.captured[next], next % 2);
    database.exec("COMMIT");
  };
  if (state.range(0) == 0) {
    for (auto _ : state) writeBulk();
  } else {
    while (next < kDocuments) writeBulk();
    auto read = database.prepare("SELECT rev, body FROM d WHERE id = ?");
    int64_t i = 0;
    for (auto _ : state) {
      read.bind(bench.someId(i++));
      read.step();
      // Column 1 is the body, as columns count from 0 here. Copying it into a string makes the
      // read include fetching the text.
      benchmark::DoNotOptimize(std::string(read.text(1)));
    }
  }
  state.SetItemsProcessed(kDocuments);
}

// The iterations are fixed because one iteration is a bulk when writing and one document when
// reading. If the library chose the number itself, writing could run past the last id.
BENCHMARK(docStore)->Name("docStore/write")->Arg(0)->Iterations(kDocuments / kInBulk);
BENCHMARK(rawSQLite)->Name("rawSQLite/write")->Arg(0)->Iterations(kDocuments / kInBulk);
BENCHMARK(docStore)->Name("docStore/read")->Arg(1)->Iterations(kDocuments);
BENCHMARK(rawSQLite)->Name("rawSQLite/read")->Arg(1)->Iterations(kDocuments);

}  // namespace
}  // namespace talvo

BENCHMARK_MAIN();
