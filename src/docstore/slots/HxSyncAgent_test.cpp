/*
 * Runs agents against a store and a peer that has a document store of its own, and compares the
 * documents on both sides as text. Time is simulated, so a test decides how far a sync gets before
 * the next edit, stop or restart. The peer can be told to delay, fail or replace its next answer,
 * mostly for one call. The first tests each follow a short story with known values. Two later ones
 * play random histories and check them against a small model of the merge, and against the sum of
 * edits that don't compete.
 */
#include "docstore/slots/HxSyncAgent.h"

#include "core/Format.h"
#include "core/LkTableUtils.h"
#include "docstore/DocStoreModules.h"
#include "docstore/slots/HxTableMerge.h"
#include "docstore/slots/HxTestSyncPeer.h"
#include "docstore/slots/SyncMerge.h"
#include "platform/HxSQLiteDatabase.h"
#include "testing/Documents.h"
#include "testing/Seeds.h"
#include "testing/Simulated.h"

namespace talvo {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::StartsWith;

constexpr const char* kPeerSaid = "error, sync peer rejected one or more documents";

// Sets up one agent named "test". The name shows up in what the tests read: the slot "test-inbox",
// the document "syncPeer-test" and the key "test" in _syncStatus. A test that replaces the store
// or the peer has to call start() again, since an agent keeps the ones it was made with.
struct HxSyncAgentTest : sim::Simulated {
  HxSyncAgentTest() { DocStoreModules::addTo(device.process().modules()); }
  void SetUp() override {
    store = HxDocStore::atPath(":memory:");
    peer = make<HxTestSyncPeer>();
    start();
  }
  void TearDown() override {
    store->close();  // and with it the agent and its peer
    agent = nullptr;
    peer = nullptr;
    store = nullptr;
    Simulated::TearDown();
  }
  void start() { agent = make<HxSyncAgent>(store, peer, "test"); }

  // Gives "data, true" if anything moved, "data, false" if nothing did, and "error, " with the
  // message after a failure.
  std::string sync() { return outcomeOf(agent->syncUntilDoneP()); }
  /// Changes a document by an overlay, here or at the peer.
  void edit(const Ref<HxDocStore>& place, const std::string& overlay, const std::string& id = "a") {
    Table change = tableOf(overlay);
    change.set("_id", id);
    change.set("_slot", "main");
    EXPECT_THAT(outcomeOf(place->applyOverlayP(change)), StartsWith("data"));
  }
  // Writes a whole document and not an overlay, so the fields go and only the mark of the deletion
  // stays.
  void erase(const Ref<HxDocStore>& place, const std::string& id = "a") {
    outcomeOf(place->setDocValueP(doc(id, {{"_deleted", true}})));
  }
  /// Returns a document as text, without ids, numbers and times.
  std::string at(const Ref<HxDocStore>& place, const char* slot = "main", const char* id = "a") {
    Promise<Table> read = place->docValueP(id, slot);
    outcomeOf(read);
    Table document = read->outcome()[0].table().copy();
    for (const char* key : {"_id", "_slot", "_hash", "_changeCounter"}) document.set(key, {});
    const Value status = document["_syncStatus"];
    if (status.isTable()) {
      // The status is kept by agent name. Only the part of "test" is shown, directly under
      // _syncStatus.
      Table own = status.table()["test"].table().copy();
      // What was accepted is reduced to true, so the expected texts say only whether there is such
      // an entry.
      if (!own["accepted"].isAbsent()) own.set("accepted", true);
      if (own["error"].isTable()) {
        Table error = own["error"].table().copy();
        error.set("time", {});
        error.set("version", {});
        own.set("error", error);
      }
      document.set("_syncStatus", own);
    }
    return onOneLine(document);
  }

