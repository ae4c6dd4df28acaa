#include "docstore/slots/HxDocStoreImp.h"

#include <algorithm>
#include <cmath>

#include "testing/Documents.h"
#include "testing/ErrorOf.h"
#include "testing/KilledProcess.h"
#include "testing/Simulated.h"

namespace talvo {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

/// Returns a document as one line of text: its number and its fields.
std::string shown(const Table& document) {
  if (document["_empty"].isTrue()) return document.count() == 3 ? "empty" : "not quite empty";
  std::string text = document["_changeCounter"].toText() + ":";
  for (auto [key, value] : document) {
    if (key == "_id" || key == "_slot" || key == "_hash" || key == "_changeCounter") continue;
    text += " " + key.toText() + "=" + onOneLine(value);
  }
  return text;
}

struct HxDocStoreImpTest : sim::Simulated {
  std::string path = device.disk().root() + "/catalog/database";
  Ref<HxDocStoreImp> store = make<HxDocStoreImp>(":memory:1");
  void TearDown() override {
    store = nullptr;
    sim::Simulated::TearDown();
  }

  std::string at(const std::string& id, const char* slot = "main") {
    return shown(store->docValue(id, slot));
  }
  /// Returns the result of a query that counts rows in the store's file.
  int64_t count(const std::string& sql) {
    store->close();
    HxSQLiteDatabase database(path);
    auto statement = database.prepare("SELECT count( * ) FROM " + sql);
    statement.step();
    int64_t result = statement.integer(0);
    statement.finalize();
    database.close();
    store = make<HxDocStoreImp>(path);
    return result;
  }
  /// Records the values of a behaviour, from the current one on.
  struct Watcher {
    explicit Watcher(AnyBehavior behavior) : behavior(std::move(behavior)) {
      sink = this->behavior->onDataB([this](Value value) {
        seen.push_back(value.isTable() ? shown(value.table()) : value.toText());
      });
    }
    AnyBehavior behavior;
    AnyBehavior sink;
    std::vector<std::string> seen;
  };
};

TEST_F(HxDocStoreImpTest, KeepsTheLatestValueOfEachSlot) {
  EXPECT_EQ(store->docChangeCounter(), 0);
  EXPECT_EQ(at("a"), "empty");
  std::string hash = store->setDocValue(doc("a", {{"test", 42}}));
  EXPECT_EQ(hash, "126bab09153c738835bc099033fcb53a3876cd18");
  EXPECT_EQ(store->docValue("a")["_hash"], hash);
  EXPECT_EQ(store->setDocValue(doc("a", {{"test", 42}})), hash);
  EXPECT_EQ(at("a"), "1: test=42");
  EXPECT_EQ(store->setDocValue(doc("a", {{"test", 42}, {"_localOnly", 1}})), hash);
  EXPECT_EQ(at("a"), "2: _localOnly=1 test=42");
  EXPECT_NE(store->setDocValue(doc("a", {{"blah", 95}}, "other")), hash);
  EXPECT_EQ(at("a", "other"), "3: blah=95");
  EXPECT_EQ(at("a"), "2: _localOnly=1 test=42");
  EXPECT_EQ(store->docChangeCounter(), 3);
}

TEST_F(HxDocStoreImpTest, OverwritesOnlyWhatTheWriterExpects) {
  std::string hash = store->setDocValue(doc("a", {{"n", 1}}));
  auto attempt = [&](const char* key, Value value, const char* id = "a") {
    return errorOf([&] { store->setDocValue(doc(id, {{"n", 2}, {key, value}})); });
  };
  EXPECT_EQ(attempt("_hash", "other"),
            "HxDocStoreImp:setDocValue: _hash other does not match "
            "existing document hash " +
                hash);
  EXPECT_EQ(attempt("_changeCounter", 71),
            "HxDocStoreImp:setDocValue: _changeCounter 71 does not "
            "match existing document change counter 1");
  EXPECT_EQ(attempt("_changeCounter", ":new:"),
            "HxDocStoreImp:setDocValue: _changeCounter :new: does not match existing document "
            "change counter 1");
  EXPECT_THAT(attempt("_changeCounter", 1, "b"), HasSubstr("change counter nil"));
  EXPECT_THAT(attempt("_hash", hash, "b"), HasSubstr("document hash nil"));
  EXPECT_EQ(at("a"), "1: n=1");
  EXPECT_EQ(attempt("_changeCounter", 1), "no error");
  EXPECT_EQ(at("a"), "2: n=2");
  EXPECT_EQ(attempt("_changeCounter", ":new:", "b"), "no error");
  EXPECT_EQ(at("b"), "3: n=2");
}

TEST_F(HxDocStoreImpTest, WritesABulkAsAWhole) {
  Table bulk;
  for (int i = 1; i <= 100; i++) bulk.append(doc("doc" + std::to_string(i), {{"n", i}}));
  store->bulkSetDocValue(bulk);
  EXPECT_EQ(at("doc1"), "1: n=1");
  EXPECT_EQ(at("doc100"), "100: n=100");
  bulk.append(doc("doc101", {}));
  EXPECT_EQ(errorOf([&] { store->bulkSetDocValue(bulk); }),
            "HxDocStoreImp:bulkSetDocValue: 101 values provided in this array, exceeds maximum "
            "(100)");

  Watcher counter(store->docChangeCounterB());
  Watcher first(store->docValueB("x"));
  for (auto faulty : {doc("y", {{"_invalid", 1}}), doc("y", {{"_hash", "other"}})}) {
    Table documents = Table::list({doc("x", {{"n", 1}}), faulty});
    EXPECT_THAT(errorOf([&] { store->bulkSetDocValue(documents); }), testing::Ne("no error"));
    EXPECT_EQ(at("x"), "empty");
  }
  Table withGap;
  withGap.set(1, doc("x", {}));
  withGap.set(3, doc("y", {}));
  EXPECT_THROW(store->bulkSetDocValue(withGap), Error);
  // Nobody saw a number that wasn't kept, and the next write takes the next one.
  store->setDocValue(doc("x", {{"n", 5}}));
  EXPECT_THAT(counter.seen, ElementsAre("100", "101"));
  EXPECT_THAT(first.seen, ElementsAre("empty", "101: n=5"));
}

TEST_F(HxDocStoreImpTest, AppliesOverlays) {
  const struct {
    Table overlay;
    const char* result;
  } cases[] = {
      {doc("a", {{"blah", Table{{"a", 1}}}}), "1: blah={a = 1,}"},
      {doc("a", {{"blah", Table{{"b", 2}}}}), "2: blah={a = 1,b = 2,}"},
      {doc("a", {{"missing", Table{{"_delete", true}}}}), "2: blah={a = 1,b = 2,}"},
      {doc("a", {{"blah", Table{{"_replace", true}, {42, "c"}}}}), "3: blah={[42] = \"c\",}"},
      {doc("a", {{"blah", Table{{"_delete", true}}}, {"n", 0}}), "4: n=0"},
  };
  for (auto& [overlay, result] : cases) {
    store->applyOverlay(overlay);
    EXPECT_EQ(at("a"), result);
  }
  EXPECT_EQ(errorOf([&] {
              store->applyOverlay({{"_id", "a"}});
            }),
            "HxDocStoreImp:applyOverlay: _slot must be non-empty string");
  EXPECT_THAT(errorOf([&] {
                store->applyOverlay(doc("a", {{"_changeCounter", 1}}));
              }),
              HasSubstr("setDocValue: _changeCounter 1 does not match"));
}

TEST_F(HxDocStoreImpTest, CopiesAndDeletesSlots) {
  std::string hash = store->setDocValue(doc("a", {{"n", 1}}));
  Watcher other(store->docValueB("a", "other"));
  EXPECT_EQ(store->copySlotToSlot("a", "main", "other"), hash);
  EXPECT_EQ(store->copySlotToSlot("a", "main", "other"), hash);
  EXPECT_EQ(at("a", "other"), "2: n=1");
  EXPECT_EQ(errorOf([&] { store->copySlotToSlot("a", "nowhere", "third"); }),
            "No such document/slot: a/nowhere");

  store->quietlyDeleteSlot("a", "other");
  store->quietlyDeleteSlot("a", "other");
  EXPECT_EQ(errorOf([&] { store->quietlyDeleteSlot("a", "main"); }),
            "HxDocStoreImp:quietlyDeleteSlot: can not delete slot 'main'");
  EXPECT_THAT(other.seen, ElementsAre("empty", "2: n=1", "empty"));
  EXPECT_EQ(store->docChangeCounter(), 2);
  EXPECT_EQ(at("a"), "1: n=1");
}

TEST_F(HxDocStoreImpTest, TellsWatchersOfTheirSlotOnly) {
  Watcher mine(store->docValueB("a"));
  auto same = store->docValueB("a", "main");
  Watcher other(store->docValueB("a", "other"));
  store->setDocValue(doc("a", {{"n", 1}}));
  EXPECT_EQ(shown(same->valueNow().table()), "1: n=1");
  EXPECT_THAT(mine.seen, ElementsAre("empty", "1: n=1"));
  EXPECT_THAT(other.seen, ElementsAre("empty"));
}

TEST_F(HxDocStoreImpTest, ResumesItsCounterAndKeepsNoUnusedContent) {
  store = make<HxDocStoreImp>(path);
  store->setDocValue(doc("a", {{"n", 1}}));
  store->setDocValue(doc("a", {{"n", 2}}));
  store->setDocValue(doc("a", {{"n", 3}, {"_localOnly", 1}}, "other"));
  EXPECT_EQ(count("bodyContent"), 2);
  EXPECT_EQ(store->docChangeCounter(), 3);
  store->quietlyDeleteSlot("a", "other");
  EXPECT_EQ(count("bodyContent"), 1);
  EXPECT_EQ(count("annotationContent"), 1);
  EXPECT_EQ(store->docChangeCounter(), 3);
  store->setDocValue(doc("b", {{"n", 2}}));
  EXPECT_EQ(count("bodyContent"), 1);
  EXPECT_EQ(at("b"), "4: n=2");
}

TEST_F(HxDocStoreImpTest, PagesThroughChanges) {
  auto page = [&](Table options) {
    options.set("idsOnly", true);
    Table result = store->changedDocs(options);
    std::string text;
    for (const Value& id : result.items()) text += id.toText() + " ";
    return text + "> " + result["continueFrom"].toText();
  };
  EXPECT_EQ(page({{"fromChangeCounter", 1}}), "> 1");
  for (int i = 1; i <= 6; i++)
    store->setDocValue(doc("d" + std::to_string(i), {{"n", i}}, i % 2 ? "odd" : "even"));
  store->setDocValue(doc("d1", {{"n", 0}}, "odd"));
  EXPECT_EQ(page({{"fromChangeCounter", 0}}), "d2 d3 d4 d5 d6 d1 > 8");
  EXPECT_EQ(page({{"fromChangeCounter", 3}, {"limit", 2}}), "d3 d4 > 5");
  EXPECT_EQ(page({{"fromChangeCounter", 1}, {"slot", "odd"}}), "d3 d5 d1 > 8");
  EXPECT_EQ(page({{"fromChangeCounter", 1}, {"slot", "none"}}), "> 8");
  EXPECT_EQ(page({{"fromChangeCounter", 1}, {"docs", Table::list({"d5", "d2", "d5", "x"})}}),
            "d2 d5 > 8");
  EXPECT_EQ(page({{"fromChangeCounter", 1}, {"slot", "odd"}, {"docs", Table::list({"d5", "d2"})}}),
            "d5 > 8");
  EXPECT_EQ(page({{"fromChangeCounter", 99}}), "> 8");
  Table documents = store->changedDocs({{"fromChangeCounter", 7}});
  EXPECT_EQ(shown(documents[1].table()), "7: n=0");

  store->quietlyDeleteSlot("d1", "odd");
  EXPECT_EQ(page({{"fromChangeCounter", 6}}), "d6 (placeholder) > 8");
  EXPECT_EQ(store->changedDocs({{"fromChangeCounter", 6}}).length(), 1U);
}

TEST_F(HxDocStoreImpTest, LimitsItsPages) {
  for (int bulk = 0; bulk < 11; bulk++) {
    Table documents;
    for (int i = 0; i < 100; i++) documents.append(doc(std::to_string(bulk * 100 + i), {{"n", i}}));
    store->bulkSetDocValue(documents);
  }
  Table page = store->changedDocs({{"fromChangeCounter", 1}, {"limit", 1000}});
  EXPECT_EQ(page.length(), 50U);
  EXPECT_EQ(page["continueFrom"], 51);
  EXPECT_THAT(device.printed(), ElementsAre(HasSubstr("limit is too high (1000), reducing to 50")));
  page = store->changedDocs({{"fromChangeCounter", 1}, {"idsOnly", true}});
  EXPECT_EQ(page.length(), 1000U);
  EXPECT_EQ(page["continueFrom"], 1001);
}

TEST_F(HxDocStoreImpTest, RefusesBadPageRequests) {
  const struct {
    Table options;
    const char* fault;
  } cases[] = {
      {{}, "fromChangeCounter argument missing"},
      {{{"fromChangeCounter", "42"}}, "fromChangeCounter illegal (42)"},
      {{{"fromChangeCounter", INFINITY}}, "fromChangeCounter illegal (inf)"},
      {{{"fromChangeCounter", NAN}}, "fromChangeCounter illegal (nan)"},
      {{{"fromChangeCounter", -1}}, "fromChangeCounter illegal (-1)"},
      {{{"fromChangeCounter", 1}, {"limit", "bogus"}}, "limit must be a number or nil for default"},
      {{{"fromChangeCounter", 1}, {"limit", 0}}, "limit must be a positive number"},
      {{{"fromChangeCounter", 1}, {"limit", NAN}}, "limit must be a positive number"},
      {{{"fromChangeCounter", 1}, {"slot", ""}},
       "slot must be a non-empty string or nil for all slots"},
      {{{"fromChangeCounter", 1}, {"docs", Table()}},
       "docs must be a non-empty array of doc IDs or nil for all docs"},
  };
  for (auto& [options, fault] : cases)
    EXPECT_EQ(errorOf([&] { store->changedDocs(options); }),
              "HxDocStoreImp:changedDocs: " + std::string(fault));
}

// Whichever disk operation fails during a write: either the write is stored and watchers are
// notified, or nothing has changed and the next write takes its number.
TEST_F(HxDocStoreImpTest, ShowsOnlyWhatIsKept) {
  store = make<HxDocStoreImp>(path);
  store->setDocValue(doc("a", {{"n", 0}}));
  Watcher document(store->docValueB("a"));
  Watcher counter(store->docChangeCounterB());
  int64_t last = 1;
  int failures = 0;
  for (uint64_t step = 0; step < 60; step++) {
    device.disk().faults = {.worksFor = step / 2, .failsFor = step % 2 ? 1 : sim::Disk::kEndless};
    bool works = errorOf([&] {
                   store->setDocValue(doc("a", {{"n", step}, {"text", std::string(9000, 'x')}}));
                 }) == "no error";
    device.disk().faults = {};
    if (works) ++last;
    failures += !works;
    std::string now = at("a");
    EXPECT_THAT(now, testing::StartsWith(std::to_string(last) + ":"));
    EXPECT_EQ(document.seen.back(), now);
    EXPECT_EQ(counter.seen.back(), std::to_string(last));
  }
  EXPECT_GT(failures, 5);
  EXPECT_EQ(counter.seen.size(), static_cast<size_t>(last));
  store->close();
  store = make<HxDocStoreImp>(path);
  EXPECT_EQ(store->docChangeCounter(), last);
}

TEST_F(HxDocStoreImpTest, ReadsAWatchedDocumentAgainAfterAFailure) {
  store = make<HxDocStoreImp>(path);
  store->setDocValue(doc("a", {{"text", std::string(9000, 'x')}}));
  store->close();
  store = make<HxDocStoreImp>(path);
  device.disk().faults = {.worksFor = 0};
  EXPECT_THROW(store->docValueB("a"), Error);
  device.disk().faults = {};
  EXPECT_THAT(shown(store->docValueB("a")->valueNow().table()), HasSubstr("xxx"));
}

TEST_F(HxDocStoreImpTest, RatherRefusesAFileThanDropItsDocuments) {
  store = make<HxDocStoreImp>(path);
  store->setDocValue(doc("a", {{"n", 1}}));
  auto redefine = [&](const char* from, const char* to) {
    store->close();
    HxSQLiteDatabase database(path);
    database.exec("PRAGMA writable_schema = ON");
    database.prepare("UPDATE sqlite_master SET sql = replace( sql, ?, ? )").run(from, to);
  };
  redefine("slotName NOT NULL", "slotName  not null DEFAULT 0");
  EXPECT_THAT(errorOf([&] { make<HxDocStoreImp>(path); }),
              HasSubstr("conflicting definition for table documents"));
  redefine("slotName  not null DEFAULT 0", "slotName NOT NULL");
  store = make<HxDocStoreImp>(path);
  EXPECT_EQ(at("a"), "1: n=1");
}

TEST_F(HxDocStoreImpTest, WritesDamagedContentAnew) {
  store = make<HxDocStoreImp>(path);
  for (const char* id : {"a", "b"}) store->setDocValue(doc(id, {{"x", 1}}));
  store->close();
  for (const char* table : {"bodyContent", "annotationContent"})
    HxSQLiteDatabase(path).exec("UPDATE " + std::string(table) + " SET value = '{'");
  store = make<HxDocStoreImp>(path);
  EXPECT_THROW(at("a"), Error);
  store->setDocValue(doc("c", {{"x", 1}}));
  EXPECT_EQ(at("a"), "1: x=1");
  EXPECT_EQ(at("b"), "2: x=1");
}

TEST_F(HxDocStoreImpTest, KeepsWholeTransactionsWhenItsProcessIsKilled) {
  int64_t last = -1;
  for (size_t round = 0; round < 25; round++) {
    // Writes the same hundred documents again and again, each time with the next value.
    auto numbers = receiveUntilKilled(2 + round % 5, [&](const auto& send) {
      auto writer = make<HxDocStoreImp>(path);
      auto sender = writer->docChangeCounterB()->onDataB([&](int64_t number) { send(number); });
      for (int64_t n = writer->docChangeCounter();; n++) {
        Table documents;
        for (int i = 1; i <= 100; i++) documents.append(doc("d" + std::to_string(i), {{"n", n}}));
        writer->bulkSetDocValue(documents);
      }
    });
    // The first number is the one at which the process started.
    ASSERT_GE(numbers.at(0), last);
    ASSERT_TRUE(std::ranges::is_sorted(numbers, std::less_equal<>()));
    last = numbers.back();
    store = make<HxDocStoreImp>(path);
    EXPECT_GE(store->docChangeCounter(), last);
    Value first = store->docValue("d1")["n"];
    for (int i = 2; i <= 100; i++)
      ASSERT_EQ(store->docValue("d" + std::to_string(i))["n"], first) << "round " << round;
    store->close();
  }
}

}  // namespace
}  // namespace talvo
