/*
 * Runs an index over a few photos in simulated time, and compares the whole series of answers that
 * a query gives, not just the last one. Live queries are started first, then photos are changed by
 * write, which lets a second pass so that the answers can arrive, and then the recorded list is
 * checked. Queries that are answered once go through ask, which returns rows or an error as text.
 * The same tests run with both kinds of document store.
 */
#include "indexstore/HxIndexStore.h"

#include "core/ModuleRegistry.h"
#include "indexstore/IndexFixture.h"
#include "runtime/diagnostics/HxDiagnosticLogImp.h"
#include "testing/ErrorOf.h"
#include "util/LkBucketBrigade.h"

namespace talvo {
namespace {

using testing::ElementsAre;

// The base constructor has registered "PhotoIndex" by the time open looks for it, and the
// documents are new ones in memory, so no test sees the photos of another.
struct HxIndexStoreTest : IndexFixture {
  HxIndexStoreTest() { open(); }
};
INDEX_TESTS(HxIndexStoreTest);

// The ratio is height / width, so 160 x 100 gives 1.6 and comes before 150 x 100 with 1.5.
constexpr const char* kWidestFirst =
    "SELECT docId, aspectRatio FROM aspectRatio ORDER BY aspectRatio DESC";

TEST_P(HxIndexStoreTest, FollowsWhatIsWritten) {
  auto& seen = follow(index->queryB(kWidestFirst));
  world.runFor(1);
  write("a", "{height = 150, width = 100}");
  write("b", "{height = 130, width = 100}");
  // The ratio of a stays 1.5, so this write adds no entry to the list. Deleting the height of b in
  // the next one removes its row, since the map needs both numbers.
  write("a", "{foo = \"bar\"}");
  write("b", "{height = {_delete = true}}");
  write("b", "{height = 160}");
  EXPECT_THAT(seen, ElementsAre("unknown", "", "a 1.5", "a 1.5, b 1.3", "a 1.5", "b 1.6, a 1.5"));

  auto& keywords = follow(index->queryB("SELECT docId, keyword FROM keywords ORDER BY keyword"));
  world.runFor(1);
  write("a", "{keywords = {dog = true, cat = true}}");
  // _replace drops the earlier keywords instead of merging with them, so cat goes. The map skips
  // the marker itself, or it would be indexed as a keyword.
  write("a", "{keywords = {_replace = true, dog = true, bat = true}}");
  EXPECT_THAT(keywords, ElementsAre("unknown", "", "a cat, a dog", "a bat, a dog"));
}

TEST_P(HxIndexStoreTest, AnswersOnceWithAllThatWasWrittenBefore) {
  // send doesn't wait, so the question below is asked while these writes may still be under way.
  // It must count them all the same: 71 * 1.5 = 106.5.
  for (int i = 0; i < 71; i++) send("p" + std::to_string(i), "{height = 150, width = 100}");
  EXPECT_EQ(ask("SELECT count(*), sum( aspectRatio ) FROM aspectRatio"), "71 106.5");
  // Ids are the names in hex, filled up with zeros, and compare as text. So p70 (703730...) comes
  // before p8 (703800...), and p9 is the only one after it.
  EXPECT_EQ(
      ask("SELECT docId FROM aspectRatio WHERE docId > ? AND aspectRatio > ?", {idOf("p8"), 1}),
      "p9");
  EXPECT_EQ(ask("SELECT ?1 IS NULL, ?2 FROM aspectRatio LIMIT 1", {Value(), 7}), "1 7");
  EXPECT_EQ(ask("SELECT 1 FROM noSuchTable"),
            "HxIndexStoreQueryServer:queryP: did not find any relevant tables in query SELECT 1 "
            "FROM noSuchTable");
  EXPECT_EQ(ask("SELECT height FROM aspectRatio"),
            "no such column: height, in: SELECT height "
            "FROM aspectRatio");
}

TEST_P(HxIndexStoreTest, FollowsItsInputs) {
  write("a", "{height = 150, width = 100}");
  write("b", "{height = 130, width = 100}");
  // While an input is unknown, the answer is too. Once it is 1.3, an empty answer precedes the
  // rows, although both photos were written before.
  Variable<Value> least(HxUnknown::value());
  Behavior photos = index->queryB(
      "SELECT docId FROM aspectRatio WHERE aspectRatio >= ? ORDER BY aspectRatio", {least});
  std::vector<std::string> seen;
  photos->onDataB([&](Value rows) {
    seen.push_back(shown(rows));
    if (Parameter<Rows>::fits(rows))
      seen.back() += " from " + Parameter<Rows>::read(rows).notes().arguments[0].toText();
  });
  world.runFor(1);
  least->set(1.3);
  world.runFor(1);
  least->set(1.5);
  world.runFor(1);
  // With 1.15, c is below the limit of 1.5 and causes no answer. It appears when the limit falls
  // to 1.
  write("c", "{height = 115, width = 100}");
  least->set(1);
  world.runFor(1);
  EXPECT_THAT(seen,
              ElementsAre("unknown", " from 1.3", "b, a from 1.3", "a from 1.5", "c, b, a from 1"));

  Variable<std::string> sql("SELECT docId FROM aspectRatio ORDER BY docId");
  auto& ids = follow(index->queryB(sql));
  world.runFor(1);
  sql->set("SELECT docId FROM aspectRatio ORDER BY docId DESC");
  world.runFor(1);
  // The list records data, so the error leaves it at three entries.
  sql->setError("No such view");
  EXPECT_THAT(ids, ElementsAre("unknown", "a, b, c", "c, b, a"));
}

TEST_P(HxIndexStoreTest, LooksForGivenDocuments) {
  constexpr const char* kSql = "SELECT docId FROM aspectRatio JOIN TEMP_ids USING( docId )";
  for (auto id : {"a", "b", "c"}) write(id, "{height = 150, width = 100}");
  Table some = Table::list({idOf("b"), idOf("c"), idOf("d")});
  auto& seen = follow(index->queryB(kSql, {}, {.tempIds = some}));
  world.runFor(1);
  // This query needs other contents in TEMP_ids than the live one. IndexDatabase::query loads the
  // ids again when they differ from the last ones, so the live query still finds b, c and d
  // afterwards.
  Promise others = index->queryP(kSql, {}, Table::list({idOf("a")}));
  outcomeOf(others);
  EXPECT_EQ(shown(others->outcome()[0]), "a");
  write("d", "{height = 150, width = 100}");
  EXPECT_THAT(seen, ElementsAre("unknown", "", "b, c", "b, c, d"));
}

TEST_P(HxIndexStoreTest, GivesWhatAnEncoderMakesOfTheRows) {
  device.process().modules().add("PhotoGrid", [](Module& module) {
    module.functions.emplace("sum", Function([](const Rows& rows) {
                               double sum = 0;
                               for (auto [ratio] : rows.as<double>()) sum += ratio;
                               return sum;
                             }));
  });
  constexpr const char* kSql = "SELECT aspectRatio FROM aspectRatio";
  Behavior sum = index->encodedB("PhotoGrid.sum", kSql);
  std::vector<Value> seen;
  sum->onDataB([&](const Value& value) { seen.push_back(value); });
  for (auto id : {"a", "b"}) write(id, "{height = 150, width = 100}");
  // The encoder also runs on the empty answer, which gives the 0.
  EXPECT_THAT(seen, ElementsAre(HxUnknown::value(), 0, 1.5, 3));
  auto once = [&](const char* encoder) { return outcomeOf(index->encodedP(encoder, kSql)); };
  EXPECT_EQ(once("PhotoGrid.sum"), "data, 3");
  EXPECT_EQ(once("PhotoGrid"), "error, malformed encoder : no namespace");
  EXPECT_EQ(once("PhotoGrid.mean"), "error, No such field in namespace");
}

TEST_P(HxIndexStoreTest, StartsWithWhatIsKnown) {
  write("a", "{height = 150, width = 100}");
  // Makes the index take in the photo first, so that no empty answer comes before "a 1.5" below.
  ask("SELECT 1 FROM aspectRatio");
  auto again = [&](const LiveOptions& options) {
    auto& seen = follow(index->queryB(kWidestFirst, {}, options));
    world.runFor(1);
    // Lets go of the query, so the next one can't share it and must start from the cache. The list
    // stays valid, because the fixture keeps it apart from followed.
    followed.clear();
    return seen;
  };
  EXPECT_THAT(again({.cacheKey = "grid"}), ElementsAre("unknown", "a 1.5"));
  EXPECT_THAT(again({.cacheKey = "grid"}), ElementsAre("a 1.5"));
  EXPECT_THAT(again({.cacheKey = "list"}), ElementsAre("unknown", "a 1.5"));
  LkBucketBrigade::purgeAllBrigades();
  world.runFor(5);
  EXPECT_THAT(again({.cacheKey = "grid"}), ElementsAre("unknown", "a 1.5"));
}

TEST_P(HxIndexStoreTest, KeepsQuietAboutWhatIsOnlyNiceToHave) {
  auto& seen = follow(index->queryB("SELECT docId, thumbnailMD5 FROM aspectRatio"));
  write("a", "{height = 150, width = 100, md5 = \"old\"}");
  // A change to a niceToHave field alone brings no new answer to a live query, but the new value
  // is stored, as the later question shows.
  write("a", "{md5 = \"new\"}");
  EXPECT_THAT(seen, ElementsAre("unknown", "", "a old"));
  EXPECT_EQ(ask("SELECT thumbnailMD5 FROM aspectRatio"), "new");
}

TEST_P(HxIndexStoreTest, TellsWhetherAnAnswerIsOutOfDate) {
  Behavior photos =
      index->queryB("SELECT count(*) FROM aspectRatio", {}, {.outOfDateNotice = true});
  std::vector<std::string> seen;
  photos->onDataB([&](const Rows& rows) {
    seen.push_back(shown(rows) + (rows.notes().isOutOfDate ? " (old)" : ""));
  });
  world.runFor(1);
  write("a", "{height = 150, width = 100}");
  // The first entry has no row at all, while "0 (old)" has one row with the count 0. A count is
  // repeated when just its mark changes.
  EXPECT_THAT(seen, ElementsAre(" (old)", "0 (old)", "0", "0 (old)", "0", "1"));
}

TEST_P(HxIndexStoreTest, AnswersNoMoreOftenThanItWasAskedTo) {
  Behavior photos = index->queryB("SELECT count(*) FROM aspectRatio", {}, {.calm = 2});
  std::vector<double> times;
  photos->onDataB([&](const Rows&) { times.push_back(world.now()); });
  // The writes take 5 seconds, far more often than one answer in 2 seconds allows. The last answer
  // must still include all 50.
  for (int i = 0; i < 50; i++) {
    send("p" + std::to_string(i), "{height = 150, width = 100}");
    world.runFor(0.1);
  }
  world.runFor(3);
  EXPECT_EQ(shown(photos->valueNow()), "50");
  ASSERT_THAT(times, testing::SizeIs(4));
  for (size_t i = 1; i < times.size(); i++) EXPECT_GE(times[i] - times[i - 1], 1.9);
}

TEST_P(HxIndexStoreTest, DescribesItsQueriesInTheDiagnosticLog) {
  HxDiagnosticLogImp::addTo(device.process().modules());
  Variable<double> least(1.3);
  followed.push_back(index->queryB("SELECT docId FROM aspectRatio WHERE aspectRatio > ?", {least}));
  world.runFor(1);
  // The new argument replaces the request for 1.3 with a second one, hence two created but one
  // active in the report.
  least->set(1.5);
  write("a", "{height = 150, width = 100}");
  Promise page = HxDiagnosticLog::generateHtmlReportP("Talvo").page;
  page->runUntilDone();
  world.runFor(20);
  for (auto line :
       {"args: <ul><li>1: 1.5<", "nQueryRequestsActive: 1<", "nQueryRequestsCreated: 2<",
        "sql: SELECT docId FROM aspectRatio WHERE aspectRatio &gt; ?<",
        "DescribesItsQueriesInTheDiagnosticLog", "tableName: aspectRatio<"})
    EXPECT_THAT(page->outcome().toText(), testing::HasSubstr(line));
}

TEST_P(HxIndexStoreTest, EndsItsQueriesWhenItCloses) {
  Behavior photos = index->queryB(kWidestFirst);
  Behavior size = index->sizeOfIndexQueueB();
  EXPECT_EQ(size->valueNow(), 0);
  // Closing ends the behaviors already handed out, whereas new queries throw at the call itself
  // instead of returning a failed answer.
  index->close();
  EXPECT_TRUE(photos->isDone());
  EXPECT_TRUE(size->isDone());
  EXPECT_EQ(errorOf([&] { index->queryB(kWidestFirst); }),
            "queryB running after index store closed");
  EXPECT_THROW((void)index->queryP(kWidestFirst), Error);
}

}  // namespace
}  // namespace talvo
