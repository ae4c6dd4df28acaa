#pragma once

// The catalogs of a user, and those that others share with the user. Both lists are kept on the
// device, so they are there at once, also without a network; whoever looks has them fetched anew.
//
// An entry is a record of `id`, `name`, `url`, `created`, `sharedWith` (how many users), `ownerId`,
// `acceptedInvite`, `subtype` and `payload`. Lists are in the order of names.

#include "catalog/ZuCatalogService.h"

namespace talvo {
struct ServiceAnswer;
}

namespace talvo::ZuCatalogList {

// As last known; absent until a list has ever come.

Behavior<Value> catalogsB(ZuUser& user);
Behavior<Value> catalogsSharedWithUserB(ZuUser& user);
/// The first list, of whoever is signed in.
Behavior<Value> currentUserCatalogsB();
/// Many requests within half a second are one.
void requestCatalogReload(ZuUser& user);
void requestSharedCatalogReload(ZuUser& user);

// From the service; with a subtype only such, and then nothing is kept.

Promise<Table> catalogsP(ZuUser& user, std::string_view subtype = {});
Promise<Table> sharedCatalogsP(ZuUser& user, std::string_view subtype = {});

/// Whether the service wants a newer app.
Behavior<bool> forceUpgradeB(ZuUser& user);
/// Learns that from an answer of the service.
void checkForForcedUpgrade(ZuUser& user, const ServiceAnswer& answer);
/// Whether the service is at work, as far as the user's lists tell. Only the Maelstra platform has
/// this; elsewhere it raises an Error.
Behavior<bool> isServiceAvailableB(ZuUser& user);

/// Looks for changes every minute, from so many seconds on, as long as the user is open. `restart`
/// begins the waiting anew.
void startWatchingForCatalogUpdates(ZuUser& user, double delay = 60, bool restart = false);
void stopWatchingForCatalogUpdates(ZuUser& user);

struct NewCatalog {
  std::string name;
  std::optional<std::string> id = {};     ///< a new one by default
  std::vector<std::string> invited = {};  ///< e-mail addresses
  Value subtype = {};
  Value payload = {};
};
/// Gives the catalog's id, and whether the invitations were sent. Once the service has the catalog
/// this succeeds. Raises an Error for an empty name.
Running<std::string, bool> createCatalogP(ZuUser& user, const NewCatalog& catalog);
/// Deletes it on the service, then on this device. What the service refuses is an error with its
/// status.
Running<void> deleteCatalogP(ZuUser& user, std::string_view catalogId);
/// Forgets it on this device only.
Running<void> deleteLocalCatalogAndAssetsP(ZuUser& user, std::string catalogId);
Running<void> acceptCatalogInviteP(ZuUser& user, std::string_view catalogId);

/// Sends the service what is to change of a catalog.
HttpResult postP(ZuUser& user, std::string_view catalogId, const Table& change);

/// Who has a catalog; see ZuCatUsers.h.
Promise<Table> catalogUsersP(ZuUser& user, std::string_view catalogId);
/// True, or false with a reason; see ZuCatCatalog.h.
Promise<bool, std::string> canAccessP(ZuUser& user, std::string_view catalogId);

}  // namespace talvo::ZuCatalogList
