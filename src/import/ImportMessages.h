#pragma once

// The requests that the import worker accepts. It imports one item at a time, for all catalogs.
// Items that arrive as bytes come first, then files, then assets of the device's photo library.
// Files are ordered by the day on which they were created: the latest day first, and each day from
// its beginning.
//
// The response to an import arrives when all of its items have been processed, or when the import
// is canceled. A single item may fail without failing the import; `getStatusCallback` reports it.

#include "runtime/workers/Ask.h"

namespace talvo::ImportMessages {

/// The name of the worker's module.
inline constexpr const char* kWorker = "LkImportJpegServiceEPInit";

using Text = std::string;
using MaybeText = std::optional<std::string>;

// Imports. The first two texts are the id of the catalog, and that of the user who is signed in. If
// there is an `albumId`, all items are also added to this album.

/// Imports all files below a folder.
inline constexpr Ask<void(Text, Text, Text folder, MaybeText albumId)> importFolder{"importFolder"};
/// Imports a file. Stores the new asset's id in the preference `prefKey`. Fails if the file's
/// extension isn't supported.
inline constexpr Ask<void(Text, Text, Text path, MaybeText albumId, MaybeText prefKey)> importFile{
    "importFile"};
/// Imports files, and all files below folders. The options are `albumId`, `autoCorrect` and
/// `eventName`.
inline constexpr Ask<void(Text, Text, Table paths, std::optional<Table> options)>
    importFilesAndFolders{"importFilesAndFolders"};
/// Imports a photo from its bytes, of which there may be no other copy. They are kept
/// (CameraShots.h) until the catalog has the photo. Fails if they can't be kept. `path` gives the
/// photo's name.
inline constexpr Ask<void(Text, Text, Ref<DataBlob>, MaybeText path, MaybeText unused,
                          std::optional<bool> isFromInAppCamera, MaybeText albumId)>
    importData{"importData"};
/// Imports assets of the device's photo library, given by their URLs.
inline constexpr Ask<void(Text, Text, Table urls, MaybeText unused, MaybeText albumId)>
    importAssets{"importAssets"};
inline constexpr Ask<void(Text, Text, Text url, MaybeText unused, MaybeText albumId)> importAsset{
    "importAsset"};
/// Imports all photos that are new in the device's photo library. Also imports new videos if the
/// preference "autoImport_includeVideos" is set. Fails on a desktop. If an automatic import is
/// already running, the response arrives at once.
inline constexpr Ask<void(Text, Text)> autoImport{"autoImport"};

/// Returns the name of the preference that counts the selected files and photos that were skipped
/// because their user signed out, closed the catalog or the app, or lost access to the catalog,
/// because the app was killed, or because they couldn't be read or stored. The preference is
/// removed when the user hears of them.
inline std::string skippedFilesKey(const std::string& userId) { return "SkippedFilesOf" + userId; }

/// Pauses all imports. The current item is still finished.
inline constexpr Ask<void()> pauseImport{"pauseImport"};
inline constexpr Ask<void()> resumeImport{"resumeImport"};
/// Cancels the imports of one catalog, or of all catalogs. Photos that arrived as bytes are
/// imported nevertheless.
inline constexpr Ask<void(MaybeText catalogId)> cancelAllImportRequests{"cancelAllImportRequests"};
/// Cancels only the automatic imports of one catalog, or of all catalogs.
inline constexpr Ask<void(MaybeText catalogId)> cancelAllAutoImportRequests{
    "cancelAllAutoImportRequests"};

/// Returns an event that reports what happens from now on. Each report has a status, a path or URL,
/// and a record of counts:
///
///   importStarted                              a request has begun, other than an automatic one
///   totalQueueEntries, processedQueueEntries   the record contains the new value of both
///   imported, duplicate, failed                the result of one item
///   failedLowDiskSpace                         an item didn't fit on the disk; all are canceled
///   complete, canceled                         all requests have ended; the record contains the
///                                              `success`, `error`, `duplicate` and `total` counts,
///                                              and how many errors are `repeatable`: the files
///                                              aren't invalid, and should be imported again
inline constexpr Ask<Event()> getStatusCallback{"getStatusCallback"};
/// The progress of all imports: a record with the latest `processedQueueEntries` and
/// `totalQueueEntries`. Absent while nothing is imported.
inline constexpr Ask<Behavior<std::optional<Table>>()> progressB{"progressB"};

/// Writes the statistics of the last imports to the log, as debug messages.
inline constexpr Ask<void()> dumpImportStats{"dumpImportStats"};
/// Whether to log that an operation took `elapsed` seconds; see LkImportJpegServiceMetrics.h.
inline constexpr Ask<bool(Text name, double elapsed)> shouldPrintImportMetricsP{
    "shouldPrintImportMetricsP"};

}  // namespace talvo::ImportMessages
