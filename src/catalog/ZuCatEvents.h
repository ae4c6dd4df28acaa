#pragma once

// Events. An event is a name that the user gives to photos that belong together, such as those of a
// trip. Views join days with the same event (EventGrouping.h).

#include "catalog/CollectionId.h"
#include "catalog/EventGrouping.h"
#include "catalog/ZuCatalogService.h"

namespace talvo::ZuCatEvents {

using EventGrouping::kEventCoalesceThreshold;
/// Splits a collection's id into its kind and fields.
inline CollectionId decodeId(std::string_view id) { return CollectionId(id); }

/// Gives photos the name of an event. Raises an Error for an empty name.
Running<void> attachEventToPhotosP(Catalog& catalog, const Table& photoIds,
                                   std::string_view eventName);
Running<void> removeEventFromPhotosP(Catalog& catalog, const Table& photoIds);
/// Gives photos another event name.
Running<void> renameEventP(Catalog& catalog, std::string_view newEventName, const Table& photoIds);

/// Resolves with the names of other events that are at most six days away from a collection of the
/// date or event views, latest first. Looks in the whole catalog or in one album.
Promise<Table> nearbyEventsP(Catalog& catalog, std::string_view collectionId,
                             std::string_view albumId = {}, size_t limit = 4);

}  // namespace talvo::ZuCatEvents
