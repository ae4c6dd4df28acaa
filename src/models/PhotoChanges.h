#pragma once

// Changes of photos that several screens offer, and the errors that the user sees if one fails.

#include "bridge/PendingErrors.h"
#include "catalog/ZuCatalogService.h"

namespace talvo::PhotoChanges {

/// Deletes photos. If some of them can't be deleted, tells the user how many, and why.
Running<void> deleteP(const Ref<Catalog>& catalog, const Table& assetIds);
/// Copies a photo and resolves with the copy's id. Adds the copy to the given album, or without one
/// to all albums of the photo.
Running<std::string> copyP(Ref<Catalog> catalog, std::string assetId,
                           std::optional<std::string> albumId);

/// Adds the event "toggleFavorite" to the model of a photo.
void addToggleFavoriteEvent(ModelMembers& model, const Ref<Catalog>& catalog,
                            const std::string& assetId);

/// The errors that the user sees if a change can't be saved on this device, and if a photo can't be
/// copied.
PendingError saveError();
PendingError copyError();
/// A callback for `observeP`: if the change has failed, tells the user that it wasn't saved.
void reportIfUnsaved(const Outcome& outcome);

}  // namespace talvo::PhotoChanges
