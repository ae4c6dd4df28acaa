/*
 * Converts single pixels through profiles made in memory and compares the results with known sRGB
 * values. One test feeds the profiles of `ofHdrVideos` into `convertToSrgb`, the other a grey
 * profile built with lcms2. Only red, green and blue are compared, not the fourth byte.
 */
#include "images/ColorProfile.h"

#include <gmock/gmock.h>
#include <lcms2.h>

#include <algorithm>
#include <vector>

namespace talvo {
namespace {

using ColorProfile::Brightness;

TEST(ColorProfileTest, HdrVideosLookAsOnNormalScreens) {
  // Colours of sRGB, and how another program has written them into HDR videos.
  const struct {
    std::vector<uint8_t> normal, hlg, pq;
  } cases[] = {
      {{230, 20, 20, 255}, {160, 68, 44, 255}, {127, 79, 58, 255}},
      {{20, 200, 20, 255}, {113, 162, 69, 255}, {105, 130, 77, 255}},
      {{20, 20, 230, 255}, {59, 39, 174, 255}, {70, 54, 138, 255}},
      {{245, 245, 245, 255}, {186, 186, 186, 255}, {144, 144, 144, 255}},
      {{128, 128, 128, 255}, {118, 118, 118, 255}, {108, 108, 108, 255}},
  };
  for (const auto& each : cases)
    for (const Brightness brightness : {Brightness::hlg, Brightness::pq}) {
      Bitmap pixel({1, 1});
      std::ranges::copy(brightness == Brightness::hlg ? each.hlg : each.pq, pixel.row(0));
      ColorProfile::convertToSrgb(pixel, ColorProfile::ofHdrVideos(brightness));
      // The tolerance leaves room for the darkening of bright light: the HLG grey 186 comes out at
      // about 231, not 245.
      for (size_t i = 0; i < 3; i++) EXPECT_NEAR(pixel.row(0)[i], each.normal[i], 20);
    }
}

TEST(ColorProfileTest, GreyPhotosAreAsBrightAsTheyWere) {
  // With a gamma of 1, values are proportional to light: 55 / 255 is 0.216 of full light, which
  // sRGB stores as about 128.
  cmsToneCurve* const curve = cmsBuildGamma(nullptr, 1);
  const cmsHPROFILE grey = cmsCreateGrayProfile(cmsD50_xyY(), curve);
  std::string profile(1000, '\0');
  auto size = static_cast<uint32_t>(profile.size());
  EXPECT_TRUE(cmsSaveProfileToMem(grey, profile.data(), &size));
  cmsFreeToneCurve(curve);
  cmsCloseProfile(grey);
  Bitmap pixel({1, 1});
  std::ranges::fill_n(pixel.row(0), 4, uint8_t{55});
  ColorProfile::convertToSrgb(pixel, profile);
  for (size_t i = 0; i < 3; i++) EXPECT_NEAR(pixel.row(0)[i], 128, 2);
}

}  // namespace
}  // namespace talvo
