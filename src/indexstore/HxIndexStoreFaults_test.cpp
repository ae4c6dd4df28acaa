// What an index is put through on people's devices: restarts, full disks, damaged files, documents
// that came back from a backup.

#include <filesystem>
#include <fstream>

#include "indexstore/IndexFixture.h"
#include "runtime/HxCapabilities.h"
#include "testing/KilledProcess.h"
#include "testing/Seeds.h"

namespace talvo {
namespace {

namespace fs = std::filesystem;
using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

// Each test starts with an open index on the catalog's documents. The tests compare `mapped`, the
// count of documents that were mapped, with the number that had to be, since an index that was
// needlessly built anew would still give the right rows.
struct HxIndexStoreFaultsTest : IndexFixture {
  HxIndexStoreFaultsTest() { open(kCatalog); }
  // The files stay on the disk. What `mapped` gains afterwards is therefore work that the index
  // couldn't take over from the session before.
  void reopen() {
    close();
    open(kCatalog);
  }
  /// All photos of the grid, live.
  std::vector<std::string>& followGrid() {
    // The returned list grows with each answer, so `back()` is what a screen would show now. A
    // photo appears as its id and height / width: width 2 and height 3 give "a 1.5".
    return follow(index->queryB("SELECT docId, aspectRatio FROM aspectRatio ORDER BY docId"));
  }
};
INDEX_TESTS(HxIndexStoreFaultsTest);

TEST_P(HxIndexStoreFaultsTest, MapsEachDocumentOnce) {
  for (int i = 0; i < 71; i++) send("p" + std::to_string(i), "{width = 2, height = 3}");
  EXPECT_EQ(ask("SELECT count(*) FROM aspectRatio"), "71");
  EXPECT_EQ(ask("SELECT count(*) FROM keywords"), "0");
  EXPECT_EQ(mapped, 71U);
  // One photo is added after each restart, so the count goes from 71 to 72 and 73. Mapping the old
  // photos again would give far more.
  for (unsigned photos : {72, 73}) {
    reopen();
    write("p" + std::to_string(photos), "{width = 2, height = 3}");
    EXPECT_EQ(ask("SELECT count(*) FROM aspectRatio"), std::to_string(photos));
    EXPECT_EQ(mapped, photos);
  }
  // Another version makes the existing rows stale although no document has changed. All 73 photos
  // are mapped a second time: 73 + 73 = 146.
  mapVersion = "2";
  reopen();
  EXPECT_EQ(indexed(), expected());
  EXPECT_EQ(mapped, 146U);
}

// The new version has the 3000 photos mapped again, so `mapped` heads from 3000 to about 6000. The
// test stops soon after 3100 and asks for a keyword. With fewer than 5900 mapped when the answer
// comes, the refill can't have been finished, so the query on the other table didn't wait for it.
TEST_P(HxIndexStoreFaultsTest, AnswersFromCurrentTablesWhileAnotherIsBeingFilled) {
  sendMany(3000, "{width = 2, height = 3, keywords = {dog = true}}");
  indexed();
  mapVersion = "2";
  reopen();
  Promise filled = index->queryP("SELECT count(*) FROM aspectRatio");
  // Keeps the first query going while the test turns to the second one. Its outcome is checked at
  // the end.
  filled->runUntilDone();
  world.runUntil([&] { return mapped > 3100; });
  send("new", "{keywords = {cat = true}}");
  EXPECT_EQ(ask("SELECT docId FROM keywords WHERE keyword == ?", {"cat"}), "new");
  EXPECT_LT(mapped, 5900U);
  EXPECT_EQ(outcomeOf(filled), "data, 1 rows");
}

// The photo `b` makes the map of one table fail. That table stops as a whole: its live query keeps
// the rows from before, without the harmless `c`, and a new query gets the error. The keywords of
// all three photos still arrive.
TEST_P(HxIndexStoreFaultsTest, StopsOnlyTheTableWhoseMapFails) {
  write("a", "{width = 2, height = 3, keywords = {dog = true}}");
  auto& grid = followGrid();
  auto& keywords = follow(index->queryB("SELECT docId, keyword FROM keywords ORDER BY docId"));
  world.runFor(1);
  write("b", "{width = 2, height = 3, fault = true, keywords = {cat = true}}");
  write("c", "{width = 2, height = 3, keywords = {bat = true}}");
  EXPECT_EQ(ask("SELECT count(*) FROM aspectRatio"), "This photo can't be mapped");
  EXPECT_EQ(grid.back(), "a 1.5");
  EXPECT_EQ(keywords.back(), "a dog, b cat, c bat");
  // Removes the cause and then opens the index again, after which the stopped table has to catch
  // up.
  write("b", "{fault = {_delete = true}}");
  reopen();
  EXPECT_EQ(indexed(), expected());
}

TEST_P(HxIndexStoreFaultsTest, FollowsAgainOnceTheDiskHasRoom) {
  write("a", "{width = 2, height = 3}");
  auto& grid = followGrid();
  world.runFor(1);
  for (sim::Disk::Faults faults : {sim::Disk::Faults{.isReadOnly = true}, {.room = 0}}) {
    // The documents are written just before the disk is full; the index isn't.
    std::string before;
    // Looks for a moment when a document is written but the grid doesn't show it yet. If the grid
    // has changed by the time the write is resolved, the index was too quick, and another photo is
    // tried. The id contains the number of answers so far, which has grown by then, so each
    // attempt adds a new photo.
    do {
      world.runFor(1);
      before = grid.back();
      Promise written = send("b" + std::to_string(grid.size()), "{width = 2, height = 3}");
      written->runUntilDone();
      world.runUntil([&] { return written->isResolved(); });
    } while (grid.back() != before);
    device.disk().faults = faults;
    world.runFor(10);
    // The live query neither fails nor loses its rows during the fault. Below, it goes on by
    // itself once the fault is gone, without a restart.
    EXPECT_EQ(grid.back(), before);
    EXPECT_THAT(ask("SELECT count(*) FROM aspectRatio"), Not(HasSubstr("1")));
    device.disk().faults = {};
    world.runFor(5);
    EXPECT_NE(grid.back(), before);
  }
  EXPECT_EQ(indexed(), expected());
}

TEST_P(HxIndexStoreFaultsTest, MakesADamagedIndexAnew) {
  for (int i = 0; i < 300; i++)
    send("p" + std::to_string(i), "{width = 2, height = 3, keywords = {dog = true}}");
  std::string before = indexed();
  // Damage the whole file, or a part that only shows when somebody reads it.
  for (std::streamoff from : {0, 20000}) {
    close();
    device.printed().clear();
    // Opening for both reading and writing overwrites the bytes in place. Opening for writing
    // alone would empty the file, which is a different kind of damage.
    std::fstream(indexPath(), std::ios::in | std::ios::out).seekp(from) << std::string(30000, 'x');
    open(kCatalog);
    auto& grid = followGrid();
    world.runFor(10);
    EXPECT_EQ(indexed(), before);
    EXPECT_EQ(shown(index->queryB("SELECT 1 FROM aspectRatio")->valueNow()), "unknown");
    EXPECT_THAT(grid.back(), HasSubstr("p299 1.5"));
    EXPECT_THAT(device.printed(),
                Contains(HasSubstr("HxIndexStore was corrupt. Deleting and rebuilding.")));
  }
  // Damage so little that SQLite sees nothing wrong.
  close();
  // The file remains a well-formed database here, so only the index itself can notice that the
  // value makes no sense.
  HxSQLiteDatabase(indexPath()).exec("UPDATE indexStatus SET needsUpdateFrom = x'7878'");
  open(kCatalog);
  world.runFor(10);
  EXPECT_EQ(indexed(), before);
}

// Here the documents are damaged, not the index. One unreadable photo must not keep the others
// out, including `d`, which is written later.
TEST_P(HxIndexStoreFaultsTest, LeavesOutADamagedDocument) {
  write("a", "{width = 2, height = 3}");
  write("b", "{width = 2, height = 4}");
  write("c", "{width = 2, height = 5}");
  close();
  const std::string path = fs::path(indexPath()).parent_path() / "database";
  // One kind of store has the content in the document's own row, the other finds it by its hash.
  // The three photos differ in height so that none of them shares the body that is damaged for
  // `b`.
  HxSQLiteDatabase(path)
      .prepare(isOverlayStore()
                   ? "UPDATE documents SET localOverlay = x'ff' WHERE docId == ?"
                   : "UPDATE bodyContent SET value = '{' WHERE bodyContentHash == ( SELECT "
                     "bodyContentHash FROM documents WHERE docId == ? )")
      .run(idOf("b"));
  open(kCatalog);
  write("d", "{width = 2, height = 3}");
  EXPECT_EQ(ask("SELECT docId FROM aspectRatio ORDER BY docId"), "a, c, d");
  EXPECT_THAT(device.printed(), Contains(HasSubstr(idOf("b") + "\" is damaged")));
}

TEST_P(HxIndexStoreFaultsTest, IsStillThereWhenThePowerHasFailed) {
  sendMany(300, "{width = 2, height = 3}");
  indexed();
  reopen();
  write("p1", "{width = 3, height = 3}");
  indexed();
  // From here on the disk takes no more writes, so closing can't save anything. The fault is
  // lifted before the power is lost and the index opened again, since only the unsaved state is to
  // be tested.
  device.disk().faults = {.worksFor = 0};
  close();
  device.disk().faults = {};
  device.disk().losePower();
  open(kCatalog);
  mapped = 0;
  EXPECT_EQ(indexed(), expected());
  // The 300 photos were indexed long before, so just the latest work may have to be repeated. An
  // index made anew would map 300.
  EXPECT_LT(mapped, 10U);
}

TEST_P(HxIndexStoreFaultsTest, IsStillThereHoweverSoonTheAppEnds) {
  constexpr unsigned kPhotos = 1000;
  sendMany(kPhotos, "{width = 2, height = 3}");
  indexed();
  mapped = 0;
  // Each session changes one photo and ends after 0 to 29 steps, often in the middle of the work.
  // The width differs each time, so that there is a real change. A single rebuild would map 1000
  // photos, so all 100 sessions together have to stay below that.
  for (int session = 0; session < 100; session++) {
    reopen();
    followGrid();
    send("p0", "{width = " + std::to_string(session + 1) + "}");
    for (uint64_t steps = world.random()() % 30; steps > 0; steps--) world.step();
  }
  EXPECT_LT(mapped, kPhotos);
}

TEST_P(HxIndexStoreFaultsTest, LeavesALockedFileAlone) {
  write("a", "{width = 2, height = 3}");
  indexed();
  close();
  auto lock = std::make_unique<HxSQLiteDatabase>(indexPath());
  // In this mode SQLite keeps its lock after the COMMIT, until the connection is closed. Resetting
  // `lock` below therefore releases the file.
  lock->exec("PRAGMA locking_mode = EXCLUSIVE; BEGIN IMMEDIATE; COMMIT");
  open(kCatalog);
  auto& grid = followGrid();
  // A locked file must not be taken for a damaged one. The query fails with a message, while the
  // live grid gets its rows after the lock is gone.
  EXPECT_THAT(ask("SELECT count(*) FROM aspectRatio"), HasSubstr("they are in use"));
  world.runFor(5);
  lock = nullptr;
  world.runFor(5);
  EXPECT_EQ(grid.back(), "a 1.5");
  EXPECT_EQ(mapped, 1U) << "it is still the same index";
}

// Two definitions on the same documents can't be served together. The second gets an error, and
// the first has to go on unharmed.
TEST_P(HxIndexStoreFaultsTest, ServesOneDefinitionAtATime) {
  write("a", "{width = 2, height = 3}");
  HxIndexStoreImp::addDefinition(device.process().modules(), "OtherIndex", [] {
    HxIndexStoreSchema schema;
    schema.addTable(
        {.sql = "CREATE TABLE ids( id )", .map = [](const Table&, Emit& emit) { emit(1); }});
    return schema;
  });
  auto other = overlayStore ? make<HxIndexStore>(overlayStore, "OtherIndex")
                            : make<HxIndexStore>(slotStore, "OtherIndex");
  EXPECT_THAT(outcomeOf(other->queryP("SELECT * FROM ids")), HasSubstr("they are in use"));
  EXPECT_EQ(indexed(), expected());
}

TEST_P(HxIndexStoreFaultsTest, FindsAnIndexWhereEarlierReleasesKeptIt) {
  // Only this kind of store has an earlier place to look in.
  if (!isOverlayStore()) return;
  write("a", "{width = 2, height = 3}");
  indexed();
  close();
  std::string earlier =
      device.disk().folders().paths.at("spindaraCaches") + "/" + kCatalog + ".zuindex";
  // The files beside the database move too, since the "-wal" file may contain changes that aren't
  // in the main file yet.
  for (auto ending : {"", "-shm", "-wal"})
    if (fs::exists(indexPath() + ending)) fs::rename(indexPath() + ending, earlier + ending);
  open(kCatalog);
  EXPECT_EQ(indexed(), expected());
  // The photo was mapped once, before the move. A second time would mean that the old index was
  // found but not used.
  EXPECT_EQ(mapped, 1U);
  EXPECT_FALSE(fs::exists(earlier));
}

TEST_P(HxIndexStoreFaultsTest, IsMadeAnewWhereTheHostWantsIt) {
  write("a", "{width = 2, height = 3}");
  indexed();
  // Set before reopening, because the wish is to take effect when the index is opened. The same
  // photo is then mapped twice, although nothing has changed.
  HxCapabilities::setCapability("HxIndexStoreImp.rebuildIndexStore", "rebuild");
  reopen();
  EXPECT_EQ(indexed(), expected());
  EXPECT_EQ(mapped, 2U);
}

// The index has seen photos that the restored documents don't contain, so it is ahead of them. It
// has to drop those rows and still pick up what was written since.
TEST_P(HxIndexStoreFaultsTest, NoticesThatTheDocumentsCameBackFromABackup) {
  const std::string database = fs::path(indexPath()).parent_path() / "database";
  write("a", "{width = 2, height = 3}");
  // Before the index is opened again, the documents get no changes, more changes than were lost, or
  // changes to a photo that was lost.
  const std::vector<std::string> writtenEarlier[] = {
      {}, {"f", "g", "h", "i"}, {"k", "l", "m", "e"}};
  for (const auto& photos : writtenEarlier) {
    indexed();
    close();
    fs::copy_file(database, database + ".backup", fs::copy_options::overwrite_existing);
    open(kCatalog);
    for (auto ghost : {"c", "d", "e"}) write(ghost, "{width = 2, height = 3}");
    EXPECT_THAT(indexed(), HasSubstr("e 1.5"));
    close();
    fs::rename(database + ".backup", database);
    // Opens the documents alone, so that the photos are written while no index is watching.
    openDocuments(kCatalog);
    for (const auto& photo : photos) write(photo, "{width = 2, height = 3}");
    open(kCatalog);
    auto& grid = followGrid();
    write("f", "{width = 2, height = 4}");
    // Checked without running the world any further: an answer that contains the new `f` (4 / 2 =
    // 2) must no longer contain the lost `d`.
    EXPECT_THAT(grid.back(), testing::AllOf(HasSubstr("f 2"), Not(HasSubstr("d 1.5"))));
    EXPECT_EQ(indexed(), expected());
  }
  // The documents are deleted altogether.
  close();
  fs::remove(database);
  open(kCatalog);
  auto& grid = followGrid();
  world.runFor(1);
  // The index first answers with its old rows, and then finds out that the documents are gone. The
  // last entry is the answer without rows.
  EXPECT_THAT(grid, ElementsAre("unknown", HasSubstr("a 1.5"), ""));
}

TEST_P(HxIndexStoreFaultsTest, DeletesItsFilesUnderAllClients) {
  write("a", "{width = 2, height = 3}");
  indexed();
  std::vector<std::string> seen;
  // A second client on a thread of its own. Its closure holds `own`, so that the index isn't
  // released before the live query is done.
  device.process().platform<Threads>().start("B", [&] {
    auto own = isOverlayStore() ? make<HxIndexStore>(make<ZuDocStore>(kCatalog), "PhotoIndex")
                                : make<HxIndexStore>(HxDocStore::ofCatalog(kCatalog), "PhotoIndex");
    Behavior photos = own->queryB("SELECT docId FROM aspectRatio");
    photos->onDataE([&](Value rows) { seen.push_back(shown(rows)); });
    (*photos).onDoneE([&, own] {
      seen.push_back("done");
      Universe::current().requestEnd();
    });
    photos->runUntilDone();
  });
  world.runFor(1);
  EXPECT_EQ(outcomeOf(index->haltAndDeleteP()), "data, true");
  // The first client still has its object, and must get an error from it rather than wait forever.
  EXPECT_EQ(ask("SELECT 1 FROM aspectRatio"), "The index has been deleted");
  const Behavior<int64_t> size = index->sizeOfIndexQueueB();
  world.runFor(1);
  EXPECT_TRUE(size->isErrorNow());
  for (auto ending : {"", "-shm", "-wal"}) EXPECT_FALSE(fs::exists(indexPath() + ending));
  world.runFor(1);
  // The other client saw its rows and then the end of the query, with no empty answer in between.
  EXPECT_THAT(seen, ElementsAre("a", "done"));
}

// Deletes the index at once and after 1, 10 and 100 ms, to meet the waiting query in different
// stages. Rows and an error are both fine; only a promise that never resolves is wrong.
TEST_P(HxIndexStoreFaultsTest, AnswersQueriesThatStillWaitWhenItIsDeleted) {
  for (double seconds : {0.0, 0.001, 0.01, 0.1}) {
    sendMany(1000, "{width = 2, height = 3}");
    Promise waiting = index->queryP("SELECT count(*) FROM aspectRatio");
    waiting->runUntilDone();
    world.runFor(seconds);
    index->haltAndDeleteP()->runUntilDone();
    EXPECT_NE(outcomeOf(waiting), "unresolved") << seconds;
    // The index is gone, so the next round needs a new one.
    reopen();
  }
}

TEST_P(HxIndexStoreFaultsTest, LosesNothingWhenItsProcessIsKilled) {
  constexpr int kPhotos = 3000;
  sendMany(kPhotos, "{width = 2, height = 3, keywords = {dog = true}}");
  indexed();
  for (size_t round = 0; round < 8; round++) {
    // Changes once per round, so the first kill meets an index that has to be filled again, and
    // the second one meets whatever the first has left.
    mapVersion = "2." + std::to_string(round);
    for (size_t kill : {0, 1}) {
      // Closed here first, so that the process to be killed opens the files on its own.
      close();
      // Reports every change of the queue's size, and goes on changing photos.
      receiveUntilKilled(2 + (round + kill) % 4, [&](const auto& report) {
        // Both kills of a round change the same sequence of photos. What differs is the first
        // argument above, which ranges from 2 to 5: round 3 gives 2 + 3 % 4 = 5 and then 2 + 4 % 4
        // = 2.
        world.random().seed(round);
        open(kCatalog);
        Behavior size = index->sizeOfIndexQueueB()->onDataB([&](int64_t size) { report(size); });
        followGrid();
        for (int i = 0;; i++) {
          // The first of every three changes sets the width to 0, so that photos also lose their
          // usable ratio and don't just get another one.
          send("p" + std::to_string(world.random()() % kPhotos),
               i % 3 ? "{width = 3}" : "{width = 0}");
          world.runFor(0.001);
        }
      });
      open(kCatalog);
    }
    ASSERT_EQ(indexed(), expected()) << "round " << round;
  }
}

// After any history of faults: once the device works again, the index and every screen show what
// the documents contain.
TEST_P(HxIndexStoreFaultsTest, AgreesWithItsDocumentsAfterAnyHistory) {
  // The documents, their backup and the index share this folder, so removing it at the end of a
  // seed clears all of them.
  const fs::path folder = fs::path(indexPath()).parent_path();
  const std::string queries[] = {"SELECT docId, aspectRatio FROM aspectRatio ORDER BY docId",
                                 "SELECT keyword, count(*) FROM keywords GROUP BY keyword",
                                 "SELECT count(*) FROM aspectRatio JOIN keywords USING( docId )"};
  // Changes are merged into a photo. They add, alter and delete fields, and the last one has
  // values of the wrong type, which the maps must cope with.
  const char* changes[] = {"{width = 2, height = 3}",
                           "{width = 4}",
                           "{width = {_delete = true}}",
                           "{keywords = {dog = true, cat = true}}",
                           "{keywords = {dog = {_delete = true}}}",
                           "{keywords = 7, height = \"tall\"}"};
  for (uint64_t seed : seeds(12)) {
    SCOPED_TRACE("seed " + std::to_string(seed));
    // All choices below come from this generator, so a failing history can be repeated from the
    // seed in the trace.
    world.random().seed(seed);
    auto chance = [&](unsigned n) { return static_cast<unsigned>(world.random()() % n); };
    std::vector<std::pair<std::string, Behavior<Rows>>> screens;
    // The screens go first, since they belong to the index that is being closed. `meanwhile` runs
    // while neither documents nor index are open.
    auto restart = [&](const std::function<void()>& meanwhile) {
      screens.clear();
      close();
      meanwhile();
      open(kCatalog);
    };
    auto copyDocuments = [&](const std::string& from, const std::string& to) {
      // Removes the target's files even if the source has none of that kind. A log left over from
      // another state of the database could otherwise be applied to the copy.
      for (auto ending : {"", "-wal", "-journal"}) {
        fs::remove(folder / (to + ending));
        if (fs::exists(folder / (from + ending)))
          fs::copy_file(folder / (from + ending), folder / (to + ending));
      }
    };
    for (int step = 0; step < 60; step++) {
      auto& faults = device.disk().faults;
      // Twelve of the 18 numbers have a case of their own. The other six change a single photo,
      // which makes that a third of all steps.
      switch (chance(18)) {
        case 0: {
          const std::string& sql = queries[chance(3)];
          screens.emplace_back(sql, index->queryB(sql));
          break;
        }
        case 1:
          screens.clear();
          break;
        case 2:
          faults = {.room = chance(200000)};
          break;
        case 3:
          faults = {.worksFor = chance(200), .failsFor = chance(200)};
          break;
        case 4:
          faults = {};
          break;
        case 5:
          sendMany(static_cast<int>(chance(300)), changes[chance(6)]);
          break;
        case 6:
          restart([] {});
          break;
        case 7:
          // Unique within the run of a seed, since there are fewer than 100 steps: seed 3 and step
          // 7 give 307.
          restart([&] { mapVersion = std::to_string(seed * 100 + static_cast<uint64_t>(step)); });
          break;
        case 8:  // the disk damages pages of the index's file; SQLite may miss smaller damage
          restart([&] {
            constexpr unsigned kPage = 4096;
            std::fstream file(indexPath(), std::ios::in | std::ios::out);
            file.seekp(kPage * chance(15)) << std::string(kPage * (1 + chance(2)), 'x');
          });
          break;
        case 9:  // the documents are backed up
          copyDocuments("database", "backup");
          break;
        case 10:  // they come back, and go on without their index
          if (!fs::exists(folder / "backup")) break;
          // The copies and the writes that follow have to succeed, or the documents themselves
          // would be incomplete.
          faults = {};
          restart([&] {
            device.disk().losePower();  // before the copy, which it could undo
            copyDocuments("backup", "database");
            // Half of the time the index meets the restored documents as they are, otherwise after
            // up to 300 changes that it hasn't seen.
            if (chance(2) == 0) return;
            openDocuments(kCatalog);
            sendMany(1 + static_cast<int>(chance(300)), changes[chance(6)]);
            close();
          });
          break;
        case 11:  // the power fails
          // The disk fails before the index is closed, so that closing can't save what the power
          // failure is meant to destroy.
          faults = {.worksFor = 0};
          restart([&] {
            faults = {};
            device.disk().losePower();
          });
          break;
        default:
          send("p" + std::to_string(chance(300)), changes[chance(6)])->runUntilDone();
      }
      // Waits for 0 to 0.99 seconds, so the next step often comes while the work of this one is
      // unfinished.
      world.runFor(static_cast<double>(chance(100)) * 0.01);
    }
    // Only now must everything agree. During the history, errors and old rows are allowed.
    device.disk().faults = {};
    world.runFor(10);
    (void)indexed();  // the first query of a damaged part fails, and has the index made anew
    ASSERT_EQ(indexed(), expected());
    world.runFor(10);  // they may have seen a damaged index
    // A screen that was opened before the faults must show the same as a query that is asked now.
    for (auto& [sql, rows] : screens) ASSERT_EQ(shown(rows->valueNow()), ask(sql));
    restart([&] { fs::remove_all(folder); });
  }
}

}  // namespace
}  // namespace talvo