  Ref<HxDocStore> store;
  Ref<HxTestSyncPeer> peer;
  Ref<HxSyncAgent> agent;
};

TEST_F(HxSyncAgentTest, BringsEachSideWhatTheOtherChanged) {
  edit(store, "{x = 1}", "a");
  edit(peer->docStore(), "{x = 2, y = 3}", "b");
  EXPECT_EQ(sync(), "data, true");
  EXPECT_EQ(at(peer->docStore()), "{x = 1,}");
  EXPECT_EQ(at(store, "main", "b"), "{_syncStatus = {timestamp = 1,},x = 2,y = 3,}");
  // The document "b" that has just been received is a change in the slot "main" too, but it isn't
  // sent back to the peer it came from.
  EXPECT_EQ(sync(), "data, false");

  edit(store, "{y = {_delete = true}}", "b");
  EXPECT_EQ(sync(), "data, true");
  // An edit goes out as the overlay itself, here the removal of y, together with the whole
  // document after it, {x = 2}, and the value both sides last agreed on, {x = 2, y = 3}.
  EXPECT_EQ(
      onOneLine(peer->argsToLastSendUpdatesPCall()),
      "{{_fullDocValue = {x = 2,},_id = \"b\",_previouslyAgreedValue = {_id = \"b\",x = 2,y = "
      "3,},_timestamp = 1,y = {_delete = true,},},}");
  EXPECT_EQ(at(peer->docStore(), "main", "b"), "{x = 2,}");
  // The two deletions cross in one sync, each of a document that the other side had made.
  erase(store, "b");
  erase(peer->docStore(), "a");
  EXPECT_EQ(sync(), "data, true");
  EXPECT_THAT(at(peer->docStore(), "main", "b"), "{_deleted = true,}");
  EXPECT_THAT(at(store), StartsWith("{_deleted = true,"));
}

TEST_F(HxSyncAgentTest, SendsInBatchesAndReceivesInPages) {
  auto fill = [&](const Ref<HxDocStore>& place, const std::string& prefix, int count) {
    Table documents;
    for (int i = 0; i < count; i++) documents.append(doc(prefix + std::to_string(i), {{"n", i}}));
    outcomeOf(place->bulkSetDocValueP(documents));
  };
  fill(store, "here", 50);
  EXPECT_EQ(outcomeOf(agent->sendUpdatesP()), "data, true");
  // Fits batches of four: twelve calls with 4 documents and a last one with 2, all within one
  // sendUpdatesP.
  EXPECT_EQ(peer->countSendUpdatesPCalls(), 13);
  EXPECT_EQ(outcomeOf(agent->sendUpdatesP()), "data, false");

  // An edit is sent at once, however much has just come.
  for (const char* prefix : {"p", "q", "r"}) fill(peer->docStore(), prefix, 100);
  while (outcomeOf(agent->getChangesP()) == "data, true") continue;
  // The 300 documents received above lie before this edit in the order of changes. sendChangesP
  // passes over pages with nothing to send within one call, so the edit goes out with the first
  // call, and the peer's count rises just from 13 to 14.
  edit(store, "{n = 200}", "p7");
  EXPECT_EQ(outcomeOf(agent->sendUpdatesP()), "data, true");
  EXPECT_EQ(at(peer->docStore(), "main", "p7"), "{n = 200,}");
  EXPECT_EQ(peer->countSendUpdatesPCalls(), 14);
}

TEST_F(HxSyncAgentTest, SendsADeletionThatAnotherAgentHasPutInMeanwhile) {
  edit(store, "{x = 1}");
  peer->delayNextSendUpdatesP(20);
  const Promise<bool> sending = agent->sendUpdatesP();
  // The peer has not yet answered for x = 1 when the document is deleted here.
  world.runFor(10);
  erase(store);
  // Shares the stored outbox and position with the first agent, because both have the same name
  // and store.
  auto later = make<HxSyncAgent>(store, peer, "test");
  peer->overrideNextSendUpdatesPResponse(Outcome::error("unreachable"));
  EXPECT_EQ(outcomeOf(later->sendUpdatesP()), "error, unreachable");
  // Now the first agent learns that x = 1 has arrived. It must not clear away the deletion that
  // has meanwhile taken its place in the outbox, or the peer would keep the document.
  outcomeOf(sending);
  EXPECT_EQ(at(peer->docStore()), "{x = 1,}");
  EXPECT_EQ(outcomeOf(later->syncUntilDoneP()), "data, true");
  EXPECT_EQ(at(peer->docStore()), "{_deleted = true,}");
}

TEST_F(HxSyncAgentTest, KeepsAConflictUntilOneSideGivesWay) {
  edit(store, "{x = 42, y = 1}");
  sync();
  edit(store, "{x = 46}");
  edit(peer->docStore(), "{x = 45, y = 2}");
  sync();
  // Both sides changed x from 42, so 46 stays here and the peer's 45 is noted as a conflict. Only
  // the peer changed y, so its 2 is taken. Nothing is sent while the conflict lasts, which is why
  // the peer still has 45 below.
  EXPECT_EQ(at(store),
            "{_syncStatus = {accepted = true,conflicts = {x = 45,},timestamp = 2,},x = 46,y = 2,}");
  EXPECT_EQ(at(peer->docStore()), "{x = 45,y = 2,}");
  // The peer gives way by taking the value from here; then both have 46 and the conflict is gone.
  edit(peer->docStore(), "{x = 46}");
  sync();
  EXPECT_EQ(at(store), "{_syncStatus = {accepted = true,timestamp = 3,},x = 46,y = 2,}");

  edit(store, "{x = 1}");
  edit(peer->docStore(), "{x = 2}");
  sync();
  // This time the side here gives way with x = 2. That frees the document, and y = 5 goes out with
  // it.
  edit(store, "{x = 2, y = 5}");
  sync();
  EXPECT_EQ(at(peer->docStore()), "{x = 2,y = 5,}");
  EXPECT_EQ(at(store), "{_syncStatus = {accepted = true,timestamp = 5,},x = 2,y = 5,}");
}

TEST_F(HxSyncAgentTest, HasNoConflictWithWhatItSentItself) {
  edit(store, "{x = 1, y = 1, s = {a = 1, b = 1}}");
  sync();
  edit(store, "{x = 2, y = {_delete = true}, s = {a = 2}}");
  peer->overrideNextSendUpdatesPResponse(Outcome::error("offline"));
  // Fails in sending, so the agent can't know whether the peer has taken the change.
  sync();
  // The peer has the change nevertheless, and somebody else's edit as well.
  edit(peer->docStore(), "{x = 2, y = {_delete = true}, s = {a = 2, b = 2}}");
  edit(store, "{x = 3, y = 3, s = {a = 1}}");
  EXPECT_EQ(sync(), "data, true");
  // The peer's x = 2 and a = 2 are what was sent from here, so the later 3 and 1 replace them
  // without a conflict. Only b was changed by somebody else, from 1 to 2, and that is kept.
  EXPECT_EQ(at(peer->docStore()), "{s = {a = 1,b = 2,},x = 3,y = 3,}");
}

TEST_F(HxSyncAgentTest, LetsADeletionHereWinButNotOneOfWhatWasEdited) {
  edit(store, "{x = 1, y = 1}", "a");
  edit(store, "{x = 1, y = 1}", "b");
  sync();
  edit(store, "{x = 2}", "a");
  erase(peer->docStore(), "a");
  erase(store, "b");
  edit(peer->docStore(), "{x = 2}", "b");
  sync();
  // "a" was edited here and deleted there: the edit stays and the deletion becomes a conflict. "b"
  // is the reverse, and the deletion made here reaches the peer in spite of the edit there.
  EXPECT_THAT(at(store), HasSubstr("conflicts = {_deleted = true,}"));
  EXPECT_THAT(at(store), HasSubstr("x = 2,y = 1,"));
  EXPECT_EQ(at(peer->docStore(), "main", "b"), "{_deleted = true,}");
}

TEST_F(HxSyncAgentTest, SendsARefusedDocumentAgainOnceItHasChanged) {
  edit(store, "{x = 1}", "a");
  edit(store, "{x = 1}", "b");
  peer->partiallyFailNextSendUpdatesPResponse(
      tableOf("{a = {message = \"too old\", permanent = true}, b = \"busy\"}"));
  EXPECT_EQ(sync(), kPeerSaid);
  EXPECT_EQ(at(store),
            "{_syncStatus = {error = {message = \"too old\",permanent = true,},},x = 1,}");
  EXPECT_EQ(sync(), "data, true");
  // The permanent refusal holds "a" back until it changes, while "b" was only refused for the
  // moment and goes out with the next sync.
  EXPECT_EQ(at(peer->docStore()), "{_empty = true,}");
  EXPECT_EQ(at(peer->docStore(), "main", "b"), "{x = 1,}");
  edit(store, "{x = 2}");
  EXPECT_EQ(sync(), "data, true");
  EXPECT_EQ(at(peer->docStore()), "{x = 2,}");

  // A document that was sent too early is sent again after the others. This isn't a failure.
  edit(store, "{x = 1}", "c");
  peer->partiallyFailNextSendUpdatesPResponse(
      tableOf("{c = {message = \"no album\", isEarly = true}}"));
  EXPECT_EQ(sync(), "data, true");
  EXPECT_EQ(at(peer->docStore(), "main", "c"), "{x = 1,}");

  // A refused document is also sent again once the peer has a newer version.
  edit(store, "{x = 3}");
  peer->partiallyFailNextSendUpdatesPResponse(
      tableOf("{a = {message = \"too old\", permanent = true}}"));
  sync();
  edit(peer->docStore(), "{y = 1}");
  EXPECT_EQ(sync(), "data, true");
  EXPECT_EQ(at(peer->docStore()), "{x = 3,y = 1,}");
}

TEST_F(HxSyncAgentTest, TriesAgainAfterFailures) {
  edit(store, "{x = 1}");
  edit(peer->docStore(), "{x = 1}", "b");
  const Outcome failure = Outcome::error("offline");
  peer->overrideNextChangedDocsPResponse(failure);
  EXPECT_EQ(sync(), "error, offline");
  // Receiving works this time, so the failure comes from the second half of the round.
  peer->overrideNextSendUpdatesPResponse(failure);
  EXPECT_EQ(sync(), "error, offline");
  // A response is an error if it names only documents that were not sent.
  peer->overrideNextSendUpdatesPResponse(Outcome::data(tableOf("{other = \"gone\"}")));
  EXPECT_EQ(sync(), "error, sync peer returned a table that did not have any errors");
  EXPECT_EQ(at(store, "test-resolved"), "{_empty = true,}");
  // The next agent sends what this one couldn't.
  agent->close();
  // Closing the agent has closed its peer as well, so the next agent needs a new one. The unsent
  // document is still in the store here.
  peer = make<HxTestSyncPeer>();
  start();
  EXPECT_EQ(sync(), "data, true");
  EXPECT_EQ(at(peer->docStore()), "{x = 1,}");
  // A limit of 0 documents per call is reported as an invalid response, and x = 2 isn't sent.
  peer->overrideNextMaxUpdatesPerSendResponse(0);
  edit(store, "{x = 2}");
  EXPECT_THAT(sync(), StartsWith("error, HxSyncAgent: sync peer returned invalid response"));
}

TEST_F(HxSyncAgentTest, RefusesAnswersThatMakeNoSense) {
  // Each answer passes the checks that come before the one it is meant to fail: all but the first
  // have a continueFrom, and the last has a valid _id, too.
  const struct {
    const char* answer;
    const char* fault;
  } cases[] = {
      {"{}", "did not contain a valid continueFrom entry (must be number or string)"},
      {"{7, continueFrom = 1}", "item 1 in updates response was not a table"},
      {"{{_id = \"\"}, continueFrom = 1}",
       "item 1 in updates response: _id must be non-empty string"},
      {"{{_id = \"a\"}, continueFrom = 1}",
       "item 1 in updates response: _timestamp must be string or number"},
  };
  LkLogging::log("HxSyncAgent :: test :: activity").setLevel(Log::Level::FATAL);
  for (auto& [answer, fault] : cases) {
    peer->overrideNextChangedDocsPResponse(Outcome::data(tableOf(answer)));
    EXPECT_EQ(outcomeOf(agent->getChangesP()),
              "error, sync peer test: changedDocsP " + std::string(fault));
  }
  // None of the answers has moved the position, as the status document was never written.
  EXPECT_EQ(at(store, "hxSyncAgent", "syncPeer-test"), "{_empty = true,}");
}

TEST_F(HxSyncAgentTest, PassesOverWhatTheStoreRefuses) {
  LkLogging::log("HxSyncAgent").setLevel(Log::Level::FATAL);
  Table answer = tableOf(R"({
      {_id = "a", _timestamp = 1, _deleted = true, type = "asset"},
      {_id = "b", _timestamp = 1, tags = {["Jürgen"] = true}},
      {_id = "c", _timestamp = 1},
      {_id = "d", _timestamp = 1, x = 1},
      continueFrom = "next"})");
  // Tables count from 1, so this is document "c". The line break in its key makes the store refuse
  // it, while the ü in "b" is accepted.
  answer[3].table().set("tags", Table{{"two\nlines", true}});
  peer->overrideNextChangedDocsPResponse(Outcome::data(answer));
  EXPECT_EQ(outcomeOf(agent->getChangesP()), "data, true");
  // The type that came with the deletion isn't kept.
  EXPECT_EQ(at(store), "{_deleted = true,_syncStatus = {timestamp = 1,},}");
  EXPECT_THAT(at(store, "main", "b"), HasSubstr("Jürgen"));
  EXPECT_EQ(at(store, "main", "c"), "{_empty = true,}");
  // "d" comes after the refused document in the same answer and still arrives.
  EXPECT_THAT(at(store, "main", "d"), HasSubstr("x = 1"));
}

