/*
 * Checks that a catalog kept in slots behaves as the overlay store's interface promises: values
 * from the service and local edits are written, then read back as text and compared. The fixture
 * opens the catalog on a simulated device, and its helpers finish each call before the next one
 * starts. Most expected texts begin with the document's change counter, so they also fix how far
 * each write moves it. Steps within a test build on each other, and a write added in between
 * shifts the later numbers.
 */
#include "docstore/slots/ZuDocStoreViaHxDocStore.h"

#include "docstore/DocStoreModules.h"
#include "runtime/HxCapabilities.h"
#include "runtime/RuntimeModules.h"
#include "testing/Documents.h"
#include "testing/ErrorOf.h"
#include "testing/Simulated.h"

namespace talvo {
namespace {

using testing::ElementsAre;

const std::string kCatalog = "0123456789abcdef0123456789abcdef";

struct ZuDocStoreViaHxDocStoreTest : sim::Simulated {
  void SetUp() override {
    RuntimeModules::addTo(device.process().modules());
    DocStoreModules::addTo(device.process().modules());
    // Has to come before the open below, which then yields the slot-based store. The last test
    // shows this by the class name in its error.
    HxCapabilities::setCapability("ZuDocStore.disable", "true");
    opened = DocumentStore::open(kCatalog);
    store = opened.store;
  }
  void TearDown() override {
    // The store is closed and both references to it are dropped before the base class tears down
    // the simulation.
    opened.close();
    opened = {};
    store = nullptr;
    Simulated::TearDown();
  }

  // The result has 32 characters only for a one-digit number; 10 would give 33.
  static std::string id(int number) { return std::string(31, '0') + std::to_string(number); }
  std::string edit(const std::string& overlay, const Value& ids = id(1)) {
    return outcomeOf(store->applyOverlayToDocumentP(
        {{"docType", "sample"}, {"docIds", ids}, {"overlay", tableOf(overlay)}}));
  }
  std::string serve(const std::string& value) {
    return outcomeOf(store->setServerValueP("sample", id(1), tableOf(value)));
  }
  /// Returns the document's number and content and, behind a bar, its overlay.
  std::string now(int number = 1) {
    Promise<Value, Value> read = store->docValueOnceP("sample", id(number));
    outcomeOf(read);
    Table document = read->outcome()[0].table().copy();
    EXPECT_EQ(document["_docId"], id(number));
    EXPECT_EQ(document["_docType"], document["_deleted"].isTrue() ? Value() : Value("sample"));
    // Read before the loop removes it. It is nil for a document that the store doesn't have,
    // although id and type are filled in even then.
    const std::string counter = document["_changeCounter"].toText();
    for (const char* key : {"_docId", "_docType", "_changeCounter"}) document.set(key, {});
    return counter + " " + onOneLine(document) + " | " + onOneLine(read->outcome()[1]);
  }

