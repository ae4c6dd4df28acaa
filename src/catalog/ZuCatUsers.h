#pragma once

// Who has a catalog: its owner, its members, and those who are invited. Only the owner invites and
// renames; a member may leave.
//
// A user is a record of `_id`, `email`, `first_name`, `last_name`, `full_name` and `role` ("owner",
// "invitee"); of an invited person without an account only `email` and `role` are known.
//
// What the service refuses is an error with its code and description.

#include "catalog/ZuCatalogService.h"

namespace talvo::ZuCatUsers {

/// The list, the owner first, as of the last sync; absent before.
Behavior<Value> catalogUsersB(Catalog& catalog);
/// As the service has it now.
Promise<Table> catalogUsersP(Catalog& catalog);
/// The catalog's own document.
Promise<Table> catalogInfoP(Catalog& catalog);

Promise<std::string> catalogOwnerIdP(Catalog& catalog);
Promise<Ref<ZuUser>> catalogOwnerUserP(Catalog& catalog);
// The same for screens: absent until it is known.
Behavior<Value> catalogOwnerIdB(Catalog& catalog);
Behavior<std::optional<Ref<ZuUser>>> catalogOwnerUserB(Catalog& catalog);
/// Keeps the profile of another owner current as long as the catalog is open, for screens that show
/// it.
void watchCatalogOwnerUserStatus(Catalog& catalog);

/// Raises an Error for an empty list; an address may have blanks around it.
Running<void> inviteUsersP(Catalog& catalog, const Table& emails, bool notify);
Running<void> inviteUserP(Catalog& catalog, std::string_view email);
/// Removes somebody, or lets the user of this device leave: then the catalog goes from the device,
/// once the service has agreed. It stays if it holds what others who use the device may have made,
/// and the service doesn't have yet.
Running<void> removeUserP(Catalog& catalog, std::string_view email);
/// The same for who is known not to be the owner, such as somebody who declines an invitation.
Running<void> removeUserP_knownNonOwner(Catalog& catalog, std::string_view email);

Running<void> renameCatalogP(Catalog& catalog, std::string_view name);
/// The service copies the photo, with all its files, to another catalog of the user.
Running<void> copyAssetToCatalogP(Catalog& catalog, std::string_view assetId,
                                  std::string_view targetCatalogId);

}  // namespace talvo::ZuCatUsers
