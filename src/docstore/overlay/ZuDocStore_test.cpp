/*
 * Drives overlay stores through their public methods on a simulated device and clock. outcomeOf
 * lets simulated time pass until a promise has its outcome and gives that as text, while
 * world.runFor gives behaviours and closing workers their time. A store named by kCatalog keeps
 * its documents in a file, so a test can close it, disturb the disk or the file and open it again;
 * one named ":memory:" starts empty and by itself. The expected texts rely on _changeCounter,
 * which rises by one with a write that takes effect and so reveals writes that were lost or
 * carried out by mistake.
 */
#include "docstore/overlay/ZuDocStore.h"

#include <filesystem>
#include <fstream>

#include "docstore/DocStoreModules.h"
#include "docstore/slots/HxDocStore.h"
#include "runtime/HxCapabilities.h"
#include "runtime/RuntimeModules.h"
#include "testing/Documents.h"
#include "testing/ErrorOf.h"
#include "testing/Simulated.h"
#include "util/LkData.h"

namespace talvo {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

// The store takes ids of 32 lowercase hex digits, so both constants have to keep that form.
const std::string kCatalog = "0123456789abcdef0123456789abcdef";
const std::string kDoc = "00000000000000000000000000000001";

// Members are initialised in the order of their declaration and before the constructor's body
// runs. So the body can use folder, and folder has to stay above path, which is built from it. The
// modules have to be in the process before a test makes its first store.
struct ZuDocStoreTest : sim::Simulated {
  ZuDocStoreTest() {
    RuntimeModules::addTo(device.process().modules());
    DocStoreModules::addTo(device.process().modules());
    // Every catalog that was open has this folder.
    std::filesystem::create_directories(folder + "/Originals");
  }

  const std::string folder = device.disk().folders().paths.at("spindaraDocuments") + "/" + kCatalog;
  /// The file of the catalog's documents.
  std::string path = folder + "/Catalog.zucat/database";

