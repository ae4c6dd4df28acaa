#pragma once

// Reads the device's photo library, from which phones import automatically. Here the library is a
// folder (platform/PhotoLibrary.h).

#include "reactive/LkPromises.h"

namespace talvo::LkAssetsLibraryImportService {

struct Options {
  bool includeVideos = true;
  bool includeRaws = true;
};
/// Resolves with a list of all assets, the latest first. Each has a `url`, a `filename` and a
/// `creationDate`, in seconds as in util/LkDate.h. If some assets couldn't be read, the second
/// value says why.
Promise<Table, std::optional<std::string>> getAssetsListP(const Options& options = {});
/// Resolves with one asset: its `originalFilename`, its `creationDate`, and either its bytes as
/// `originalData` or, for a video, the path of a copy as `alreadyCopiedPath`. The caller has to
/// move or delete the copy. Fails, or raises an Error, if the asset can't be read.
Promise<Table> makeAssetDataRequestP(std::string_view url);
/// Whether the URL belongs to a video. `makeAssetDataRequestP` makes a copy of a video's file.
bool isVideo(std::string_view url);
/// Returns the path of an asset's file, or an error if the URL leads out of the library.
Outcome fileOf(std::string_view url);
/// Returns the asset URL of a file in the library's folder.
std::string urlOf(const std::string& path);

}  // namespace talvo::LkAssetsLibraryImportService
