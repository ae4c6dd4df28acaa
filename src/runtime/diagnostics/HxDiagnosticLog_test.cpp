#include "runtime/diagnostics/HxDiagnosticLog.h"

#include "core/ModuleRegistry.h"
#include "reactive/HxTimer_promises.h"
#include "reactive/LkReactiveTimer.h"
#include "runtime/diagnostics/HxDiagnosticLogImp.h"
#include "runtime/diagnostics/HxDiagnosticLogPage.h"
#include "runtime/diagnostics/HxDiagnosticLogRingBuffer.h"
#include "runtime/workers/HxRequestDispatcher.h"
#include "testing/Simulated.h"

namespace talvo {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

class HxDiagnosticLogTest : public sim::Simulated {
 protected:
  HxDiagnosticLogTest() { HxDiagnosticLogImp::addTo(device.process().modules()); }
};

TEST_F(HxDiagnosticLogTest, GathersSectionsOfAllThreadsIntoAPage) {
  HxDiagnosticLog::answerRequests();
  HxDiagnosticLog::addLogSectionFunc([] {
    return LogSection{"<Uploads> \"now\"", "b\"x", 100,
                      Table{{10, "<script>"}, {"alpha", Table()}, {true, "left out"}}};
  });
  HxDiagnosticLog::addLogSectionFunc([] {
    return LogSection{"First", "a", -5, "<pre>as it is</pre>"};
  });
  auto [page, progress] = HxDiagnosticLog::generateHtmlReportP("Talvo");
  std::vector<double> steps;
  Behavior watched = progress->onDataB([&](double step) { steps.push_back(step); });
  page->runUntilDone();
  world.runFor(14);
  EXPECT_FALSE(page->isResolved());
  EXPECT_GT(steps.size(), 20);
  HxDiagnosticLog::requestThreadStats();  // as a large import does every few seconds
  world.runFor(2);
  ASSERT_TRUE(page->isResolved());
  EXPECT_EQ(steps.back(), 1);
  EXPECT_TRUE(progress->isDone());

  std::string html(page->outcome()[0].text());
  EXPECT_THAT(html, HasSubstr("<h1>Talvo Diagnostic Log</h1>"));
  EXPECT_THAT(html, HasSubstr("<pre>as it is</pre>"));
  EXPECT_THAT(html, HasSubstr("<li>10: &lt;script&gt;</li>\n<li>alpha: <i>(empty table)</i></li>\n"
                              "<li><i>(ignored non-scalar keys)</i></li>"));
  EXPECT_THAT(html, HasSubstr("<a href=\"#100-b&quot;x\">&lt;Uploads&gt; \"now\"</a>"));
  const size_t main = html.find("<b>main</b>: GC size = ");
  EXPECT_NE(main, std::string::npos);
  EXPECT_EQ(html.find("<b>main</b>", main + 1), std::string::npos) << "each thread is listed once";
  size_t platform = html.find("<h2>Platform Description");
  size_t first = html.find("<h2>First");
  size_t uploads = html.find("<h2>&lt;Uploads");
  size_t threads = html.find("<h2>Messaging Processors");
  EXPECT_TRUE(platform < first && first < uploads && uploads < threads);
  EXPECT_NE(threads, std::string::npos);
  EXPECT_TRUE(page->outcome()[1].isAbsent())
      << "no automation data unless a preference asks for it";
}

TEST_F(HxDiagnosticLogTest, TakesHtmlFromSectionsButNotFromTheDocumentsInThem) {
  using HxDiagnosticLogPage::renderBody;
  const Table html = HxDiagnosticLog::buildPreformattedHtmlEntry("<b>here</b>");
  EXPECT_THAT(renderBody({{"entry", html}}), HasSubstr("<b>here</b>"));
  EXPECT_THAT(renderBody({{"catalog", Table{{"payload", html}}}}), Not(HasSubstr("<b>")));
}

TEST_F(HxDiagnosticLogTest, WaitsForValuesThatAreStillToCome) {
  Table shared{{"x", 1}};
  Promise body = HxDiagnosticLog::processLogSectionP(
      {"testing", "id", 100,
       Table{{"behavior", LkReactiveTimer::falseThenTrueB(LkReactiveTimer::LATER)},
             {"absent", LkReactive::constantB(Value())},
             {"promise", HxTimer::afterDelayP(1)->mapDataP([] { return "foo"; })},
             {"late", HxTimer::afterDelayP(20)},
             {"event", LkReactive::sourceE()},
             {"number", 42},
             {"shared", shared},
             {"shared again", shared}}});
  body->runUntilDone();
  world.runFor(7.9);
  EXPECT_FALSE(body->isResolved());
  world.runFor(0.3);
  ASSERT_TRUE(body->isResolved());
  Table table = body->outcome()[0].table();
  EXPECT_EQ(table["behavior"], Value(true));
  EXPECT_EQ(table["absent"], Value("(nil)"));
  EXPECT_EQ(table["promise"], Value("foo"));
  EXPECT_EQ(table["late"], Value("(promise did not resolve in time)"));
  EXPECT_EQ(table["event"], Value("(event nodes not permitted in diagnostic log)"));
  EXPECT_EQ(table["number"], Value(42));
  EXPECT_EQ(table["shared"].table()["x"], Value(1));
  EXPECT_TRUE(table["shared again"].table().empty());
}

struct Provider final : Closeable {
  std::string_view className() const noexcept override { return "Provider"; }
};

TEST_F(HxDiagnosticLogTest, AsksAProviderAsLongAsItIsThereAndOpen) {
  std::vector<std::string> asked;
  auto add = [&](const char* name) {
    auto provider = make<Provider>();
    HxDiagnosticLog::addLogProvider(provider.get(), [&asked, name] {
      asked.emplace_back(name);
      return std::nullopt;
    });
    return provider;
  };
  Ref<Provider> open = add("open"), closed = add("closed"), dropped = add("dropped");
  HxDiagnosticLog::sendDiagnosticLogRequest();
  world.runUntilQuiet();
  EXPECT_THAT(std::exchange(asked, {}), ElementsAre("open", "closed", "dropped"));
  closed->close();
  dropped = nullptr;  // without closing it
  HxDiagnosticLog::sendDiagnosticLogRequest();
  world.runUntilQuiet();
  EXPECT_THAT(asked, ElementsAre("open"));
}

TEST_F(HxDiagnosticLogTest, PassesRequestsOnToUtilities) {
  device.process().modules().add("Metrics", [](Module&) {
    HxRequestDispatcher::onMessage("isSlow", [](double seconds) { return seconds > 3; });
  });
  auto isSlow = [this] { return outcomeOf(HxDiagnosticLog::makeEnhancedRequestP("isSlow", {5})); };
  EXPECT_EQ(isSlow(), "data, false") << "nobody knows yet";
  EXPECT_EQ(outcomeOf(HxDiagnosticLog::registerDiagnosticUtilityP("Metrics")), "data, true");
  EXPECT_EQ(isSlow(), "data, true");
}

TEST_F(HxDiagnosticLogTest, ARingBufferKeepsTheLatestRows) {
  HxDiagnosticLogRingBuffer buffer({.size = 8, .titles = {"foo", "bar"}});
  for (int i = 1; i <= 5; i++) buffer.add({i, 2 * i + 100});
  for (int i = 6; i <= 10; i++) buffer.addDeferred([i] { return Values{i, 2 * i + 100}; });
  Values entries = buffer.visualize("boxAndWhisker");
  Table foo = entries[0].table()["< box-and-whisker >"].table();
  EXPECT_EQ(foo.length(), 8);
  EXPECT_EQ(foo[1], Value(3));
  EXPECT_EQ(foo[8], Value(10));
  EXPECT_EQ(entries[1].table()["title"], Value("bar"));
  EXPECT_THROW(buffer.visualize("pie"), Error);

  HxDiagnosticLogRingBuffer totals({
      .titles = {"changes"},
      .accumulate = true,
      .mapFn = [](Args changes) { return Values{changes[0].table().length()}; },
  });
  for (const Table& changes : {Table::list({1}), Table::list({1, 2}), Table::list({1, 2, 3})})
    totals.add({changes});
  EXPECT_EQ(totals.visualize("sparkline")[0].table()["< sparkline >"].table()[3], Value(6));

  HxDiagnosticLogRingBuffer growing({.size = 20, .titles = {"reads"}});
  growing.addDeferred([&] {
    for (int i = 1; i <= 30; i++) growing.add({i});
    return Values{7};
  });
  auto reads = [&] { return growing.visualize("sparkline")[0].table()["< sparkline >"].table(); };
  EXPECT_EQ(reads()[1], Value(7));
  EXPECT_EQ(reads()[1], Value(11));
}

TEST_F(HxDiagnosticLogTest, TellsHowLongTheAppHasRun) {
  using HxDiagnosticLogPage::uptimeText;
  EXPECT_EQ(uptimeText(5.9), "05 seconds");
  EXPECT_EQ(uptimeText(75), "75 seconds (1 minutes, 15 seconds)");
  EXPECT_EQ(uptimeText(120), "120 seconds (2 minutes, 00 seconds)");
  EXPECT_EQ(uptimeText(3605), "3605 seconds (1 hours, 0 minutes, 5 seconds)");
}

}  // namespace
}  // namespace talvo
