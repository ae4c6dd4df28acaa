#pragma once

// What a picture's file says besides its pixels, in EXIF, IPTC and XMP. Much of it is written by
// cameras and programs that don't keep to the rules: what can't be read counts as missing. Texts
// are UTF-8.

#include <map>
#include <optional>
#include <string>
#include <vector>

#include "images/Codec.h"

namespace talvo::Metadata {

struct Facts {
  /// How the camera was held; see Bitmap::turned.
  int orientation = 1;
  /// The colours are those of ColorProfile::ofCameras.
  bool hasColorsOfCameras = false;
  /// "2013:05:06 12:34:56", what the camera's clock showed; ".25" may stand behind it.
  std::optional<std::string> dateTimeOriginal = {};
  std::vector<std::string> keywords = {};
  std::optional<std::string> description = {};
};
Facts read(std::string_view file, const PictureFacts& picture);

/// What has become of a photo since it was taken.
struct Changes {
  std::optional<std::string> description = {};
  /// As documents have it: "2013-05-06T12:34:56".
  std::optional<std::string> captureDate = {};
};
/// The JPEG, made from the source, with what the source's file says and these changes. What was
/// only true of the source's pixels is left out: its orientation, colours and small preview.
std::string addTo(const std::string& jpeg, std::string_view source, const PictureFacts& picture,
                  const Changes& changes);

/// The properties of an XMP text by their names, such as "talvo:Exposure". Raises an Error for a
/// text that is none.
using Properties = std::map<std::string, std::string, std::less<>>;
Properties readXmp(std::string_view xmp);
/// For properties of our own.
std::string writeXmp(const Properties& properties);

}  // namespace talvo::Metadata
