// Tests workers with real threads.

#include <gtest/gtest.h>

#include <latch>

#include "core/ModuleRegistry.h"
#include "platform/linux/LinuxThreads.h"
#include "runtime/workers/HxRequestDispatcher.h"
#include "runtime/workers/HxRequestTestHandler.h"
#include "runtime/workers/HxWorkerThread.h"

namespace talvo {
namespace {

TEST(HxWorkerThreadThreads, TwoClientsShareAWorker) {
  SystemClock clock;
  Process process({.clock = clock, .print = nullptr, .debug = true});
  HxRequestTestHandler::addTo(process.modules());
  process.modules().add("Worker", [](Module&) {
    ModuleRegistry::load("HxRequestTestHandler");
    // The worker keeps a handle to itself, but ends anyway.
    HxRequestDispatcher::onMessage("self", [self = make<HxWorkerThread>("Worker")] {});
  });

  constexpr int kRequests = 300;
  std::atomic<int> answered = 0;
  auto threads = std::make_unique<LinuxThreads>(process);
  auto ask = [&] {
    auto worker = make<HxWorkerThread>("Worker");
    auto left = std::make_shared<int>(kRequests);
    for (int i = 0; i < kRequests; i++)
      worker->requestP("echo", {i, "a text that needs memory of its own", Table{{"i", i}}})
          ->whenResolvedDo([i, left, &answered](std::string_view status, int count, int number) {
            if (status == "data" && count == 3 && number == i) answered++;
            if (--*left == 0) Universe::current().requestEnd();
          })
          ->runUntilDone();
  };
  std::latch otherHasEnded(1);
  process.platform<Threads>().start("other client", ask, [&] { otherHasEnded.count_down(); });
  {
    ThreadLoop loop(process, "main");
    Universe::Entered entered(loop.universe());
    ask();
    loop.run();
    EXPECT_TRUE(loop.universe().end().empty()) << "objects are still alive";
  }
  otherHasEnded.wait();
  threads = nullptr;  // waits for the worker
  EXPECT_EQ(answered, 2 * kRequests);
}

}  // namespace
}  // namespace talvo
