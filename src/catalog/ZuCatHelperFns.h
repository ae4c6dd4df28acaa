#pragma once

// Small functions that several modules of a catalog share.

#include <optional>

#include "accounts/ServiceAnswer.h"
#include "catalog/ZuCatalogService.h"

namespace talvo::ZuCatHelperFns {

/// Whether a download has succeeded since the sync began. It may have been only the first of many:
/// to wait for all photos, use ZuCatSyncStatus::syncNowP.
Behavior<bool> hasDownloadedSuccessfullyB(std::string_view catalogId);

/// The progress of a download that hasn't started: 0 of 1.
inline Behavior<double, double> progressIncompleteB() {
  return Behavior<double, double>(LkReactive::constantB({0, 1}));
}
/// Resolves with an absent path, for requests without a photo.
inline Promise<Value> nilP() { return Outcome::data(Value()); }

/// Returns the path of the photo's original from the photo's document. On a Mac, corrects the names
/// of folders that have been renamed. Returns std::nullopt if this device has no original. Doesn't
/// check that the file still exists.
std::optional<std::string> findAndCorrectOriginalPath(const Table& asset);

/// Returns the name of the file from which the photo was imported, or std::nullopt if there is
/// none. Other members can set this name, so a name that would lead to another folder is ignored.
std::optional<std::string> importSourceFileName(const Table& asset);
/// Returns a name for one of the photo's files. `ending`, such as "_proxy.dng", replaces the
/// extension. If the name of the imported file isn't known, uses the time of the photo's capture
/// date.
std::string importFileNameFromPhotoInfo(const Table& asset, std::string_view ending = {});

/// Updates the catalog's `accessErrorB` from the service's response to a request about this
/// catalog.
void processHttpRequestResult(Catalog& catalog, const ServiceAnswer& answer);

}  // namespace talvo::ZuCatHelperFns
