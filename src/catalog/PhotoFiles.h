#pragma once

// Helpers for originals and proxies. These are large files of photos, which are either in the
// catalog's folders on this device (ZuFilePaths.h) or have to be downloaded first.

#include "accounts/ServiceAnswer.h"
#include "catalog/ZuCatalogService.h"

namespace talvo::PhotoFiles {

enum class Where : uint8_t { onDevice, anywhere };

/// The number of bytes that have been downloaded, and the size of the file. 0 and 1 before the
/// download starts.
using Progress = Variable<double, double>;

/// The path of a requested file, and the progress of its download.
struct RequestedFile {
  /// Absent if the photo is unknown, or if the file isn't on this device and `Where::onDevice`
  /// forbids a download.
  Promise<Value> pathP;
  Behavior<double, double> progressB;
};

/// Whether a successful response contains a photo's file, or the beginning of one. Some networks
/// answer every request with a web page of their own, which may not even say that it is HTML.
bool isFile(const ServiceAnswer& answer);
/// Downloads a file from the service. The URL may be relative. Fails if the response is empty or a
/// web page instead of a file.
HttpResult downloadP(Catalog& catalog, std::string url, Progress progress);

/// Returns the path for a file of the photo in `folder`, one of the two folders for originals.
/// `ending`, such as "_proxy.dng", replaces the file's extension.
std::string pathIn(const std::string& folder, const Table& photo, std::string_view ending = {});
/// Saves a file. If there is one at this path already, saves the new one beside it under another
/// name. Returns the path.
Outcome save(const DataBlob& bytes, const std::string& path);
/// Gives an original that was written from memory the date of the imported file. Screenshots, scans
/// and many videos contain no date, so other programs need this one. If it isn't known, uses the
/// capture date.
void setDate(const std::string& path, const Table& photo);

}  // namespace talvo::PhotoFiles
