#pragma once

// Reads and writes the metadata of image files: EXIF, IPTC and XMP. Many cameras and programs write
// malformed metadata, so whatever can't be read counts as missing. All texts are UTF-8.

#include <map>
#include <optional>
#include <string>
#include <vector>

#include "images/Codec.h"

namespace talvo::Metadata {

struct Facts {
  /// How the camera was held, as an EXIF orientation; see Bitmap::turned.
  int orientation = 1;
  /// Whether the pixels have the colour space of ColorProfile::ofCameras.
  bool hasColorsOfCameras = false;
  /// When the photo was taken, as the camera's clock showed it: "2013:05:06 12:34:56", or with a
  /// fraction of the second, "2013:05:06 12:34:56.25".
  std::optional<std::string> dateTimeOriginal = {};
  std::vector<std::string> keywords = {};
  std::optional<std::string> description = {};
};
/// Reads the metadata of an image file. `picture` is what its codec's `readFacts` has returned.
Facts read(std::string_view file, const PictureFacts& picture);

/// New values that replace those in the source's metadata.
struct Changes {
  /// If absent, the photo gets no description.
  std::optional<std::string> description = {};
  /// In the format of documents: "2013-05-06T12:34:56". If absent, the source's date stays.
  std::optional<std::string> captureDate = {};
};
/// Returns `jpeg`, which was made from `source`, with the changes, and with what the metadata of
/// `source` says about how, when and where the photo was taken, and whose it is. If `jpeg` was
/// cropped, leaves out the keywords, which may name somebody in the rest of the photo. `picture` is
/// what the codec's `readFacts` has returned for `source`. Leaves out metadata that can't be
/// written, too.
std::string addTo(const std::string& jpeg, std::string_view source, const PictureFacts& picture,
                  const Changes& changes);

using Properties = std::map<std::string, std::string, std::less<>>;
/// Returns the properties of an XMP text by name, such as "talvo:Exposure". Raises an Error if the
/// text isn't XMP.
Properties readXmp(std::string_view xmp);
/// Returns an XMP text with the properties. Their names have to begin with "talvo:".
std::string writeXmp(const Properties& properties);

}  // namespace talvo::Metadata
