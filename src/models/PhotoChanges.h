#pragma once

// Changes of photos that several screens offer, and the errors that the user sees if one fails.

#include "models/OpenItem.h"

namespace talvo::PhotoChanges {

/// Deletes photos. If some of them can't be deleted, tells the user how many, and why.
Running<void> deleteP(Catalog& catalog, const Table& assetIds);
/// Copies a photo and resolves with the copy's id. Adds the copy to the given album, or without one
/// to all albums of the photo.
Running<std::string> copyP(Catalog& catalog, std::string assetId,
                           std::optional<std::string> albumId);

/// Adds the event "toggleFavorite" to the model of a photo.
void addToggleFavoriteEvent(ModelMembers& model, const OpenItem& photo);

/// The error that the user sees if a change can't be saved on this device.
PendingError saveError();
/// The error that the user sees if a photo can't be copied.
PendingError copyError();
/// Returns a callback for `observeP`: if the change has failed, tells the user that the photo was
/// deleted, or posts `error` if that isn't the reason.
inline auto postOnError(const PendingError& error) {
  return [error](const Outcome& outcome) {
    if (outcome.isError()) TalErrors::post(OpenItem::errorFor(outcome, error));
  };
}
/// A callback for `observeP`: if the change has failed, tells the user that it wasn't saved, or
/// that the photo was deleted.
void reportIfUnsaved(const Outcome& outcome);

}  // namespace talvo::PhotoChanges
