#pragma once

// Exports photos one by one, to a folder or to the photo library of a phone, either with their
// edits or as their original files. Each thread runs one export at a time.
//
// Between two photos, an export can be paused, resumed and canceled. On phones it also pauses
// when the app goes to the background, and stays paused until it is resumed.

#include "catalog/ZuCatalogService.h"

namespace talvo::LkExportJpegService {

enum class Kind : uint8_t {
  photo,     ///< a JPEG, with "Edited" in its name if the photo has edits; a video as it is
  original,  ///< the original file
  // These two save in the photo library, and ignore the folder:
  saveEditedPhotos,  ///< a JPEG if the photo has edits, otherwise the original file
  saveOriginals,     ///< the original file
};

struct Export {
  /// Resolves with a record of the results, and true. If the export ends early, fails with the
  /// record, and "NoAccess" or "Cancelled". The record contains:
  ///   completed, completedAssets                     how many photos were exported, and their ids
  ///   downloaded, existedLocally                     of those saved in the photo library: how many
  ///                                                  originals were downloaded, or already here
  ///   deleted, originalUnavailable, networkError, deviceFull, miscError
  ///                                                  how many photos failed, by reason
  /// Resolves with true alone if there are no photos to export. Fails with
  /// "another_export_in_progress" while another export is running.
  AnyPromise resultP;
  Behavior<double> progressB;  ///< the number of the current photo, from 1
  /// The name of the current photo's exported file.
  Behavior<std::optional<std::string>> fileNameB;
};
/// Exports photos. `askToResume` is called if the export is still paused when the app returns to
/// the foreground.
Export exportMultiplePhotosP(Catalog& catalog, const Table& assetIds, const std::string& folder,
                             Kind kind, std::function<void()> askToResume = {});

void cancelMultipleExport();
void pauseMultipleExport();
void resumeMultipleExport();

// These handle a single photo, even while an export is running. `photo` is its document, and
// `original` the path of its original.

/// Renders the photo with its edits as a JPEG file. LkFileUtils.h describes `target`. The file's
/// metadata contains the capture date of the document, or that of the original file if
/// `withCaptureDate` is false.
Promise<void> renderToFileP(const Table& target, const std::string& original, const Table& photo,
                            bool withCaptureDate = true);
/// Saves the photo in the device's photo library. Resolves with its URL there and the SHA-256 of
/// the saved file.
Promise<std::string, std::string> saveToCameraRollP(const std::string& original, const Table& photo,
                                                    bool applyEdits);

/// Registers the worker that renders the photos.
void addWorkerTo(ModuleRegistry& registry);

}  // namespace talvo::LkExportJpegService
