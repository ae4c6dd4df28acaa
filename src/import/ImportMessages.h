#pragma once

// What the import worker can be asked. It imports one item at a time, for all catalogs: bytes
// first, then files by the day on which they were made, the latest day first and each day from its
// beginning, then assets of the device's photo library.
//
// An import answers when all of its items are done. Each item may fail by itself; the status tells.

#include "runtime/workers/Ask.h"

namespace talvo::ImportMessages {

/// The worker's init module.
inline constexpr const char* kWorker = "LkImportJpegServiceEPInit";

using Text = std::string;
using MaybeText = std::optional<std::string>;

// Imports. The first two texts are the ids of a catalog and of the user who is signed in; `albumId`
// that of an album into which everything goes, too.

/// All files below the folder.
inline constexpr Ask<void(Text, Text, Text folder, MaybeText albumId)> importFolder{"importFolder"};
/// The preference `prefKey` gets the asset's id.
inline constexpr Ask<void(Text, Text, Text path, MaybeText albumId, MaybeText prefKey)> importFile{
    "importFile"};
/// Options are `albumId`, `autoCorrect` and `eventName`.
inline constexpr Ask<void(Text, Text, Table paths, std::optional<Table> options)>
    importFilesAndFolders{"importFilesAndFolders"};
/// Bytes that may be all that there is of a photo. They are kept (CameraShots.h) until the catalog
/// has it; an error tells that they aren't. The path says what the photo is called.
inline constexpr Ask<void(Text, Text, Ref<DataBlob>, MaybeText path, MaybeText locationName,
                          std::optional<bool> isFromInAppCamera, MaybeText albumId)>
    importData{"importData"};
/// Assets of the device's photo library by their URLs.
inline constexpr Ask<void(Text, Text, Table urls, MaybeText, MaybeText albumId)> importAssets{
    "importAssets"};
inline constexpr Ask<void(Text, Text, Text url, MaybeText, MaybeText albumId)> importAsset{
    "importAsset"};
/// Whatever is new in the device's photo library; for phones and tablets.
inline constexpr Ask<void(Text, Text)> autoImport{"autoImport"};

/// What is in work goes to its end.
inline constexpr Ask<void()> pauseImport{"pauseImport"};
inline constexpr Ask<void()> resumeImport{"resumeImport"};
/// Of one catalog, or of all. What came as bytes is imported nevertheless.
inline constexpr Ask<void(MaybeText catalogId)> cancelAllImportRequests{"cancelAllImportRequests"};
inline constexpr Ask<void(MaybeText catalogId)> cancelAllAutoImportRequests{
    "cancelAllAutoImportRequests"};

/// What happens from now on, each as a status, a path or URL, and a record of counts:
///
///   importStarted
///   totalQueueEntries, processedQueueEntries   processedQueueEntries, totalQueueEntries
///   imported, duplicate, failed                of one item
///   failedLowDiskSpace                         the same; everything is canceled
///   complete, canceled                         success, error, duplicate, total since the last one
inline constexpr Ask<Event()> getStatusCallback{"getStatusCallback"};
/// How far the imports are, as the last `processedQueueEntries` and `totalQueueEntries` of them;
/// absent while nothing is imported.
inline constexpr Ask<Behavior<Value>()> progressB{"progressB"};

/// Writes the statistics of the last imports to the log.
inline constexpr Ask<void()> dumpImportStats{"dumpImportStats"};
/// Whether a timing is worth logging: one in each tenth of an import, and all that are long.
inline constexpr Ask<bool(Text name, double elapsed)> shouldPrintImportMetricsP{
    "shouldPrintImportMetricsP"};

}  // namespace talvo::ImportMessages
