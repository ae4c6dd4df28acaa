#pragma once

// Renders photos for export: in full size, upright and with their edits, as JPEGs that say how,
// when and where the photo was taken.
//
// Both functions raise an Error if the photo has edits that this program doesn't know, or if a file
// can't be read or written. They run on the export worker, since a large photo takes a second.

#include <optional>
#include <string>

#include "core/PlainValues.h"
#include "core/Table.h"

namespace talvo::LkExportJpegServiceNativeImp {

/// The fields of the photo's document that change its pixels or metadata.
struct Photo {
  Table develop = {};
  std::optional<std::string> caption = {};
  std::optional<std::string> captureDate = {};
};

/// Renders the photo whose original file is at `originalPath`, and writes the JPEG to
/// `destination`. An existing file there is replaced only when the new one is complete.
void renderToFile(const std::string& destination, const std::string& originalPath,
                  const Photo& photo);
/// Renders the photo whose original file is at `originalPath`, and returns the JPEG.
Ref<DataBlob> renderToData(const std::string& originalPath, const Photo& photo);

}  // namespace talvo::LkExportJpegServiceNativeImp
