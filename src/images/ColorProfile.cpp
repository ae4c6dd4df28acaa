#include "images/ColorProfile.h"

#include <lcms2.h>

#include <algorithm>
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

}  // namespace

void ColorProfile::convertToSrgb(Bitmap& pixels, std::string_view profile) {
  if (profile.empty()) return;
  const Profile from(cmsOpenProfileFromMem(profile.data(), static_cast<uint32_t>(profile.size())));
  if (!from || cmsGetColorSpace(from.get()) != cmsSigRgbData) return;
  const Profile to(cmsCreate_sRGBProfile());
  const std::unique_ptr<void, void (*)(void*)> transform(
      cmsCreateTransform(from.get(), TYPE_RGBA_8, to.get(), TYPE_RGBA_8, INTENT_PERCEPTUAL,
                         cmsFLAGS_COPY_ALPHA),
      cmsDeleteTransform);
  if (!transform || changesNothing(transform.get())) return;
  for (int y = 0; y < pixels.size().height; y++)
    cmsDoTransform(transform.get(), pixels.row(y), pixels.row(y),
                   static_cast<uint32_t>(pixels.size().width));
}

std::string ColorProfile::ofCameras() {
  const cmsCIExyY white{0.3127, 0.3290, 1};
  const cmsCIExyYTRIPLE primaries{{0.64, 0.33, 1}, {0.21, 0.71, 1}, {0.15, 0.06, 1}};
  const std::unique_ptr<cmsToneCurve, void (*)(cmsToneCurve*)> curve(
      cmsBuildGamma(nullptr, 563.0 / 256), cmsFreeToneCurve);
  cmsToneCurve* const curves[] = {curve.get(), curve.get(), curve.get()};
  const Profile profile(cmsCreateRGBProfile(&white, &primaries, curves));
  uint32_t size = 0;
  cmsSaveProfileToMem(profile.get(), nullptr, &size);
  std::string bytes(size, '\0');
  cmsSaveProfileToMem(profile.get(), bytes.data(), &size);
  return bytes;
}

}  // namespace talvo
