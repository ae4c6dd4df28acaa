/*
 * A photo is selected if its document has the field isSelected set to true. Changes are written to
 * the documents as edits, while lists and counts are read from the index's selectedPhotos. Only
 * `selectedPhotoB` and the toggle, which uses it, read the field from the document store. The live
 * counts are shared per catalog through `State`.
 */
#include "catalog/ZuCatSelection.h"

#include "catalog/CatalogDocuments.h"
#include "catalog/LiveQuery.h"
#include "documents/AssetFields.h"
#include "reactive/SharedBehavior.h"

namespace talvo {

namespace {

constexpr const char* kSelected = "SELECT docId FROM selectedPhotos";
constexpr const char* kSelectedElsewhere = R"(
    SELECT docId
    FROM selectedPhotos
    WHERE docId NOT IN ( SELECT assetId FROM album_asset WHERE albumId == ? ))";
constexpr const char* kCount = "SELECT count(*) FROM selectedPhotos";

struct State {
  SharedBehavior<int64_t> count;
  SharedBehavior<bool> hasAny;
  SharedBehavior<std::optional<bool>> hasExactlyOne;
};

Table idsIn(const Rows& rows) {
  Table ids;
  ids.reserve(rows.size());
  for (Row row : rows) ids.append(row.value(0));
  return ids;
}

/// Returns what `map` makes of the number from a live query. `map` gets std::nullopt until the
/// index has answered.
template <class T, class F>
Behavior<T> countedB(Catalog& catalog, const char* sql, F map) {
  // A count(*) has exactly one row, even over an empty selection, so row 0 exists as soon as there
  // is an answer.
  return mapRowsB<T>(catalog.indexStore().queryB(sql), [map](const std::optional<Rows>& rows) -> T {
    return map(rows ? std::optional((*rows)[0].integer(0)) : std::nullopt);
  });
}

Running<void> changeP(Catalog& catalog, const Table& photoIds, bool isSelected) {
  Table overlay;
  // Deselecting removes the field instead of storing false, so a deselected photo looks like one
  // that was never selected.
  CatalogDocuments::setOrRemove(overlay, AssetFields::isSelected,
                                isSelected ? std::optional(true) : std::nullopt);
  return CatalogDocuments::editPhotosP(catalog, photoIds, overlay);
}

}  // namespace

Promise<Table> ZuCatSelection::getSelectedPhotosP(Catalog& catalog) {
  return catalog.indexStore().queryP(kSelected)->mapDataP(&idsIn)->runUntilDoneP();
}

Behavior<Table> ZuCatSelection::selectedPhotosB(Catalog& catalog) {
  // The list is also empty while the index hasn't answered, so callers can't tell that from an
  // empty selection.
  return mapRowsB<Table>(
      catalog.indexStore().queryB(kSelected),
      [](const std::optional<Rows>& rows) { return idsIn(rows.value_or(Rows())); });
}

Promise<Table> ZuCatSelection::getAllPhotosP(Catalog& catalog) {
  return catalog.indexStore().queryP("SELECT docId FROM coreInfo")->mapDataP(&idsIn);
}

Promise<int64_t> ZuCatSelection::selectedPhotosCountP(Catalog& catalog) {
  return catalog.indexStore()
      .queryP(kCount)
      ->mapDataP([](Rows rows) { return rows[0].integer(0); })
      ->runUntilDoneP();
}

Behavior<int64_t> ZuCatSelection::selectedPhotosCountB(Catalog& catalog) {
  return catalog.state<State>().count.get([&] {
    return countedB<int64_t>(catalog, kCount, [](auto count) { return count.value_or(0); });
  });
}

Behavior<bool> ZuCatSelection::hasAnySelectedPhotosB(Catalog& catalog) {
  return catalog.state<State>().hasAny.get([&] {
    // The LIMIT ends the count at the first photo: with 500 selected the result is 1, with none 0.
    // Before the answer the count is absent, which differs from 1 and gives false.
    return countedB<bool>(catalog, "SELECT count(*) FROM ( SELECT 1 FROM selectedPhotos LIMIT 1 )",
                          [](auto count) { return count == 1; });
  });
}

Behavior<std::optional<bool>> ZuCatSelection::hasExactlyOneSelectedPhotoB(Catalog& catalog) {
  return catalog.state<State>().hasExactlyOne.get([&] {
    // Two rows are enough to tell one from several: with 500 selected the count is 2 and the
    // result false.
    return countedB<std::optional<bool>>(
        catalog, "SELECT count(*) FROM ( SELECT 1 FROM selectedPhotos LIMIT 2 )",
        [](auto count) { return count ? std::optional(count == 1) : std::nullopt; });
  });
}

Behavior<bool> ZuCatSelection::selectedPhotoB(Catalog& catalog, std::string_view photoId) {
  return catalog.docStore()
      .fieldValueB(Document::kAsset, photoId, AssetFields::isSelected.path())
      ->mapB([](Value isSelected) { return isSelected == true; });
}

Running<void> ZuCatSelection::setSelectedPhotosP(Catalog& catalog, const Table& photoIds) {
  return changeP(catalog, photoIds, true);
}

Running<void> ZuCatSelection::clearSelectedPhotosP(Catalog& catalog, const Table& photoIds) {
  return changeP(catalog, photoIds, false);
}

Running<void> ZuCatSelection::toggleSelectedPhotoP(Catalog& catalog, std::string_view photoId) {
  Behavior<bool> isSelected = selectedPhotoB(catalog, photoId);
  // The value has to be read before the behavior is closed. One that isn't known yet counts as not
  // selected.
  const bool wasSelected = isSelected->valueNow() == true;
  isSelected->close();
  return changeP(catalog, Table::list({photoId}), !wasSelected);
}

Running<void> ZuCatSelection::intersectSelectionWithSourceP(Catalog& catalog, std::string_view view,
                                                            std::string_view collectionId,
                                                            const PhotoScope& scope) {
  const bool showsOneCollection = !collectionId.empty() && collectionId != "grid";
  // One of these is enough to drop the whole selection, even if the scope also names an album.
  const bool isPartOfGrid = showsOneCollection || !scope.filter.empty() ||
                            view == "zuUploadStatus" || view == "dateEventsOnly" ||
                            view == "events";
  // The whole grid without an album or filter hides nothing, so the selection stays.
  if (!isPartOfGrid && scope.albumId.empty()) return Outcome::data();
  // For an album that holds photos 1 and 2 while 2 and 3 are selected, the second query finds 3.
  Promise<Rows> dropped = isPartOfGrid
                              ? catalog.indexStore().queryP(kSelected)
                              : catalog.indexStore().queryP(kSelectedElsewhere, {scope.albumId});
  return dropped->mapDataP(
      [catalog = Ref(&catalog)](Rows rows) { return clearSelectedPhotosP(*catalog, idsIn(rows)); });
}

}  // namespace talvo
