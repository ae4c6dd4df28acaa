#pragma once

// Saves photos and videos in the device's photo library, where other apps find them. Here the
// library is a folder (platform/PhotoLibrary.h). Raises an Error on a device without a photo
// library.

#include "core/Outcome.h"
#include "core/PlainValues.h"

namespace talvo::LkAssetsLibraryExportService {

// Both functions return the URL of the new asset and the SHA-256 of its file, or an error if it
// can't be saved. If the name is taken, the file gets a similar one.

Outcome saveAsset(const std::string& name, const std::string& sourcePath);
Outcome saveAsset(const std::string& name, const DataBlob& bytes);

}  // namespace talvo::LkAssetsLibraryExportService
