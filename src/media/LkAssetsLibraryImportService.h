#pragma once

// The photo library of the device, from which phones import by themselves. On this host it is a
// folder (platform/PhotoLibrary.h).

#include "reactive/LkPromises.h"

namespace talvo::LkAssetsLibraryImportService {

struct Options {
  bool includeVideos = true;
  bool includeRaws = true;
};
/// A list of all assets, the latest first: `url`, `filename` and `creationDate`. Then why some are
/// missing, when not all could be read.
Promise<Table, std::optional<std::string>> getAssetsListP(const Options& options = {});
/// One asset: `originalFilename`, `creationDate`, and either its bytes as `originalData` or the
/// path of a copy that belongs to the caller, `alreadyCopiedPath`.
Promise<Table> makeAssetDataRequestP(std::string_view url);
/// Whether that is the URL of a film, of which a request makes a copy.
bool isVideo(std::string_view url);
/// The URL of a file in the library's folder.
std::string urlOf(const std::string& path);

}  // namespace talvo::LkAssetsLibraryImportService
