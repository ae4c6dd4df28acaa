#pragma once

// Exports photos to a folder or to the photo library of a phone, one after the other: with their
// edits, or their originals. One export runs at a time on a thread.
//
// Between two photos an export can be paused, resumed and canceled. On phones it pauses by itself
// while the app is in the background.

#include "catalog/ZuCatalogService.h"

namespace talvo::LkExportJpegService {

enum class Kind : uint8_t {
  photo,     ///< a JPEG with its edits, which show in the name; a video as it is
  original,  ///< as it was taken
  // Into the photo library, whatever the folder:
  saveEditedPhotos,  ///< a JPEG if it has edits, otherwise as it was taken
  saveOriginals,     ///< as it was taken
};

struct Export {
  /// What became of the photos, and true; or an error with the same, and "NoAccess" or "Cancelled":
  ///   completed, completedAssets                     how many, and which
  ///   downloaded, existedLocally                     of these, in the photo library: how many
  ///                                                  originals had to be fetched or were here
  ///   originalUnavailable, networkError, miscError   how many failed, and why
  /// A second export gets ("error", "another_export_in_progress").
  AnyPromise resultP;
  /// Which photo is in hand, from 1, and its name there.
  Behavior<double> progressB;
  Behavior<Value> fileNameB;
};
/// `askToResume` is called when the app is back in the foreground.
Export exportMultiplePhotosP(Catalog& catalog, const Table& assetIds, const std::string& folder,
                             Kind kind, std::function<void()> askToResume = {});

void cancelMultipleExport();
void pauseMultipleExport();
void resumeMultipleExport();

// For one photo, also beside an export. It is described by its document.

/// Renders it to a target as LkFileUtils has them. Its file says when it was taken as the document
/// does, or else as the original.
Promise<void> renderToFileP(const Table& target, const std::string& original, const Table& photo,
                            bool withCaptureDate = true);
/// Saves it into the photo library, and gives its URL there and the SHA-256 of its file.
Promise<std::string, std::string> saveToCameraRollP(const std::string& original, const Table& photo,
                                                    bool applyEdits);

/// The worker that renders.
void addWorkerTo(ModuleRegistry& registry);

}  // namespace talvo::LkExportJpegService
