#pragma once

// The device's settings for sync and import, and room on its disk, for screens and services that
// have no catalog open. The sync worker (WompaImp.h) does the work.
//
//   Wompa::setZuDownloadOriginalsEnabled(true);
//   Wompa::purgeAllEligible(catalogId);
//
// Each behaviour is the caller's own to close, and absent until the worker answers.

#include "reactive/LkReactive.h"

namespace talvo::Wompa {

void setZuAutoSyncEnabled(bool isEnabled);
/// As it is when this is called; it doesn't follow.
Behavior<Value> getZuAutoSyncEnabledB();

/// Whether all originals are to be on this device.
void setZuDownloadOriginalsEnabled(bool isEnabled);
Behavior<Value> getZuDownloadOriginalsEnabledB();

// Which of a user's catalogs takes in by itself what is new in the device's photo library; or none.

void setAutoImportCatalogForUser(std::string_view userId,
                                 const std::optional<std::string>& catalogId);
std::optional<std::string> getAutoImportCatalogForUser(std::string_view userId);
Behavior<Value> getAutoImportCatalogForUserB(std::string_view userId);

/// Deletes all that the device can fetch again, however much room there is.
void purgeAllEligible(std::string_view catalogId);
/// Whether that is still to be done or finished. An error where the slot store keeps the documents:
/// there nothing is purged.
Behavior<Value> isNowOrWillBePurgingB(std::string_view catalogId);

}  // namespace talvo::Wompa