TEST_F(HxSyncAgentTest, TakesThePeersDocumentForADamagedOne) {
  const std::string path = device.disk().root() + "/documents";
  // The peer has to outlive the stores that are closed below, which would otherwise close it by
  // way of their agent. Its own store is therefore closed at the end of the test.
  peer->bounceClosure();
  store->close();
  store = HxDocStore::atPath(path);
  start();
  for (const char* id : {"a", "b", "c"})
    edit(store, "{x = 1, y = 1, id = \"" + std::string(id) + "\"}", id);
  sync();
  edit(store, "{_localOnly = {path = 1}}", "a");
  edit(store, "{x = 2}", "b");
  store->close();
  world.runFor(1);  // its worker ends
  // What "b" had before its edit is damaged, too, and up to where the agent has synced.
  for (const char* damaged : {"%x = 1%", "%continueFrom = %"})
    HxSQLiteDatabase(path).exec("UPDATE bodyContent SET value = '{' WHERE value LIKE '" +
                                std::string(damaged) + "'");
  store = HxDocStore::atPath(path);
  start();
  edit(peer->docStore(), "{x = 3}", "a");
  EXPECT_EQ(sync(), "data, true");
  // The local part of "a" outlasts the damage to the rest, which comes from the peer with x = 3
  // and y = 1.
  EXPECT_THAT(at(store), StartsWith("{_localOnly = {path = 1,},_syncStatus = {timestamp = "));
  EXPECT_THAT(at(store), HasSubstr("x = 3,y = 1,"));
  // The edit of "b" is still sent, although the version it was based on can't be read any more.
  EXPECT_THAT(at(peer->docStore(), "main", "b"), HasSubstr("x = 2,y = 1,"));
  peer->docStore()->close();
}

