/*
 * Answers questions about a catalog's photos from its index, as live behaviours or as promises.
 * For a named view, getBuilder supplies the builder that makes the query and, where rows become a
 * table, also the converter for them. The grid, ad hoc and favourites lists instead build a
 * PhotoQuery here and pass it through infoB or infoP with a converter from infosOf. The behaviour
 * of catalogIsEmptyB is kept in the catalog's State.
 */
#include "catalog/ZuCatCollections.h"

#include "catalog/LiveQuery.h"
#include "catalog/ZuCatCollectionQueries.h"
#include "reactive/LkReactivePromiseBridge.h"
#include "reactive/LkReactiveTimer.h"
#include "reactive/SharedBehavior.h"

namespace talvo {

namespace {

using ZuCatCollectionQueries::CollectionInfos;
using ZuCatCollectionQueries::getBuilder;
using ZuCatCollectionQueries::kPhotoColumns;
using ZuCatCollections::Order;

// Held by the catalog through `catalog.state<State>()`, so that callers of catalogIsEmptyB share
// one behaviour.
struct State {
  SharedBehavior<bool> isEmpty;
};

// Moves the converter into the mapped behaviour, where it has to live on, because it runs again
// for later answers of the query.
Behavior<Table> infoB(const Behavior<Rows>& rows, CollectionInfos infos) {
  return rows->closingMapB(std::move(infos));
}

// The lambda holds its own copy of the converter. Without `mutable` this copy would be const
// inside the call.
Promise<Table> infoP(const Promise<Rows>& rows, CollectionInfos infos) {
  return rows->mapDataP([infos](Rows rows) mutable { return infos(rows); });
}

/// Returns the converter for a list of photos that isn't a collection of a view.
CollectionInfos infosOf(const char* name) {
  return CollectionInfos({{"name", name}, {"displayDate", true}});
}

// The docId settles ties, since SQLite promises no order for photos with the same captureDate. It
// ascends in both cases, so one order isn't the exact reverse of the other: photos "a" and "b" of
// the same second come as "a", "b" either way.
PhotoQuery& ordered(PhotoQuery& query, Order order) {
  return query.end(order == Order::earliestFirst ? "ORDER BY captureDate ASC, coreInfo.docId"
                                                 : "ORDER BY captureDate DESC, coreInfo.docId");
}

PhotoQuery gridQuery(const PhotoScope& scope, Order order) {
  PhotoQuery query(kPhotoColumns, "coreInfo");
  // Returns by value, so the query is copied out before the local one ends.
  return ordered(query.in(scope), order);
}

/// Uses no join, because SQLite would then go through all photos in order, and look for each among
/// the ids.
PhotoQuery adHocQuery(const PhotoScope& scope, Order order) {
  PhotoQuery query(kPhotoColumns, "coreInfo");
  // TEMP_ids gets its rows from the list that is passed along with the query, so this SQL can't be
  // asked without one. IN only tests membership: an id that is listed twice still gives one row.
  query.where("coreInfo.docId IN ( SELECT docId FROM TEMP_ids )");
  return ordered(query.in(scope), order);
}

// The rows reach maelstra_makeCollectionInfo with their columns in this order, so look there
// before moving or removing one.
constexpr const char* kMaelstraColumns = R"(
    coreInfo.docId, coreInfo.aspectRatio, coreInfo.favoritedCount, coreInfo.captureDate,
    coreInfo.importedBy, coreInfo.favoritedUsers, coreInfo.contentType)";

// Being [[noreturn]], it lets getViewModeB do without a return statement.
[[noreturn]] void failViewGrouping() {
  throw Error("View grouping has moved to the catalog data source");
}

}  // namespace

Behavior<std::optional<int64_t>> ZuCatCollections::getAssetCountB(Catalog& catalog) {
  // A count without GROUP BY gives one row even for an empty table. The result is then 0, which
  // differs from the absent value before the first answer.
  return firstValueB<int64_t>(
      catalog.indexStore().queryB("SELECT count(*) FROM coreInfo", {}, {.calm = 2}));
}

