// A data cache and preferences between real threads.

#include <latch>

#include "platform/linux/LinuxThreads.h"
#include "platform/sim/Disk.h"
#include "reactive/LkReactivePromiseBridge.h"
#include "runtime/cache/LkDataCache.h"
#include "util/LkData.h"
#include "util/LkPrefs.h"

namespace talvo {
namespace {

TEST(LkDataCacheThreads, TellOneAnotherWhatTheyStored) {
  sim::Disk disk;  // for its folder
  SystemClock clock;
  Process process({.clock = clock, .print = nullptr, .debug = true});
  process.provide<Files>(std::make_shared<LinuxFiles>(""));
  process.provide<StandardFolders>(std::make_shared<StandardFolders>(disk.folders()));
  LkDataCache::addWorkersTo(process.modules());
  auto threads = std::make_unique<LinuxThreads>(process);

  constexpr int kPhotos = 20;
  std::atomic<int> found = 0;
  auto exchange = [&](const std::string& mine, const std::string& theirs) {
    auto cache = make<LkDataCache>(disk.root() + "/previewCache");
    auto left = std::make_shared<int>(2 * kPhotos);
    auto finishOne = [cache, left] {
      if (--*left > 0) return;
      cache->close();
      Universe::current().requestEnd();
    };
    for (int i = 0; i < kPhotos; i++) {
      std::string photo = mine + std::to_string(i);
      cache->putP(photo, LkData::make(photo))
          ->whenResolvedDo([photo, finishOne](const Outcome& stored) {
            LkPrefs::set(photo, stored.isData());
            finishOne();
          })
          ->runUntilDone();
      std::string wanted = theirs + std::to_string(i);
      LkReactivePromiseBridge::behaviorToPromise(LkPrefs::prefB(wanted),
                                                 [](Value isStored) { return isStored.isTrue(); })
          ->mapDataP([cache, wanted](Value) { return cache->getP(wanted); })
          ->whenResolvedDo([wanted, finishOne, &found](const Outcome& outcome) {
            if (outcome.toText() == "data, " + wanted) found++;
            finishOne();
          })
          ->runUntilDone();
    }
  };
  std::latch otherHasEnded(1);
  process.platform<Threads>().start(
      "other", [&] { exchange("theirs", "mine"); }, [&] { otherHasEnded.count_down(); });
  {
    ThreadLoop loop(process, "main");
    Universe::Entered entered(loop.universe());
    exchange("mine", "theirs");
    loop.run();
    EXPECT_TRUE(loop.universe().end().empty()) << "objects are still alive";
  }
  otherHasEnded.wait();
  threads = nullptr;  // waits for the workers
  EXPECT_EQ(found, 2 * kPhotos);
}

}  // namespace
}  // namespace talvo
