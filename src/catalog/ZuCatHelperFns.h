#pragma once

// Small rules that several parts of a catalog share.

#include <optional>

#include "accounts/ServiceAnswer.h"
#include "catalog/ZuCatalogService.h"

namespace talvo::ZuCatHelperFns {

/// Whether everything that the service had when it was asked last has been downloaded.
Behavior<bool> hasDownloadedSuccessfullyB(std::string_view catalogId);

/// The progress of what hasn't begun: 0 of 1.
inline Behavior<double, double> progressIncompleteB() {
  return Behavior<double, double>(LkReactive::constantB({0, 1}));
}
/// The file of no photo.
inline Promise<Value> nilP() { return Outcome::data(Value()); }

/// Where the photo's original lies on this device; nothing while it has none.
std::optional<std::string> findAndCorrectOriginalPath(const Table& asset);

/// The name of the file from which the photo was imported. It comes from other members too: a name
/// that would lead to another folder counts as none.
std::optional<std::string> importSourceFileName(const Table& asset);
/// A name for one of the photo's files. An ending such as "_proxy.dng" takes the place of the
/// extension. A photo without a name is called after the time when it was taken.
std::string importFileNameFromPhotoInfo(const Table& asset, std::string_view ending = {});

/// Notes in the catalog's `accessErrorB` how the service answered a request for it.
void processHttpRequestResult(Catalog& catalog, const ServiceAnswer& answer);

}  // namespace talvo::ZuCatHelperFns
