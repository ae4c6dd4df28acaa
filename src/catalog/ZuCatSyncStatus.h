#pragma once

// How the sync of a catalog stands, and what the user can do about it. While the catalog doesn't
// sync, nothing is uploading or downloading.

#include "catalog/ZuCatalogService.h"

namespace talvo::ZuCatSyncStatus {

void setSyncEnabled(Catalog& catalog, bool isEnabled);
/// False until the sync worker answers.
Behavior<bool> syncEnabledB(Catalog& catalog);
/// From where sync was switched off last; empty while it is on.
std::string syncDisabledBy(Catalog& catalog);
/// Syncs until nothing is left. Gives true, and whether anything came. An error while sync is off.
Promise<Value, Value> syncNowP(Catalog& catalog);

Behavior<Value> serviceAvailableB(Catalog& catalog);
/// Shows after a second, and for three more.
Behavior<Value> isUploadingToZuB(Catalog& catalog);
Behavior<Value> isDownloadingFromZuB(Catalog& catalog);
/// Done so far, from 0 to 1, and how many there are; or false.
Behavior<Value, Value> downloadingFromZuProgressB(Catalog& catalog);
Behavior<Value, Value> uploadingToZuProgressB(Catalog& catalog);
/// False while the catalog comes to this device for the first time.
Behavior<bool> hasCompletedInitialSyncB(Catalog& catalog);

/// What the user should know first, and of how many photos: "photos" and "originals" wait to be
/// sent, "conflicts" to be resolved; or "idle".
Behavior<std::string, int64_t> uploadStatusB(Catalog& catalog);

// For whoever looks into it.

/// As `isUploadingToZuB`, but at once.
Behavior<bool> raw_isUploadingToZuB(Catalog& catalog);
/// All that is known of one photo's upload, as text.
Promise<std::string> DEBUG_generatePhotoStatusReportP(Catalog& catalog, std::string assetId);

}  // namespace talvo::ZuCatSyncStatus
