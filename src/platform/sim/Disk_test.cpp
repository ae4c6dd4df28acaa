/*
 * Checks how SQLite databases and plain files fare on the simulated disk. The database tests set
 * `disk.faults`, run statements that may fail, and then count the rows through a new connection to
 * see what was kept.
 */
#include "platform/HxSQLiteDatabase.h"
#include "testing/ErrorOf.h"
#include "testing/Simulated.h"

namespace talvo::sim {
namespace {

struct DiskTest : Simulated {
  Disk& disk = device.disk();
  std::string path = disk.root() + "/notes.db";

  int64_t count() {
    HxSQLiteDatabase database(path);
    auto read = database.prepare("SELECT count( * ) FROM notes");
    read.step();
    return read.integer(0);
  }
};

TEST_F(DiskTest, FailsForDatabases) {
  HxSQLiteDatabase database(path);
  database.exec("CREATE TABLE notes( body )");
  // One row is larger than the 50000 bytes of room set below, so it can't fit.
  auto add = [&] { database.exec("INSERT INTO notes VALUES( zeroblob( 100000 ) )"); };
  add();
  disk.faults = {.isReadOnly = true};
  EXPECT_EQ(errorOf([&] { HxSQLiteDatabase(path).exec("DELETE FROM notes"); }),
            "attempt to write a readonly database");
  EXPECT_EQ(count(), 1);
  disk.faults = {.room = 50000};
  EXPECT_EQ(errorOf(add), "database or disk is full");
  disk.faults = {.worksFor = 3};
  EXPECT_EQ(errorOf(add), "disk I/O error");
  disk.faults = {};
  EXPECT_EQ(count(), 1);
  add();
  EXPECT_EQ(count(), 2);
}

TEST_F(DiskTest, LeavesTransactionsWholeWhereverItFails) {
  HxSQLiteDatabase(path).exec("PRAGMA journal_mode = WAL; CREATE TABLE notes( body )");
  int64_t expected = 0;
  // Each round lets one more operation succeed, so the failure moves on through opening, writing
  // and committing until the whole transaction gets through.
  for (uint64_t step = 0;; step++) {
    disk.faults = {.worksFor = step};
    std::string error = errorOf([&] {
      HxSQLiteDatabase(path).exec(
          "BEGIN; INSERT INTO notes VALUES( 1 ); INSERT INTO notes VALUES( 2 ); COMMIT");
    });
    disk.faults = {};
    int64_t now = count();
    if (error == "no error") {
      EXPECT_EQ(now, expected + 2);
      EXPECT_GT(step, 5U);
      break;
    }
    // A commit that reports an error may still be in the file, so both rows or neither can be
    // there, but not one. Rows that were kept count for the next round.
    ASSERT_THAT(now, testing::AnyOf(expected, expected + 2));
    expected = now;
  }
}

TEST_F(DiskTest, LosesOnlyWhatDatabasesDidNotSync) {
  HxSQLiteDatabase(path).exec("PRAGMA journal_mode = WAL; CREATE TABLE notes( body )");
  // The result is the last commit before the power failure. With synchronous = NORMAL, SQLite
  // doesn't wait for the disk.
  for (auto [synchronous, kept] :
       {std::pair("FULL", 1), std::pair("NORMAL", 1), std::pair("FULL", 2)}) {
    {
      HxSQLiteDatabase database(path);
      database.exec(std::string("PRAGMA synchronous = ") + synchronous);
      database.exec("INSERT INTO notes VALUES( 1 )");
      // Closing the database would otherwise copy the WAL into the main file and sync it, and
      // there would be nothing left to lose.
      disk.faults = {.worksFor = 0};
    }
    disk.faults = {};
    disk.losePower();
    EXPECT_EQ(count(), kept) << synchronous;
  }
}

TEST_F(DiskTest, OutlivesItsProcess) {
  disk.openToAppend(disk.root() + "/log")->write("text");
  // The disk belongs to the name of the process, so a second "main" finds the file.
  EXPECT_EQ(world.startProcess("main").disk().read(disk.root() + "/log"), "text");
  EXPECT_NE(world.startProcess("another").disk().root(), disk.root());
}

}  // namespace
}  // namespace talvo::sim