TEST_F(HxSyncAgentTest, MergesAnewWhatChangesMeanwhile) {
  edit(peer->docStore(), "{x = 1}");
  sync();
  edit(peer->docStore(), "{x = 2}");
  Promise<bool> changes = agent->getChangesP();
  // Nineteen edits while the received version is on its way, so the merge can find a document that
  // is newer than the one it has read.
  for (int i = 1; i < 20; i++) edit(store, formatText("{y = %d}", i));
  EXPECT_EQ(outcomeOf(changes), "data, true");
  EXPECT_THAT(at(store), HasSubstr("x = 2"));
  // An empty inbox shows that the merge was completed and not put off by the edits.
  EXPECT_EQ(at(store, "test-inbox"), "{_empty = true,}");
}

TEST_F(HxSyncAgentTest, SharesWhatIsUnderWay) {
  peer->delayNextChangedDocsP(5);
  Promise<bool> receiving = agent->getChangesP();
  Promise<bool> sending = agent->sendUpdatesP();
  // Compares the promises themselves: the second call joins the running operation and starts no
  // other.
  EXPECT_EQ(agent->getChangesP().get(), receiving.get());
  EXPECT_EQ(agent->sendUpdatesP().get(), sending.get());
  world.runUntil([&] { return receiving->isResolved(); });
  // Sending was asked for while receiving ran, so it only begins its work once receiving has
  // ended.
  EXPECT_FALSE(sending->isResolved());
  EXPECT_EQ(outcomeOf(sending), "data, false");
}

