#pragma once

// Edits one photo. The host's editor gets the settings and a file to work on, and returns new
// settings with the renditions that they produce.

#include "bridge/HxModel.h"
#include "catalog/ZuCatalogService.h"

namespace talvo::TalDevelopModel {

/// The value's fields:
///   preview             the photo as it is now
///   settings            see catalog/ZuDevelopSession.h; absent until they are read
///   originalAndOrProxy  `proxyDNGPath`, `encodedImagePath` or both; or an `error`
/// The files aren't purged until the event "apply" has saved the edit, or until "cancel". Closing
/// the model without either event cancels.
///
/// `albumId` is the album from which the photo was opened, if any. A copy that is made here is only
/// added to this album.
Ref<HxModel> make(const Ref<Catalog>& catalog, const std::string& assetId,
                  const std::optional<std::string>& albumId);

}  // namespace talvo::TalDevelopModel