Behavior<bool> ZuCatCollections::catalogIsEmptyB(Catalog& catalog) {
  // The inner LIMIT ends the search at the first photo, so the result is 0 or 1 whatever the size
  // of the catalog.
  constexpr const char* kCount = "SELECT count(*) FROM ( SELECT 1 FROM coreInfo LIMIT 1 )";
  return catalog.state<State>().isEmpty.get([&] {
    // A live query starts with the present content of the index, which may not have any photos yet.
    // A single query waits until the index is up to date.
    const Ref<HxIndexStore> index(&catalog.indexStore());
    // Starts as false and becomes true when the single query answers. Its count is dropped,
    // because only the moment of the answer matters here.
    const Behavior<bool> isCurrent(index->queryP(kCount)
                                       ->mapP([](const Outcome&) { return Outcome::data(true); })
                                       ->untilResolvedB({false}));
    // Copies `index` into the lambda, which can run after this function has returned. The live
    // query starts only once the index is current, so its early zero can't pass for an empty
    // catalog.
    return isCurrent->closingMapSwitchB([=](bool isCurrent) {
      if (!isCurrent) return Behavior<bool>(LkReactive::constantB({false}));
      return firstValueB<int64_t>(index->queryB(kCount, {}, {.calm = 1}))
          ->closingMapB([](Value count) { return count == 0; });
    });
  });
}

// The views.

Behavior<std::optional<Table>> ZuCatCollections::rootCollectionInfoB(Catalog& catalog,
                                                                     std::string_view view,
                                                                     const PhotoScope& scope) {
  const auto& builder = getBuilder(view);
  // The query and the converter have to come from the same builder, since the converter reads the
  // rows of just that query.
  const AnyBehavior answer = builder.queryRootCollectionInfoB(catalog, scope);
  return Behavior<std::optional<Table>>(answer->closingMapB(builder.mapRootCollectionInfoFn()));
}

Behavior<bool> ZuCatCollections::rootCollectionInfoIsEmptyB(Catalog& catalog, std::string_view view,
                                                            const PhotoScope& scope) {
  Behavior<std::optional<Table>> info = rootCollectionInfoB(catalog, view, scope);
  // Counts three cases as empty: no table yet, a table without a list, and a list of length 0. The
  // order of the tests matters, because each one makes sure that the next may look inside.
  Behavior<bool> isEmpty = info->closingMapB([](Value info) {
    return !info.isTable() || !info.table()["collections"].isTable() ||
           info.table()["collections"].table().length() == 0;
  });
  // Ignores lists that are only empty for a moment.
  return isEmpty->closingMapSwitchB([](bool isEmpty) {
    // If a list fills again after 0.2 seconds, the switch to the constant drops the timer before
    // it gives true.
    return Behavior<bool>(isEmpty ? LkReactiveTimer::falseThenTrueB(0.5)
                                  : LkReactive::constantB({false}));
  });
}

Behavior<int64_t> ZuCatCollections::rootCollectionCountB(Catalog& catalog, std::string_view view,
                                                         const PhotoScope& scope) {
  return getBuilder(view).queryCollectionCountB(catalog, scope);
}

Behavior<std::optional<bool>> ZuCatCollections::rootCollectionHasAnyItemsB(
    Catalog& catalog, std::string_view view, const PhotoScope& scope) {
  return getBuilder(view).queryHasAnyItemsB(catalog, scope);
}

Behavior<Table> ZuCatCollections::collectionInfoB(Catalog& catalog, std::string_view view,
                                                  std::string_view collectionId,
                                                  const PhotoScope& scope) {
  const auto& builder = getBuilder(view);
  // The id goes to both sides: the query selects the photos by it, and the converter describes the
  // collection.
  return infoB(builder.queryCollectionInfoB(catalog, collectionId, scope),
               builder.mapCollectionInfoFn(collectionId));
}

Promise<Table> ZuCatCollections::collectionInfoP(Catalog& catalog, std::string_view view,
                                                 std::string_view collectionId,
                                                 const PhotoScope& scope) {
  const auto& builder = getBuilder(view);
  return infoP(builder.queryCollectionInfoP(catalog, collectionId, scope),
               builder.mapCollectionInfoFn(collectionId));
}

