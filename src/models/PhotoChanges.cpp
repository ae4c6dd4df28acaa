/*
 * Runs changes of photos in the catalog and turns their failures into messages for the user.
 * Deletion, favourites and the callbacks here watch a promise with `observeP` and look at its
 * outcome, and most failures end in the one general message from `saveError`. A refused deletion
 * gets its own text, which depends on how many photos were deleted and how many were not.
 */
#include "models/PhotoChanges.h"

#include "catalog/ZuCatCopying.h"
#include "catalog/ZuCatDeletion.h"
#include "catalog/ZuCatFavorites.h"
#include "catalog/ZuCatPhotoInfo.h"
#include "documents/Document.h"
#include "media/HxZuRenditionServer.h"
#include "runtime/HxZString.h"

namespace talvo {

namespace {

using HxZString::fromZString;

/// Returns the message that says why some photos weren't deleted.
std::string refusalText(size_t deleted, size_t refused) {
  // This also covers a single photo that was refused, so the cases below can rely on at least one
  // deletion.
  if (deleted == 0)
    return fromZString(
        "$$$/LoupeView/Deletion/MultiDelete/AllFailedMessage=We're sorry, these photos were added by other users. You can delete only the photos you add.");
  // Has to come before the next two cases, since one deleted and one refused photo would match
  // either of them.
  if (deleted == 1 && refused == 1)
    return fromZString(
        "$$$/LoupeView/Deletion/MultiDelete/OneSuccessAndOneDisallowedMessage=One photo was deleted. However, the other photo was added by another user, and was not deleted. You can delete only the photos you add.");
  if (deleted == 1)
    return fromZString(
        "$$$/LoupeView/Deletion/MultiDelete/OneSuccessAmongManyDisallowedMessage=One photo was deleted. However, ^1 of these photos were added by other users, and were not deleted. You can delete only the photos you add.",
        refused);
  if (refused == 1)
    return fromZString(
        "$$$/LoupeView/Deletion/MultiDelete/SeveralSuccessAmongOneDisallowedMessage=^1 photos were deleted. However, one of these photos was added by another user, and was not deleted. You can delete only the photos you add.",
        deleted);
  // Both counts are at least 2 here. With 5 photos requested and 2 refused, ^1 becomes 3 and ^2
  // becomes 2, so the arguments must keep this order.
  return fromZString(
      "$$$/LoupeView/Deletion/MultiDelete/SeveralSuccessAmongManyDisallowedMessage=^1 photos were deleted. However, ^2 of these photos were added by other users, and were not deleted. You can delete only the photos you add.",
      deleted, refused);
}

void reportRefusal(size_t requested, const Outcome& outcome) {
  // An error whose first value is a table lists the refused photos. Any other error has no such
  // list to count, so it gets the general message.
  if (!outcome[0].isTable()) return PhotoChanges::reportIfUnsaved(outcome);
  // The subtraction is unsigned, so the table must not have more entries than were requested.
  const size_t refused = outcome[0].table().count();
  TalErrors::post(
      {.title = fromZString("$$$/LoupeView/Deletion/NotPermittedTitle=Unable to Delete"),
       .message = refusalText(requested - refused, refused)});
}

}  // namespace

Running<void> PhotoChanges::deleteP(Catalog& catalog, const Table& assetIds) {
  // The length is copied into the callback now, because `assetIds` is only a reference and may be
  // gone when the deletion ends.
  return ZuCatDeletion::deletePhotosP(catalog, assetIds)
      ->observeP([requested = assetIds.length()](const Outcome& outcome) {
        if (outcome.isError()) reportRefusal(requested, outcome);
      });
}

PendingError PhotoChanges::saveError() {
  return {
      .title = fromZString("$$$/SaveError/Title=Could not save"),
      .message = fromZString(
          "$$$/SaveError/Message=Something went wrong when saving your change. Please make sure that this device has enough free space, and try again.")};
}

void PhotoChanges::reportIfUnsaved(const Outcome& outcome) {
  if (outcome.isError()) TalErrors::post(saveError());
}

// The id is taken by value so that the coroutine keeps its own copy while it is suspended.
Running<bool> PhotoChanges::reportIfDeletedP(Catalog& catalog, std::string assetId) {
  // `settled` hands over a failed lookup as an outcome to be examined. Such a failure counts as
  // not deleted, so the user isn't told of a deletion that nothing has confirmed.
  const Outcome photo = co_await settled(ZuCatPhotoInfo::photoInfoP(catalog, assetId));
  const bool isDeleted = photo.isData() && Document::isDeleted(photo[0].tableOrEmpty());
  if (isDeleted)
    TalErrors::post(
        {.title = fromZString("$$$/Deleted/Title=Deleted"),
         .message = fromZString(
             "$$$/Deleted/Photo/Message=This photo was deleted, so it can't be changed any more.")});
  co_return isDeleted;
}

std::function<void(const Outcome&)> PhotoChanges::reportIfLost(const Ref<Catalog>& catalog,
                                                               const std::string& assetId) {
  // Copies the reference to the catalog and the id, since the callback outlives this call.
  return [=](const Outcome& outcome) {
    reportIfUnsaved(outcome);
    // Even a change that was saved may belong to a photo that is gone, so success leads to this
    // second check. A failed change has already been reported above.
    if (outcome.isData()) reportIfDeletedP(*catalog, assetId);
  };
}

Running<std::string> PhotoChanges::copyP(Catalog& catalog, std::string assetId,
                                         std::optional<std::string> albumId) {
  using ZuCatCopying::Albums;
  // Copying starts only after this has finished. If it fails, the exception ends the coroutine and
  // no copy is made.
  co_await HxZuRenditionServer::of(catalog).prepareForCopyP(assetId);
  co_return ZuCatCopying::copyPhotoP(catalog, assetId,
                                     albumId ? Albums::only(*albumId) : Albums::all());
}

void PhotoChanges::addToggleFavoriteEvent(ModelMembers& model, const Ref<Catalog>& catalog,
                                          const std::string& assetId) {
  // The handler runs long after this function has returned, so it captures copies. It returns the
  // promise so that whoever sends the event can wait for the change.
  model.onEvent("toggleFavorite", "adds it to your favourites, or removes it", [=] {
    return ZuCatFavorites::toggleMyFavorite(*catalog, assetId)->observeP(&reportIfUnsaved);
  });
}

}  // namespace talvo
