/*
 * Exercises the event loop and the thread list with real threads and the real clock. The fixture
 * runs one universe on the test's own thread and starts counter threads, which send their answers
 * to that universe's mailbox. A test posts requests, then runs the loop until a handler requests
 * the end. Other tests check pulses and what the destructor of LinuxThreads does with threads that
 * end or hang.
 */
#include "platform/linux/LinuxThreads.h"

#include <gmock/gmock.h>

#include <future>
#include <iostream>

namespace talvo {
namespace {

/// Uses real threads, so these tests are also run with ThreadSanitizer.
struct RealThreads : testing::Test {
  /// Starts a thread that answers each request with its number plus one, until it receives "end".
  std::shared_ptr<Mailbox> startCounter(std::string name) {
    // The new thread may use this local promise by reference, because the function doesn't return
    // before the mailbox has arrived.
    std::promise<std::shared_ptr<Mailbox>> mailbox;
    threads.start(
        std::move(name),
        [&mailbox] {
          Universe& universe = Universe::current();
          universe.addMessageHandler(Message::Kind::notification,
                                     [&universe](Message&) { universe.requestEnd(); });
          universe.addMessageHandler(Message::Kind::request, [](Message& request) {
            Message answer(Message::Kind::response,
                           PlainValues(Value(request.values.values()[0].number() + 1)));
            answer.status = Message::Status::done;
            answer.request = request.request;
            request.request->client->post(std::move(answer));
          });
          // Comes after the handlers are added, so that no message can arrive before them.
          mailbox.set_value(universe.mailbox());
        },
        [this] { ended++; });
    return mailbox.get_future().get();
  }
  Message request(uint64_t number) {
    Message message(Message::Kind::request, PlainValues(Value(number)));
    // The request carries the test's own mailbox, to which the counter posts its answer.
    message.request = std::make_shared<Request>(universe.mailbox());
    return message;
  }

  // Members are destroyed in reverse order. `threads` must stay last, so that its destructor joins
  // the threads while the process, the clock and `ended` still exist.
  SystemClock clock;
  Process process{{.clock = clock, .print = nullptr}};
  std::atomic<int> ended = 0;
  ThreadLoop loop{process, "main"};
  Universe& universe = loop.universe();
  Universe::Entered entered{universe};
  LinuxThreads threads{process};
};

TEST_F(RealThreads, AnswerOneAnotherInOrder) {
  constexpr uint64_t kRequests = 20000;
  std::vector<std::shared_ptr<Mailbox>> counters = {startCounter("one"), startCounter("two")};
  std::vector<uint64_t> next(counters.size(), 0);
  uint64_t answers = 0;
  universe.addMessageHandler(Message::Kind::response, [&](Message& answer) {
    auto number = static_cast<uint64_t>(answer.values.values()[0].number()) - 1;
    // Numbers are dealt out in turn: number 7 goes to counter 1 as its request 3. So each
    // counter's answers must arrive with 0, 1, 2 and so on.
    EXPECT_EQ(number / counters.size(), next[number % counters.size()]++);
    if (++answers == kRequests) universe.requestEnd();
  });
  for (uint64_t number = 0; number < kRequests; number++)
    EXPECT_TRUE(counters[number % counters.size()]->post(request(number)));
  loop.run();
  EXPECT_EQ(answers, kRequests);
  for (auto& counter : counters) counter->post(Message());
}

TEST_F(RealThreads, EveryRequestToAnEndingThreadIsAnswered) {
  // The thread ends after some of these requests. The others find its mailbox closed.
  constexpr uint64_t kRequests = 2000;
  uint64_t done = 0, orphaned = 0;
  universe.addMessageHandler(Message::Kind::response, [&](Message& answer) {
    (answer.status == Message::Status::done ? done : orphaned)++;
    // The loop ends only when each request has been answered, so a lost one would make the test
    // hang.
    if (done + orphaned == kRequests) universe.requestEnd();
  });
  std::shared_ptr<Mailbox> counter = startCounter("counter");
  for (uint64_t number = 0; number < kRequests; number++) {
    if (number == 500) counter->post(Message());
    counter->post(request(number));
  }
  loop.run();
  // Requests 0 to 499 were posted before the message that ends the thread, so they must be done.
  EXPECT_GE(done, 500u);
  EXPECT_EQ(done + orphaned, kRequests);
}

TEST_F(RealThreads, WakeForAPulseAndEndWithoutWaitingForMore) {
  double due = clock.monotonic() + 0.02;
  double woken = 0;
  universe.setPulseHandler([&] {
    woken = clock.monotonic();
    universe.requestEnd();
  });
  universe.setPulseAt(due);
  loop.run();
  EXPECT_GE(woken, due);
}

TEST_F(RealThreads, WaitsForAllWhenItGoes) {
  {
    Process other({.clock = clock, .print = nullptr});
    LinuxThreads others(other);
    for (int i = 0; i < 8; i++)
      others.start(
          "short", [] { Universe::current().requestEnd(); }, [this] { ended++; });
  }
  EXPECT_EQ(ended, 8);
}

TEST(LinuxThreadsDeathTest, ExitWithoutOneThatHangs) {
  // This style runs the test program anew for the child process, instead of continuing in a fork
  // of a process that may have threads.
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  auto end = [] {
    SystemClock clock;
    Process process({.clock = clock, .print = [](auto line) { std::cerr << line; }});
    LinuxThreads threads(process, 0.2);
    threads.start(
        "importer", [] { std::this_thread::sleep_for(std::chrono::hours(1)); }, nullptr);
  };
  // Leaving `end` destroys `threads`, which waits 0.2 seconds, prints the name of the sleeping
  // thread and exits with EXIT_FAILURE.
  EXPECT_EXIT(end(), testing::ExitedWithCode(1), "The thread importer hangs");
}

}  // namespace
}  // namespace talvo
