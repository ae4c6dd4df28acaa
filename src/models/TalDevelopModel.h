#pragma once

// Editing one photo. The host's editor gets the settings and a file to work on, and hands back new
// settings with the pictures that they make.

#include "bridge/HxModel.h"
#include "catalog/ZuCatalogService.h"

namespace talvo::TalDevelopModel {

/// The value's fields:
///   preview             the photo as it is now
///   settings            see catalog/ZuDevelopSession.h; absent until they are read
///   originalAndOrProxy  `proxyDNGPath`, `encodedImagePath` or both; or an `error`
/// The files stay where they are until "apply" has saved, or until "cancel"; closing the model
/// without either is a cancel.
Ref<HxModel> make(const Ref<Catalog>& catalog, const std::string& assetId,
                  const std::optional<std::string>& albumId);

}  // namespace talvo::TalDevelopModel
