#pragma once

// The photos of a catalog, as its screens show them: their number, the collections of a view, and
// the photos of one collection, of the whole grid, or of a list of ids. ZuCatCollectionQueries.h
// describes the tables.
//
// The caller owns each behaviour that these functions return. Closing it also ends its query.

#include "catalog/PhotoScope.h"
#include "catalog/ZuCatalogService.h"

namespace talvo::ZuCatCollections {

/// The number of photos in the catalog. Absent until the index has answered.
Behavior<std::optional<int64_t>> getAssetCountB(Catalog& catalog);
/// True if the catalog surely has no photos. False until the index is up to date.
Behavior<bool> catalogIsEmptyB(Catalog& catalog);

// The following functions raise an Error for an unknown view.

Behavior<std::optional<Table>> rootCollectionInfoB(Catalog& catalog, std::string_view view,
                                                   const PhotoScope& scope = {});
/// True if the view has had no collections for half a second. This is also the case if the index
/// hasn't answered by then.
Behavior<bool> rootCollectionInfoIsEmptyB(Catalog& catalog, std::string_view view,
                                          const PhotoScope& scope = {});
/// The number of all photos in `scope`. The view "events" only counts photos with an event. In a
/// view by tags, a photo counts once for each of its tags. Unknown until the index has answered.
Behavior<int64_t> rootCollectionCountB(Catalog& catalog, std::string_view view,
                                       const PhotoScope& scope = {});
Behavior<std::optional<bool>> rootCollectionHasAnyItemsB(Catalog& catalog, std::string_view view,
                                                         const PhotoScope& scope = {});

Behavior<Table> collectionInfoB(Catalog& catalog, std::string_view view,
                                std::string_view collectionId, const PhotoScope& scope = {});
Promise<Table> collectionInfoP(Catalog& catalog, std::string_view view,
                               std::string_view collectionId, const PhotoScope& scope = {});

// The grid, sorted by capture date.

enum class Order : uint8_t { latestFirst, earliestFirst };
/// The grid's rows in the index, with the columns in ZuCatCollectionQueries::kPhotoColumns,
/// converted by an encoder on the index's worker (HxIndexStore.h).
Behavior<Value> encodedGridB(Catalog& catalog, std::string_view encoder,
                             const PhotoScope& scope = {}, Order order = Order::latestFirst);
Behavior<Table> globalGridCollectionInfoB(Catalog& catalog, const PhotoScope& scope = {},
                                          Order order = Order::latestFirst);
Promise<Table> globalGridCollectionInfoP(Catalog& catalog, const PhotoScope& scope = {},
                                         Order order = Order::latestFirst);
/// The photos whose ids are in the list.
Behavior<Table> adHocCollectionInfoB(Catalog& catalog, const Table& ids,
                                     const PhotoScope& scope = {},
                                     Order order = Order::latestFirst);
Promise<Table> adHocCollectionInfoP(Catalog& catalog, const Table& ids,
                                    const PhotoScope& scope = {}, Order order = Order::latestFirst);

/// All photos. With "FAVS", those with the most likes come first. Any other order means by date,
/// earliest first.
Behavior<Table> favoritesCollectionInfoB(Catalog& catalog, std::string_view sortOrder = "ALL");

/// Photos with the users who added and who like them. "FAVS" selects photos that somebody likes,
/// "COMMENTS" photos with comments, both with the largest number first. Any other order means all
/// photos, latest first. With `userId`, only photos that this user has added.
Behavior<Table> maelstraCollectionInfoB(Catalog& catalog, std::string_view sortOrder = "ALL",
                                        std::string_view userId = {});

// A catalog has no view of its own, since each screen chooses one. These functions only raise an
// Error.

[[noreturn]] void setViewGrouping(std::string_view view);
[[noreturn]] Behavior<std::string> getViewModeB();

}  // namespace talvo::ZuCatCollections
