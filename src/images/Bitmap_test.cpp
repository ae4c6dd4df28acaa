/*
 * Checks the arithmetic of shrinking on tiny grey pictures, and follows the pixels of a larger one
 * through the orientations that swap its sides. The helpers write one value into all four bytes of
 * a pixel and read back the first, so a pixel can be stated as one number. They rely on rows that
 * follow each other without gaps.
 */
#include "images/Bitmap.h"

#include <gmock/gmock.h>

namespace talvo {
namespace {

using testing::ElementsAre;

Bitmap grey(Size size, const std::vector<uint8_t>& pixels) {
  Bitmap bitmap(size);
  for (size_t i = 0; i < pixels.size(); i++) std::fill_n(bitmap.row(0) + 4 * i, 4, pixels[i]);
  return bitmap;
}
std::vector<int> pixelsOf(const Bitmap& bitmap) {
  std::vector<int> pixels;
  for (const uint8_t* pixel = bitmap.row(0); pixel < bitmap.row(bitmap.size().height); pixel += 4)
    pixels.push_back(*pixel);
  return pixels;
}

TEST(BitmapTest, EachPixelOfASmallerOneIsTheMeanOfThoseThatItCovers) {
  // From 3 pixels to 2, the step is 1.5, so both new pixels share the middle one, with weights of
  // 171 and 85. The first is (0 * 171 + 90 * 85) / 256 = 29.9, rounded to 30.
  const Bitmap row = grey({3, 1}, {0, 90, 180}), column = grey({1, 3}, {0, 90, 180});
  EXPECT_THAT(pixelsOf(row.scaledTo({2, 1})), ElementsAre(30, 150));
  EXPECT_THAT(pixelsOf(column.scaledTo({1, 2})), ElementsAre(30, 150));
  EXPECT_THAT(pixelsOf(grey({2, 2}, {255, 255, 255, 255}).scaledTo({1, 1})), ElementsAre(255));
  EXPECT_THAT(pixelsOf(row.scaledTo({6, 2})), ElementsAre(0, 90, 180)) << "none grows";
  // With a thousand pixels, each has a weight of less than a 256th.
  std::vector<uint8_t> many(1000, 100);
  EXPECT_THAT(pixelsOf(grey({1000, 1}, many).scaledTo({1, 1})), ElementsAre(100));
}

TEST(BitmapTest, EachPixelGetsToItsPlaceWhenTurned) {
  // Neither side is a multiple of the 32 pixels of a block in `turned`, so blocks that are cut off
  // at the edges get tested too.
  constexpr Size kSize{250, 130};
  for (int orientation : {5, 6, 7, 8}) {
    Bitmap pixels(kSize);
    for (int y = 0; y < kSize.height; y++)
      for (int x = 0; x < kSize.width; x++)
        pixels.row(y)[4 * x] = static_cast<uint8_t>(x * 7 + y * 31);
    const Bitmap turned = std::move(pixels).turned(orientation);
    ASSERT_EQ(turned.size(), (Size{kSize.height, kSize.width}));
    int wrong = 0;
    for (int y = 0; y < kSize.height; y++)
      for (int x = 0; x < kSize.width; x++) {
        // With 6, the old top row becomes the last column: y = 0 lands in column 129.
        const int column = orientation == 6 || orientation == 7 ? kSize.height - 1 - y : y;
        const int row = orientation >= 7 ? kSize.width - 1 - x : x;
        wrong += turned.row(row)[4 * column] != static_cast<uint8_t>(x * 7 + y * 31);
      }
    EXPECT_EQ(wrong, 0) << orientation;
  }
}

}  // namespace
}  // namespace talvo
