#pragma once

// The views by which the grid of a catalog groups its photos, and how each finds its collections
// and their photos in the index:
//
//   date, dateEventsOnly        by days and events, the latest first
//   events                      by events, in the order of their names
//   keywords, people, places    by tags
//   addedBy                     by who imported them
//   zuUploadStatus              by what has still to be sent or fetched
//
// What a screen shows are tables. A view's root collection info has `collections`, a list of
// records of `id` (CollectionId.h), `name` and `lcname`, with `displayDate` for a day, and
// `eventName`, `startDate` and `endDate` for an event; `isUnknown` is set until the index has
// answered.
//
// A collection info has `photos`, a list of records of `id`, `aspectRatio`, `thumbnailMD5`,
// `favoritedCount`, `captureDate`, `contentType` (not for JPEGs) and `duration`; `assetCount` and
// `favoritedAssets`; the collection's `name` and dates; and `photosUnknown` until there is an
// answer.

#include <functional>

#include "catalog/PhotoScope.h"
#include "catalog/ZuCatalogService.h"

namespace talvo::ZuCatCollectionQueries {

/// The columns from which a photo's record is made.
inline constexpr const char* kPhotoColumns = R"(
    coreInfo.docId, coreInfo.aspectRatio, coreInfo.thumbnailMD5, coreInfo.favoritedCount,
    coreInfo.captureDate, coreInfo.contentType, coreInfo.duration, coreInfo.displayDate,
    coreInfo.timestamp, coreInfo.copyTimestamp)";

/// Makes the collection infos of one query from its rows, which may be unknown or absent.
class CollectionInfos {
 public:
  /// The head is what they have beside their photos.
  explicit CollectionInfos(Table head) : head_(std::move(head)) {}
  Table operator()(const Value& rows);

 private:
  /// Photos whose rows are as before keep their records: that spares making 100,000 of them because
  /// one photo has changed.
  Table photosOf(const Rows& rows);

  const Table head_;
  Rows rows_;  // before
  Table photos_;
};
inline Table makeCollectionInfo(const Table& head, const Value& rows) {
  return CollectionInfos(head)(rows);
}

/// One of the views. Its queries give what the index has; the function beside a query makes of that
/// what screens show. (ZuCatCollections.h has both in one.)
class Builder {
 public:
  virtual ~Builder() = default;

  // Its collections.

  virtual AnyBehavior queryRootCollectionInfoB(Catalog& catalog, const PhotoScope& scope) const = 0;
  /// An absent answer stays absent.
  std::function<Value(const Value& answer)> mapRootCollectionInfoFn() const;

  // The photos of one collection.

  Behavior<Rows> queryCollectionInfoB(Catalog& catalog, std::string_view collectionId,
                                      const PhotoScope& scope) const;
  Promise<Rows> queryCollectionInfoP(Catalog& catalog, std::string_view collectionId,
                                     const PhotoScope& scope) const;
  CollectionInfos mapCollectionInfoFn(std::string_view collectionId) const;

  // All its photos; for the views of tags, the tags.

  /// Unknown until there is an answer.
  Behavior<Value> queryCollectionCountB(Catalog& catalog, const PhotoScope& scope) const;
  Promise<int64_t> queryCollectionCountP(Catalog& catalog, const PhotoScope& scope) const;
  /// Absent until there is an answer.
  Behavior<Value> queryHasAnyItemsB(Catalog& catalog, const PhotoScope& scope) const;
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
/// Raises an Error for an unknown view.
const Builder& getBuilder(std::string_view view);

/// Collection info for screens that show who added and who likes a photo, from rows of docId,
/// aspectRatio, favoritedCount, captureDate, importedBy, favoritedUsers and contentType.
Table maelstra_makeCollectionInfo(const Value& rows);

}  // namespace talvo::ZuCatCollectionQueries
