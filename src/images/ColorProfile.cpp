#include "images/ColorProfile.h"

#include <lcms2.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdlib>

namespace talvo {

namespace {

struct Closes {
  void operator()(void* profile) const { cmsCloseProfile(profile); }
};
using Profile = std::unique_ptr<void, Closes>;

/// Whether the transform leaves colours practically unchanged. Most profiles in files only describe
/// sRGB.
bool changesNothing(cmsHTRANSFORM transform) {
  for (int red : {0, 64, 128, 255})
    for (int green : {0, 96, 255})
      for (int blue : {0, 160, 255}) {
        const int before[] = {red, green, blue, 255};
        uint8_t in[4], out[4];
        std::ranges::copy(before, in);
        cmsDoTransform(transform, in, out, 1);
        for (int i = 0; i < 3; i++)
          if (std::abs(out[i] - before[i]) > 1) return false;
      }
  return true;
}

/// Returns the profile of a colour space. Its white is that of sRGB.
std::string profileWith(const cmsCIExyYTRIPLE& primaries, cmsToneCurve* built) {
  const std::unique_ptr<cmsToneCurve, void (*)(cmsToneCurve*)> curve(built, cmsFreeToneCurve);
  const cmsCIExyY white{0.3127, 0.3290, 1};
  cmsToneCurve* const curves[] = {curve.get(), curve.get(), curve.get()};
  const Profile profile(cmsCreateRGBProfile(&white, &primaries, curves));
  uint32_t size = 0;
  cmsSaveProfileToMem(profile.get(), nullptr, &size);
  std::string bytes(size, '\0');
  cmsSaveProfileToMem(profile.get(), bytes.data(), &size);
  return bytes;
}

// Return the amount of light for a value in a video, both from 0 to 1; see Recommendation BT.2100.
double lightOfHlg(double value) {
  const double scene = value <= 0.5
                           ? value * value / 3
                           : (std::exp((value - 0.55991073) / 0.17883277) + 0.28466892) / 12;
  return std::pow(scene, 1.2);
}
double lightOfPq(double value) {
  const double root = std::pow(value, 1 / 78.84375);
  return std::pow(std::max(root - 0.8359375, 0.0) / (18.8515625 - 18.6875 * root),
                  1 / 0.1593017578125);
}

}  // namespace

void ColorProfile::convertToSrgb(Bitmap& pixels, std::string_view profile) {
  if (profile.empty()) return;
  const Profile from(cmsOpenProfileFromMem(profile.data(), static_cast<uint32_t>(profile.size())));
  if (!from) return;
  const bool isGrey = cmsGetColorSpace(from.get()) == cmsSigGrayData;
  if (!isGrey && cmsGetColorSpace(from.get()) != cmsSigRgbData) return;
  // The three values of a grey pixel are equal, so only the first is read.
  constexpr uint32_t kGrey = COLORSPACE_SH(PT_GRAY) | CHANNELS_SH(1) | EXTRA_SH(3) | BYTES_SH(1);
  const Profile to(cmsCreate_sRGBProfile());
  const std::unique_ptr<void, void (*)(void*)> transform(
      cmsCreateTransform(from.get(), isGrey ? kGrey : TYPE_RGBA_8, to.get(), TYPE_RGBA_8,
                         INTENT_PERCEPTUAL, 0),
      cmsDeleteTransform);
  if (!transform || changesNothing(transform.get())) return;
  for (int y = 0; y < pixels.size().height; y++)
    cmsDoTransform(transform.get(), pixels.row(y), pixels.row(y),
                   static_cast<uint32_t>(pixels.size().width));
}

std::string ColorProfile::ofCameras() {
  return profileWith({{0.64, 0.33, 1}, {0.21, 0.71, 1}, {0.15, 0.06, 1}},
                     cmsBuildGamma(nullptr, 563.0 / 256));
}

std::string ColorProfile::ofHdrVideos(Brightness brightness) {
  const bool isHlg = brightness == Brightness::hlg;
  // The light of white paper, at the value that the recommendation gives for it.
  const double white = isHlg ? lightOfHlg(0.75) : lightOfPq(0.58);
  // Up to this amount, light stays as it is. Brighter light comes closer and closer to 1.
  constexpr double kUnchanged = 0.6;
  std::array<uint16_t, 4096> table;
  for (size_t i = 0; i < table.size(); i++) {
    const double value = static_cast<double>(i) / (table.size() - 1);
    double light = (isHlg ? lightOfHlg(value) : lightOfPq(value)) / white;
    if (light > kUnchanged)
      light = 1 - (1 - kUnchanged) * std::exp((kUnchanged - light) / (1 - kUnchanged));
    table[i] = static_cast<uint16_t>(std::lround(light * 0xffff));
  }
  return profileWith({{0.708, 0.292, 1}, {0.170, 0.797, 1}, {0.131, 0.046, 1}},
                     cmsBuildTabulatedToneCurve16(nullptr, table.size(), table.data()));
}

}  // namespace talvo
