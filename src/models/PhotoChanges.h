#pragma once

// Changes to photos that several screens make, and what the user is told when one fails.

#include "bridge/PendingErrors.h"
#include "catalog/ZuCatalogService.h"

namespace talvo::PhotoChanges {

/// Deletes photos, and tells the user which ones stay, and why.
Running<void> deleteP(const Ref<Catalog>& catalog, const Table& assetIds);
/// Copies a photo, into the album or all that it is in. Gives the copy's id.
Running<std::string> copyP(Ref<Catalog> catalog, std::string assetId,
                           std::optional<std::string> albumId);

/// Lets a photo's screen be sent "toggleFavorite".
void letToggleFavorite(ModelMembers& model, const Ref<Catalog>& catalog,
                       const std::string& assetId);

/// What to tell when this device couldn't keep a change, and when it couldn't copy a photo.
PendingError saveError();
PendingError copyError();
/// To observe a change with.
void tellIfUnsaved(const Outcome& outcome);

}  // namespace talvo::PhotoChanges