TEST_F(HxSyncAgentTest, LooksAgainForWhoAsksMeanwhile) {
  for (int steps = 0; steps < 100; steps++) {
    agent->syncUntilDoneP();
    // Lets the sync run 0 to 99 steps before the edit, so that the edit falls into different
    // phases of a round.
    for (int i = 0; i < steps; i++) world.step();
    const std::string id = "a" + std::to_string(steps);
    store->applyOverlayP({{"_id", id}, {"_slot", "main"}, {"x", steps}});
    // May join the sync that is already running. That one could have looked for local changes
    // before the edit, so it has to add another round for this caller.
    EXPECT_THAT(sync(), StartsWith("data"));
    EXPECT_THAT(at(peer->docStore(), "main", id.c_str()), StartsWith("{x = ")) << steps;
  }
}

TEST_F(HxSyncAgentTest, SyncsByItselfUntilItIsStopped) {
  auto shows = [&](const char* overlay) {
    edit(peer->docStore(), overlay);
    // Longer than the longest pause of 5 seconds, so at least one sync falls into this time.
    world.runFor(6);
    return at(store);
  };
  // The first sync fails, which doubles the pause from 2 to 4 seconds. The next one still comes
  // within the 6 that shows() waits.
  peer->overrideNextChangedDocsPResponse(Outcome::error("offline"));
  agent->startAutomaticSync();
  EXPECT_THAT(shows("{x = 1}"), HasSubstr("x = 1"));
  EXPECT_THAT(shows("{x = 2}"), HasSubstr("x = 2"));
  agent->stopAutomaticSync();
  // The stop came during a pause, with no sync to wait for, so the state is false at once and not
  // "pendingStop".
  EXPECT_EQ(agent->isSyncingAutomaticallyB()->valueNow(), false);
  EXPECT_THAT(shows("{x = 3}"), HasSubstr("x = 2"));

  peer->delayNextChangedDocsP(1);
  agent->startAutomaticSync();
  agent->stopAutomaticSync();
  EXPECT_EQ(agent->isSyncingAutomaticallyB()->valueNow(), "pendingStop");
  // Takes back the stop while the sync still waits for the peer. The sync goes on, and x = 4
  // arrives.
  agent->startAutomaticSync();
  EXPECT_THAT(shows("{x = 4}"), HasSubstr("x = 4"));
  agent->stopAutomaticSync();
  world.runFor(6);
  EXPECT_EQ(agent->isSyncingAutomaticallyB()->valueNow(), false);
}