  DocumentStore::Opened opened;
  // The same store as `opened.store`. A test that reopens the catalog has to assign both, or its
  // calls go to the closed store.
  Ref<DocumentStore> store;
};

TEST_F(ZuDocStoreViaHxDocStoreTest, KeepsEditsBesideWhatTheServiceHas) {
  EXPECT_EQ(now(), "nil {} | {}");
  serve("{favorite = true, title = 1}");
  EXPECT_EQ(now(), "2 {favorite = true,title = 1,} | {}");
  serve("{favorite = true, title = 2, _zuCentralRevisionId = \"r\"}");
  EXPECT_EQ(now(), "5 {_zuCentralRevisionId = \"r\",favorite = true,title = 2,} | {}");
  edit("{title = 3, _zuMetadataUploadStatus = \"uploaded\"}");
  EXPECT_EQ(now(), "7 {_zuCentralRevisionId = \"r\",favorite = true,title = 3,} | {title = 3,}");
  // The service has caught up with the edited title, so the overlay becomes empty. `favorite` goes
  // because the new value lacks it.
  serve("{title = 3}");
  EXPECT_EQ(now(), "9 {title = 3,} | {}");
  edit("{title = 4, other = 1}");
  // Without the option, the local title 4 would win over 5. With it the whole overlay goes, even
  // `other`, which the service never had.
  outcomeOf(store->setServerValueP("sample", id(1), {{"title", 5}}, {{"clearLocalOverlay", true}}));
  EXPECT_EQ(now(), "12 {title = 5,} | {}");
  EXPECT_EQ(serve("{[\"Jürgen\"] = 1}").substr(0, 6), "error,");

  // Notes of the device aren't among the fields that are sent.
  edit("{_bump = \"b\", _localOnly = {x = 1}}");
  Promise<Table> document = opened.slots->docValueP(id(1));
  outcomeOf(document);
  EXPECT_EQ(onOneLine(document->outcome()[0].table()["_localOnly"]), "{_bump = \"b\",x = 1,}");
}

TEST_F(ZuDocStoreViaHxDocStoreTest, EditsManyDocumentsOrNone) {
  // The documents get the counters 1, 2 and 3. The next edit lifts document 2 to 4, while document
  // 3 stays at 3.
  edit("{n = {a = 1}}", Table::list({id(1), id(2), id(3)}));
  edit("{n = {b = 2}}", id(2));
  EXPECT_EQ(now(3), "3 {n = {a = 1,},} | {n = {a = 1,},}");
  EXPECT_EQ(now(2), "4 {n = {a = 1,b = 2,},} | {n = {a = 1,b = 2,},}");
  EXPECT_EQ(edit("{[\"Jürgen\"] = 1}", Table::list({id(1), id(2)})).substr(0, 6), "error,");
  // One bad id fails the whole call, so document 1 isn't changed either.
  EXPECT_EQ(edit("{n = 1}", Table::list({id(1), "short"})), "error, Not a uuid: short");
  // `n/b` is 2 and not 7, so nothing is deleted. An unmet condition isn't an error: the call still
  // reports success.
  EXPECT_EQ(outcomeOf(store->applyOverlayToDocumentP(
                {{"docType", "sample"},
                 {"docId", id(2)},
                 {"overlay", tableOf("{n = {_delete = true}}")},
                 {"onlyWhile", Table{{"field", "n/b"}, {"value", 7}}}})),
            "data, true");
  EXPECT_EQ(now(2), "4 {n = {a = 1,b = 2,},} | {n = {a = 1,b = 2,},}");
  // Document 1 has counter 1 and is left out. Document 2 has moved on to 4, so document 3 comes
  // first. The next page starts one past the highest counter: 4 + 1 = 5.
  Promise<Table> page = store->changedDocsP({{"fromChangeCounter", 2}});
  outcomeOf(page);
  EXPECT_EQ(page->outcome()[0].table()[1].table()["_docId"], id(3));
  EXPECT_EQ(page->outcome()[0].table()["continueFrom"], 5);
  EXPECT_EQ(outcomeOf(store->docChangeCounterP()), "data, 5");
}

TEST_F(ZuDocStoreViaHxDocStoreTest, DeletesForGood) {
  serve("{title = 1}");
  edit("{_deleted = true, _localOnly = {x = 1}}");
  EXPECT_EQ(now().substr(0, 39), "4 {_deleted = true,_localOnly = {x = 1,");
  // An edit of a deleted document succeeds and updates its local notes, but doesn't bring it back.
  EXPECT_EQ(edit("{title = 2, _localOnly = {x = 2}}"), "data, true");
  EXPECT_EQ(now().substr(0, 39), "5 {_deleted = true,_localOnly = {x = 2,");
}

TEST_F(ZuDocStoreViaHxDocStoreTest, FollowsDocumentsAndLocalState) {
  std::vector<std::string> seen;
  auto follow = [&](const AnyBehavior& behavior) {
    return behavior->onDataB([&](const Value& value, const Value& isFirst) {
      seen.push_back(value.toText() + " " + isFirst.toText());
    });
  };
  AnyBehavior rating = follow(store->fieldValueB("sample", id(1), "s/1/rating"));
  // `s` is a list whose entries count from 1, so this sets the followed path `s/1/rating`.
  edit("{s = {{rating = 2}}}");
  edit("{s = {_delete = true}}");
  edit("{s = {{rating = 4}}}");
  world.runFor(1);
  EXPECT_THAT(seen, ElementsAre("nil nil", "2 true", "nil false", "4 false"));

  seen.clear();
  AnyBehavior state = follow(store->localStateB("foo"));
  outcomeOf(store->setLocalStateP("foo", "bar"));
  EXPECT_EQ(outcomeOf(store->localStateP("foo")), "data, bar");
  outcomeOf(store->setLocalStateP("foo", Value()));
  world.runFor(1);
  EXPECT_THAT(seen, ElementsAre("nil nil", "bar nil", "nil nil"));
}

TEST_F(ZuDocStoreViaHxDocStoreTest, ShowsWatchedDocumentsOnceTheyCanBeRead) {
  edit("{n = 1}");
  opened.close();
  world.runFor(1);  // the worker ends
  // Set between closing and opening, so that the reopened store can't read its disk from the
  // start.
  device.disk().faults = {.worksFor = 0};
  opened = DocumentStore::open(kCatalog);
  store = opened.store;
  Behavior field = store->fieldValueB("sample", id(1), "n");
  world.runFor(20);
  EXPECT_TRUE(field->isErrorNow());
  device.disk().faults = {};
  // The same behavior recovers without being requested again, and shows the value written before
  // the reopening.
  world.runFor(20);
  EXPECT_EQ(field->valueNow(), 1);
}

TEST_F(ZuDocStoreViaHxDocStoreTest, RefusesWhatOnlyTheOverlayStoreCan) {
  // The error is raised by the call itself and doesn't arrive as the promise's outcome.
  EXPECT_EQ(errorOf([&] {
              (void)store->docValueOnceP("sample", id(1), {{"separateValues", true}});
            }),
            "ZuDocStoreViaHxDocStore doesn't support separateValues option");
  EXPECT_EQ(errorOf([&] { (void)store->halt(); }), "unimplemented");
}

}  // namespace
}  // namespace talvo
