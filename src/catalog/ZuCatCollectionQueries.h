#pragma once

// The views that group the photos of a catalog's grid into collections, and the index queries that
// find these collections and their photos:
//
//   date, dateEventsOnly        by days and events, the latest first
//   events                      by events, in the order of their names
//   keywords, people, places    by tags
//   addedBy                     by who imported them
//   zuUploadStatus              by what has yet to be uploaded or downloaded
//
// Screens get tables. A view's root collection info has `collections`, a list of records of `id`
// (CollectionId.h), `name` and `lcname`, with `displayDate` for a day, and `eventName`, `startDate`
// and `endDate` for an event. `isUnknown` is set until the index has answered. In the view
// "addedBy", the whole info is absent until then.
//
// The info of one collection has `photos`, a list of records of `id`, `aspectRatio`,
// `thumbnailMD5`, `favoritedCount`, `captureDate`, `contentType` (not for JPEGs) and `duration`. It
// also has `assetCount`, `favoritedAssets`, and the collection's `name` and dates. `photosUnknown`
// is set until the index has answered.

#include <functional>

#include "catalog/PhotoScope.h"
#include "catalog/ZuCatalogService.h"

namespace talvo::ZuCatCollectionQueries {

/// The columns that `CollectionInfos` expects in its rows.
inline constexpr const char* kPhotoColumns = R"(
    coreInfo.docId, coreInfo.aspectRatio, coreInfo.thumbnailMD5, coreInfo.favoritedCount,
    coreInfo.captureDate, coreInfo.contentType, coreInfo.duration, coreInfo.displayDate,
    coreInfo.timestamp, coreInfo.copyTimestamp)";

/// Converts the rows of one query to a collection info, each time that they change. The rows may be
/// unknown or absent.
class CollectionInfos {
 public:
  /// `head` has the fields that each collection info gets in addition to its photos.
  explicit CollectionInfos(Table head) : head_(std::move(head)) {}
  Table operator()(const Value& answer);

 private:
  /// Reuses the records of photos whose rows haven't changed. Otherwise one changed photo would
  /// mean 100,000 new records.
  Table photosOf(const Rows& rows);

  const Table head_;
  Rows rows_;  // of the last call
  Table photos_;
};
inline Table makeCollectionInfo(const Table& head, const Value& rows) {
  return CollectionInfos(head)(rows);
}

/// One of the views. For each query there is a function that converts its answer to what screens
/// show. (ZuCatCollections.h combines both.)
class Builder {
 public:
  virtual ~Builder() = default;

  // The collections of the view.

  virtual AnyBehavior queryRootCollectionInfoB(Catalog& catalog, const PhotoScope& scope) const = 0;
  /// Returns the function that converts an answer to the root collection info. An absent answer
  /// stays absent.
  std::function<Value(const Value& answer)> mapRootCollectionInfoFn() const;

  // The photos of one collection.

  Behavior<Rows> queryCollectionInfoB(Catalog& catalog, std::string_view collectionId,
                                      const PhotoScope& scope) const;
  Promise<Rows> queryCollectionInfoP(Catalog& catalog, std::string_view collectionId,
                                     const PhotoScope& scope) const;
  CollectionInfos mapCollectionInfoFn(std::string_view collectionId) const;

  // The number of photos.

  /// The number of all photos in `scope`. The view "events" only counts photos with an event. In a
  /// view by tags, a photo counts once for each of its tags. Unknown until the index has answered.
  Behavior<int64_t> queryCollectionCountB(Catalog& catalog, const PhotoScope& scope) const;
  Promise<int64_t> queryCollectionCountP(Catalog& catalog, const PhotoScope& scope) const;
  /// Whether `queryCollectionCountB` counts any photos. Absent until the index has answered.
  Behavior<std::optional<bool>> queryHasAnyItemsB(Catalog& catalog, const PhotoScope& scope) const;
  Promise<bool> queryHasAnyItemsP(Catalog& catalog, const PhotoScope& scope) const;

 private:
  virtual Table collectionsOf(const Value& answer) const = 0;
  virtual PhotoQuery collectionQuery(std::string_view collectionId,
                                     const PhotoScope& scope) const = 0;
  virtual LiveOptions collectionOptions(std::string_view, const PhotoScope&) const { return {}; }
  virtual Table collectionHead(std::string_view collectionId) const = 0;
  virtual PhotoQuery countedRows(const char* columns, const PhotoScope& scope) const;
};

bool isValidViewGrouping(std::string_view view);
/// Returns the queries of a view. Raises an Error for an unknown view.
const Builder& getBuilder(std::string_view view);

/// Returns a collection info for screens that show who added and who likes a photo. The rows have
/// the columns docId, aspectRatio, favoritedCount, captureDate, importedBy, favoritedUsers and
/// contentType.
Table maelstra_makeCollectionInfo(const Value& answer);

}  // namespace talvo::ZuCatCollectionQueries
