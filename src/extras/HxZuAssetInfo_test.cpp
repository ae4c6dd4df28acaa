#include "extras/HxZuAssetInfo.h"

#include "core/ModuleRegistry.h"
#include "platform/HxSQLiteDatabase.h"
#include "testing/Documents.h"
#include "testing/Simulated.h"

namespace talvo {
namespace {

struct HxZuAssetInfoTest : sim::Simulated {};

TEST_F(HxZuAssetInfoTest, ReadsAGrid) {
  HxSQLiteDatabase database(":memory:");
  auto query = database.prepare(
      "SELECT 'a', 1.5, 'b', 3, '2012-05-02T08:07:06', 2001, 12, 'more' UNION ALL "
      "SELECT 'c', 1, NULL, 0, '2012-05-03', 1001, NULL, 'more'");
  HxZuAssetInfo::Photos photos(Rows::of(query));
  ASSERT_EQ(photos.count(), 2);
  auto film = photos.getAsset(0);
  EXPECT_EQ(film.id, "a");
  EXPECT_EQ(film.aspectRatio, 1.5);
  EXPECT_EQ(film.thumbnailMD5, "b");
  EXPECT_TRUE(film.isVideo);
  EXPECT_EQ(film.duration, 12);
  auto photo = photos.getAsset(1);
  EXPECT_FALSE(photo.thumbnailMD5 || photo.isVideo || photo.duration);
  EXPECT_EQ(photos.approxDateForAssetAtIndex(1), "2012-05-03");
}

TEST_F(HxZuAssetInfoTest, IsFoundByItsName) {
  HxZuAssetInfo::addTo(device.process().modules());
  const Module& module = ModuleRegistry::load("HxZuAssetInfo");
  const Function& makeAssetInfo = *module.function("makeAssetInfo");
  const std::string id(32, 'a'), md5(32, 'b');
  EXPECT_EQ(onOneLine(makeAssetInfo(id, 1.5, md5, true, 1234)[0]),
            "{aspectRatio = 1.5,duration = 1234,id = \"" + id +
                "\",isVideo = true,thumbnailMD5 = \"" + md5 + "\",}");
  EXPECT_THROW(makeAssetInfo(), Error);
  EXPECT_THROW(makeAssetInfo("a", 1.5), Error);
  const Function& makeArray = *module.function("makeArray");
  EXPECT_TRUE(makeArray(20)[0].table().empty());
  for (const Value& count : {Value(), Value(0), Value(1.5)}) EXPECT_THROW(makeArray(count), Error);

  HxSQLiteDatabase database(":memory:");
  auto query = database.prepare("SELECT 'a', 1.5 UNION ALL SELECT 'c', 1");
  const Table encoded = (*module.function("encodeSql"))(Rows::of(query))[0].table();
  EXPECT_EQ(encoded["count"], 2);
  EXPECT_EQ(HxZuAssetInfo::Photos(encoded).getAsset(1).id, "c");
}

}  // namespace
}  // namespace talvo
