#pragma once

// What the sync worker can be asked, by catalog. It keeps catalogs in step with the service, and
// the device's disk within bounds. Behaviours follow the catalog's agents; while none runs they
// hold what is said here. (Others ask for uploads, purging and originals; those messages stand
// below.)

#include "reactive/LkReactive.h"
#include "runtime/workers/Ask.h"

namespace talvo::WompaMessages {

using Text = std::string_view;

/// The worker's init module.
inline constexpr const char* kWorker = "WompaImp";

// Sync.

inline constexpr Ask<void(Text catalogId)> startSync{"startSync"};
inline constexpr Ask<void(Text catalogId)> stopSync{"stopSync"};
/// Whether anything was sent, and whether anything came.
inline constexpr Ask<Promise<Value, Value>(Text catalogId)> syncNowP{"syncNowP"};
inline constexpr Ask<Behavior<bool>(Text catalogId)> syncEnabledB{"syncEnabledB"};  // false
/// Absent until the agent knows.
inline constexpr Ask<Behavior<Value>(Text catalogId)> isUploadingToZuB{
    "isUploadingToZuB"};  // false
inline constexpr Ask<Behavior<Value>(Text catalogId)> isDownloadingFromZuB{
    "isDownloadingFromZuB"};  // false
inline constexpr Ask<Behavior<Value, Value>(Text catalogId)> downloadingFromZuProgressB{
    "downloadingFromZuProgressB"};  // false
inline constexpr Ask<Behavior<bool>(Text catalogId)> hasDownloadedSuccessfullyB{
    "hasDownloadedSuccessfullyB"};                                                       // false
inline constexpr Ask<Behavior<Value>(Text catalogId)> uploadErrorB{"uploadErrorB"};      // absent
inline constexpr Ask<Behavior<Value>(Text catalogId)> downloadErrorB{"downloadErrorB"};  // absent
inline constexpr Ask<Behavior<Value>(Text catalogId)> existsOnZuB{"existsOnZuB"};        // true
inline constexpr Ask<Behavior<Value>(Text catalogId)> storeLinkB{"storeLinkB"};          // absent
inline constexpr Ask<Behavior<Value>(Text catalogId)> accessErrorB{"accessErrorB"};      // false
inline constexpr Ask<Behavior<Value>(Text catalogId)> serviceAvailableB{
    "serviceAvailableB"};  // true
inline constexpr Ask<std::string(Text catalogId, Text assetId)> DEBUG_statusReport{
    "DEBUG_statusReport"};

/// Sends what waits of one document (ZuCentralUploadTask.h), whether or not its catalog syncs. The
/// record has `zuUserId`, `catalogId`, `catalogUrl`, `docType`, `docId` and `uploadStatus`.
inline constexpr Ask<void(const Table& upload)> uploadP{"uploadP"};

// Originals, which are fetched in the background.

inline constexpr Ask<void(Text catalogId, Text userId)> startOriginalsAgent{"startOriginalsAgent"};
inline constexpr Ask<void(Text catalogId)> stopOriginalsAgent{"stopOriginalsAgent"};
inline constexpr Ask<Behavior<bool>(Text catalogId)> originalsEnabledB{"originalsEnabledB"};

// Purging of files that the service has, when the disk gets full.

inline constexpr Ask<void(Text catalogId)> startPurgeAgent{"startPurgeAgent"};
inline constexpr Ask<void(Text catalogId)> stopPurgeAgent{"stopPurgeAgent"};
inline constexpr Ask<Behavior<bool>(Text catalogId)> purgeEnabledB{"purgeEnabledB"};
/// Deletes all that may be purged, however much room there is.
inline constexpr Ask<void(Text catalogId)> purgeAllEligible{"purgeAllEligible"};
/// Whether that is still to be done or finished.
inline constexpr Ask<Behavior<bool>(Text catalogId)> isNowOrWillBePurgingB{"isNowOrWillBePurgingB"};

// Locks on originals; see media/HxZuFileLock.h. Each is known by an id of its own. False when there
// is no such file.
inline constexpr Ask<bool(Text catalogId, Text filePath, Text lockId)> lockFileAtPath{
    "lockFileAtPath"};
inline constexpr Ask<void(Text catalogId, Text filePath, Text lockId)> unlockFileAtPath{
    "unlockFileAtPath"};

// Settings of the device.

inline constexpr Ask<void(bool isEnabled)> setZuAutoSyncEnabled{"setZuAutoSyncEnabled"};
inline constexpr Ask<bool()> getZuAutoSyncEnabled{"getZuAutoSyncEnabled"};
inline constexpr Ask<void(bool isEnabled)> setZuDownloadOriginalsEnabled{
    "setZuDownloadOriginalsEnabled"};
inline constexpr Ask<Behavior<Value>()> getZuDownloadOriginalsEnabled{
    "getZuDownloadOriginalsEnabled"};

// What the screens keep in the photo bin; it goes with the app.

inline constexpr Ask<Behavior<Table>()> photoBinContentsE{"photoBinContentsE"};
inline constexpr Ask<void(const Value& contents)> setPhotoBinContents{"setPhotoBinContents"};

}  // namespace talvo::WompaMessages
