/*
 * Analyses real photos and videos and compares the answers with known values. Variants of the
 * sample video are made by overwriting a few bytes in place with equally many others, so that the
 * offsets stored in the file stay right. Colors are compared by name in a grid of two by two,
 * since lossy compression changes exact values.
 */
#include "images/LkImportJpegService.h"

#include "images/DevelopSettings.h"
#include "images/LkJpegDecodeService.h"
#include "images/PicturesFixture.h"
#include "images/ZuReferenceDimension.h"
#include "testing/Documents.h"
#include "testing/ErrorOf.h"
#include "testing/Simulated.h"
#include "util/LkData.h"

namespace talvo {
namespace {

using namespace pictures;
using LkImportJpegService::analyzeImageData;
using LkImportJpegService::analyzeVideo;
using testing::HasSubstr;

struct LkImportJpegServiceTest : sim::Simulated {
  // Passes the bytes directly, so these requests touch no file and their answers for photos lack
  // `originalData` and `sha256Hash`.
  static Table request(std::string bytes) {
    return {{"originalData", LkData::make(std::move(bytes))}};
  }
  static Size sizeOf(const Value& jpeg) {
    return Jpeg::readHeader(jpeg.as<DataBlob>()->view()).size;
  }
  static std::string colorsOf(const Value& jpeg) {
    return pictures::colorsOf(kJpegCodec.decode(jpeg.as<DataBlob>()->view(), 1));
  }
};

TEST_F(LkImportJpegServiceTest, TellsAllThatAnImportNeedsOfAPhoto) {
  // The phone was held upside down when it took this photo.
  const std::string path = kPhones / "pic2/IMG_20200124_231153.jpg";
  const Table photo = analyzeImageData({{"filePath", path}});
  EXPECT_EQ(photo["PixelWidth"], Value(4000));
  EXPECT_EQ(photo["PixelHeight"], Value(3000));
  EXPECT_EQ(photo["ContentType"], Value("image/jpeg"));
  EXPECT_EQ(onOneLine(photo["{Exif}"]), "{DateTimeOriginal = \"2020:01:24 23:11:53.332084\",}");

  const std::string file = fileAt(path);
  // The request had just a path, so the answer must bring the bytes and their hash.
  EXPECT_EQ(photo["originalData"].as<DataBlob>()->view(), file);
  EXPECT_EQ(photo["sha256Hash"], Value(LkData::digest(file, "SHA256")));
  EXPECT_EQ(photo["fileSize"], Value(file.size()));

  // The longer sides are 192, 384 and 1024. For the first, 3000 × 192 / 4000 = 144.
  EXPECT_EQ(sizeOf(photo["thumbData"]), (Size{192, 144}));
  EXPECT_EQ(sizeOf(photo["thumbnail2xData"]), (Size{384, 288}));
  EXPECT_EQ(sizeOf(photo["previewData"]), (Size{1024, 768}));
  EXPECT_EQ(ZuReferenceDimension::getReferenceDimensions(*photo["thumbData"].as<DataBlob>()),
            (Size{4000, 3000}));
}

TEST_F(LkImportJpegServiceTest, TellsAllThatAnImportNeedsOfAVideo) {
  // MP4 files store their time in UTC, so the local time expected below depends on this zone,
  // which is three hours behind UTC at that date.
  device.timeZone().name = "America/Sao_Paulo";
  std::string file = fileAt(kPhones / "movie1/VID_20191220_170832.mp4");
  const Table video = analyzeVideo(request(file));
  // 1600000 / 1000000 is 1.6 seconds.
  EXPECT_EQ(onOneLine(video["duration"]), "{1600000,1000000,}");
  EXPECT_EQ(onOneLine(video["{Exif}"]), "{DateTimeOriginal = \"2019:12:20 17:08:34\",}");
  EXPECT_EQ(video["videoCodec"], Value("h264"));
  EXPECT_EQ(video["audioSampleRate"], Value(48000));
  EXPECT_EQ(video["PixelWidth"], Value(1920));
  EXPECT_EQ(sizeOf(video["previewData"]), (Size{1024, 576}));
  EXPECT_EQ(colorsOf(video["thumbData"]), "black black, red white");

  // A service refuses a file that isn't what its type says.
  EXPECT_EQ(video["ContentType"], Value("video/mp4"));
  std::string quickTime = file;
  quickTime.replace(quickTime.find("ftyp"), 4, "wide");  // as in videos from before MP4
  EXPECT_EQ(analyzeVideo(request(quickTime))["ContentType"], Value("video/quicktime"));

  // The same values mean more light in the videos of newer phones (HDR).
  std::string hdr = file;
  // The search starts at "avcC", the decoder's configuration, because the same bytes might occur
  // earlier in the file.
  hdr.replace(hdr.find("\4\4\4\x1b", hdr.find("avcC")), 3, "\x24\x48\x24");
  EXPECT_EQ(colorsOf(analyzeVideo(request(hdr))["thumbData"]), "black red, yellow white");

  // Many phones start with a date of 1970 until their clock is set.
  std::string early = file;
  // After the name come four bytes of version and flags, then the creation time in seconds since
  // 1904. The new value is 2,082,844,800, the start of 1970, and has to count as unknown.
  early.replace(early.find("mvhd") + 8, 4, "\x7c\x25\xb0\x80");
  EXPECT_EQ(onOneLine(analyzeVideo(request(early))["{Exif}"]), "{}");

  // The same video as if the phone had been held upright.
  const std::string held("\0\0\0\0\0\1\0\0\0\0\0\0\xff\xff\0\0\0\0\0\0", 20);
  // The track's transformation matrix begins 44 bytes after the start of the name "tkhd". Its
  // first five numbers become 0, 1, 0, -1, 0, which is a quarter turn clockwise. The literal
  // contains zero bytes, so its length of 20 has to be given.
  file.replace(file.find("tkhd") + 44, held.size(), held);
  const Table upright = analyzeVideo(request(file));
  EXPECT_EQ(upright["PixelHeight"], Value(1920));
  // Turned clockwise, the left column "black, red" becomes the top row "red black".
  EXPECT_EQ(colorsOf(upright["thumbData"]), "red black, white black");
}

TEST_F(LkImportJpegServiceTest, BelievesNoVideoThatItsPixelsAreStrips) {
  std::string file = fileAt(kPhones / "movie1/VID_20191220_170832.mp4");
  // Overwrites the upper half of the horizontal spacing, which follows the name. The count of 2 is
  // needed because the second byte is zero.
  file.replace(file.find("pasp") + 4, 2, "\3\0", 2);  // 768 times as wide as high
  const Table video = analyzeVideo(request(file));
  // The same sizes as for the unchanged video: the absurd ratio is ignored.
  EXPECT_EQ(video["PixelWidth"], Value(1920));
  EXPECT_EQ(sizeOf(video["previewData"]), (Size{1024, 576}));
}

TEST_F(LkImportJpegServiceTest, ReadsVideosFromTheDiskAndFailsWithIt) {
  const Table video{{"filePath", (kPhones / "movie1/VID_20191220_170832.mp4").string()}};
  EXPECT_EQ(analyzeVideo(video)["fileSize"], Value(2942343));
  // Set after one analysis has succeeded, so the second failure can't be due to the video itself.
  device.disk().faults = {.worksFor = 3};
  EXPECT_THAT(errorOf([&] { analyzeVideo(video); }), HasSubstr("the disk reports a fault"));
}

TEST_F(LkImportJpegServiceTest, RefusesWhatIsNoPictureOrVideo) {
  // Among these are a JPEG that ends after its first bytes and a playlist that names another file.
  // The playlist must fail too, instead of leading to that file.
  for (const char* bytes :
       {"", "\xff\xd8\xff", "This is a letter.", "#EXTM3U\n#EXTINF:1,\n/etc/passwd"}) {
    EXPECT_THROW(analyzeImageData(request(bytes)), Error) << bytes;
    EXPECT_THROW(analyzeVideo(request(bytes)), Error) << bytes;
  }
  EXPECT_THROW(analyzeImageData({{"filePath", "/nowhere.jpg"}}), Error);
}

TEST_F(LkImportJpegServiceTest, BrightensAPhotoThatCameOutDark) {
  Bitmap dark = flag();
  // Walks from the first row to the end of the last one as a single range and halves all bytes in
  // between.
  for (uint8_t* pixel = dark.row(0); pixel < dark.row(dark.size().height); pixel++) *pixel /= 2;
  Table asked = request(Jpeg::encode(dark, Jpeg::kExportQuality));
  // Without `wantAutoCorrect`, a dark photo is neither corrected nor given a `{Develop}` field.
  EXPECT_TRUE(analyzeImageData(asked)["{Develop}"].isAbsent());
  EXPECT_EQ(colorsOf(analyzeImageData(asked)["thumbData"]), "black black, black black");
  asked.set("wantAutoCorrect", true);
  const Table photo = analyzeImageData(asked);
  EXPECT_EQ(colorsOf(photo["thumbData"]), "red green, blue white");
  EXPECT_GT(DevelopSettings::of(photo["{Develop}"].table()).exposure, 0.5);
  // `wantAutoCorrect` is still set, so the missing field below shows that a bright photo needs no
  // correction.
  asked.set("originalData", LkData::make(Jpeg::encode(flag(), Jpeg::kExportQuality)));
  EXPECT_TRUE(analyzeImageData(asked)["{Develop}"].isAbsent()) << "it was bright enough";
}

}  // namespace
}  // namespace talvo
