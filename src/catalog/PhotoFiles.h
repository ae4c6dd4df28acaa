#pragma once

// What originals and proxies have in common: large files of photos, which lie in the catalog's
// folders (ZuFilePaths.h) or have to come from the service first.

#include "catalog/ZuCatalogService.h"

namespace talvo::PhotoFiles {

enum class Where : uint8_t { onDevice, anywhere };

/// Bytes that have come, and how many there will be; 0 and 1 before a download.
using Progress = Variable<double, double>;

/// A file that somebody has asked for.
struct Wanted {
  /// Its path; absent for an unknown photo, and when the file would have to be downloaded but only
  /// one on this device is asked for.
  Promise<Value> pathP;
  Behavior<double, double> progressB;
};

/// What the service has at an address, which may begin with "/".
HttpResult downloadP(Catalog& catalog, std::string url, Progress progress);

/// The place of a file of that photo in a folder of originals. An ending such as "_proxy.dng" takes
/// the place of the extension.
std::string pathIn(const std::string& folder, const Table& photo, std::string_view ending = {});
/// Writes a file there, or beside one that is there already. Gives its path.
Outcome save(const DataBlob& bytes, const std::string& path);

}  // namespace talvo::PhotoFiles
