#pragma once

// Saves photos and videos into the photo library of the device, from where other apps take them. On
// this host it is a folder (platform/PhotoLibrary.h); a device without one raises an Error.

#include "core/Outcome.h"
#include "core/PlainValues.h"

namespace talvo::LkAssetsLibraryExportService {

// These give the new asset's URL and the SHA-256 of its file, which has a free variant of the name.

Outcome saveAsset(const std::string& name, const std::string& file);
Outcome saveAsset(const std::string& name, const DataBlob& bytes);

}  // namespace talvo::LkAssetsLibraryExportService
