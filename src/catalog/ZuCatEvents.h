#pragma once

// Events: a name that the user gives to photos that belong together, such as a trip. Views join the
// days of one name (EventGrouping.h).

#include "catalog/CollectionId.h"
#include "catalog/EventGrouping.h"
#include "catalog/ZuCatalogService.h"

namespace talvo::ZuCatEvents {

using EventGrouping::kEventCoalesceThreshold;
/// The parts of a collection's id: its kind, and the fields behind that.
inline CollectionId decodeId(std::string_view id) { return CollectionId(id); }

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
