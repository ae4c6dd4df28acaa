#include "docstore/slots/HxDocStore.h"

#include <filesystem>
#include <fstream>

#include "core/HxUnknown.h"
#include "docstore/slots/HxDocStoreMessageProcessor.h"
#include "runtime/diagnostics/HxDiagnosticLogImp.h"
#include "testing/Documents.h"
#include "testing/Simulated.h"

namespace talvo {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::StartsWith;

const std::string kCatalog = "0123456789abcdef0123456789abcdef";

/// A document's number and its field "n".
std::string shown(const Value& document) {
  if (HxUnknown::isUnknown(document)) return "unknown";
  Table table = document.table();
  if (table["_empty"].isTrue()) return "empty";
  return table["_changeCounter"].toText() + ": " + table["n"].toText();
}

struct HxDocStoreTest : sim::Simulated {
  HxDocStoreTest() { HxDocStoreMessageProcessor::addTo(device.process().modules()); }

  std::string at(const Ref<HxDocStore>& store, const std::string& id) {
    Promise document = store->docValueP(id);
    outcomeOf(document);
    return document->outcome().isData() ? shown(document->outcome()[0])
                                        : document->outcome().message();
  }
};

TEST_F(HxDocStoreTest, ShowsOneThreadWhatAnotherWrites) {
  auto store = HxDocStore::atPath(":memory:");
  std::vector<std::string> seen;
  std::string hash;
  device.process().platform<Threads>().start("B", [&, path = store->path()] {
    Behavior follower =
        HxDocStore::atPath(path)->docValueB("testDocId")->onDataB([&](Value document) {
          seen.push_back(shown(document));
          if (seen.size() < 3) return;
          hash = document.table()["_hash"].text();
          Universe::current().requestEnd();
        });
    follower->runUntilDone();
  });
  world.runUntil([&] { return seen.size() == 2; });
  EXPECT_EQ(outcomeOf(store->setDocValueP(doc("testDocId", {{"test", 42}}))),
            "data, 126bab09153c738835bc099033fcb53a3876cd18");
  world.runUntil([&] { return seen.size() == 3; });
  EXPECT_THAT(seen, ElementsAre("unknown", "empty", "1: nil"));
  EXPECT_EQ(hash, "126bab09153c738835bc099033fcb53a3876cd18");
  EXPECT_EQ(outcomeOf(store->setDocValueP(doc("testDocId", {{"_changeCounter", ":new:"}}))),
            "error, HxDocStoreImp:setDocValue: _changeCounter :new: does not match existing "
            "document change counter 1");
}

TEST_F(HxDocStoreTest, NeverTakesAStoredDocumentForAMissingOne) {
  auto store = HxDocStore::atPath(":memory:");
  Table documents, ids;
  for (int i = 0; i < 51; i++) {
    ids.append("d" + std::to_string(i));
    documents.append(doc(ids[ids.length()].toText(), {{"n", i}}));
  }
  outcomeOf(store->bulkSetDocValueP(documents));
  EXPECT_EQ(outcomeOf(store->docValuesP(ids)),
            "error, HxDocStore:docValuesP: 51 ids are too many (at most 50)");
  ids.set(51, {});
  Promise found = store->docValuesP(ids);
  outcomeOf(found);
  EXPECT_EQ(shown(found->outcome()[0].table()["d49"]), "50: 49");
}

TEST_F(HxDocStoreTest, FollowsFieldsAndTheCounter) {
  auto store = HxDocStore::atPath(":temp:");
  auto follow = [](const AnyBehavior& behavior) {
    auto seen = std::make_shared<std::vector<std::string>>();
    behavior->onDataB([seen](Value value) {
      seen->push_back(HxUnknown::isUnknown(value) ? "unknown" : value.toText());
    });
    return std::pair(behavior, seen);
  };
  auto [rating, ratings] = follow(store->fieldValueB("a", "/faces//1/rating"));
  auto [counter, counters] = follow(store->docChangeCounterB());
  Table faces = Table::list({Table{{"rating", 2}}});
  outcomeOf(store->docChangeCounterP());
  outcomeOf(store->setDocValueP(doc("a", {{"faces", faces}})));
  outcomeOf(store->applyOverlayP(doc("a", {{"faces", Table{{"_delete", true}}}})));
  outcomeOf(store->applyOverlayP(doc("a", {{"faces", faces}})));
  EXPECT_EQ(outcomeOf(store->docChangeCounterP()), "data, 3");
  EXPECT_THAT(*ratings, ElementsAre("unknown", "nil", "2", "nil", "2"));
  EXPECT_THAT(*counters, ElementsAre("unknown", "0", "1", "2", "3"));
  EXPECT_THROW(store->fieldValueB("a", "/"), Error);
  EXPECT_THROW((void)store->docValueP(""), Error);
}

TEST_F(HxDocStoreTest, CarriesOutWritesWhoeverLeaves) {
  auto store = HxDocStore::ofCatalog(kCatalog);
  for (int i = 1; i <= 100; i++) store->setDocValueP(doc("d" + std::to_string(i), {{"n", i}}));
  store->close();
  store = HxDocStore::ofCatalog(kCatalog);
  EXPECT_EQ(at(store, "d100"), "100: 100");
  EXPECT_EQ(store->path(), device.disk().folders().paths.at("spindaraDocuments") + "/" + kCatalog +
                               "/Catalog.zucat/database");
  for (auto id : {"../../etc", "0123456789ABCDEF0123456789ABCDEF", ":memory:", ""})
    EXPECT_THROW(HxDocStore::ofCatalog(id), Error);
  static_assert(!std::constructible_from<HxDocStore, std::string>,
                "an id would be taken as a path");
}

TEST_F(HxDocStoreTest, GivesBackTheDeepestDocumentThatItTakes) {
  auto store = HxDocStore::atPath(":memory:");
  Table deep{{"n", 1}};
  for (int level = 3; level <= 90; level++) deep = {{"in", deep}};
  EXPECT_THAT(outcomeOf(store->setDocValueP(doc("a", {{"deep", deep}}))), StartsWith("data"));
  EXPECT_THAT(outcomeOf(store->changedDocsP({{"fromChangeCounter", 1}})),
              StartsWith("data, table"));
  EXPECT_EQ(outcomeOf(store->setDocValueP(doc("a", {{"deep", Table{{"in", deep}}}}))),
            "error, Documents can't be nested deeper than 90 levels");
}

TEST_F(HxDocStoreTest, RemembersTheLatestFailures) {
  auto store = HxDocStore::atPath(":memory:");
  for (int i = 1; i <= 12; i++) store->bulkSetDocValueP(Table::list({Table{{"_id", i}}}));
  EXPECT_THAT(outcomeOf(store->setDocValueP({})), StartsWith("error, HxDocStoreImp:setDocValue"));
  Table errors = store->sendDiagnosticLogData()->body.table()["recentErrors"].table();
  EXPECT_EQ(errors["bulkSetDocValueP"].table().length(), 10U);
  EXPECT_EQ(errors["setDocValueP"].table()[1].table()["error"],
            "HxDocStoreImp:setDocValue: _id must be non-empty string");

  HxDiagnosticLogImp::addTo(device.process().modules());
  Promise page = HxDiagnosticLog::generateHtmlReportP("Talvo").page;
  page->runUntilDone();
  world.runFor(20);
  EXPECT_THAT(page->outcome().toText(), HasSubstr("setDocValue: _id must be non-empty string"));
}

// Documents can be read as before after a failure of the disk. Writes during the failure end with
// its reason.
TEST_F(HxDocStoreTest, GoesOnWhenTheDiskFails) {
  auto store = HxDocStore::ofCatalog(kCatalog);
  auto bystander = HxDocStore::atPath(":memory:");
  outcomeOf(store->setDocValueP(doc("a", {{"n", 1}})));
  auto write = [&](int n) { return outcomeOf(store->setDocValueP(doc("a", {{"n", n}}))); };
  auto reopen = [&] {
    store->close();
    world.runFor(1);  // its worker ends
    store = HxDocStore::ofCatalog(kCatalog);
  };
  int last = 1;
  for (bool restarts : {false, true}) {
    for (sim::Disk::Faults faults : {sim::Disk::Faults{.isReadOnly = true}, {.room = 0}}) {
      device.disk().faults = faults;
      if (restarts) reopen();
      std::string before = at(store, "a");
      EXPECT_THAT(before, testing::EndsWith(": " + std::to_string(last)));
      EXPECT_THAT(write(99), testing::AnyOf(HasSubstr("full"), HasSubstr("readonly"),
                                            HasSubstr("read-only"), HasSubstr("I/O")));
      EXPECT_EQ(at(store, "a"), before);
      Table changed{{"fromChangeCounter", 1}, {"docs", Table::list({"a"})}};
      EXPECT_THAT(outcomeOf(store->changedDocsP(changed)), StartsWith("data"));
      EXPECT_EQ(outcomeOf(bystander->docChangeCounterP()), "data, 0");
      device.disk().faults = {};
      world.runFor(1);
      EXPECT_THAT(write(++last), StartsWith("data"));
    }
  }
}

TEST_F(HxDocStoreTest, ShowsAWatchedDocumentAgainAfterAFailure) {
  auto store = HxDocStore::ofCatalog(kCatalog);
  Behavior document = store->docValueB("a");
  Behavior number = store->fieldValueB("a", "_changeCounter");
  world.runFor(1);
  // The disk fails later with every step. In the last one the document is written, but can't be
  // read again: it is too large for SQLite's cache.
  for (uint64_t step = 0; step < 20000 && !document->isErrorNow(); step += 300) {
    device.disk().faults = {.worksFor = step};
    store->setDocValueP(doc("a", {{"n", step}, {"text", std::string(3 << 20, 'x')}}));
    world.runFor(1);
  }
  ASSERT_THAT(document->errorNow(), HasSubstr("I/O"));
  device.disk().faults = {};
  number = store->fieldValueB("a", "_changeCounter");
  world.runFor(1);
  EXPECT_EQ(number->valueNow(), 1);
  EXPECT_THAT(shown(document->valueNow()), StartsWith("1: "));
}

TEST_F(HxDocStoreTest, SaysThatItsFileIsDamagedAndOpensItOnceItIsMended) {
  auto store = HxDocStore::ofCatalog(kCatalog);
  outcomeOf(store->setDocValueP(doc("a", {{"n", 1}})));
  store->close();
  world.runFor(1);
  std::string saved = store->path() + ".saved";
  std::filesystem::rename(store->path(), saved);
  std::ofstream(store->path()) << std::string(5000, 'x');

  store = HxDocStore::ofCatalog(kCatalog);
  EXPECT_THAT(at(store, "a"), HasSubstr("file is not a database"));
  Behavior document = store->docValueB("a");
  world.runUntil([&] { return document->isErrorNow(); });
  EXPECT_THAT(document->errorNow(), StartsWith("Can't open the documents in /"));
  std::filesystem::rename(saved, store->path());
  world.runFor(2);
  EXPECT_EQ(at(store, "a"), "1: 1");
  document = store->docValueB("a");
  world.runFor(1);
  EXPECT_EQ(shown(document->valueNow()), "1: 1");
}

}  // namespace
}  // namespace talvo
