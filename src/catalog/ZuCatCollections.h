#pragma once

// What a catalog's screens show of its photos: how many there are, the collections of a view, and
// the photos of one collection, of the whole grid, or of some ids. The records are described in
// ZuCatCollectionQueries.h.
//
// A behaviour belongs to who asked for it, and ends its query when it closes.

#include "catalog/PhotoScope.h"
#include "catalog/ZuCatalogService.h"

namespace talvo::ZuCatCollections {

/// Absent until the index has answered.
Behavior<Value> getAssetCountB(Catalog& catalog);
/// True once it is known that there is no photo.
Behavior<bool> catalogIsEmptyB(Catalog& catalog);

// The views. An unknown one raises an Error.

Behavior<Value> rootCollectionInfoB(Catalog& catalog, std::string_view view,
                                    const PhotoScope& scope = {});
/// True once the view has had no collection for half a second.
Behavior<bool> rootCollectionInfoIsEmptyB(Catalog& catalog, std::string_view view,
                                          const PhotoScope& scope = {});
/// How many photos the view shows (tags, for the views of tags). Unknown until there is an answer.
Behavior<Value> rootCollectionCountB(Catalog& catalog, std::string_view view,
                                     const PhotoScope& scope = {});
Behavior<Value> rootCollectionHasAnyItemsB(Catalog& catalog, std::string_view view,
                                           const PhotoScope& scope = {});

Behavior<Table> collectionInfoB(Catalog& catalog, std::string_view view,
                                std::string_view collectionId, const PhotoScope& scope = {});
Promise<Table> collectionInfoP(Catalog& catalog, std::string_view view,
                               std::string_view collectionId, const PhotoScope& scope = {});

// The grid, by the time when photos were taken.

enum class Order : uint8_t { latestFirst, earliestFirst };
/// The columns are those of ZuCatCollectionQueries::kPhotoColumns.
Behavior<Rows> globalGridRowsB(Catalog& catalog, const PhotoScope& scope = {},
                               Order order = Order::latestFirst);
/// What an encoder on the index's worker makes of these rows (HxIndexStore.h).
Behavior<Value> encodedGridB(Catalog& catalog, std::string_view encoder,
                             const PhotoScope& scope = {}, Order order = Order::latestFirst);
Behavior<Table> globalGridCollectionInfoB(Catalog& catalog, const PhotoScope& scope = {},
                                          Order order = Order::latestFirst);
Promise<Table> globalGridCollectionInfoP(Catalog& catalog, const PhotoScope& scope = {},
                                         Order order = Order::latestFirst);
/// Only photos of these ids, a list.
Behavior<Table> adHocCollectionInfoB(Catalog& catalog, const Table& ids,
                                     const PhotoScope& scope = {},
                                     Order order = Order::latestFirst);
Promise<Table> adHocCollectionInfoP(Catalog& catalog, const Table& ids,
                                    const PhotoScope& scope = {}, Order order = Order::latestFirst);

/// All photos: by likes ("FAVS"), or by date from the earliest on.
Behavior<Table> favoritesCollectionInfoB(Catalog& catalog, std::string_view sortOrder = "ALL");

/// Photos with who added and who likes them: by likes ("FAVS"), by comments ("COMMENTS"), or by
/// date; all, or those that one user has added.
Behavior<Table> maelstraCollectionInfoB(Catalog& catalog, std::string_view sortOrder = "ALL",
                                        std::string_view userId = {});

// A catalog once had one view for all screens. Both raise an Error that says who has it now.

[[noreturn]] void setViewGrouping(std::string_view view);
[[noreturn]] Behavior<std::string> getViewModeB();

}  // namespace talvo::ZuCatCollections
