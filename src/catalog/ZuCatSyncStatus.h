#pragma once

// The state of a catalog's sync, and functions that control it. While sync is switched off, nothing
// counts as being uploaded or downloaded.

#include "catalog/ZuCatalogService.h"

namespace talvo::ZuCatSyncStatus {

void setSyncEnabled(Catalog& catalog, bool isEnabled);
/// Whether this catalog is being kept in sync. False until the sync worker answers.
Behavior<bool> syncEnabledB(Catalog& catalog);
/// The stack trace of the last call of `setSyncEnabled` if that has switched sync off; else empty.
std::string syncDisabledBy(Catalog& catalog);
/// Syncs until there is nothing left to send or to fetch, or until an attempt fails. Resolves with
/// true in either case, and with whether anything was downloaded. Fails if sync is switched off.
Promise<Value, Value> syncNowP(Catalog& catalog);
/// Syncs until `wanted` has a value, but no longer than `syncNowP`, which can take hours while
/// photos are uploaded. Closes `wanted`.
Promise<void> syncUntilKnownP(Catalog& catalog, Behavior<std::optional<std::string>> wanted);

Behavior<Value> serviceAvailableB(Catalog& catalog);
/// Whether anything is being uploaded. Changes to true after a second and to false after three, so
/// that screens don't flicker. Absent until it is known.
Behavior<Value> isUploadingToZuB(Catalog& catalog);
Behavior<Value> isDownloadingFromZuB(Catalog& catalog);
/// The progress from 0 to 1, and the number of all items; or false if there is no progress to show.
/// If nothing has to be uploaded, the progress of uploads is 1, and the number 0.
Behavior<Value, Value> downloadingFromZuProgressB(Catalog& catalog);
Behavior<Value, Value> uploadingToZuProgressB(Catalog& catalog);
/// False while this device downloads the catalog for the first time. True before this download
/// begins and after it.
Behavior<bool> hasCompletedInitialSyncB(Catalog& catalog);
/// Whether this device has ever downloaded the whole catalog. Always true with the slot store,
/// where this isn't recorded.
Behavior<bool> hasEverSyncedB(Catalog& catalog);

/// The most important thing about uploads that the user should know, and the number of photos that
/// it concerns. "photos" and "originals" have yet to be sent, "conflicts" have to be resolved, and
/// "idle" means none of these.
Behavior<std::string, int64_t> uploadStatusB(Catalog& catalog);

// For debugging.

/// Like `isUploadingToZuB`, but without a delay.
Behavior<bool> raw_isUploadingToZuB(Catalog& catalog);
/// Resolves with a text that has everything known about the upload of one photo.
Promise<std::string> DEBUG_generatePhotoStatusReportP(Catalog& catalog, std::string assetId);

}  // namespace talvo::ZuCatSyncStatus
