#pragma once

// Photos as they leave the app: whole, upright, with their edits, as JPEGs that say all that the
// original's file says.
//
// A photo with edits that this program doesn't know raises an Error, as does whatever the disk
// refuses. For the export worker: a large photo takes a second.

#include <optional>
#include <string>

#include "core/PlainValues.h"
#include "core/Table.h"

namespace talvo::LkExportJpegServiceNativeImp {

/// What the photo's document says about it.
struct Photo {
  Table develop = {};
  std::optional<std::string> caption = {};
  std::optional<std::string> captureDate = {};
};

/// Writes the file at once under its name, in place of one that has it.
void renderToFile(const std::string& destination, const std::string& original, const Photo& photo);
Ref<DataBlob> renderToData(const std::string& original, const Photo& photo);

}  // namespace talvo::LkExportJpegServiceNativeImp
