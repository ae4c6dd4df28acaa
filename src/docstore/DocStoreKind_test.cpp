#include "docstore/DocStoreKind.h"

#include <filesystem>

#include "database/LkDatabase.h"
#include "docstore/slots/DocumentFormat.h"
#include "testing/Simulated.h"

namespace talvo {
namespace {

struct DocStoreKindTest : sim::Simulated {
  std::string path = device.disk().root() + "/database";

  /// Opens the file as this kind of store does, adds a document, and returns how many there are. It
  /// leaves the file as if the process had been killed, with the document still in the write-ahead
  /// log.
  int64_t write(DocStoreKind kind) {
    prepareDocStorePath(kind, path);
    LkDatabaseSchema overlaySchema("1.0");
    overlaySchema.useWAL().useAlone();
    overlaySchema.addTable("CREATE TABLE localState( name )").onConflict("replace");
    overlaySchema.addTable("CREATE TABLE documents( docId )").onConflict("replace");
    bool isOverlay = kind == DocStoreKind::overlay;
    auto database = make<LkDatabase>(path, isOverlay ? overlaySchema : DocumentFormat::schema());
    database->exec(isOverlay ? "INSERT INTO documents VALUES( 1 )"
                             : "INSERT INTO documents VALUES( random(), 'main', 1, '', '' )");
    Value count = database->exec("SELECT count( * ) AS n FROM documents").value()["n"];
    constexpr auto kReplace = std::filesystem::copy_options::overwrite_existing;
    for (const char* part : {"", "-wal"})
      std::filesystem::copy_file(path + part, path + part + ".killed", kReplace);
    database->close();
    for (const char* part : {"", "-wal"})
      std::filesystem::rename(path + part + ".killed", path + part);
    return static_cast<int64_t>(count.number());
  }
};

TEST_F(DocStoreKindTest, KeepsTheDocumentsOfBothKinds) {
  EXPECT_EQ(write(DocStoreKind::overlay), 1);
  EXPECT_EQ(write(DocStoreKind::overlay), 2);
  EXPECT_EQ(write(DocStoreKind::slots), 1);
  EXPECT_EQ(write(DocStoreKind::overlay), 3);
  EXPECT_EQ(write(DocStoreKind::slots), 2);
}

TEST_F(DocStoreKindTest, LosesNothingWhereverTheChangeFails) {
  ASSERT_EQ(write(DocStoreKind::slots), 1);
  ASSERT_EQ(write(DocStoreKind::overlay), 1);
  DocStoreKind kind = DocStoreKind::slots;
  int64_t counts[] = {1, 1};
  int failures = 0;
  for (uint64_t step = 0; step < 240; step++) {
    device.disk().faults = {.worksFor = step / 2, .failsFor = step % 2 ? 1 : sim::Disk::kEndless};
    try {
      prepareDocStorePath(kind, path);
    } catch (const Error&) {
      ++failures;
    }
    device.disk().faults = {};
    auto& count = counts[kind == DocStoreKind::overlay];
    ASSERT_EQ(write(kind), ++count) << "step " << step;
    kind = kind == DocStoreKind::overlay ? DocStoreKind::slots : DocStoreKind::overlay;
  }
  EXPECT_GT(failures, 10);
}

TEST_F(DocStoreKindTest, TakesItsDocumentsUpAgainWhenTheOtherKindFoundNoRoom) {
  ASSERT_EQ(write(DocStoreKind::overlay), 1);
  prepareDocStorePath(DocStoreKind::slots, path);
  device.disk().faults = {.room = 0};
  EXPECT_THROW(make<LkDatabase>(path, DocumentFormat::schema()), Error);
  device.disk().faults = {};
  EXPECT_EQ(write(DocStoreKind::overlay), 2);
  EXPECT_EQ(write(DocStoreKind::slots), 1);
}

}  // namespace
}  // namespace talvo
