#pragma once

// Sharing a photo or an album by a web link. What is shared belongs to a space, for which the
// service has an address where people see it.
//
// There are two ways: `shareP` only writes documents, so it works offline, and the next sync makes
// the space; `createSharedUrlP` asks the service at once and waits for the link.

#include "catalog/ZuCatalogService.h"

namespace talvo::ZuCatSharing {

enum class Kind : uint8_t { asset, album };
struct Item {
  Kind kind;
  std::string id;
};
inline Item asset(std::string_view id) { return {Kind::asset, std::string(id)}; }
inline Item album(std::string_view id) { return {Kind::album, std::string(id)}; }

// At the next sync. These happen also when nobody keeps the promise.

/// Gives the space's id; that of the present one for what is shared already.
Running<std::string> shareP(Catalog& catalog, const Item& item,
                            std::optional<std::string> subtype = {});
/// ("error", "album is not shared") and the like for what isn't.
Running<void> unshareP(Catalog& catalog, const Item& item);

// At once.

/// Gives the space's id, its link if there is one yet, and whether this has made it.
Promise<std::string, Value, bool> createSharedUrlP(Catalog& catalog, const Item& item);
Promise<void> unshareAndWaitP(Catalog& catalog, const Item& item);

// How it stands.

Behavior<bool> isSharedB(Catalog& catalog, const Item& item);
Promise<bool> isSharedP(Catalog& catalog, const Item& item);
/// Absent while there is none.
Promise<Value> spaceIdP(Catalog& catalog, const Item& item);
Behavior<Value> spaceIdB(Catalog& catalog, const Item& item);
/// The link; absent while there is none.
Behavior<Value> sharedUrlB(Catalog& catalog, const Item& item);
Promise<Value> sharedUrlP(Catalog& catalog, const Item& item);
/// Resolves once there is a link.
Promise<Value> sharedUrlWhenThereP(Catalog& catalog, const Item& item);

}  // namespace talvo::ZuCatSharing