TEST_F(HxSyncAgentTest, WaitsForTheTriggerOfAPeerThatHasOne) {
  agent->close();
  peer = make<HxTestSyncPeer>(HxTestSyncPeer::Trigger::yes);
  start();
  agent->startAutomaticSync();
  // Lets the first sync, which starts without a trigger, end before the peer has the document.
  world.runFor(1);
  edit(peer->docStore(), "{x = 1}");
  // Four times the longest pause: without a trigger the agent doesn't ask again, however long it
  // waits.
  world.runFor(20);
  EXPECT_EQ(at(store), "{_empty = true,}");
  peer->trigger()->post(true);
  world.runFor(1);
  EXPECT_THAT(at(store), HasSubstr("x = 1"));
}

/// One side of a document, as the histories below know it.
struct Side {
  bool isDeleted = false;
  std::map<char, int> fields = {};  // x and y; a and b, which lie in a table; k if there is one

  // Returns 0 for a field that isn't there. That is unambiguous because set() erases a field whose
  // value becomes 0.
  int operator[](char field) const { return fields.contains(field) ? fields.at(field) : 0; }
  bool operator==(const Side&) const = default;
};
std::ostream& operator<<(std::ostream& out, const Side& side) {
  if (side.isDeleted) out << "deleted ";
  for (auto [field, value] : side.fields) out << field << value << " ";
  return out;
}

/// What two sides should make of a document that both edit.
struct SyncModel {
  // Edits give values from 0 to 3, so as an agreed value this differs from whatever is here. If
  // the peer later deletes the document, receive() thus still counts x or y as edited, which an
  // agreed 0 would not do.
  static constexpr int kRemoved = -1;  // by the peer, while it was changed here

  // The agreed side is the base of the next merge, and conflicts holds the peer's values that were
  // not taken.
  Side here, there, agreed, conflicts;
  bool isNewThere = false;

  void receive() {
    if (!std::exchange(isNewThere, false)) return;
    conflicts = {};
    const Side base = std::exchange(agreed, there);
    if (there.isDeleted && !here.isDeleted) {
      // Decides whether an edit here resists the peer's deletion. x and y count only if they are
      // in both versions with different values: 1 changed to 2 is an edit, but a removed x is not.
      // a and b also count when added or removed, provided the base had their table.
      bool isEdited = base['k'] && (base['a'] != here['a'] || base['b'] != here['b']);
      for (char f : {'x', 'y'}) isEdited = isEdited || (base[f] && here[f] && base[f] != here[f]);
      (isEdited ? conflicts : here) = {.isDeleted = true};
      return;
    }
    for (char f : {'x', 'y', 'a', 'b', 'k'}) {
      // Skips what is equal on both sides and what the peer hasn't changed since the base.
      if (here[f] == there[f] || base[f] == there[f]) continue;
      // A merge of three versions. With base 1, here 1 and there 2, the 2 is taken. With base 1,
      // here 3 and there 2, the 3 stays, 2 becomes a conflict, and the agreed value goes back to
      // 1.
      if (base[f] == here[f]) {
        set(here, f, there[f]);
      } else {
        set(agreed, f, there[f] ? base[f] : kRemoved);
        set(conflicts, f, there[f]);
      }
    }
    // A deletion here wins, so the fields just taken over from the peer are dropped again.
    if (here.isDeleted) here.fields.clear();
  }
  void send() {
    bool isHeldBack = conflicts.isDeleted;
    // One field that still differs from the peer's value holds back the whole document. A field
    // the peer removed has no entry here, as set() erases it at 0, and so it holds nothing back.
    for (auto [f, value] : conflicts.fields) isHeldBack = isHeldBack || here[f] != value;
    if (isHeldBack && !here.isDeleted) return;
    conflicts = {};
    there = agreed = here;
  }
  static void set(Side& side, char field, int value) {
    side.fields[field] = value;
    if (value == 0) side.fields.erase(field);
  }
};