// The grid.

Behavior<Value> ZuCatCollections::encodedGridB(Catalog& catalog, std::string_view encoder,
                                               const PhotoScope& scope, Order order) {
  // The SQL and its arguments are read from one query, so that placeholders and values match. No
  // CollectionInfos takes part, as the encoder receives the rows themselves.
  const PhotoQuery query = gridQuery(scope, order);
  return catalog.indexStore().encodedB(encoder, query.sql(), query.arguments());
}

// Shares query and converter with globalGridCollectionInfoP. Keep it so, because the live table
// has to equal one that is asked anew.
Behavior<Table> ZuCatCollections::globalGridCollectionInfoB(Catalog& catalog,
                                                            const PhotoScope& scope, Order order) {
  return infoB(gridQuery(scope, order).askB(catalog.indexStore()), infosOf("grid"));
}

Promise<Table> ZuCatCollections::globalGridCollectionInfoP(Catalog& catalog,
                                                           const PhotoScope& scope, Order order) {
  return infoP(gridQuery(scope, order).askP(catalog.indexStore()), infosOf("grid"));
}

Behavior<Table> ZuCatCollections::adHocCollectionInfoB(Catalog& catalog, const Table& ids,
                                                       const PhotoScope& scope, Order order) {
  return infoB(adHocQuery(scope, order).askB(catalog.indexStore(), {.tempIds = ids}),
               infosOf("adHoc"));
}

Promise<Table> ZuCatCollections::adHocCollectionInfoP(Catalog& catalog, const Table& ids,
                                                      const PhotoScope& scope, Order order) {
  PhotoQuery query = adHocQuery(scope, order);
  return infoP(catalog.indexStore().queryP(query.sql(), query.arguments(), ids), infosOf("adHoc"));
}

Behavior<Table> ZuCatCollections::favoritesCollectionInfoB(Catalog& catalog,
                                                           std::string_view sortOrder) {
  PhotoQuery query(kPhotoColumns, "coreInfo");
  // Sorts without leaving any photo out. With "FAVS", photos with 0, 2 and 1 likes come as 2, 1,
  // 0.
  query.end(sortOrder == "FAVS" ? "ORDER BY favoritedCount DESC, displayDate ASC, coreInfo.docId"
                                : "ORDER BY captureDate ASC, coreInfo.docId");
  return infoB(query.askB(catalog.indexStore()), infosOf("events"));
}

Behavior<Table> ZuCatCollections::maelstraCollectionInfoB(Catalog& catalog,
                                                          std::string_view sortOrder,
                                                          std::string_view userId) {
  PhotoQuery query(kMaelstraColumns, "coreInfo");
  // The join gives a row for each comment, and the GROUP BY below folds them into one row per
  // photo. A photo with three comments thus has a count(*) of 3.
  if (sortOrder == "COMMENTS") query.join("comment ON coreInfo.docId == comment.assetId");
  if (sortOrder == "FAVS") query.where("coreInfo.favoritedCount > 0");
  // An empty id means the photos of all users. Otherwise the id is bound to the placeholder and
  // doesn't become part of the SQL text.
  if (!userId.empty()) query.where("coreInfo.importedBy == ?", userId);
  query.end(sortOrder == "FAVS" ? "ORDER BY favoritedCount DESC, captureDate ASC, coreInfo.docId"
            : sortOrder == "COMMENTS"
                ? "GROUP BY coreInfo.docId ORDER BY count(*) DESC, coreInfo.docId"
                : "ORDER BY captureDate DESC, coreInfo.docId");
  return query.askB(catalog.indexStore())
      ->closingMapB(&ZuCatCollectionQueries::maelstra_makeCollectionInfo);
}

void ZuCatCollections::setViewGrouping(std::string_view) { failViewGrouping(); }
Behavior<std::string> ZuCatCollections::getViewModeB() { failViewGrouping(); }

}  // namespace talvo
