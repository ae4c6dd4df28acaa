// Measures requests from one thread to another, with their responses.

#include <algorithm>
#include <array>
#include <cstdio>
#include <functional>
#include <thread>

#include "core/ModuleRegistry.h"
#include "platform/linux/LinuxThreads.h"
#include "runtime/workers/HxRequestTestHandler.h"
#include "runtime/workers/HxWorkerThread.h"

using namespace talvo;

namespace {

/// Measures messages alone, which another thread posts to the mailbox of a universe.
void measureMailbox(const Clock& clock, Universe& universe) {
  constexpr int kMessages = 1000000;
  // A plain int is enough, because the loop below counts on the handler running within round(), on
  // this thread.
  int received = 0;
  universe.addMessageHandler(Message::Kind::notification, [&](Message&) { received++; });
  double start = clock.monotonic();
  // The thread captures the mailbox itself and doesn't touch the universe, which belongs to this
  // thread.
  std::thread sender([mailbox = universe.mailbox()] {
    for (int i = 0; i < kMessages; i++)
      mailbox->post(Message(Message::Kind::notification, PlainValues::named("number")));
  });
  while (received < kMessages) universe.round();
  // A std::thread must be joined before it is destroyed, or the program terminates.
  sender.join();
  std::printf("mailbox: %.2f us a message\n", (clock.monotonic() - start) / kMessages * 1e6);
}

}  // namespace

int main() {
  SystemClock clock;
  Process process({.clock = clock, .print = nullptr});
  HxRequestTestHandler::addTo(process.modules());
  LinuxThreads threads(process);
  {
    ThreadLoop loop(process, "main");
    Universe& universe = loop.universe();
    Universe::Entered entered(universe);
    measureMailbox(clock, universe);
    auto worker = make<HxWorkerThread>("HxRequestTestHandler");

    // Keeps up to `atATime` requests open, since each answer sends the next one until `requests`
    // have been sent. With (20000, 1) a request leaves only after the previous answer; with
    // (kBulk, kBulk) the loop sends all 300,000 itself. `atATime` must not exceed `requests`, or
    // the wait would end while answers that refer to these locals are still due.
    auto measure = [&](int requests, int atATime) {
      int sent = 0;
      int answered = 0;
      // A std::function, because the lambda has to call itself by name.
      std::function<void()> send = [&] {
        sent++;
        worker->requestP("echo", {sent})
            ->whenResolvedDo([&] {
              answered++;
              if (sent < requests) send();
            })
            ->runUntilDone();
      };
      double start = clock.monotonic();
      for (int i = 0; i < atATime; i++) send();
      while (answered < requests) universe.round();
      return (clock.monotonic() - start) / requests * 1e6;
    };
    // The result is dropped, so that the extra cost of the first requests stays out of the next
    // figure.
    measure(1000, 1);
    std::printf("round trip: %.2f us a request\n", measure(20000, 1));

    constexpr int kBulk = 300000;
    std::printf("in bulk, while memory grows: %.2f us a request\n", measure(kBulk, kBulk));
    std::array<double, 7> times;
    for (double& time : times) time = measure(kBulk, kBulk);
    std::ranges::sort(times);
    // After the sort, times[3] is the median of the seven, and the ends are the fastest and the
    // slowest.
    std::printf("in bulk: %.2f us a request (%.2f to %.2f)\n", times[3], times.front(),
                times.back());
  }
}