  // The overlay is written as the text of a table, which lets a test show an edit in the same form
  // as the document it expects.
  static Table edit(std::string_view overlay) {
    return {{"docType", "asset"}, {"docId", kDoc}, {"overlay", tableOf(overlay)}};
  }
  /// The document as a text, or why it can't be read.
  std::string at(const Ref<ZuDocStore>& store) {
    // outcomeOf is called here for the waiting alone. The first value of the outcome is then the
    // document, or the reason of a failure, and shown turns either into text.
    Promise document = store->docValueOnceP("asset", kDoc);
    outcomeOf(document);
    return shown(document->outcome()[0]);
  }
  // Removes the id and the kind, which would be noise in the expected texts. It does so on a copy,
  // because the value passed in may be the one that a behaviour still holds. A value that is no
  // table, such as nil before the first reading, is shown as it is.
  static std::string shown(const Value& value) {
    if (!value.isTable()) return value.toText();
    Table document = value.table().copy();
    document.set("_docId", {});
    document.set("_docType", {});
    return onOneLine(document);
  }
};

// The counter goes to 1 with T1, to 2 with the local edit and to 3 with T2. As the edit of title
// is still there when T2 arrives, the document keeps showing "L" and puts the server's title under
// _conflict.
TEST_F(ZuDocStoreTest, LeadsThroughAConflict) {
  auto store = make<ZuDocStore>(":memory:");
  store->setServerValueP("asset", kDoc, {{"title", "T1"}});
  store->applyOverlayToDocumentP(edit("{title = \"L\"}"));
  store->setServerValueP("asset", kDoc, {{"title", "T2"}});
  EXPECT_EQ(at(store),
            "{_changeCounter = 3,_conflict = {title = \"T2\",},_zuMetadataUploadStatus = "
            "\"conflict\",title = \"L\",}");
  // The count 2 was right before T2 came. Resolving with it has to fail, since the caller decided
  // without having seen the newest server value.
  EXPECT_EQ(outcomeOf(store->resolveConflictP("asset", kDoc, 2, "server")),
            "error, document has evolved since expected change counter");
  EXPECT_EQ(outcomeOf(store->resolveConflictP("asset", kDoc, 3, "server")), "data, true");
  EXPECT_EQ(at(store),
            "{_changeCounter = 4,_zuMetadataUploadStatus = \"uploaded\",title = \"T2\",}");
}

// Both kinds of store keep their documents in a file of the same name. A store that is opened right
// after one of the other kind was closed waits until the other's worker has ended, even if somebody
// still holds a behaviour from there.
TEST_F(ZuDocStoreTest, FindsItsEditsAgainWhenTheKindOfStoreChangesBack) {
  auto overlayStore = make<ZuDocStore>(kCatalog);
  overlayStore->applyOverlayToDocumentP(edit("{title = 1}"));
  // These behaviours outlive the close below on purpose: holding them must not keep the worker,
  // and with it the file, in use.
  std::vector<AnyBehavior> held{overlayStore->docValueB("asset", kDoc),
                                overlayStore->localStateB("seen")};
  world.runFor(1);
  overlayStore->close();
  auto slotStore = HxDocStore::ofCatalog(kCatalog);
  // The slot store counts from 0 although the overlay store has written an edit, so neither kind
  // takes the documents of the other for its own.
  EXPECT_EQ(outcomeOf(slotStore->docChangeCounterP()), "data, 0");
  slotStore->setDocValueP(doc("a", {{"n", 1}}));
  held.push_back(slotStore->docValueB("a"));
  held.push_back(slotStore->fieldValueB("a", "n"));
  world.runFor(1);
  slotStore->close();
  overlayStore = make<ZuDocStore>(kCatalog);
  EXPECT_EQ(at(overlayStore), "{_changeCounter = 1,title = 1,}");
  overlayStore->close();
  slotStore = HxDocStore::ofCatalog(kCatalog);
  // The slot store's own single write is back too, hence 1.
  EXPECT_EQ(outcomeOf(slotStore->docChangeCounterP()), "data, 1");

  // This time slotStore is still open. The new store waits for it for about ten simulated seconds
  // and then gives its reason, which the two checks below pin down.
  overlayStore = make<ZuDocStore>(kCatalog);
  double start = world.now();
  EXPECT_THAT(at(overlayStore), testing::EndsWith(": they are in use"));
  EXPECT_NEAR(world.now() - start, 10, 1);
}

TEST_F(ZuDocStoreTest, FollowsDocumentsAndFields) {
  auto store = make<ZuDocStore>(":temp:");
  // Records what a behaviour reports and marks the report that came with isFirst. The behaviour is
  // returned along with the list so that the caller keeps hold of it, and the list is shared
  // because the callback goes on writing to it after this function has returned.
  auto follow = [](const AnyBehavior& behavior) {
    auto seen = std::make_shared<std::vector<std::string>>();
    behavior->onDataB([seen](Value value, std::optional<bool> isFirst) {
      seen->push_back(shown(value) + (isFirst.value_or(false) ? " first" : ""));
    });
    return std::pair(behavior, seen);
  };
  auto [document, documents] = follow(store->docValueB("asset", kDoc));
  // The path leads through tables by key, with list positions as numbers: in {foo = {{rating =
  // 2}}} the path "foo/1/rating" gives 2.
  auto [field, fields] = follow(store->fieldValueB("asset", kDoc, "foo/1/rating"));
  world.runFor(1);
  // Closing another behaviour of the same document changes nothing.
  store->docValueB("asset", kDoc)->close();
  // Time passes after each edit, so that the watchers see the three states one by one. The second
  // edit removes foo as a whole by the mark _delete.
  for (const char* change :
       {"{foo = {{rating = 2}}}", "{foo = {_delete = true}}", "{foo = {{rating = 4}}}"}) {
    store->applyOverlayToDocumentP(edit(change));
    world.runFor(1);
  }
  // The document reports nil before it is read and {} once it is known to be missing. The field
  // stays nil through both and so reports it a single time. The mark "first" comes with the first
  // content, not with these two.
  EXPECT_THAT(*documents,
              ElementsAre("nil", "{}", "{_changeCounter = 1,foo = {{rating = 2,},},} first",
                          "{_changeCounter = 2,}", "{_changeCounter = 3,foo = {{rating = 4,},},}"));
  EXPECT_THAT(*fields, ElementsAre("nil", "2 first", "nil", "4"));
  // Closing the document's behaviour must not end the field's, although both follow the same
  // document.
  document->close();
  store->applyOverlayToDocumentP(edit("{foo = {{rating = 5}}}"));
  world.runFor(1);
  EXPECT_EQ(fields->back(), "5");
  // A path without a key is refused at the call itself, not through the behaviour.
  EXPECT_THROW(store->fieldValueB("asset", kDoc, "/"), Error);
}

// Documents can be read as before after a failure of the disk. Writes during the failure end with
// its reason.
TEST_F(ZuDocStoreTest, GoesOnWhenTheDiskFails) {
  auto store = make<ZuDocStore>(kCatalog);
  auto reopen = [&] {
    store->close();
    world.runFor(1);  // its worker ends
    store = make<ZuDocStore>(kCatalog);
  };
  // Either fault stops writing but not reading: the disk is read-only in the first round and full
  // in the second.
  for (sim::Disk::Faults faults : {sim::Disk::Faults{.isReadOnly = true}, {.room = 0}}) {
    EXPECT_EQ(outcomeOf(store->applyOverlayToDocumentP(edit("{n = 1}"))), "data, true");
    device.disk().faults = faults;
    // The first pass goes on with the worker that had the file open before the fault. The second
    // opens the file while the fault lasts, which must suffice for reading.
    for (bool restarts : {false, true}) {
      if (restarts) reopen();
      EXPECT_THAT(at(store), HasSubstr("n = 1,"));
      EXPECT_THAT(outcomeOf(store->applyOverlayToDocumentP(edit("{n = 3}"))),
                  testing::StartsWith("error, "));
      EXPECT_THAT(at(store), HasSubstr("n = 1,"));
    }
    // The disk works again for a second before the next round, whose first write has to succeed.
    device.disk().faults = {};
    world.runFor(1);
  }
  // halt answers with the path of the database file. From then on the store refuses to read, even
  // though it was not closed by its owner.
  EXPECT_EQ(outcomeOf(store->halt()), "data, " + path);
  EXPECT_THAT(at(store), testing::EndsWith("have been closed"));
}

// The first store is there to create the file and its folder. A directory of the same name then
// takes the file's place, which SQLite can't open as a database.
TEST_F(ZuDocStoreTest, HaltsAlsoWhenItCouldNotOpen) {
  auto store = make<ZuDocStore>(kCatalog);
  outcomeOf(store->docChangeCounterP());
  store->close();
  world.runFor(1);
  std::filesystem::remove(path);
  std::filesystem::create_directory(path);
  store = make<ZuDocStore>(kCatalog);
  EXPECT_THAT(at(store), HasSubstr("unable to open database file"));
  EXPECT_EQ(outcomeOf(store->halt()), "data, " + path);
  // With the obstacle gone, a store that still tried to open would create a new file. Two seconds
  // without one show that halting has ended such attempts.
  std::filesystem::remove(path);
  world.runFor(2);
  EXPECT_THAT(at(store), testing::EndsWith("have been closed"));
  EXPECT_FALSE(std::filesystem::exists(path));
}

// store and other have the same catalog, so halting one closes the documents for both. A store
// made afterwards has to wait until both have closed before it may begin with a new file.
TEST_F(ZuDocStoreTest, BeginsAnewOnceThoseWhoKnewAHaltedStoreHaveClosed) {
  auto store = make<ZuDocStore>(kCatalog);
  auto other = make<ZuDocStore>(kCatalog);
  outcomeOf(other->applyOverlayToDocumentP(edit("{title = \"T\"}")));
  outcomeOf(store->halt());
  EXPECT_THAT(at(other), testing::EndsWith("have been closed"));
  std::filesystem::remove_all(std::filesystem::path(path).parent_path());
  auto next = make<ZuDocStore>(kCatalog);
  store->close();
  Promise written = next->applyOverlayToDocumentP(edit("{rating = 3}"));
  world.runFor(1);
  // store has closed, but other has not, so the write of next is still waiting.
  EXPECT_FALSE(written->isResolved());
  other->close();
  // Counter 1 and the missing title show that nothing of the removed file has come back.
  EXPECT_EQ(at(next), "{_changeCounter = 1,rating = 3,}");
}

TEST_F(ZuDocStoreTest, GivesBackTheDeepestDocumentThatItTakes) {
  auto store = make<ZuDocStore>(":memory:");
  // The innermost table counts as the first level and the loop adds levels - 1 around it, so
  // deep(90, {n = 0}) has 90 levels in all.
  auto deep = [](int levels, Value innermost) {
    for (int level = 1; level < levels; level++) innermost = Table{{"in", innermost}};
    return innermost.table();
  };
  auto write = [&](int levels) {
    return outcomeOf(store->editP("asset", kDoc, deep(levels, Table{{"n", 0}})));
  };
  auto serve = [&](int levels, int n) {
    return outcomeOf(store->setServerValueP("asset", kDoc, deep(levels, Table{{"n", n}})));
  };
  EXPECT_EQ(serve(90, 1), "data, true");
  EXPECT_EQ(write(90), "data, true");
  // The server value meets the local edit and lands under _conflict. The document given back is
  // thereby deeper than the 90 levels that a write may have, and reading it and listing it in
  // changedDocs must work all the same.
  EXPECT_EQ(serve(90, 2), "data, true");
  EXPECT_THAT(at(store), HasSubstr("_conflict"));
  EXPECT_THAT(outcomeOf(store->changedDocsP({{"fromChangeCounter", 1}})),
              testing::StartsWith("data, table"));
  for (auto& outcome : {write(91), serve(91, 3)})
    EXPECT_EQ(outcome, "error, Documents can't be nested deeper than 90 levels");
}

TEST_F(ZuDocStoreTest, WritesManyAtOnceOrNone) {
  auto store = make<ZuDocStore>(":memory:");
  // Replaces the last two digits of kDoc: n = 2 gives an id ending in "12". The number must keep
  // two digits, so n may go up to 89.
  auto idOf = [](int n) { return kDoc.substr(0, 30) + std::to_string(10 + n); };
  auto documentAt = [&](int n) {
    Promise document = store->docValueOnceP("asset", idOf(n));
    outcomeOf(document);
    return shown(document->outcome()[0]);
  };
  Table feed;
  for (int n = 0; n < 3; n++)
    feed.append(Table{{"docType", "asset"}, {"docId", idOf(n)}, {"value", Table{{"n", n}}}});
  // A feed from the server is not all or nothing. This entry is refused and reported, while the
  // three before it are stored with the counts 1 to 3.
  feed.append(Table{{"docType", "asset"}, {"docId", "../etc"}, {"value", Table()}});
  Promise refused = store->setServerValuesP(feed);
  outcomeOf(refused);
  EXPECT_EQ(
      onOneLine(refused->outcome()[0]),
      "{{docId = \"../etc\",error = \"ZuDocStoreImp:setServerValues: docID must be a 32-digit "
      "lowercase hex ID\",},}");
  EXPECT_EQ(documentAt(2), "{_changeCounter = 3,_zuMetadataUploadStatus = \"uploaded\",n = 2,}");

  Table edits;
  for (int n = 0; n < 3; n++)
    edits.append(Table{{"docType", "asset"}, {"docId", idOf(n)}, {"overlay", Table{{"n", n + 5}}}});
  EXPECT_EQ(outcomeOf(store->applyOverlaysP(edits)), "data, true");
  EXPECT_EQ(documentAt(2), "{_changeCounter = 6,n = 7,}");
  // Local edits stand or fall together. The document is an asset, so the fourth edit fails and
  // takes the three good ones with it. These would set n to 7 again, so it is the counter, still
  // at 6, that can tell.
  edits.append(Table{{"docType", "album"}, {"docId", idOf(0)}, {"overlay", Table{{"n", 9}}}});
  EXPECT_THAT(outcomeOf(store->applyOverlaysP(edits)), HasSubstr("docType mismatch"));
  EXPECT_EQ(documentAt(2), "{_changeCounter = 6,n = 7,}");
}

// An upload that took long must not mark a newer picture as sent.
TEST_F(ZuDocStoreTest, LeavesAloneWhatHasChangedSinceItWasRead) {
  auto store = make<ZuDocStore>(":memory:");
  // onlyWhile names a field and the value it must still have for the edit to be applied. A skipped
  // edit also ends with "data, true", so the result has to be read from the document.
  auto markSent = [&](Value md5) {
    Table args = edit("{_localOnly = {preview = {revId = \"R\"}}}");
    args.set("onlyWhile", Table{{"field", "_localOnly/preview/md5"}, {"value", md5}});
    EXPECT_EQ(outcomeOf(store->applyOverlayToDocumentP(args)), "data, true");
    return at(store);
  };
  // There is no document yet, so its md5 isn't "old". The skipped edit must not create one either.
  EXPECT_EQ(markSent("old"), "{}");
  store->applyOverlayToDocumentP(edit("{_localOnly = {preview = {md5 = \"new\"}}}"));
  EXPECT_EQ(markSent("old"), "{_changeCounter = 1,_localOnly = {preview = {md5 = \"new\",},},}");
  EXPECT_EQ(markSent({}), at(store));
  EXPECT_THAT(markSent("new"), HasSubstr("{preview = {md5 = \"new\",revId = \"R\",},}"));
}

// Two behaviours follow the same id under different kinds, and the one whose kind doesn't fit sees
// an empty document.
TEST_F(ZuDocStoreTest, ShowsADocumentOnlyToWhoAsksForItsKind) {
  auto store = make<ZuDocStore>(":memory:");
  Behavior album = store->docValueB("album", kDoc);
  world.runFor(1);
  store->applyOverlayToDocumentP(edit("{title = 1}"));
  Behavior photo = store->docValueB("asset", kDoc);
  Behavior title = store->fieldValueB("asset", kDoc, "title");
  world.runFor(1);
  EXPECT_EQ(shown(album->valueNow()), "{}");
  EXPECT_EQ(shown(photo->valueNow()), "{_changeCounter = 1,title = 1,}");
  EXPECT_EQ(title->valueNow(), 1);
  // A server value may change the kind of a document, whereas a local edit with another kind is
  // refused as a mismatch. The asset's watcher then sees it vanish.
  store->setServerValueP("album", kDoc, {{"name", "a"}});
  world.runFor(1);
  EXPECT_THAT(shown(album->valueNow()), HasSubstr("name = \"a\""));
  EXPECT_EQ(shown(photo->valueNow()), "{}");
}

TEST_F(ZuDocStoreTest, ShowsWatchedDocumentsAgainAfterAFailure) {
  auto store = make<ZuDocStore>(kCatalog);
  Behavior document = store->docValueB("asset", kDoc);
  Behavior missing = store->docValueB("asset", std::string(32, 'b'));
  world.runFor(1);
  // So large that SQLite has to read it from the disk again.
  Table large{{"text", std::string(8 << 20, 'x')}};
  outcomeOf(store->setServerValueP("asset", kDoc, large));
  // The write has ended, but its watchers have yet to read the document, so the fault hits their
  // reading.
  device.disk().faults = {.worksFor = 0, .failsFor = sim::Disk::kEndless};
  world.runFor(1);
  for (const Behavior<Table, std::optional<bool>>& watched : {document, missing})
    EXPECT_THAT(watched->errorNow(), HasSubstr("I/O"));
  device.disk().faults = {};
  // Writes to a third document. The watched ones have to recover without a change of their own,
  // which is why the counter of the large one is still 1 below.
  store->setServerValueP("asset", std::string(32, 'a'), {{"n", 1}});
  world.runFor(1);
  EXPECT_EQ(document->valueNow().table()["_changeCounter"], 1);
  EXPECT_EQ(shown(missing->valueNow()), "{}");
}

TEST_F(ZuDocStoreTest, ShowsWatchedDocumentsOnceTheyCanBeRead) {
  auto store = make<ZuDocStore>(kCatalog);
  outcomeOf(store->applyOverlayToDocumentP(edit("{n = 1}")));
  outcomeOf(store->setLocalStateP("seen", true));
  store->close();
  world.runFor(1);  // its worker ends
  device.disk().faults = {.worksFor = 0};
  store = make<ZuDocStore>(kCatalog);
  Behavior document = store->docValueB("asset", kDoc);
  Behavior field = store->fieldValueB("asset", kDoc, "n");
  Behavior state = store->localStateB("seen");
  Behavior missing = store->docValueB("asset", std::string(32, 'b'));
  world.runFor(20);
  EXPECT_TRUE(document->isErrorNow());
  device.disk().faults = {};
  // Nothing is asked of the store in this time, so it has to try again by itself and then serve
  // documents, fields, local state and a missing document alike.
  world.runFor(20);
  EXPECT_EQ(shown(document->valueNow()), "{_changeCounter = 1,n = 1,}");
  EXPECT_EQ(field->valueNow(), 1);
  EXPECT_EQ(state->valueNow(), true);
  EXPECT_EQ(shown(missing->valueNow()), "{}");
}

TEST_F(ZuDocStoreTest, NeedsNoWatcherToTryAgain) {
  // The store is a temporary that is gone after this statement. It leaves a database file behind,
  // so the next store fails at the disk and not for lack of a file.
  outcomeOf(make<ZuDocStore>(kCatalog)->docChangeCounterP());
  world.runFor(1);  // its worker ends
  device.disk().faults = {.worksFor = 0};
  auto store = make<ZuDocStore>(kCatalog);
  Behavior document = store->docValueB("asset", kDoc);
  world.runFor(2);
  EXPECT_TRUE(document->isErrorNow());
  // Drops the last hold on the behaviour while the store stays open. What was printed until now is
  // cleared, so the check covers just the time without a watcher.
  document = nullptr;
  device.printed().clear();
  world.runFor(20);
  EXPECT_THAT(device.printed(), testing::IsEmpty());
}

TEST_F(ZuDocStoreTest, FollowsDocumentsOnceTheirFileIsMended) {
  auto store = make<ZuDocStore>(kCatalog);
  outcomeOf(store->applyOverlayToDocumentP(edit("{n = 1}")));
  // The worker must have let go of the file before it is renamed, because an open database would
  // go on using the file under its new name.
  store->close();
  world.runFor(1);
  std::filesystem::rename(path, path + ".saved");
  std::filesystem::create_directory(path);
  store = make<ZuDocStore>(kCatalog);
  Behavior document = store->docValueB("asset", kDoc);
  Behavior field = store->fieldValueB("asset", kDoc, "n");
  world.runFor(1);
  EXPECT_THAT(document->errorNow(), HasSubstr("unable to open database file"));
  std::filesystem::remove(path);
  std::filesystem::rename(path + ".saved", path);
  world.runFor(2);
  // Asks for a new behaviour instead of waiting for the old one, while the document's behaviour
  // from the time of the failure is still held.
  field = store->fieldValueB("asset", kDoc, "n");
  world.runFor(1);
  EXPECT_EQ(field->valueNow(), 1);
  document = store->docValueB("asset", kDoc);
  world.runFor(1);
  EXPECT_EQ(shown(document->valueNow()), "{_changeCounter = 1,n = 1,}");
  store->applyOverlayToDocumentP(edit("{n = 2}"));
  world.runFor(1);
  EXPECT_EQ(shown(document->valueNow()), "{_changeCounter = 2,n = 2,}");
}

// The promises are dropped and the store is closed right after the calls, before time could pass.
// The requests must still be carried out, in their order, so that the last edit, n = 100, wins.
TEST_F(ZuDocStoreTest, CarriesOutWritesWhoeverLeaves) {
  auto store = make<ZuDocStore>(kCatalog);
  for (int i = 1; i <= 100; i++)
    store->applyOverlayToDocumentP(edit("{n = " + std::to_string(i) + "}"));
  store->setLocalStateP("seen", false);
  store->close();
  // After close there is nothing left to halt, and the call gives null instead of a promise.
  EXPECT_EQ(store->halt(), nullptr);
  store = make<ZuDocStore>(kCatalog);
  EXPECT_EQ(at(store), "{_changeCounter = 100,n = 100,}");
  EXPECT_EQ(outcomeOf(store->localStateP("seen")), "data, false");
  // Setting the local state counts as a change too: 100 edits and one state make 101, while the
  // document itself stays at 100.
  EXPECT_EQ(outcomeOf(store->docChangeCounterP()), "data, 101");
}

TEST_F(ZuDocStoreTest, NamesStoresAndChecksItsArguments) {
  auto store = make<ZuDocStore>(":memory:");
  auto other = make<ZuDocStore>(":memory:");
  // ":memory:" gets a number appended that makes the store distinct. Its full catalogId therefore
  // leads to the same documents, and another ":memory:" to empty ones.
  auto same = make<ZuDocStore>(store->catalogId());
  EXPECT_THAT(store->catalogId(), testing::MatchesRegex(":memory:[0-9]+"));
  outcomeOf(store->applyOverlayToDocumentP(
      {{"docType", "asset"}, {"docIds", kDoc}, {"overlay", Table{{"n", 1}}}}));
  EXPECT_EQ(at(same), "{_changeCounter = 1,n = 1,}");
  EXPECT_EQ(at(other), "{}");
  // Deleting the previews of one store leaves those of the other.
  EXPECT_EQ(outcomeOf(store->dataCache()->pathP()), "data, " + store->catalogId());

  // The first id is one digit short, the second has capitals, and the rest would let text other
  // than a number or an id into a name from which paths are built.
  for (auto id : {"0123456789abcdef0123456789abcde", "0123456789ABCDEF0123456789ABCDEF",
                  ":memory:/etc", ":temp:x:1", "../../etc", ""}) {
    EXPECT_EQ(errorOf([&] { make<ZuDocStore>(id); }),
              "ZuDocStore: catalogId '" + std::string(id) +
                  "' must be ':memory:', ':temp:', or a 32-digit lowercase hex ID");
  }
  // Faulty arguments such as reserved keys, missing ids or an unknown way to resolve throw at the
  // call. A malformed id given to docValueOnceP arrives through the promise instead, as the last
  // check shows.
  EXPECT_EQ(errorOf([&] { store->applyOverlayToDocumentP(edit("{_docType = 1}")); }),
            "ZuDocStore:applyOverlayToDocument: illegal key _docType");
  EXPECT_EQ(errorOf([&] {
              store->applyOverlayToDocumentP({{"docType", "asset"}, {"overlay", Table()}});
            }),
            "ZuDocStore:applyOverlayToDocument: missing docId or docIds argument");
  EXPECT_THROW((void)store->resolveConflictP("asset", kDoc, 1, "both"), Error);
  EXPECT_EQ(outcomeOf(store->docValueOnceP("asset", "1")),
            "error, ZuDocStore:docValueOnceP: docID must be a 32-digit lowercase hex ID");
}

// A failed opening must not be remembered: the same cache object takes data as soon as the disk
// works, without a new store.
TEST_F(ZuDocStoreTest, ItsDataCacheOpensOnceTheDiskWorks) {
  auto store = make<ZuDocStore>(kCatalog);
  device.disk().faults = {.worksFor = 0};
  EXPECT_THAT(outcomeOf(store->dataCache()->pathP()), testing::StartsWith("error, "));
  auto jpeg = LkData::make("fjord");
  EXPECT_THAT(outcomeOf(store->dataCache()->putP("norway", jpeg)), testing::StartsWith("error, "));
  device.disk().faults = {};
  EXPECT_EQ(outcomeOf(store->dataCache()->putP("norway", jpeg)), "data, fjord");
  EXPECT_THAT(outcomeOf(store->dataCache()->pathP()), testing::EndsWith("/previewCache"));
}

TEST_F(ZuDocStoreTest, GivesWayToTheSlotStore) {
  HxCapabilities::setCapability("ZuDocStore.disable", "true");
  // The capability is checked when a store is made, even for one in memory.
  EXPECT_EQ(errorOf([] { make<ZuDocStore>(":memory:"); }),
            "ZuDocStore disabled to force cutover to HxDocStore");
}

}  // namespace
}  // namespace talvo