TEST_F(HxSyncAgentTest, AgreesWithASimpleModel) {
  constexpr int kHistories = 60;
  constexpr int kSteps = 25;
  auto random = [&](uint64_t end) { return world.random()() % end; };
  auto sideAt = [&](const Ref<HxDocStore>& place, const std::string& id) {
    Promise<Table> read = place->docValueP(id);
    outcomeOf(read);
    const Table document = read->outcome()[0].table();
    Side side{.isDeleted = document["_deleted"].isTrue()};
    // Takes only numbers under keys of one character, which leaves out the store's own entries
    // such as _changeCounter.
    auto take = [&](const Table& fields) {
      for (auto [key, value] : fields)
        if (value.isNumber() && key.text().size() == 1)
          side.fields[key.text()[0]] = static_cast<int>(value.number());
    };
    take(document);
    if (document["s"].isTable()) take(document["s"].table());
    return side;
  };
  const std::string path = store->path();
  int conflicts = 0;
  peer->bounceClosure();
  for (int history = 0; history < kHistories; history++) {
    const std::string id = "h" + std::to_string(history);
    SyncModel model;
    std::string told = id;
    for (int step = 0; step < kSteps; step++) {
      const bool isHere = random(2) == 0;
      Side& side = isHere ? model.here : model.there;
      const Ref<HxDocStore>& place = isHere ? store : peer->docStore();
      if (random(3) == 0) {
        told += "\nsync";
        if (random(3) == 0) {
          // The app ends in the middle.
          agent->syncUntilDoneP();
          // Ends the app at most 99 / 5000 = 0.0198 seconds after the sync began, so that it
          // breaks off at different points.
          world.runFor(static_cast<double>(random(100)) / 5000);
          store->close();
          store = HxDocStore::atPath(path);
          start();
          told += " twice";
        }
        if (random(3) == 0) peer->partiallyFailNextSendUpdatesPResponse({{id, "busy"}});
        if (random(3) == 0) peer->overrideNextSendUpdatesPResponse(Outcome::error("offline"));
        int tries = 0;
        // The failures prepared above are used up by the first tries, so a sync that still fails
        // after ten is an error of the agent.
        while (!sync().starts_with("data"))
          ASSERT_LT(++tries, 10) << told << "\n" << onOneLine(peer->argsToLastSendUpdatesPCall());
        // A prepared failure is left over if nothing had to be sent. It is removed here, as it
        // would otherwise hit a later sync.
        peer->overrideNextSendUpdatesPResponse({});
        peer->partiallyFailNextSendUpdatesPResponse({});
        // One receive and one send in the agent's order stand for the whole sync, including its
        // restarts and repeated tries.
        model.receive();
        model.send();
        ASSERT_EQ(sideAt(store, id), model.here) << told << "\n" << at(store, "main", id.c_str());
        ASSERT_EQ(sideAt(peer->docStore(), id), model.there) << told;
        conflicts += model.conflicts != Side();
      } else if (!side.isDeleted && random(12) == 0) {
        told += isHere ? "\ndelete" : "\ndelete there";
        erase(place, id);
        side = {.isDeleted = true};
        model.isNewThere = model.isNewThere || !isHere;
      } else if (!side.isDeleted) {
        const Side before = side;
        const char field = "xyab"[random(4)];
        const int value = static_cast<int>(random(4));
        std::string overlay =
            formatText("%s = %s", std::string(1, field),
                       value ? std::to_string(value) : std::string("{_delete = true}"));
        // True for a and b, which lie in the table s. k = 1 goes along, so that the table exists
        // even if the edit only removes a field from it.
        if (field < 'x') {
          overlay = "s = {k = 1, " + overlay + "}";
          side.fields['k'] = 1;
        }
        told += (isHere ? "\n" : "\nthere ") + overlay;
        edit(place, "{" + overlay + "}", id);
        SyncModel::set(side, field, value);
        // An edit at the peer that changes nothing, such as x = 2 where x is 2 already, brings the
        // agent no news.
        model.isNewThere = model.isNewThere || (!isHere && side != before);
      }
    }
  }
  // Makes sure that the random edits meet often enough to test anything: more than 30 syncs must
  // have ended with a conflict.
  EXPECT_GT(conflicts, kHistories / 2);
  peer->docStore()->close();
}

