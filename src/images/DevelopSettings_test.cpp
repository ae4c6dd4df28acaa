/*
 * Turning the settings and then applying them must give the same pixels as applying them and then
 * turning the result, for all eight orientations.
 */
#include "images/DevelopSettings.h"

#include <gtest/gtest.h>

#include "images/PicturesFixture.h"

namespace talvo {
namespace {

TEST(DevelopSettingsTest, TurnsWhatACropHasLeft) {
  for (int orientation = 1; orientation <= 8; orientation++) {
    // The crop is off centre, so a mixed-up edge changes the pixels.
    DevelopSettings settings{.userOrientation = orientation, .crop = {0.25, 0, 0.75, 0.25}};
    const Bitmap turned = settings.applyTo(pictures::flag()).turned(6);
    settings.turnRight();
    const Bitmap now = settings.applyTo(pictures::flag());
    EXPECT_EQ(now.size(), turned.size()) << orientation;
    EXPECT_EQ(pictures::colorsOf(now), pictures::colorsOf(turned)) << orientation;
  }
}

}  // namespace
}  // namespace talvo
