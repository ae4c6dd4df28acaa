#include "runtime/workers/Ask.h"

#include "core/LkLogging.h"
#include "core/ModuleRegistry.h"
#include "runtime/workers/HxRequestDispatcher.h"
#include "runtime/workers/HxWorkerThread.h"
#include "testing/Simulated.h"

namespace talvo {
namespace {

using Text = std::string_view;

constexpr Ask<Table(Text id, std::optional<Text> slot)> docValue{"docValue"};
constexpr Ask<void()> commit{"commit"};
constexpr Ask<Behavior<int>(Text id)> countB{"countB"};
constexpr Ask<Event()> changes{"changes"};
constexpr Ask<Text(Text token)> setToken{"setToken", kSecret};

// Requests and handlers of the wrong types don't compile.

template <class A, class... T>
concept CanAsk = requires(const A& ask, T... values) {
  ask(values...);
};
static_assert(CanAsk<decltype(docValue), Text, Text>);
static_assert(CanAsk<decltype(docValue), const char*, std::nullopt_t>);
static_assert(!CanAsk<decltype(docValue), Text>, "an argument too few");
static_assert(!CanAsk<decltype(docValue), Text, Text, Text>, "one too many");
static_assert(!CanAsk<decltype(docValue), int, Text>, "one of another type");

template <class A, class F>
concept CanAnswer = requires(const A& ask, F handler) {
  HxRequestDispatcher::onMessage(ask, handler);
};
template <class A, class F>
constexpr bool canAnswer(const A&, F) {
  return CanAnswer<A, F>;
}
static_assert(canAnswer(docValue, [](Text, std::optional<Text>) { return Table(); }));
static_assert(canAnswer(docValue, [](Text) { return Outcome::error("no such document"); }));
static_assert(canAnswer(docValue, [](Text) { return Promise<Table>(); }));
static_assert(!canAnswer(docValue, [](Text, Text) { return Table(); }), "the slot may be absent");
static_assert(!canAnswer(docValue, [](Text, std::optional<Text>, int) { return Table(); }));
static_assert(!canAnswer(docValue, [](Text) { return 7; }), "another answer");
static_assert(!canAnswer(docValue, [](Text) {}), "none");
static_assert(canAnswer(commit, [] {}));
static_assert(!canAnswer(commit, [](Text) {}), "nobody gives the text");
static_assert(canAnswer(countB, [](Text) { return Behavior<int>(); }));
static_assert(!canAnswer(countB, [](Text) { return Behavior<Table>(); }));
static_assert(!canAnswer(countB, [](Text) { return 7; }), "only one");
static_assert(canAnswer(changes, [] { return Event(); }));

template <class R>
concept CanRequestOneAnswer = requires(HxWorkerThread& worker, Asked<R> message) {
  worker.requestP(message);
};
static_assert(CanRequestOneAnswer<Table> && !CanRequestOneAnswer<Behavior<int>>);

struct AskTest : sim::Simulated {
  AskTest() {
    device.process().modules().add("Worker", [](Module&) {
      LkLogging::log("HxRequestDispatcher").setLevel(Log::Level::DEBUG);
      HxRequestDispatcher::onMessage(setToken,
                                     [](Text token) { return "stored " + std::string(token); });
      HxRequestDispatcher::onMessage(docValue, [](Text id) { return Table{{"id", id}}; });
    });
  }
};

TEST_F(AskTest, SecretsReachNoLog) {
  LkLogging::log("HxWorkerThread :: requestE").setLevel(Log::Level::DEBUG);
  auto worker = make<HxWorkerThread>("Worker");
  EXPECT_EQ(outcomeOf(worker->requestP(setToken("abc123"))), "data, stored abc123");
  Event answers = worker->requestE(MessageName::secret("setToken"), {"abc123"});
  outcomeOf(worker->requestP(docValue("anAlbum", {})));
  std::string log = testing::PrintToString(device.printed());
  EXPECT_THAT(log, testing::HasSubstr("anAlbum"));
  EXPECT_THAT(log, testing::Not(testing::HasSubstr("abc123")));
}

}  // namespace
}  // namespace talvo
