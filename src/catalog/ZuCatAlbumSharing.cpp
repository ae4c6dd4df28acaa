/*
 * Stores the settings of a shared album, and the invitations to it, as documents: a setting is a
 * field of the album's space, and an invitation is a document that names a space and an address.
 * Each function starts by finding the space that belongs to the album. Without one, inviting
 * shares the album, changing a setting fails, and removing or reading ends without an error.
 * Writes go through `editP` as overlays that contain just the fields to set.
 */
#include "catalog/ZuCatAlbumSharing.h"

#include "catalog/CatalogDocuments.h"
#include "catalog/ZuCatSharing.h"
#include "documents/SpaceFields.h"
#include "util/LkIdGenerator.h"
#include "util/LkStringUtils.h"

namespace talvo {

namespace {

using CatalogDocuments::editP;

constexpr const char* kInvitation =
    "SELECT docId FROM space_user WHERE spaceId == ? AND userEmail == ?";

/// Resolves with the id of the document that invites this address. Empty if there is none.
Promise<std::string> invitationP(Catalog& catalog, std::string space, std::string address) {
  const Rows found = co_await catalog.indexStore().queryP(kInvitation, {space, address});
  co_return std::string(found[0].text(0));
}

Promise<void> setP(Catalog& catalog, std::string albumId, Field<bool> field, bool value) {
  const Value space = co_await ZuCatSharing::albumSpaceIdP(catalog, albumId);
  // Awaiting an error ends the coroutine with it, so the edit below is reached only with an id.
  if (!space.isText()) co_await Outcome::error("AlbumNotShared");
  Table overlay;
  field.set(overlay, value);
  co_await editP(catalog, Document::kSpace, space.text(), overlay);
}

Behavior<Value> getB(Catalog& catalog, std::string_view albumId, const Field<bool>& field) {
  // Follows the album: when it becomes shared or loses its space, the result switches to the field
  // of that space or to an absent value. The lambda holds the catalog and a path of its own, since
  // it can run long after this call has returned.
  return ZuCatSharing::albumSpaceIdB(catalog, albumId)
      ->closingMapSwitchB([catalog = Ref(&catalog), path = field.path()](Value space) {
        return space.isText() ? catalog->docStore().fieldB(Document::kSpace, space.text(), path)
                              : Behavior<Value>(LkReactive::constantB());
      });
}

}  // namespace

Running<void> ZuCatAlbumSharing::inviteUsersToAlbumP(Catalog& catalog, std::string albumId,
                                                     Table emails,
                                                     std::optional<std::string> subtype) {
  // Has to finish first, because each invitation contains the id of the space.
  const std::string space = co_await ZuCatSharing::shareAlbumP(catalog, albumId, subtype);
  for (const Value& email : emails.items()) {
    // `removeUsersFromAlbumP` lowers the case too, so that "Ann" and "ann" lead to the same
    // document.
    const std::string address = LkStringUtils::lower(email.text());
    const std::string known = co_await invitationP(catalog, space, address);
    // An address that is already invited gets no second document.
    if (!known.empty()) continue;
    Table invitation;
    SpaceFields::space.set(invitation, space);
    SpaceFields::userEmail.set(invitation, address);
    co_await editP(catalog, Document::kSpaceUser, LkIdGenerator::uuidInLowercaseHex(), invitation);
  }
}

Running<void> ZuCatAlbumSharing::removeUsersFromAlbumP(Catalog& catalog, std::string albumId,
                                                       Table emails) {
  const Value space = co_await ZuCatSharing::albumSpaceIdP(catalog, albumId);
  // An album that isn't shared has nobody to remove, so this counts as done, unlike in `setP`.
  if (!space.isText()) co_return;
  for (const Value& email : emails.items()) {
    const std::string known = co_await invitationP(catalog, std::string(space.text()),
                                                   LkStringUtils::lower(email.text()));
    // Marks the invitation as deleted through an ordinary edit; an address without an invitation
    // is skipped.
    if (!known.empty()) co_await editP(catalog, Document::kSpaceUser, known, {{"_deleted", true}});
  }
}

Running<void> ZuCatAlbumSharing::setRequireLoginForAlbumP(Catalog& catalog,
                                                          std::string_view albumId,
                                                          bool isRequired) {
  // Copies the id, because `setP` is a coroutine and the caller's text may be gone when it
  // resumes.
  return setP(catalog, std::string(albumId), SpaceFields::requiresLogin, isRequired);
}
Running<void> ZuCatAlbumSharing::setAllowDownloadsForAlbumP(Catalog& catalog,
                                                            std::string_view albumId,
                                                            bool isAllowed) {
  return setP(catalog, std::string(albumId), SpaceFields::allowsDownloads, isAllowed);
}
Behavior<Value> ZuCatAlbumSharing::getRequireLoginForAlbumB(Catalog& catalog,
                                                            std::string_view albumId) {
  return getB(catalog, albumId, SpaceFields::requiresLogin);
}
Behavior<Value> ZuCatAlbumSharing::getAllowDownloadsForAlbumB(Catalog& catalog,
                                                              std::string_view albumId) {
  return getB(catalog, albumId, SpaceFields::allowsDownloads);
}

Promise<Value> ZuCatAlbumSharing::getAllowDownloadsForAlbumP(Catalog& catalog,
                                                             std::string albumId) {
  const Value space = co_await ZuCatSharing::albumSpaceIdP(catalog, albumId);
  if (!space.isText()) co_return Value();
  const Table document =
      co_await CatalogDocuments::documentP(catalog, Document::kSpace, space.text());
  // A single reading, unlike `getAllowDownloadsForAlbumB`, which keeps following the setting.
  co_return Value(SpaceFields::allowsDownloads.in(document));
}

}  // namespace talvo
