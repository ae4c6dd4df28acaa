#pragma once

// The device's settings for sync and import, and a way to free disk space, for callers that have no
// catalog open. The sync worker (WompaImp.h) carries out the requests.
//
//   Wompa::setZuDownloadOriginalsEnabled(true);
//   Wompa::purgeAllEligible(catalogId);
//
// The caller has to close each behaviour. Its value is absent until the worker has answered.

#include "reactive/LkReactive.h"

namespace talvo::Wompa {

void setZuAutoSyncEnabled(bool isEnabled);
/// Holds the setting as it was at the time of this call. It doesn't follow later changes.
Behavior<Value> getZuAutoSyncEnabledB();

/// Sets whether all originals are downloaded to this device.
void setZuDownloadOriginalsEnabled(bool isEnabled);
Behavior<Value> getZuDownloadOriginalsEnabledB();

// The catalog into which the photo library's new photos are imported automatically, for each user.
// There may be none.

void setAutoImportCatalogForUser(std::string_view userId,
                                 const std::optional<std::string>& catalogId);
std::optional<std::string> getAutoImportCatalogForUser(std::string_view userId);
Behavior<Value> getAutoImportCatalogForUserB(std::string_view userId);

/// Deletes the previews and originals that can be downloaded again, however much disk space is
/// free. Keeps the originals if `setZuDownloadOriginalsEnabled` is on.
void purgeAllEligible(std::string_view catalogId);
/// Whether `purgeAllEligible` is still waiting or running. Holds an error if the app keeps its
/// documents in the slot store, since nothing is purged there.
Behavior<Value> isNowOrWillBePurgingB(std::string_view catalogId);

}  // namespace talvo::Wompa
