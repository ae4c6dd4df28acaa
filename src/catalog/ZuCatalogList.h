#pragma once

// The lists of a user's own catalogs and of those that others share with the user. Both are stored
// on the device, so they are available immediately and without a network. Reading one also requests
// it from the service again.
//
// An entry is a record of `id`, `name`, `url`, `created`, `sharedWith` (the number of users),
// `ownerId`, `acceptedInvite`, `subtype` and `payload`. Lists are sorted by name.

#include "catalog/ZuCatalogService.h"

namespace talvo {
struct ServiceAnswer;
}

namespace talvo::ZuCatalogList {

// The stored lists. Absent until the service has sent a list for the first time.

Behavior<std::optional<Table>> catalogsB(ZuUser& user);
Behavior<std::optional<Table>> catalogsSharedWithUserB(ZuUser& user);
/// The own catalogs of the user who is signed in.
Behavior<std::optional<Table>> currentUserCatalogsB();
/// Requests the list from the service. Several calls within half a second cause one request.
void requestCatalogReload(ZuUser& user);
void requestSharedCatalogReload(ZuUser& user);

// Request a list from the service and store it. With a subtype, the list only has catalogs of this
// subtype, and isn't stored.

Promise<Table> catalogsP(ZuUser& user, std::string_view subtype = {});
Promise<Table> sharedCatalogsP(ZuUser& user, std::string_view subtype = {});

/// Whether the service demands a newer version of the app.
Behavior<bool> forceUpgradeB(ZuUser& user);
/// Updates `forceUpgradeB` from a response of the service.
void checkForForcedUpgrade(ZuUser& user, const ServiceAnswer& answer);
/// False from the time when the service refuses a request for a list with status 503, until such a
/// request succeeds. Stays true without a network. Only exists on the Maelstra platform; elsewhere
/// this raises an Error.
Behavior<bool> isServiceAvailableB(ZuUser& user);

/// Requests the user's profile again after `delay` seconds, and then every minute while the user is
/// open. For the user who is signed in, also requests both lists. If this is running already, the
/// call has no effect; with `restart`, the delay starts again.
void startWatchingForCatalogUpdates(ZuUser& user, double delay = 60, bool restart = false);
void stopWatchingForCatalogUpdates(ZuUser& user);

struct NewCatalog {
  std::string name;
  std::optional<std::string> id = {};     ///< a new one by default
  std::vector<std::string> invited = {};  ///< e-mail addresses
  Value subtype = {};
  Value payload = {};
};
/// Creates a catalog on the service. Resolves with its id, and with whether the invitations were
/// sent: if only they fail, the promise still succeeds. Raises an Error for an empty name.
Running<std::string, bool> createCatalogP(ZuUser& user, const NewCatalog& catalog);
/// Deletes the catalog on the service, then on this device as `deleteLocalUnlessNeededP` does. If
/// the service refuses, the promise fails with the response's status, and nothing is deleted.
Running<void> deleteCatalogP(ZuUser& user, std::string_view catalogId);
/// Deletes the catalog on this device only, with its photos, even if the service doesn't have them
/// yet.
Running<void> deleteLocalCatalogAndAssetsP(ZuUser& user, std::string catalogId);
/// How a user has given up a catalog on the service.
enum class Ending : uint8_t { left, deleted };
/// Deletes the catalog on this device, after its user has left it or deleted it on the service.
/// Resolves when the deletion has begun. Deletes nothing if another user of this device may still
/// need the catalog here:
///
///  - after leaving, somebody who has had it in a list here, and hasn't left it;
///  - in both cases, somebody who has signed in meanwhile, or who has added photos to it that the
///    service doesn't have. There may be no other copy of them.
Promise<void> deleteLocalUnlessNeededP(Catalog& catalog, Ending ending);
/// Removes the catalog from the documents that this device stores for a user. Requests for the
/// lists of catalogs have stored it there.
Running<void> forgetCatalogP(std::string userId, std::string catalogId);
Running<void> acceptCatalogInviteP(ZuUser& user, std::string_view catalogId);

/// Sends a change of a catalog to the service.
HttpResult postP(ZuUser& user, std::string_view catalogId, const Table& change);

/// Requests the list of a catalog's users; see ZuCatUsers.h.
Promise<Table> catalogUsersP(ZuUser& user, std::string_view catalogId);
/// Asks the service whether the user may use a catalog. Resolves with true, or with false and one
/// of the reasons in ZuCatCatalog.h. Fails if the service can't be reached.
Promise<bool, std::string> canAccessP(ZuUser& user, std::string_view catalogId);

}  // namespace talvo::ZuCatalogList
