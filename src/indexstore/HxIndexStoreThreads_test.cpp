// An index whose clients and workers are on real threads, where answers share their bytes.

#include <gtest/gtest.h>

#include <latch>

#include "docstore/DocStoreModules.h"
#include "docstore/slots/HxDocStore.h"
#include "indexstore/HxIndexStore.h"
#include "indexstore/HxIndexStoreImp.h"
#include "platform/linux/LinuxSystem.h"
#include "platform/linux/LinuxThreads.h"

namespace talvo {
namespace {

// Both threads write and read through a store and an index of their own, opened with the same path
// ":memory:shared". The test passes if both sides get an answer that has the photos of both, and
// if the main universe has no objects left at its end.
TEST(HxIndexStoreThreads, ShowTheSameRowsToAll) {
  SystemClock clock;
  Process process({.clock = clock, .print = nullptr, .debug = true});
  process.provide<Randomness>(std::make_shared<LinuxRandomness>());
  DocStoreModules::addTo(process.modules());
  HxIndexStoreImp::addDefinition(process.modules(), "Titles", [] {
    HxIndexStoreSchema schema;
    schema.addTable({.sql = "CREATE TABLE titles( title )",
                     .map = [](const Table& photo, Emit& emit) { emit(photo["title"]); }});
    return schema;
  });

  static constexpr int kPhotos = 200;
  std::atomic<int> complete = 0;
  auto threads = std::make_unique<LinuxThreads>(process);
  // Writes its own photos, and ends once it has seen those of the other thread as well.
  auto work = [&](const std::string& name) {
    auto documents = HxDocStore::atPath(":memory:shared");
    auto index = make<HxIndexStore>(documents, "Titles");
    for (int i = 0; i < kPhotos; i++)
      documents->setDocValueP(
          {{"_id", name + std::to_string(i)}, {"_slot", "main"}, {"title", "Photo of " + name}});
    Behavior titles = index->queryB("SELECT docId, title FROM titles ORDER BY docId");
    titles
        ->onDataB([&complete, index](const Rows& rows) {
          int whole = 0;
          // substr(9) cuts off "Photo of " and leaves the writer's name, so a row with id "main17"
          // and title "Photo of main" counts. The prefix is tested first, because substr would
          // throw for a title shorter than 9 characters.
          for (auto [id, title] : rows.as<std::string_view, std::string_view>())
            whole += title.starts_with("Photo of ") && id.starts_with(title.substr(9));
          // An answer with fewer than 400 whole rows is passed over, and the query goes on.
          if (whole < 2 * kPhotos) return;
          complete++;
          Universe::current().requestEnd();
        })
        ->runUntilDone();
  };
  std::latch otherHasEnded(1);
  process.platform<Threads>().start(
      "other", [&] { work("other"); }, [&] { otherHasEnded.count_down(); });
  {
    ThreadLoop loop(process, "main");
    Universe::Entered entered(loop.universe());
    work("main");
    loop.run();
    EXPECT_TRUE(loop.universe().end().empty()) << "objects are still alive";
  }
  // The other thread works with references to locals of this test, so they have to outlive it.
  otherHasEnded.wait();
  threads = nullptr;  // waits for the workers
  EXPECT_EQ(complete, 2);
}

}  // namespace
}  // namespace talvo
