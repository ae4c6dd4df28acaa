#pragma once

// The requests that the sync worker answers, by catalog. The worker keeps catalogs in sync with the
// service, and deletes files when the disk gets full. Behaviours follow the catalog's agents.

#include "reactive/LkReactive.h"
#include "runtime/workers/Ask.h"

namespace talvo::WompaMessages {

using Text = std::string_view;

/// The name of the worker's init module.
inline constexpr const char* kWorker = "WompaImp";

// Sync.

inline constexpr Ask<void(Text catalogId)> startSync{"startSync"};
inline constexpr Ask<void(Text catalogId)> stopSync{"stopSync"};
/// Syncs until nothing is left, or until an error; see ZuCentralSyncAgent::syncNowP. Fails while no
/// agent runs.
inline constexpr Ask<Promise<Value, Value>(Text catalogId)> syncNowP{"syncNowP"};

// These are false while no agent runs.
inline constexpr Ask<Behavior<bool>(Text catalogId)> syncEnabledB{"syncEnabledB"};
/// Whether the catalog has changes to upload. Absent until the agent knows.
inline constexpr Ask<Behavior<Value>(Text catalogId)> isUploadingToZuB{"isUploadingToZuB"};
/// Whether the sync is downloading or uploading anything.
inline constexpr Ask<Behavior<Value>(Text catalogId)> isDownloadingFromZuB{"isDownloadingFromZuB"};
inline constexpr Ask<Behavior<Value, Value>(Text catalogId)> downloadingFromZuProgressB{
    "downloadingFromZuProgressB"};
inline constexpr Ask<Behavior<bool>(Text catalogId)> hasDownloadedSuccessfullyB{
    "hasDownloadedSuccessfullyB"};
inline constexpr Ask<Behavior<Value>(Text catalogId)> accessErrorB{"accessErrorB"};
// These are absent while no agent runs.
inline constexpr Ask<Behavior<Value>(Text catalogId)> uploadErrorB{"uploadErrorB"};
inline constexpr Ask<Behavior<Value>(Text catalogId)> downloadErrorB{"downloadErrorB"};
inline constexpr Ask<Behavior<Value>(Text catalogId)> storeLinkB{"storeLinkB"};
// These are true while no agent runs.
inline constexpr Ask<Behavior<Value>(Text catalogId)> existsOnZuB{"existsOnZuB"};
inline constexpr Ask<Behavior<Value>(Text catalogId)> serviceAvailableB{"serviceAvailableB"};

inline constexpr Ask<std::string(Text catalogId, Text assetId)> DEBUG_statusReport{
    "DEBUG_statusReport"};

/// Carries out the next step of one document's upload (ZuCentralUploadTask.h), whether or not its
/// catalog is being synced. `upload` has `zuUserId`, `catalogId`, `catalogUrl`, `docType`, `docId`
/// and `uploadStatus`.
inline constexpr Ask<void(const Table& upload)> uploadP{"uploadP"};

// Originals, which are downloaded in the background.

inline constexpr Ask<void(Text catalogId, Text userId)> startOriginalsAgent{"startOriginalsAgent"};
inline constexpr Ask<void(Text catalogId)> stopOriginalsAgent{"stopOriginalsAgent"};
inline constexpr Ask<Behavior<bool>(Text catalogId)> originalsEnabledB{"originalsEnabledB"};

// Purging of files that the service has, when the disk gets full.

inline constexpr Ask<void(Text catalogId)> startPurgeAgent{"startPurgeAgent"};
inline constexpr Ask<void(Text catalogId)> stopPurgeAgent{"stopPurgeAgent"};
inline constexpr Ask<Behavior<bool>(Text catalogId)> purgeEnabledB{"purgeEnabledB"};
/// Starts to delete all that may be purged, however much room there is. The response arrives at
/// once.
inline constexpr Ask<void(Text catalogId)> purgeAllEligible{"purgeAllEligible"};
/// Whether `purgeAllEligible` is still waiting or running.
inline constexpr Ask<Behavior<bool>(Text catalogId)> isNowOrWillBePurgingB{"isNowOrWillBePurgingB"};

// Locks on originals; see media/HxZuFileLock.h. Each lock has an id of its own. `lockFileAtPath`
// returns false if there is no such file, or if it is just being deleted or moved.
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

// The contents of the photo bin, for the screens. They are lost when the app ends, and
// when the user signs out.

inline constexpr Ask<Behavior<Table>()> photoBinContentsE{"photoBinContentsE"};
inline constexpr Ask<void(const Value& contents)> setPhotoBinContents{"setPhotoBinContents"};

}  // namespace talvo::WompaMessages
