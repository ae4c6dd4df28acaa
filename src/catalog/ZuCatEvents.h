#pragma once

// Events: a name that the user gives to photos that belong together, such as a trip. Views join the
// days of one name (EventGrouping.h).

#include "catalog/ZuCatalogService.h"

namespace talvo::ZuCatEvents {

/// Raises an Error for an empty name.
Running<void> attachEventToPhotosP(Catalog& catalog, const Table& photoIds,
                                   std::string_view eventName);
Running<void> removeEventFromPhotosP(Catalog& catalog, const Table& photoIds);
/// Gives the photos of an event another name.
Running<void> renameEventP(Catalog& catalog, std::string_view newEventName, const Table& photoIds);

/// Names of other events within six days of a collection of the date or event views, the latest
/// first; for the whole catalog or one album.
Promise<Table> nearbyEventsP(Catalog& catalog, std::string_view collectionId,
                             std::string_view albumId = {}, size_t limit = 4);
/// The same, as the photos change; absent until the index has answered.
Behavior<Value> nearbyEventsB(Catalog& catalog, std::string_view collectionId,
                              std::string_view albumId = {}, size_t limit = 4);

}  // namespace talvo::ZuCatEvents
