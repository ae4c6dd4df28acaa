#pragma once

// The kinds of files that this device can read, and those that it can edit. (LkImportUtils.h
// decides about one file or photo.)

#include <string>
#include <string_view>
#include <vector>

namespace talvo::LkImageImportUtils {

/// Of pictures and videos, in lower case.
std::vector<std::string> getSupportedFileExtensions();
/// Whether a file of that name is a video, which has a reader of its own.
bool isVideoFilePath(std::string_view path);
/// Whether it is a photo as the camera's sensor saw it.
bool isRawFilePath(std::string_view path);

/// Whether photos of that type can be edited here. Parameters behind a ";" don't matter.
bool isSupportedImageContentTypeForDevelop(std::string_view contentType);

}  // namespace talvo::LkImageImportUtils
