#include "models/TalDevelopModel.h"

#include "media/MediaFixture.h"
#include "media/MediaModules.h"

namespace talvo {
namespace {

struct TalDevelopModelTest : MediaFixture {
  TalDevelopModelTest() { MediaModules::addTo(device.process().modules()); }
};

TEST_F(TalDevelopModelTest, ProvidesAnOriginalThatIsJustBeingMoved) {
  const std::string before = device.disk().root() + "/before", after = before + "2";
  EXPECT_TRUE(LkFileUtils::replaceFile(before, jpeg(80, 60)).isData());
  const std::string photo = addPhoto("2012-05-02T08:07:06");
  write("asset", photo, {{"_localOnly", Table{{"originalFilePath", before}}}});
  purgeAll();  // starts the worker
  auto claim = fileLocks->claim(before);
  const auto editor = TalDevelopModel::make(catalog->shared(), photo, {});
  world.runFor(1);
  EXPECT_TRUE(LkFileUtils::move(before, after).isData());
  write("asset", photo, {{"_localOnly", Table{{"originalFilePath", after}}}});
  claim = nullptr;
  world.runFor(1);
  EXPECT_EQ(LkTableUtils::derefOpt(editor->valueB->valueNow(), "originalAndOrProxy",
                                   "encodedImagePath"),
            after);
  editor->close();
}

}  // namespace
}  // namespace talvo
