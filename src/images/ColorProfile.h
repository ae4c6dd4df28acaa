#pragma once

// Converts the colours of cameras and phones to sRGB, which screens show.

#include "images/Bitmap.h"

namespace talvo::ColorProfile {

/// Converts the pixels from the colour space of an ICC profile to sRGB. Leaves them as they are if
/// the profile is empty, can't be read or isn't for RGB colours or greys.
void convertToSrgb(Bitmap& pixels, std::string_view profile);

/// Returns the ICC profile of the optional colour space of cameras (DCF), which has more greens
/// than sRGB. Photos name this colour space in their EXIF data, and don't contain its profile.
std::string ofCameras();

/// How a video with a high dynamic range (HDR) stores brightness.
enum class Brightness { hlg, pq };
/// Returns the ICC profile of HDR videos. It darkens what they show brighter than white.
std::string ofHdrVideos(Brightness brightness);

}  // namespace talvo::ColorProfile