TEST_F(HxSyncAgentTest, LosesNoEditOfTwoDevicesThatDoNotCompete) {
  // The first device edits x and s.a, the second y and s.b. As no field belongs to both, the right
  // result doesn't depend on the order in which the agents sync.
  const char* edits[2][4] = {
      {"{x = 1}", "{x = {_delete = true}}", "{s = {a = 1}}", "{s = {a = 2}}"},
      {"{y = 1}", "{y = {_delete = true}}", "{s = {b = 1}}", "{s = {b = 2}}"}};
  auto random = [&](uint64_t end) { return world.random()() % end; };
  const Ref<HxDocStore> stores[2] = {store, HxDocStore::atPath(":memory:")};
  const Ref<HxSyncAgent> agents[2] = {agent, make<HxSyncAgent>(stores[1], peer, "test")};
  auto sync = [&](uint64_t who) { return outcomeOf(agents[who]->syncUntilDoneP()); };
  for (uint64_t seed : seeds(60)) {
    // Seeding anew for each history lets one that fails be repeated from the seed in its message.
    world.random().seed(seed);
    const std::string id = std::to_string(seed);
    std::string told = "seed " + id;
    Table chosen = tableOf("{n = 1}");
    edit(store, "{n = 1}", id);
    for (uint64_t who : {0, 1}) sync(who);
    for (int step = 0; step < 25; step++) {
      const uint64_t who = random(2);
      told += who == 0 ? "\nhere " : "\nthere ";
      if (random(5) < 3) {
        const char* overlay = edits[who][random(4)];
        told += overlay;
        edit(stores[who], overlay, id);
        // Collects the edits of both devices in the order they were made, as if there were a
        // single document.
        chosen = HxTableMerge::applyOverlay(chosen, tableOf(overlay));
      } else {
        const bool losesAnswer = random(3) == 0;
        told += losesAnswer ? "sync without an answer" : "sync";
        peer->loseAnswersToSendUpdatesP(losesAnswer);
        // The outcome isn't checked, because a sync without an answer may fail. The syncs after
        // the last step have to make up for it.
        sync(who);
        peer->loseAnswersToSendUpdatesP(false);
      }
    }
    // Changes get from one store to the other only by way of the peer, so the agents take turns
    // until nothing can be left on the way.
    for (uint64_t who : {0, 1, 0, 1, 0}) sync(who);
    ASSERT_EQ(at(peer->docStore(), "main", id.c_str()), onOneLine(chosen)) << told;
    // The stores show a _syncStatus before the fields, so only the end is compared: "{n = 1,x =
    // 1,}" without its brace is "n = 1,x = 1,}".
    for (const Ref<HxDocStore>& each : stores)
      ASSERT_THAT(at(each, "main", id.c_str()), testing::EndsWith(onOneLine(chosen).substr(1)))
          << told;
  }
  // The fixture closes only the first store.
  stores[1]->close();
}

TEST_F(HxSyncAgentTest, ComparesDeeplyNestedDocumentsQuickly) {
  auto nested = [](int value) {
    Table table{{"x", value}};
    // Wraps the innermost table 59 times. Work that doubled with each level would take about 2^59
    // steps, so the test measures no time: it passes by ending at all.
    for (int level = 1; level < 60; level++) table = Table{{"inner", table}};
    return table;
  };
  const Table agreed = SyncMerge::agreedAfterLostResponse(nested(3), nested(2), nested(1));
  EXPECT_TRUE(LkTableUtils::deepEquals(agreed, nested(1), 100));
}

}  // namespace
}  // namespace talvo
