#pragma once

// The users of a catalog: its owner, its members, and people who are invited. Only the owner can
// invite and remove others and rename the catalog. A member can leave.
//
// A user is a record of `_id`, `email`, `first_name`, `last_name`, `full_name` and `role` ("owner",
// "invitee"); of an invited person without an account only `email` and `role` are known.
//
// If the service refuses to invite or remove somebody, the promise fails with the service's error
// code and description.

#include "catalog/ZuCatalogService.h"

namespace talvo::ZuCatUsers {

/// The list of users from the last sync, with the owner first. Absent before the first sync.
Behavior<Value> catalogUsersB(Catalog& catalog);
/// Requests the list of users from the service.
Promise<Table> catalogUsersP(Catalog& catalog);
/// Resolves with the document that describes the catalog itself.
Promise<Table> catalogInfoP(Catalog& catalog);

/// Resolves with the owner's id. If it isn't known yet, syncs the catalog first.
Promise<std::string> catalogOwnerIdP(Catalog& catalog);
Promise<Ref<ZuUser>> catalogOwnerUserP(Catalog& catalog);
// The catalog's owner, for screens. Absent until the owner is known.
Behavior<std::optional<std::string>> catalogOwnerIdB(Catalog& catalog);
Behavior<std::optional<Ref<ZuUser>>> catalogOwnerUserB(Catalog& catalog);
/// Keeps the owner's profile up to date while the catalog is open, for screens that show it. Does
/// nothing if the owner is the user of this device.
void watchCatalogOwnerUserStatus(Catalog& catalog);

/// Invites people by e-mail address. With `notify`, the service tells them. Raises an Error if the
/// list is empty.
Running<void> inviteUsersP(Catalog& catalog, const Table& emails, bool notify);
Running<void> inviteUserP(Catalog& catalog, std::string_view email);
/// Removes a user from the catalog. If it is the user of this device, who leaves, the catalog is
/// also deleted from this device as soon as the service has agreed, unless another user of this
/// device may still need it (see `ZuCatalogList::deleteLocalUnlessNeededP`).
Running<void> removeUserP(Catalog& catalog, std::string_view email);
/// Removes a user from the catalog without first checking that it isn't the owner. Only for users
/// who surely aren't the owner, such as one who declines an invitation.
Running<void> removeUserP_knownNonOwner(Catalog& catalog, std::string_view email);

Running<void> renameCatalogP(Catalog& catalog, std::string_view name);
/// Asks the service to copy the photo, with all its files, to another catalog of the user.
Running<void> copyAssetToCatalogP(Catalog& catalog, std::string_view assetId,
                                  std::string_view targetCatalogId);

}  // namespace talvo::ZuCatUsers
