#pragma once

// Which types of files this device can import, and which it can edit. LkImportUtils.h decides about
// a single file or photo.

#include <string>
#include <string_view>
#include <vector>

namespace talvo::LkImageImportUtils {

/// Returns the extensions of all pictures and videos that can be imported, in lower case and
/// without the dot.
std::vector<std::string> getSupportedFileExtensions();
/// Whether the path has the extension of a video. Videos are read by TalImportVideo.h.
bool isVideoFilePath(std::string_view path);
/// Whether the path has the extension of a raw photo: unprocessed data of a camera's sensor.
bool isRawFilePath(std::string_view path);

/// Whether this device can edit photos of that content type. Parameters after a ";" are ignored.
bool isSupportedImageContentTypeForDevelop(std::string_view contentType);

}  // namespace talvo::LkImageImportUtils
