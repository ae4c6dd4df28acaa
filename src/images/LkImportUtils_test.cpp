/*
 * Checks the decisions about names and formats with plain values, and the late loading with a
 * module that counts how often it is loaded. No files are needed, because the paths are never
 * opened.
 */
#include "images/LkImportUtils.h"

#include "core/ModuleRegistry.h"
#include "testing/Simulated.h"

namespace talvo {
namespace {

using namespace LkImportUtils;
using namespace std::string_view_literals;

struct LkImportUtilsTest : sim::Simulated {};

TEST_F(LkImportUtilsTest, TellsByTheNameWhetherAFileCanComeIn) {
  // The last dot of the last path component counts: "filename.png.jpg" is a JPEG, while
  // "photos.jpg/readme" has no extension. The suffix `sv` keeps the text after the zero byte,
  // where a plain literal would end.
  const struct {
    std::string_view path;
    std::optional<std::string_view> contentType;
    bool isValid;
  } cases[] = {
      {"filename.png.jpg", "image/jpeg", true},
      {".JPEG", "image/jpeg", true},
      {" a\n\0b.jpg"sv, "image/jpeg", true},
      {"clip #1.mov", "video/quicktime", true},
      {"photo.HEIC", std::nullopt, true},
      {"clip.Mp4", std::nullopt, true},
      {"clip.mpeg", std::nullopt, true},
      {"00001.MTS", std::nullopt, true},
      {"photo.jpeg.txt", std::nullopt, false},
      {"photo.jpg ", std::nullopt, false},
      {"photo.", std::nullopt, false},
      {"jpg", std::nullopt, false},
      {"photos.jpg/readme", std::nullopt, false},
  };
  for (const auto& each : cases) {
    EXPECT_EQ(contentTypeForFilePath(each.path), each.contentType) << each.path;
    EXPECT_EQ(isValidFilePath(each.path), each.isValid) << each.path;
  }
  // Rejected paths are logged as debug messages, which must not reach the output.
  EXPECT_THAT(device.printed(), testing::IsEmpty()) << "the import says which files it skips";
}

TEST_F(LkImportUtilsTest, PhotosOfKnownFormatsCanBeEdited) {
  EXPECT_TRUE(canDevelopAsset({}, "image/jpeg"));
  EXPECT_TRUE(canDevelopAsset("jpeg", "image/jpeg;foo=bar"));
  EXPECT_FALSE(canDevelopAsset("video", "image/jpeg"));
  // A missing format is accepted, but a missing content type isn't.
  EXPECT_FALSE(canDevelopAsset({}, {}));
  EXPECT_FALSE(canDevelopAsset({}, "image/gif"));
}

TEST_F(LkImportUtilsTest, LoadsAModuleWhenItIsFirstAskedFor) {
  int loaded = 0;
  device.process().modules().add("LkAlbum", [&](Module&) { loaded++; });
  const auto album = makeLateRequire("LkAlbum");
  EXPECT_EQ(loaded, 0);
  // Both calls must return the same module, and the count below shows that the second one didn't
  // load it again.
  EXPECT_EQ(&album(), &album());
  EXPECT_EQ(loaded, 1);
}

}  // namespace
}  // namespace talvo
