#include "docstore/overlay/ZuDocStoreImp.h"

#include <algorithm>
#include <filesystem>
#include <fstream>

#include "core/Format.h"
#include "core/HostDebugger.h"
#include "core/LkTableUtils.h"
#include "docstore/HxZuDocStorePath.h"
#include "docstore/overlay/OverlayDatabase.h"
#include "platform/LkDeviceUtils.h"
#include "testing/Documents.h"
#include "testing/ErrorOf.h"
#include "testing/KilledProcess.h"
#include "testing/Seeds.h"
#include "testing/Simulated.h"
#include "util/LkFileUtils.h"

namespace talvo {
namespace {

namespace fs = std::filesystem;
using testing::ElementsAre;
using testing::EndsWith;
using testing::HasSubstr;

const std::string kCatalog = "0123456789abcdef0123456789abcdef";

std::string idOf(int64_t n) { return formatText("%032d", n); }
Table idsOf(int64_t first, int64_t last) {
  Table ids;
  for (int64_t n = first; n <= last; n++) ids.append(idOf(n));
  return ids;
}

struct ZuDocStoreImpTest : sim::Simulated {
  Ref<ZuDocStoreImp> store = make<ZuDocStoreImp>(":memory:1");
  void TearDown() override {
    store = nullptr;
    sim::Simulated::TearDown();
  }

