/*
 * Exports real sample photos to the simulated disk and reads the results back as pictures, to
 * check size, metadata and refusals together. The fixture's `exported` path is the shared target,
 * and it doesn't exist until an export succeeds.
 */
#include "images/LkExportJpegServiceNativeImp.h"

#include "images/DevelopSettings.h"
#include "images/PicturesFixture.h"
#include "testing/Simulated.h"

namespace talvo {
namespace {

using namespace pictures;
using LkExportJpegServiceNativeImp::renderToData;
using LkExportJpegServiceNativeImp::renderToFile;
using testing::HasSubstr;

struct LkExportJpegServiceNativeImpTest : sim::Simulated {
  std::string exported = device.disk().root() + "/exported.jpg";
};

TEST_F(LkExportJpegServiceNativeImpTest, WritesThePhotoUprightWithItsEditsAndFacts) {
  const std::string original = kPhones / "pic2/IMG_20200124_231153.jpg";  // stored upside down
  // Upright, the photo has 4000 × 3000 pixels. Orientation 6 is a quarter turn, which gives 3000 ×
  // 4000, and the crop keeps the left half: 1500 × 4000.
  renderToFile(exported, original,
               {.develop = {{"userOrientation", 6},
                            {"xmpBase", DevelopSettings{.crop = {.right = 0.5}}.toXmp()}},
                .caption = "Zürich",
                .captureDate = "2020-01-25T08:00:00"});
  const std::string file = fileAt(exported);
  const Picture photo(file);
  EXPECT_EQ(photo.size(), (Size{1500, 4000}));
  // The pixels are already turned, so any other value would make viewers turn them again.
  EXPECT_EQ(photo.metadata().orientation, 1);
  EXPECT_EQ(photo.metadata().dateTimeOriginal, "2020:01:25 08:00:00");
  EXPECT_EQ(photo.metadata().description, "Zürich");
  EXPECT_THAT(file, HasSubstr("Xiaomi")) << "the phone";
  EXPECT_LT(file.find("\xff\xda"), 5'000) << "the small picture inside would show no edits";
}

TEST_F(LkExportJpegServiceNativeImpTest, RefusesEditsThatItDoesNotKnow) {
  const std::string original = kExif / "samples/f1-exif.jpg";
  const std::string known = DevelopSettings{.exposure = 0.5}.toXmp();
  std::string unknown = known;
  // Changes the name of one property and leaves the rest of the XMP as it was.
  unknown.replace(unknown.find("Exposure"), 8, "Sepia");
  for (const std::string& xmp : {unknown, std::string("no XMP")})
    for (const char* field : {"xmpBase", "xmpLook", "TEMP_XMP"})
      EXPECT_THROW(renderToFile(exported, original, {.develop = {{field, xmp}}}), Error) << field;
  // Six attempts failed, and none may leave a file behind.
  EXPECT_FALSE(std::filesystem::exists(exported));
  EXPECT_GT(
      renderToData(original, {.develop = {{"xmpBase", known}, {"TEMP_XMP", ""}}})->view().size(),
      500);
}

}  // namespace
}  // namespace talvo
