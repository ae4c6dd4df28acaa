#pragma once

// Colours of cameras and phones, as screens show them.

#include "images/Bitmap.h"

namespace talvo::ColorProfile {

/// From the colours of an ICC profile to sRGB. A profile that can't be read changes nothing.
void convertToSrgb(Bitmap& pixels, std::string_view profile);

/// The profile of the optional colour space of cameras (DCF), which has more greens than sRGB.
/// Pictures in it say so, but hold no profile.
std::string ofCameras();

}  // namespace talvo::ColorProfile