  void edit(const Table& docIds, std::string_view overlay) {
    store->applyOverlay({{"docType", "asset"}, {"docIds", docIds}, {"overlay", tableOf(overlay)}});
  }
  void edit(std::string_view overlay) { edit(idsOf(1, 1), overlay); }
  void serve(std::string_view value) { store->setServerValue("asset", idOf(1), tableOf(value)); }
  /// Returns the document's number and content and, behind a bar, its overlay.
  std::string at(int64_t n) {
    Values values = store->docValue("asset", idOf(n));
    Table document = values[0].table();
    std::string number = document["_changeCounter"].toText();
    for (const char* key : {"_docId", "_docType", "_changeCounter"}) document.set(key, {});
    return number + " " + onOneLine(document) + " | " + onOneLine(values[1]);
  }
  std::string now() { return at(1); }
};

TEST_F(ZuDocStoreImpTest, MergesEditsIntoWhatWaits) {
  EXPECT_EQ(now(), "nil {} | {}");
  edit(idsOf(1, 5), "{favorite = true, title = 1}");
  edit(idsOf(4, 4), "{stuff = {foo = 42}}");
  EXPECT_EQ(at(4),
            "6 {favorite = true,stuff = {foo = 42,},title = 1,} | "
            "{favorite = true,stuff = {foo = 42,},title = 1,}");
  EXPECT_EQ(at(5), "5 {favorite = true,title = 1,} | {favorite = true,title = 1,}");
  edit("{favorite = {_delete = true}, rating = 0}");
  EXPECT_EQ(now(),
            "7 {rating = 0,title = 1,} | {favorite = {_delete = true,},rating = 0,title = 1,}");
  edit("{stuff = {_replace = true, bar = 94}}");
  EXPECT_THAT(now(), HasSubstr("stuff = {_replace = true,bar = 94,},title = 1,} | "));
  EXPECT_THAT(now(), EndsWith("stuff = {bar = 94,},title = 1,}"));
  edit("{_replace = true, bar = 94}");
  EXPECT_EQ(now(), "9 {_replace = true,bar = 94,} | {bar = 94,}");
  edit("{_localOnly = {path = 1}}");
  edit("{_deleted = true}");
  EXPECT_THAT(now(), testing::StartsWith("11 {_deleted = true,_localOnly = {path = 1,},"));
}

TEST_F(ZuDocStoreImpTest, RefusesFaultyEditsAsAWhole) {
  edit("{title = 1}");
  auto attempt = [&](const Table& args) { return errorOf([&] { store->applyOverlay(args); }); };
  Table ids = idsOf(1, 2), overlay{{"title", 2}};
  EXPECT_EQ(attempt({{"docType", "album"}, {"docIds", ids}, {"overlay", overlay}}),
            "docType mismatch: expected asset got album (id = " + idOf(1) + ")");
  EXPECT_EQ(attempt({{"docIds", ids}, {"overlay", overlay}}),
            "ZuDocStoreImp:applyOverlay: docType must be provided when creating new documents");
  EXPECT_EQ(attempt({{"docType", "asset"},
                     {"docIds", Table::list({idOf(1), "short"})},
                     {"overlay", overlay}}),
            "Not a uuid: short");
  EXPECT_EQ(attempt({{"docIds", ids}, {"overlay", 1}}),
            "ZuDocStoreImp:applyOverlay: overlay must be a table");
  EXPECT_EQ(attempt({{"docIds", ids}, {"overlay", Table{{"_docType", 1}}}}),
            "ZuDocStoreImp:applyOverlay: illegal key _docType");
  EXPECT_THAT(attempt({{"docIds", ids}, {"overlay", overlay}, {"clearLocalOverlay", true}}),
              HasSubstr("internal option only"));
  EXPECT_TRUE(store->docValue("album", idOf(1))[0].table()["title"].isAbsent());
  EXPECT_THROW(store->docValue("asset", "../1"), Error);
  EXPECT_EQ(now(), "1 {title = 1,} | {title = 1,}");
  EXPECT_EQ(store->docChangeCounter(), 2);
}

TEST_F(ZuDocStoreImpTest, StampsEditsAndStopsInTheDebugger) {
  auto phone = std::make_shared<LkDeviceUtils>();
  phone->deviceName = "Ada's phone";
  device.process().provide(phone);
  struct Debugger final : HostDebugger {
    void halt(std::string_view) override { ++halts; }
    void onError(std::string_view message) override { errors.emplace_back(message); }
    int halts = 0;
    std::vector<std::string> errors;
  } debugger;
  device.process().setDebugger(&debugger);
  store->applyOverlay({{"docType", "asset"},
                       {"docIds", idsOf(1, 1)},
                       {"overlay", Table{{"_halt", true}}},
                       {"addRevTimestamp", true}});
  EXPECT_THAT(now(), testing::MatchesRegex(
                         "1 .changedAtTime = \"2021-01-01T00:00:0.\\....\",changedOnDevice = "
                         "\"Ada's phone\",. .*"));
  EXPECT_EQ(debugger.halts, 1);
  EXPECT_THROW(store->docValue("album", "1"), Error);
  EXPECT_THAT(debugger.errors, testing::ElementsAre(HasSubstr("docID")));
  device.process().setDebugger(nullptr);
}

TEST_F(ZuDocStoreImpTest, KeepsEditsBesideWhatTheServiceSends) {
  serve("{favorite = true, title = 1}");
  EXPECT_THAT(now(), EndsWith(R"( | {_zuMetadataUploadStatus = "uploaded",})"));
  edit("{title = 9}");
  EXPECT_EQ(now(), "2 {favorite = true,title = 9,} | {title = 9,}");
  serve("{favorite = true, title = 2}");
  std::string conflict = now();
  EXPECT_THAT(conflict, testing::StartsWith("3 {_conflict = {title = 2,},_zuMetadataUploadStatus = "
                                            "\"conflict\",favorite = true,title = 9,}"));
  serve("{favorite = true, title = 2}");
  EXPECT_EQ(now(), conflict);
  serve("{baz = 1, title = 2}");
  EXPECT_THAT(now(), testing::StartsWith("4 {_conflict = {title = 2,},"));
  serve("{baz = 1}");
  EXPECT_THAT(now(), HasSubstr("_conflict = {title = {_deleted = true,},}"));
  edit("{title = {_deleted = true}}");
  EXPECT_EQ(store->sendDiagnosticLogData()->body.table().length(), 3U);
  serve("{baz = 2}");
  EXPECT_EQ(now(), R"(7 {_zuMetadataUploadStatus = "uploaded",baz = 2,} | )"
                   R"({_zuMetadataUploadStatus = "uploaded",})");
  Table log = store->sendDiagnosticLogData()->body.table();
  EXPECT_EQ(log[4].table()["conflictResolved"], true);
  Values parts = store->docValue("asset", idOf(1), /*separateValues=*/true);
  EXPECT_EQ(parts[0].table()["baz"], 2);
}

TEST_F(ZuDocStoreImpTest, TakesADocumentWhoseIdWasTakenForAnothers) {
  const Table ids = idsOf(1, 1);
  store->applyOverlay({{"docType", "album"}, {"docIds", ids}, {"overlay", Table{{"name", "a"}}}});
  store->setServerValue("asset", idOf(1), {{"_deleted", true}}, false);
  EXPECT_EQ(store->docValue("album", idOf(1))[0].table()["name"], "a");
  store->setServerValue("asset", idOf(1), {{"title", 1}}, false);
  // A document that the service has sent isn't replaced by one of another type.
  store->setServerValue("album", idOf(1), {{"name", "b"}}, false);
  EXPECT_THAT(now(), testing::StartsWith("2 {_zuMetadataUploadStatus = \"uploaded\",title = 1,}"));
}

TEST_F(ZuDocStoreImpTest, TakesTheServicesDocumentForADamagedOneOnceItIsOpenedAgain) {
  const std::pair<const char*, const char*> cases[] = {
      {"serverBaseValue", "{stars = 5,title = 2,}"},  // the edits are still there
      {"localOverlay", "{_zuMetadataUploadStatus = \"uploaded\",title = 2,}"},
  };
  for (const auto& [damaged, left] : cases) {
    store = make<ZuDocStoreImp>(kCatalog);
    serve("{title = 1}");
    edit("{stars = 5}");
    store->close();
    HxSQLiteDatabase(ZuDocStoreImp::fileOf(kCatalog).toText())
        .exec("UPDATE documents SET " + std::string(damaged) + " = x'ff'");
    store = make<ZuDocStoreImp>(kCatalog);
    EXPECT_THROW(serve("{title = 2}"), Error);
    store->close();
    store = make<ZuDocStoreImp>(kCatalog);
    serve("{title = 2}");
    EXPECT_THAT(now(), HasSubstr(left));
    store->close();
  }
}

TEST_F(ZuDocStoreImpTest, PassesOverDamagedDocuments) {
  store = make<ZuDocStoreImp>(kCatalog);
  edit(idsOf(1, 4), "{title = 1}");
  store->close();
  HxSQLiteDatabase(ZuDocStoreImp::fileOf(kCatalog).toText())
      .exec("UPDATE documents SET localOverlay = x'ff' WHERE changeCounter != 3");
  store = make<ZuDocStoreImp>(kCatalog);
  const Table page = store->changedDocs({{"fromChangeCounter", 1}});
  ASSERT_EQ(page.length(), 1U);
  EXPECT_EQ(page[1].table()["_docId"], idOf(3));
  EXPECT_EQ(page["continueFrom"], 5);
}

// SQLite can read such a page, but not find its documents.
TEST_F(ZuDocStoreImpTest, NoticesDamageInPartOfAPage) {
  store = make<ZuDocStoreImp>(kCatalog);
  for (int64_t n = 1; n <= 100; n++) edit(idsOf(n, n), "{title = 1}");
  store->close();
  const std::string path = ZuDocStoreImp::fileOf(kCatalog).toText();
  constexpr size_t kPage = 4096;
  std::string bytes = LkFileUtils::readFile(path)[0].toText();
  const size_t row = bytes.rfind(idOf(50) + "asset");
  ASSERT_NE(row, bytes.npos);
  const size_t end = (row / kPage + 1) * kPage;
  bytes.replace(row, end - row, end - row, '\0');
  ASSERT_TRUE(LkFileUtils::replaceFile(path, bytes).isData());
  store = make<ZuDocStoreImp>(kCatalog);
  EXPECT_EQ(store->changedDocs({{"fromChangeCounter", 1}, {"limit", 50}}).length(), 50U);
}

// Whatever happens to the file, the store opens again with all documents that are still in it.
TEST_F(ZuDocStoreImpTest, KeepsTheDocumentsThatDamageHasLeft) {
  std::string told;
  runSeeds(20, told, [&](uint64_t seed) {
    std::mt19937_64 random(seed);
    auto pick = [&](uint64_t count) { return random() % count; };
    const std::string catalog = idOf(static_cast<int64_t>(seed));
    const std::string path = ZuDocStoreImp::fileOf(catalog).toText();
    store = make<ZuDocStoreImp>(catalog);
    const auto count = static_cast<int64_t>(1 + pick(300));
    std::map<int64_t, std::string> before;
    for (int64_t n = 1; n <= count; n++) {
      edit(idsOf(n, n), "{title = " + std::to_string(n) + "}");
      if (pick(3) == 0) store->setServerValue("asset", idOf(n), {{"stars", n}});
      before[n] = at(n);
      // Nobody can notice damage inside a long text.
      if (pick(20) != 0) continue;
      edit(idsOf(n, n), "{caption = \"" + std::string(pick(20000), 'c') + "\"}");
      before.erase(n);
    }
    store->setLocalState("position", "far");
    const bool isKilled = pick(2) == 0;  // then the latest edits are in the write-ahead log
    const std::string log = path + "-wal";
    if (isKilled)
      for (const std::string& file : {path, log}) fs::copy_file(file, file + ".killed");
    store->close();
    if (isKilled)
      for (const std::string& file : {path, log}) fs::rename(file + ".killed", file);

    constexpr uint64_t kPage = 4096;
    const uint64_t pages = fs::file_size(path) / kPage + 1;
    const uint64_t first = pick(pages), damaged = std::min(pages - first, 1 + pick(3));
    uint64_t lostPages = damaged;
    if (pick(4) == 0) {
      lostPages = pages - first;
      fs::resize_file(path, first * kPage + pick(kPage));
      told = "cut off after " + std::to_string(first) + " pages";
    } else {
      std::fstream file(path, std::ios::in | std::ios::out);
      file.seekp(static_cast<std::streamoff>(first * kPage));
      file << std::string(damaged * kPage, pick(2) == 0 ? 'x' : '\0');
      told = std::to_string(damaged) + " pages from " + std::to_string(first);
    }

    store = make<ZuDocStoreImp>(catalog);
    // A document may be damaged although SQLite can read it. The store learns that from its
    // readers.
    for (int64_t n = 1; n <= count; n++) (void)errorOf([&] { (void)at(n); });
    store->close();
    store = make<ZuDocStoreImp>(catalog);
    uint64_t lost = 0;
    for (int64_t n = 1; n <= count; n++) {
      const std::string now = at(n);
      lost += now == "nil {} | {}" ? 1 : 0;
      if (now != "nil {} | {}" && before.contains(n)) EXPECT_EQ(now, before[n]);
    }
    EXPECT_LE(lost, lostPages * 60);  // as many as fit on these pages
    const bool isReplaced = fs::exists(fs::path(path).parent_path() / "unreadable database");
    EXPECT_EQ(store->localState("position"), isReplaced ? Value() : Value("far"));
    edit(idsOf(1, count), "{title = 0}");
    store->close();
  });
}

// Otherwise the files of deleted photos would be imported after the update.
TEST_F(ZuDocStoreImpTest, CountsTheDocumentsOfAnEarlierVersionAsComplete) {
  const std::string catalog = idOf(1);
  store = make<ZuDocStoreImp>(catalog);
  EXPECT_EQ(store->localState(OverlayDatabase::kUnknownOriginals), true);
  // That version didn't write these.
  for (const char* name : {OverlayDatabase::kUnknownOriginals, "folders"})
    store->setLocalState(name, {});
  store->close();
  store = make<ZuDocStoreImp>(catalog);
  EXPECT_EQ(store->localState(OverlayDatabase::kUnknownOriginals), OverlayDatabase::kOnlyMoved);
  store->close();
}

TEST_F(ZuDocStoreImpTest, TellsAnOldBackupFromOneOfSeveralSteps) {
  const std::string catalog = idOf(1);
  const fs::path folder = fs::path(ZuDocStoreImp::fileOf(catalog).toText()).parent_path();
  const fs::path backup = folder.string() + ".backup", first = folder.string() + ".first";
  auto copy = [](const fs::path& from, const fs::path& to) {
    fs::copy(from, to, fs::copy_options::recursive | fs::copy_options::overwrite_existing);
  };
  auto start = [&](int title) {
    store = make<ZuDocStoreImp>(catalog);
    edit(idsOf(1, 1), "{title = " + std::to_string(title) + "}");
    store->close();
  };
  for (int title = 1; title <= 3; title++) {
    start(title);
    copy(folder, backup);
    if (title == 1) copy(folder, first);
  }
  fs::remove_all(folder);
  copy(backup, folder);
  start(4);
  EXPECT_FALSE(fs::exists(folder / "unreadable database"));
  copy(first, folder);
  start(5);
  EXPECT_TRUE(fs::exists(folder / "unreadable database"));
}

// When a large file is opened, damage in its middle isn't noticed before all documents are read.
TEST_F(ZuDocStoreImpTest, ReplacesALargeDamagedFileThoughTheAppsFoldersHaveMoved) {
  store = make<ZuDocStoreImp>(kCatalog);
  edit(idsOf(1, 20), "{caption = \"" + std::string(1 << 20, 'c') + "\"}");
  store->setLocalState("folders", "/before\n/before");
  store->close();
  const std::string path = ZuDocStoreImp::fileOf(kCatalog).toText();
  std::fstream file(path, std::ios::in | std::ios::out);
  file.seekp(static_cast<std::streamoff>(fs::file_size(path) / 2 / 4096 * 4096));
  file << std::string(4096, 'x');
  file.close();
  EXPECT_THROW(make<ZuDocStoreImp>(kCatalog), HxSQLiteError);
  store = make<ZuDocStoreImp>(kCatalog);
  EXPECT_THAT(at(1), HasSubstr("ccc"));
  store->close();
}

TEST_F(ZuDocStoreImpTest, ReplacesADamagedFileThoughTheAppIsKilledMeanwhile) {
  const std::string path = ZuDocStoreImp::fileOf(kCatalog).toText(), log = path + "-wal";
  store = make<ZuDocStoreImp>(kCatalog);
  edit(idsOf(1, 100), "{title = 1}");
  fs::copy_file(log, log + ".killed");
  store->close();
  fs::remove(path);
  store = make<ZuDocStoreImp>(kCatalog);
  edit("{title = 2}");
  store->close();
  // The damaged file was put aside, but not its write-ahead log.
  fs::rename(path, path + "-replacement");
  fs::rename(log + ".killed", log);
  store = make<ZuDocStoreImp>(kCatalog);
  EXPECT_THAT(now(), HasSubstr("title = 2"));
  store->close();
}

TEST_F(ZuDocStoreImpTest, LooksForLostOriginalsThoughTheDiskFailsAtAnyStep) {
  bool isOver = false;
  for (uint64_t steps = 0; !isOver; steps++) {
    const std::string catalog = idOf(static_cast<int64_t>(steps));
    const std::string path = ZuDocStoreImp::fileOf(catalog).toText();
    store = make<ZuDocStoreImp>(catalog);
    store->setLocalState(OverlayDatabase::kUnknownOriginals, false);
    edit("{title = 1}");
    store->close();
    std::fstream(path, std::ios::in | std::ios::out) << std::string(100, 'x');
    device.disk().faults = {.worksFor = steps, .failsFor = 1};
    (void)errorOf([&] { store = make<ZuDocStoreImp>(catalog); });
    isOver = device.disk().faults.worksFor > 0;
    device.disk().faults = {};
    if (store->hasBeenOrWillBeClosed()) store = make<ZuDocStoreImp>(catalog);
    (void)errorOf([&] { store->setLocalState("position", "far"); });
    store->close();
    store = make<ZuDocStoreImp>(catalog);
    EXPECT_EQ(store->localState(OverlayDatabase::kUnknownOriginals), true) << steps;
    store->close();
  }
}

TEST_F(ZuDocStoreImpTest, EndsEditsThatChangeNothing) {
  serve("{title = 1, stuff = {a = 1}}");
  edit("{title = 2, cover = {_id = 1}}");
  edit("{title = 1, cover = {_delete = true}, stuff = {a = 1}}");
  serve("{title = 1, stuff = {a = 1}}");
  EXPECT_EQ(now(), R"(4 {_zuMetadataUploadStatus = "uploaded",stuff = {a = 1,},title = 1,} | )"
                   R"({_zuMetadataUploadStatus = "uploaded",})");
  edit("{title = 1, rating = 3}");
  for (int i = 0; i < 2; i++) serve("{title = 1, stuff = {a = 1}}");
  EXPECT_THAT(now(), testing::AllOf(testing::StartsWith("6 "), EndsWith(" | {rating = 3,}")));
  edit("{cover = {_delete = true}}");
  serve("{title = 1, cover = 7}");
  EXPECT_THAT(now(), EndsWith(" | {rating = 3,}"));
}

TEST_F(ZuDocStoreImpTest, SendsADeletionWhateverComesMeanwhile) {
  serve("{title = 1}");
  edit("{_deleted = true}");
  serve("{title = 2}");
  EXPECT_EQ(now(), "3 {_deleted = true,} | {_deleted = true,}");
  edit("{_bump = 1}");
  EXPECT_THAT(now(), EndsWith(" | {_bump = 1,_deleted = true,}"));
  serve("{_deleted = true}");
  EXPECT_THAT(now(), HasSubstr("\"uploaded\""));
}

TEST_F(ZuDocStoreImpTest, UsesWhatWasUploadedAsTheBase) {
  serve("{captureDate = 1}");
  edit("{captureDate = 2, _localOnly = {_uploadedValues = {captureDate = 2}}}");
  serve("{captureDate = 3}");
  EXPECT_EQ(now(), R"(3 {_localOnly = {},_zuMetadataUploadStatus = "uploaded",captureDate = 3,} | )"
                   R"({_localOnly = {},_zuMetadataUploadStatus = "uploaded",})");
  edit("{title = 1}");
  auto serveLook = [&](char revision) {
    serve(
        "{develop = {a = 1}, _serverProvidedMetadata = {links = {[\"/rels/latest_revision\"] = "
        "{href = \"/revisions/" +
        std::string(32, revision) + "\"}}}}");
    EXPECT_THAT(now(), EndsWith(" | {_localOnly = {devSettingsLastSetAtRev = \"" +
                                std::string(32, revision) + "\",},title = 1,}"));
  };
  serveLook('a');
  // Another device has gone back to the look before this one's.
  edit("{develop = {a = 2}, _localOnly = {_uploadedValues = {develop = {a = 2}}}}");
  serveLook('b');
}

TEST_F(ZuDocStoreImpTest, TakesWhatWasUploadedFieldByField) {
  serve("{title = 1, places = {a = 1}}");
  const std::string sent = "title = {_delete = true}, places = {b = 1}";
  edit("{" + sent + ", _localOnly = {_uploadedValues = {" + sent + "}}}");
  edit("{title = 2, places = {a = {_delete = true}}}");
  serve("{places = {a = 1, b = 1}}");
  EXPECT_THAT(now(), EndsWith(" | {_localOnly = {},places = {a = {_delete = true,},},title = 2,}"));
}

TEST_F(ZuDocStoreImpTest, KnowsItsOwnEditsWithoutAnAnswer) {
  auto send = [&](const std::string& fields) {
    edit("{_localOnly = {_unansweredValues = {" + fields + "}}}");
  };
  serve("{title = 1, places = {a = 1}}");
  edit("{title = 2, look = {a = {b = 1}}, places = {a = {_delete = true}, b = 1}}");
  send("{title = 2, look = {a = {b = 1}}, places = {a = {_delete = true}, b = 1}}");
  // The user edits these fields again, or changes them back.
  edit("{title = 1, places = {a = 1, b = 2}}");
  serve("{title = 2, look = {a = {b = 1}}, places = {b = 1}}");
  EXPECT_THAT(now(), EndsWith(" | {_localOnly = {},places = {a = 1,b = 2,},title = 1,}"));
  // Somebody else's edit of the same field is a conflict, as always.
  send("{title = 1}");
  serve("{title = 3, places = {b = 1}}");
  EXPECT_THAT(now(), HasSubstr("_conflict = {title = 3,}"));

  // If somebody else has changed a new document, its upload has arrived.
  store = make<ZuDocStoreImp>(":memory:");
  edit("{title = 1, stars = 5}");
  send("{title = 1, stars = 5}");
  edit("{stars = 4}");
  serve("{title = 2, stars = 5}");
  EXPECT_THAT(now(), EndsWith(" | {_localOnly = {},stars = 4,}"));
}

TEST_F(ZuDocStoreImpTest, ResolvesConflictsOnce) {
  auto resolve = [&](int64_t counter, const char* with) {
    return errorOf([&] { store->resolveConflict("asset", idOf(1), counter, with); });
  };
  // Once with a change of one field, once with one of the whole document.
  for (const char* change : {"{develop = {_replace = true, c = 3}}", "{_replace = true, c = 3}"}) {
    store = make<ZuDocStoreImp>(":memory:");
    serve("{develop = {a = 1, b = 2}}");
    EXPECT_EQ(resolve(1, "server"), "there is no conflict to resolve");
    edit(change);
    serve("{develop = {a = 4, b = 5}}");
    EXPECT_EQ(resolve(2, "server"), "document has evolved since expected change counter");
    EXPECT_EQ(resolve(3, "fork"), "unknown value for resolveWith value: fork");
    EXPECT_THAT(resolve(3, "both"), HasSubstr("ZuDocStore.resolveWith"));
    EXPECT_EQ(resolve(3, "server"), "no error");
    EXPECT_EQ(now(), R"(4 {_zuMetadataUploadStatus = "uploaded",develop = {a = 4,b = 5,},} | )"
                     R"({_zuMetadataUploadStatus = "uploaded",})");
    edit(change);
    serve("{develop = {a = 6}}");
    EXPECT_EQ(resolve(6, "local"), "no error");
    EXPECT_THAT(now(), testing::Not(HasSubstr("_zuMetadataUploadStatus")));
    EXPECT_THAT(now(), HasSubstr("c = 3"));
    // A conflict can't be resolved twice.
    EXPECT_EQ(resolve(7, "server"), "there is no conflict to resolve");
  }
}

TEST_F(ZuDocStoreImpTest, RemembersTheLatestConflicts) {
  EXPECT_FALSE(store->sendDiagnosticLogData());
  edit("{title = 0}");
  for (int i = 1; i <= 22; i++) serve("{title = " + std::to_string(i) + "}");
  LogSection section = store->sendDiagnosticLogData().value();
  EXPECT_EQ(section.name, "Conflicts Detected :: main");
  EXPECT_EQ(section.id, "ZuDocStoreImp-main");
  ASSERT_EQ(section.body.table().length(), 21U);
  EXPECT_EQ(onOneLine(section.body.table()[1].table()["newServerValue"]), "{title = 2,}");
}

TEST_F(ZuDocStoreImpTest, PagesThroughChanges) {
  edit(idsOf(1, 1000), "{n = 1}");
  auto page = [&](Table args) {
    Table result = store->changedDocs(args);
    return std::to_string(result.length()) + " > " + result["continueFrom"].toText();
  };
  EXPECT_EQ(page({{"fromChangeCounter", 1}}), "50 > 51");
  EXPECT_EQ(page({{"fromChangeCounter", 1}, {"idsOnly", true}}), "1000 > 1001");
  EXPECT_EQ(page({{"fromChangeCounter", 500}, {"idsOnly", true}, {"limit", 500}}), "500 > 1000");
  Table some = Table::list({idOf(17), idOf(4)});
  Table found = store->changedDocs({{"fromChangeCounter", 1}, {"docs", some}});
  EXPECT_EQ(onOneLine(found[1]),
            "{_changeCounter = 4,_docId = \"" + idOf(4) + "\",_docType = \"asset\",n = 1,}");
  EXPECT_EQ(found[2].table()["_changeCounter"], 17);
  EXPECT_EQ(found["continueFrom"], 1001);
  for (int i = 0; i < 2; i++) {
    const Table many = idsOf(1, 101);
    EXPECT_EQ(page({{"fromChangeCounter", 1}, {"docs", many}, {"idsOnly", true}}), "101 > 1001");
  }
  EXPECT_THAT(device.printed(), ElementsAre(HasSubstr("list is awfully large 101")));
  EXPECT_EQ(errorOf([&] { store->changedDocs({}); }),
            "ZuDocStoreImp:changedDocs: fromChangeCounter argument missing");
}

TEST_F(ZuDocStoreImpTest, KeepsValuesOfTheDevice) {
  Behavior state = store->localStateB("a");
  std::vector<std::string> seen;
  Behavior sink = state->onDataB([&](Value value) { seen.push_back(onOneLine(value)); });
  for (const Value& value : {Value(false), Value(true), Value("false"), Value(0.5), Value(Table()),
                             Value(tableOf("{b = {1, 2}}")), Value()}) {
    store->setLocalState("a", value);
    EXPECT_TRUE(LkTableUtils::deepEquals(store->localState("a"), value)) << onOneLine(value);
  }
  EXPECT_TRUE(store->localState("b").isAbsent());
  EXPECT_THAT(seen,
              ElementsAre("nil", "false", "true", "false", "0.5", "{}", "{b = {1,2,},}", "nil"));
}

TEST_F(ZuDocStoreImpTest, WritesNothingIfAValueOfTheDeviceStays) {
  store = make<ZuDocStoreImp>(kCatalog);
  store->setLocalState("a", "x");
  device.disk().faults.isReadOnly = true;
  EXPECT_EQ(errorOf([&] { store->setLocalState("a", "x"); }), "no error");
  EXPECT_NE(errorOf([&] { store->setLocalState("a", "y"); }), "no error");
}

// Whichever disk operation fails: either the edit is stored and watchers are notified, or nothing
// has changed and the next write takes its number.
TEST_F(ZuDocStoreImpTest, ShowsOnlyWhatIsKept) {
  store = make<ZuDocStoreImp>(kCatalog);
  edit("{n = 0}");
  std::vector<int64_t> seen;
  Behavior counter = store->addDocChangeCounterRequest();
  Behavior sink = counter->onDataB([&](int64_t next) { seen.push_back(next); });
  int failures = 0;
  std::string last = now();
  for (uint64_t step = 0; step < 60; step++) {
    device.disk().faults = {.worksFor = step / 2, .failsFor = step % 2 ? 1 : sim::Disk::kEndless};
    std::string value =
        "{n = " + std::to_string(step) + ", text = \"" + std::string(9000, 'x') + "\"}";
    bool works = errorOf([&] { step % 3 ? edit(value) : serve(value); }) == "no error";
    device.disk().faults = {};
    failures += !works;
    EXPECT_EQ(now() != last, works);
    last = now();
    EXPECT_EQ(seen.back(), store->docChangeCounter());
  }
  EXPECT_GT(failures, 5);
  EXPECT_EQ(seen.size(), static_cast<size_t>(seen.back() - 1));
  store->close();
  store = make<ZuDocStoreImp>(kCatalog);
  EXPECT_EQ(now(), last);
  EXPECT_EQ(store->docChangeCounter(), seen.back());
}

TEST_F(ZuDocStoreImpTest, KeepsWholeEditsWhenItsProcessIsKilled) {
  int64_t last = 0;
  for (size_t round = 0; round < 25; round++) {
    auto numbers = receiveUntilKilled(2 + round % 5, [&](const auto& send) {
      store = make<ZuDocStoreImp>(kCatalog);
      Behavior counter = store->addDocChangeCounterRequest();
      auto sender = counter->onDataB([&](int64_t number) { send(number); });
      while (true) edit(idsOf(1, 100), "{n = " + std::to_string(store->docChangeCounter()) + "}");
    });
    // The first number is the one at which the process started.
    ASSERT_GE(numbers.at(0), last);
    ASSERT_TRUE(std::ranges::is_sorted(numbers, std::less_equal<>()));
    last = numbers.back();
    store = make<ZuDocStoreImp>(kCatalog);
    EXPECT_GE(store->docChangeCounter(), last);
    Value first = store->docValue("asset", idOf(1))[0].table()["n"];
    EXPECT_TRUE(first.isNumber());
    for (int64_t i = 2; i <= 100; i++)
      ASSERT_EQ(store->docValue("asset", idOf(i))[0].table()["n"], first) << "round " << round;
    store->close();
  }
}

TEST_F(ZuDocStoreImpTest, RatherRefusesAFileThanDropItsEdits) {
  std::string path = HxZuDocStorePath::dirPathForCatalogId(Uuid(kCatalog)) + "/database";
  HxSQLiteDatabase database(path);
  database.exec("CREATE TABLE documents( docId, edits ); INSERT INTO documents VALUES( 1, 2 )");
  database.close();
  EXPECT_THAT(errorOf([] { make<ZuDocStoreImp>(kCatalog); }), HasSubstr("conflicting definition"));
}

}  // namespace
}  // namespace talvo
