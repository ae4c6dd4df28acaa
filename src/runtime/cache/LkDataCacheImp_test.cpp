#include "runtime/cache/LkDataCacheImp.h"

#include <fstream>

#include "testing/ErrorOf.h"
#include "testing/Simulated.h"
#include "util/LkData.h"
#include "util/LkFileUtils.h"

namespace talvo {
namespace {

struct LkDataCacheImpTest : sim::Simulated {
  sim::Disk& disk = device.disk();
  std::string folder = disk.root() + "/previewCache";

  Ref<LkDataCacheImp> open(std::string_view argument) { return make<LkDataCacheImp>(argument); }
  /// Returns the size of the write-ahead log.
  uint64_t unordered() {
    return LkFileUtils::fileAttributesAtPath(folder + "/blobs-wal")->fileSize;
  }
  std::string textOf(const Ref<DataBlob>& data) { return data ? data->toText() : "nothing"; }
};

TEST_F(LkDataCacheImpTest, StoresForBothThreads) {
  auto writer = open("write:" + folder);
  auto reader = open("read:" + folder);
  EXPECT_EQ(textOf(reader->fetchCachedData("a")), "nothing");
  std::string photo(300000, 'x');
  EXPECT_EQ(textOf(writer->storeCachedData("a", LkData::make(photo))), photo);
  writer->storeCachedData("a", LkData::make("another"));
  EXPECT_EQ(textOf(reader->fetchCachedData("a")), photo);
  writer->storeAll({});
  EXPECT_EQ(reader->path(), folder);

  writer->removeData("a");
  EXPECT_EQ(errorOf([&] { writer->removeData("a"); }), "Remove from data cache failed");
  EXPECT_EQ(textOf(reader->fetchCachedData("a")), "nothing");

  writer->haltAndDelete(false);
  EXPECT_EQ(errorOf([&] { writer->fetchCachedData("a"); }), "Data cache is closed.");
  EXPECT_EQ(errorOf([&] { writer->storeCachedData("a", LkData::make("")); }),
            "In LkDataCacheImp storeCachedData, pcall to store implementation failed");
  EXPECT_EQ(writer->path(), std::nullopt);
  EXPECT_EQ(textOf(reader->fetchCachedData("b")), "nothing");
  reader->haltAndDelete(true);
  reader->haltAndDelete(true);
  EXPECT_FALSE(LkFileUtils::exists(folder));
}

TEST_F(LkDataCacheImpTest, ListsKeysInBatches) {
  auto writer = open("write:" + folder);
  std::vector<std::string> keys;
  for (int i = 0; i < 1100; i++) {
    keys.push_back(LkData::digest(std::to_string(i), "MD5"));
    writer->storeCachedData(keys.back(), LkData::make("x"));
  }
  std::ranges::sort(keys);
  std::vector<std::string> listed;
  for (Table batch = writer->enumerateKeys({}); !batch.empty();
       batch = writer->enumerateKeys(listed.back()))
    for (const Value& key : batch.items()) listed.emplace_back(key.text());
  EXPECT_EQ(listed, keys);
}

TEST_F(LkDataCacheImpTest, PutsItselfInOrderWhenWritesPause) {
  auto writer = open("write:" + folder);
  for (const char* key : {"a", "b", "c"}) {
    writer->storeCachedData(key, LkData::make("x"));
    world.runFor(1);
  }
  world.runFor(6.5);
  EXPECT_GT(unordered(), 0U);
  world.runFor(1);  // 10 seconds after the first
  EXPECT_EQ(unordered(), 0U);

  writer->removeData("a");
  EXPECT_THROW(writer->removeData("missing"), Error);
  world.runFor(11);
  EXPECT_EQ(unordered(), 0U);
  writer->removeData("b");
  writer->close();
  world.runFor(10);
}

TEST_F(LkDataCacheImpTest, GivesRoomBack) {
  auto writer = open("write:" + folder);
  for (int i = 0; i < 50; i++)
    writer->storeCachedData(std::to_string(i), LkData::make(std::string(200000, 'x')));
  auto size = [&] { return LkFileUtils::fileAttributesAtPath(folder + "/blobs")->fileSize; };
  EXPECT_GT(size(), 5000000U);
  int removed = 0;
  for (int left : {30, 1}) {
    for (; removed < 50 - left; removed++) writer->removeData(std::to_string(removed));
    // The last time, the free space is smaller than the file: vacuuming is needed when space is
    // short.
    if (left == 1) disk.faults = {.room = 5000000};
    writer->vacuum();
    EXPECT_LT(size(), static_cast<uint64_t>(left) * 205000 + 100000);
  }
  EXPECT_EQ(writer->fetchCachedData("49")->view().size(), 200000U);
}

TEST_F(LkDataCacheImpTest, OutlivesATroubledDisk) {
  auto writer = open("write:" + folder);
  writer->storeCachedData("a", LkData::make("one"));
  disk.faults = {.room = 0};
  EXPECT_EQ(errorOf([&] { writer->storeCachedData("b", LkData::make("two")); }),
            "Write to data cache failed");
  EXPECT_EQ(device.printed().back(), "Can't write to " + folder + ": database or disk is full");
  disk.faults = {};
  EXPECT_EQ(textOf(writer->fetchCachedData("a")), "one");
  writer->close();

  disk.faults = {.worksFor = 0};
  writer = open("write:" + folder);
  EXPECT_THROW(writer->fetchCachedData("a"), Error);
  disk.faults = {};
  EXPECT_EQ(textOf(writer->fetchCachedData("a")), "one");
  writer->close();

  EXPECT_TRUE(LkFileUtils::replaceFile(folder + "/blobs", std::string(9999, 'x')).isData());
  writer = open("write:" + folder);
  EXPECT_EQ(textOf(writer->fetchCachedData("a")), "nothing");
  EXPECT_EQ(textOf(writer->storeCachedData("a", LkData::make("one"))), "one");
}

TEST_F(LkDataCacheImpTest, OpensToReadOnAFullDisk) {
  open("write:" + folder)->storeCachedData("a", LkData::make("one"));
  disk.faults = {.room = 0};
  auto writer = open("write:" + folder);
  auto reader = open("read:" + folder);
  EXPECT_EQ(reader->path(), folder);
  for (auto& side : {reader, writer}) EXPECT_EQ(textOf(side->fetchCachedData("a")), "one");
  EXPECT_THROW(writer->storeCachedData("b", LkData::make("two")), Error);
  disk.faults = {};
  writer->storeCachedData("b", LkData::make("two"));
  for (auto& side : {reader, writer}) EXPECT_EQ(textOf(side->fetchCachedData("b")), "two");
}

// Whichever page of the file is damaged while the cache is in use, the damage is noticed sooner or
// later. From then on, everything can be stored and read again.
TEST_F(LkDataCacheImpTest, BeginsAnewOnceAnythingIsDamaged) {
  int noticed = 0;
  for (int page = 0; page < 35; page++) {
    folder = disk.root() + "/cache" + std::to_string(page);
    auto writer = open("write:" + folder);
    auto reader = open("read:" + folder);
    auto keyOf = [](int i) { return LkData::digest(std::to_string(i), "MD5"); };
    for (int i = 0; i < 300; i++)
      writer->storeCachedData(keyOf(i), LkData::make(std::string(300, 'x')));
    writer->commitCachedData();
    std::fstream(folder + "/blobs").seekp(page * 4096) << std::string(4096, '\x7f');

    size_t printed = device.printed().size();
    auto isStored = [&](int i) {
      return reader->fetchCachedData(keyOf(i)) || writer->fetchCachedData(keyOf(i));
    };
    for (int i = 0; i < 300; i++) isStored(i);
    noticed += device.printed().size() > printed;
    for (int i = 0; i < 300; i++) writer->storeCachedData(keyOf(i), LkData::make("new"));
    for (int i = 0; i < 300; i++) ASSERT_TRUE(isStored(i)) << "page " << page << ", key " << i;
    writer->haltAndDelete(false);
    reader->haltAndDelete(true);
  }
  EXPECT_GT(noticed, 20);
}

TEST_F(LkDataCacheImpTest, OpensByItsArgument) {
  EXPECT_EQ(open("write:")->path(), disk.folders().paths.at("caches") + "/LkSQLiteDataCacheDB");
  auto private1 = open("write::memory:7");
  private1->storeCachedData("a", LkData::make("x"));
  EXPECT_EQ(private1->path(), ":memory:7");
  EXPECT_EQ(textOf(open("read::memory:7")->fetchCachedData("a")), "nothing");
  EXPECT_EQ(errorOf([&] { open("append:"); }), "Should have opened for either read or write.");
}

}  // namespace
}  // namespace talvo
