/*
 * Checks that pictures in several formats come out with the right size and colours, and that
 * damaged or exaggerated files end in an Error or in what can still be shown. Many files are made
 * in memory from one flag, whose four coloured quarters reveal a wrong turn or colour; others are
 * samples from disk. A Picture built over the bytes picks a codec and reads the facts, then
 * pixels() decodes; either step may raise the Error.
 */
#include "images/Picture.h"

#include <malloc.h>
#include <sys/resource.h>
#include <unistd.h>

#include <fstream>
#include <iostream>
#include <random>

#include "core/Pool.h"
#include "images/Jpeg.h"
#include "images/PicturesFixture.h"
#include "testing/ErrorOf.h"
#include "testing/Simulated.h"

/// The HEIC encoder, which only these tests use, never frees some of its memory.
extern "C" const char* __lsan_default_suppressions() { return "leak:x265_malloc"; }

namespace talvo {
namespace {

using namespace pictures;
using testing::HasSubstr;

// The quarters of flag(), the upper two first. As all four differ, each of the eight orientations
// puts them in another order, so this text fits only the upright picture.
constexpr const char* kFlag = "red green, blue white";

TEST(PictureTest, StandsUprightHoweverTheCameraWasHeld) {
  const std::string first =
      Jpeg::encode(Picture(fileAt(kExif / "samples/f1-exif.jpg")).pixels(), 90);
  for (int i = 1; i <= 8; i++) {
    const std::string name = "samples/f" + std::to_string(i) + "-exif.jpg";
    const std::string file = fileAt(kExif / name);
    const Picture letter(file);
    EXPECT_EQ(letter.size(), (Size{40, 80})) << name;
    EXPECT_EQ(Jpeg::encode(letter.pixels(), 90), first) << name;

    // Stores the flag as a camera held this way would. Orientations 5 to 8 also swap the sides, so
    // 120 x 160 in the file has to be reported as 160 x 120.
    const Bitmap held = heldAt(i, flag());
    for (const std::string& made : {tiffOf(held, i), dngOf(held, i)}) {
      const Picture picture(made);
      EXPECT_EQ(picture.size(), (Size{160, 120})) << picture.contentType() << i;
      EXPECT_EQ(colorsOf(picture.pixels()), kFlag) << picture.contentType() << i;
    }
  }
}

#if TALVO_HAS_POOL  // sanitizers end the program when memory runs out
/// Lets the process have only this many bytes more than it has now.
void limitMemory(size_t more) {
  size_t pages = 0;
  std::ifstream("/proc/self/statm") >> pages;
  const rlim_t most = pages * static_cast<size_t>(sysconf(_SC_PAGESIZE)) + more;
  // With the hard limit lowered too, an ordinary process can't raise it again, so this belongs in
  // a child process such as that of a death test.
  const rlimit limit{most, most};
  setrlimit(RLIMIT_AS, &limit);
}

TEST(PictureDeathTest, AJpegThatMemoryIsTooSmallForIsAnError) {
  Bitmap noise({3000, 3000});
  std::minstd_rand random;
  std::generate(noise.row(0), noise.row(3000), random);
  auto encode = [&] {
    // Give each new buffer pages of its own, so that freeing one twice always crashes.
    mallopt(M_MMAP_THRESHOLD, 1);
    // These use up free memory that malloc still holds, so that the encoder's buffers need new
    // pages. They are allocated before the limit, as is the noise.
    const std::vector<std::string> fillers(2000, std::string(4096, ' '));
    limitMemory(8 << 20);
    // EXPECT_EXIT matches its pattern against what the child writes to stderr. Leaving by _Exit
    // skips destructors and exit handlers, which would run with hardly any memory left.
    std::cerr << errorOf([&] { Jpeg::encode(noise, 100); });
    std::_Exit(0);
  };
  EXPECT_EXIT(encode(), testing::ExitedWithCode(0), "JPEG: Insufficient memory");
}
#endif

TEST(PictureTest, OneThatIsTooWideForAJpegIsAnError) {
  // libjpeg takes at most 65,500 pixels a side, so this is one too many.
  EXPECT_THAT(errorOf([] { Jpeg::encode(Bitmap({65'501, 1}), 90); }), HasSubstr("dimension"));
}

TEST(PictureTest, KnowsTheFormatByTheBytes) {
  const struct {
    const char* contentType;
    std::string file;
  } cases[] = {
      {"image/jpeg", Jpeg::encode(flag(), 90)}, {"image/png", pngOf(flag())},
      {"image/heic", heicOf(flag())},           {"image/tiff", tiffOf(flag(), 1)},
      {"image/dng", dngOf(flag(), 1)},
  };
  for (const auto& each : cases) {
    const Picture picture(each.file);
    EXPECT_EQ(picture.contentType(), each.contentType);
    EXPECT_EQ(picture.size(), (Size{160, 120})) << each.contentType;
    EXPECT_EQ(colorsOf(picture.pixels()), kFlag) << each.contentType;
    const Bitmap small = picture.pixels(0.3);
    EXPECT_EQ(small.size(), (Size{48, 36})) << each.contentType;
    EXPECT_EQ(colorsOf(small), kFlag) << each.contentType;
  }
}

TEST(PictureTest, WhatIsTransparentShowsWhitePaper) {
  auto transparentTiff = [](uint16_t kindOfOpacity) {
    return tiffOf(
        {60, 40},
        [kindOfOpacity](TIFF* tiff) {
          TIFFSetField(tiff, TIFFTAG_PHOTOMETRIC, PHOTOMETRIC_RGB);
          TIFFSetField(tiff, TIFFTAG_BITSPERSAMPLE, 8);
          TIFFSetField(tiff, TIFFTAG_SAMPLESPERPIXEL, 4);
          TIFFSetField(tiff, TIFFTAG_EXTRASAMPLES, 1, &kindOfOpacity);
        },
        [](int) {
          std::string row;
          // Red with an opacity of 0. The length is given since the text would otherwise end at
          // its first zero byte.
          for (int x = 0; x < 60; x++) row.append("\xff\0\0\0", 4);
          return row;
        });
  };
  constexpr const char* kPaper = "white white, white white";
  Bitmap glass = flag();
  for (uint8_t* pixel = glass.row(0); pixel < glass.row(glass.size().height); pixel += 4)
    pixel[3] = 0;
  EXPECT_EQ(colorsOf(Picture(pngOf(glass)).pixels()), kPaper);
  EXPECT_EQ(colorsOf(Picture(heicOf(glass)).pixels()), kPaper);
  EXPECT_EQ(colorsOf(Picture(transparentTiff(EXTRASAMPLE_UNASSALPHA)).pixels()), kPaper);
  EXPECT_EQ(colorsOf(Picture(transparentTiff(EXTRASAMPLE_UNSPECIFIED)).pixels()),
            "red red, red red")
      << "some program's mask";
}

TEST(PictureTest, ShowsWhatIsLeftOfAFileThatWasCutOff) {
  for (const auto& entry : std::filesystem::directory_iterator(kExif / "samples"))
    if (entry.path().filename().string().starts_with("20"))
      EXPECT_THROW(Picture(fileAt(entry)).pixels(), Error) << entry << " ends before the picture";

  const std::string whole = fileAt(kPhones / "pic2/IMG_20200608_111614.jpg");
  const std::string half = whole.substr(0, whole.size() / 2);
  const Bitmap expected = Picture(whole).pixels(0.1), found = Picture(half).pixels(0.1);
  // Half of the bytes needn't hold half of the rows, hence only a third. For 100 rows of 400
  // bytes, 40,000 / 3 = 13,333 bytes are compared, which ends within a row.
  const auto upperThird = static_cast<size_t>(expected.rowBytes() * expected.size().height / 3);
  EXPECT_EQ(std::memcmp(expected.row(0), found.row(0), upperThird), 0);
}

TEST(PictureTest, TakesAPanorama) {
  constexpr int kWidth = 30'000, kHeight = 3'000;
  std::string file;
  png_structp png = png_create_write_struct(PNG_LIBPNG_VER_STRING, nullptr, nullptr, nullptr);
  png_infop info = png_create_info_struct(png);
  png_set_write_fn(
      png, &file,
      [](png_structp png, uint8_t* bytes, size_t size) {
        static_cast<std::string*>(png_get_io_ptr(png))
            ->append(reinterpret_cast<char*>(bytes), size);
      },
      nullptr);
  png_set_compression_level(png, 1);
  png_set_filter(png, 0, PNG_FILTER_NONE);
  png_set_IHDR(png, info, kWidth, kHeight, 8, PNG_COLOR_TYPE_RGB, PNG_INTERLACE_NONE,
               PNG_COMPRESSION_TYPE_DEFAULT, PNG_FILTER_TYPE_DEFAULT);
  png_write_info(png, info);
  std::string upper, lower;
  for (int x = 0; x < kWidth; x++) {
    // The dark samples are 1, not 0, because += takes a C string, which a zero byte would end; the
    // row would then be too short for png_write_row.
    upper += 2 * x < kWidth ? "\xe0\1\1" : "\1\xe0\1";
    lower += 2 * x < kWidth ? "\1\1\xe0" : "\xe0\xe0\xe0";
  }
  for (int y = 0; y < kHeight; y++)
    png_write_row(png, reinterpret_cast<uint8_t*>((2 * y < kHeight ? upper : lower).data()));
  png_write_end(png, info);
  png_destroy_write_struct(&png, &info);

  const Picture panorama(file);
  const Bitmap small = panorama.pixels(0.03);
  EXPECT_EQ(small.size(), (Size{900, 90}));
  EXPECT_EQ(colorsOf(small), kFlag);
}

TEST(PictureTest, RefusesToMakeMuchOfLittle) {
  // Files that are only headers, and claim gigabytes of pixels.
  std::string jpeg = Jpeg::encode(flag(), 90), png = pngOf(flag()), heic = heicOf(flag({64, 48}));
  // Behind the marker FFC0 come two bytes of length and one of precision, so height and width
  // start at 5; 0xffdc is 65,500. In the PNG, they follow the name IHDR in four bytes each.
  jpeg.replace(jpeg.find("\xff\xc0") + 5, 4, "\xff\xdc\xff\xdc");
  png.replace(png.find("IHDR") + 4, 8, std::string("\0\7\0\0\0\7\0\0", 8));
  heic.replace(heic.find("idat") + 8, 4, "\x60\xff\x60\xff");  // the size of all tiles together
  for (const std::string& file : {jpeg, png, heic}) EXPECT_THROW(Picture(file).pixels(), Error);
  // This large picture can be decoded in a smaller size, but not if it's a progressive JPEG.
  std::string large = Jpeg::encode(flag(), 90).append(4'000'000, '\0');
  // 0x4e20 is 20,000, so the header claims 400 million pixels, 1.6 GB at four bytes each. At a
  // scale of 0.01, the decoder can reduce them while reading and needs far less.
  large.replace(large.find("\xff\xc0") + 5, 4, "\x4e\x20\x4e\x20");
  EXPECT_EQ(Picture(large).pixels(0.01).size(), (Size{200, 200}));
  EXPECT_THAT(errorOf([&] { Picture(large).pixels(); }), HasSubstr("too much memory"));
  // FFC2 marks a progressive JPEG. Its scans each refine the whole picture, so the decoder has to
  // store the coefficients of all of it even for a small result.
  large.replace(large.find("\xff\xc0"), 2, "\xff\xc2");
  EXPECT_THAT(errorOf([&] { Picture(large).pixels(0.01); }), HasSubstr("store"));
  // A text entry that claims 2 GB, in front of a valid picture.
  const std::string text = pngOf(flag()).insert(33, std::string("\x7f\0\0\0tEXt", 8));
  // The entry was put in at 33, behind the signature of 8 bytes and the IHDR chunk of 4 + 4 + 13 +
  // 4 = 25.
  EXPECT_EQ(colorsOf(Picture(text).pixels()), kFlag);
}

/// Expects a picture or an Error for each damaged file, and never a crash.
TEST(PictureTest, TakesDamagedFilesCalmly) {
  std::mt19937 random(1);
  int shown = 0, refused = 0;
  for (const std::string& file : {Jpeg::encode(flag(), 90), pngOf(flag()), heicOf(flag()),
                                  tiffOf(flag(), 6), dngOf(flag(), 6)})
    for (int i = 0; i < 60; i++) {
      std::string damaged = file;
      // Three of four changes are in the file's headers, at its beginning.
      for (int changes = 0; changes < 4; changes++)
        damaged[random() % std::min<size_t>(damaged.size(), changes < 3 ? 400 : ~0U)] =
            static_cast<char>(random());
      if (i % 4 == 0) damaged.resize(random() % damaged.size());
      try {
        Picture(damaged).pixels();
        shown++;
      } catch (const Error&) {
        refused++;
      }
    }
  // Of 5 * 60 = 300 files, more than 30 must end either way, so that the damage is neither too
  // slight nor too heavy to test both outcomes.
  EXPECT_GT(shown, 30);
  EXPECT_GT(refused, 30);
}

}  // namespace
}  // namespace talvo
