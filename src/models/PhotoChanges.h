#pragma once

// Changes of photos that several screens offer, and what the user is told if one fails.

#include "bridge/PendingErrors.h"
#include "catalog/ZuCatalogService.h"

namespace talvo::PhotoChanges {

/// Deletes photos. If some of them can't be deleted, tells the user how many, and why.
Running<void> deleteP(Catalog& catalog, const Table& assetIds);
/// Copies a photo and resolves with the copy's id. Adds the copy to the given album, or without one
/// to all albums of the photo.
Running<std::string> copyP(Catalog& catalog, std::string assetId,
                           std::optional<std::string> albumId);

/// Adds the event "toggleFavorite" to the model of a photo.
void addToggleFavoriteEvent(ModelMembers& model, const Ref<Catalog>& catalog,
                            const std::string& assetId);

/// The error that the user sees if a change can't be saved on this device.
PendingError saveError();
/// A callback for `observeP`, which posts `saveError` if the change has failed.
void reportIfUnsaved(const Outcome& outcome);
/// Tells the user if the photo was deleted, perhaps on another device, while it was on the screen.
/// Resolves with whether it was.
Running<bool> reportIfDeletedP(Catalog& catalog, std::string assetId);
/// Returns such a callback for what somebody has written or made. It also calls `reportIfDeletedP`,
/// since that is lost with the photo.
std::function<void(const Outcome&)> reportIfLost(const Ref<Catalog>& catalog,
                                                 const std::string& assetId);

}  // namespace talvo::PhotoChanges
