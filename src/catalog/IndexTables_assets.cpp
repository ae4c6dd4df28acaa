/*
 * Turns asset documents into the rows behind the photo grid, the lookup by MD5 and the selection.
 * A `map` function gets one document and calls `emit` once for its row, or returns without a call
 * so that the document has none. Values meet their columns by position, so the arguments of `emit`
 * and the column lists in ofAssets() have to change together. hasThumbnail() also serves the other
 * groups of tables; it ignores deletion, which callers test themselves where it matters.
 */
#include <cmath>

#include "catalog/IndexTables.h"
#include "transfers/HxZuContentTypes.h"
#include "util/LkStringUtils.h"

namespace talvo {

namespace {

using Text = std::string_view;

// The cropped size wins if both its sides are known. The thumbnail's reference size only steps in
// if neither side is known by then. An asset of 4000 x 3000 that is cropped to 3000 x 3000 gives
// 1.0, not 1.33.
std::optional<double> aspectRatio(const Table& asset) {
  using namespace AssetFields;
  auto measured = std::pair(width.in(asset), height.in(asset));
  if (auto cropped = std::pair(croppedWidth.in(asset), croppedHeight.in(asset));
      cropped.first && cropped.second)
    measured = cropped;
  if (auto shown =
          std::pair(thumbnail.referenceWidth.in(asset), thumbnail.referenceHeight.in(asset));
      !measured.first && !measured.second && shown.first && shown.second)
    measured = shown;
  const auto [width, height] = measured;
  // The form !(x > 0) also rejects NaN, which x <= 0 would let through.
  if (!width || !height || !(*width > 0) || !(*height > 0)) return std::nullopt;
  return *width / *height;
}

std::optional<int> contentTypeNumber(const Table& asset) {
  using namespace AssetFields;
  auto type = contentType.in(asset);
  // The asset's own type goes first, then that of its master. With neither, the lowest number of
  // the subtype's range stands for the asset.
  if (!type) type = masterLink.contentType.in(asset);
  if (type) return HxZuContentTypes::getContentTypeNumberForContentType(type);
  try {
    return HxZuContentTypes::getContentTypeNumberRangeForSubType(subtype.in(asset)).lowest;
  } catch (const Error&) {
    return std::nullopt;  // a type that only later releases know
  }
}

// Divides the number at place 1 by the one at place 2 and rounds up to whole seconds: 301 and 30
// give 10.03, so 11. A missing numerator counts as 0, a missing denominator as 1. A denominator of
// 0 gives infinity or NaN, which ends as no duration.
std::optional<double> duration(const Table& asset) {
  auto fraction = AssetFields::videoDuration.in(asset);
  if (!fraction) return std::nullopt;
  auto part = [&](int place, double otherwise) {
    const Value& number = (*fraction)[place];
    return number.isNumber() ? number.number() : otherwise;
  };
  double seconds = std::ceil(part(1, 0) / part(2, 1));
  return std::isfinite(seconds) ? std::optional(seconds) : std::nullopt;
}

void mapCoreInfo(const Table& asset, Emit& emit) {
  using namespace AssetFields;
  if (Document::isDeleted(asset) || !IndexTables::hasThumbnail(asset)) return;
  auto ratio = aspectRatio(asset);
  // Without a ratio the asset has no row at all, so no query on coreInfo finds it.
  if (!ratio) return;

  auto date = captureDate.in(asset);
  std::optional<std::string> displayDate;
  // Only a date that goes on after its first 10 characters gets a display date: "2014:06:01
  // 12:30:00" becomes "2014-06-01".
  if (date && date->size() > 10) {
    displayDate = date->substr(0, 10);
    std::ranges::replace(*displayDate, ':', '-');
  }
  const std::string event(eventName.in(asset).value_or(""));
  int favoritedCount = 0;
  std::string favoritedUsers;
  // Only entries whose value is true count, and "_replace" isn't a user. Users u1 and u2 give a
  // count of 2 and the text "u1,u2".
  if (auto users = favorites.in(asset))
    for (auto [user, since] : *users)
      if (since.isTrue() && user != "_replace")
        favoritedUsers += (favoritedCount++ > 0 ? "," : "") + user.toText();
  emit(ratio, date, displayDate, importTimestamp.in(asset), copyTimestamp.in(asset),
       thumbnail.md5.in(asset), event, LkStringUtils::lower(event), favoritedCount,
       importedBy.in(asset).value_or(""), contentTypeNumber(asset), duration(asset),
       favoritedUsers);
}

// Deleted assets keep their row here, unlike in coreInfo. An asset can pass hasThumbnail() by its
// link alone, so the keys are tested too; a row has at least one of them.
void mapCoreMD5(const Table& asset, Emit& emit) {
  using namespace AssetFields;
  if (!IndexTables::hasThumbnail(asset)) return;
  std::optional<Text> keys[] = {thumbnail.md5.in(asset), thumbnail2x.md5.in(asset),
                                preview.md5.in(asset), master.md5.in(asset)};
  if (std::ranges::any_of(keys, [](auto& key) { return key.has_value(); }))
    emit(keys[0], keys[1], keys[2], keys[3]);
}

void mapSelectedPhotos(const Table& document, Emit& emit) {
  if (!Document::isDeleted(document) && AssetFields::isSelected.in(document) == true) emit(true);
}

}  // namespace

bool IndexTables::hasThumbnail(const Table& document) {
  return Document::typeOf(document) == Document::kAsset &&
         (AssetFields::thumbnail.md5.in(document) || AssetFields::thumbnailLink.href.in(document));
}

IndexTables::Definition IndexTables::ofAssets() {
  return {.tables = {{.tableName = "coreInfo",
                      .fields = {"aspectRatio", "captureDate", "displayDate", "timestamp",
                                 "copyTimestamp", "thumbnailMD5", "eventName", "eventNameLC",
                                 "favoritedCount", "importedBy", "contentType", "duration",
                                 "favoritedUsers"},
                      .niceToHave = {"thumbnailMD5"},
                      .map = &mapCoreInfo},
                     {.sql = "CREATE TABLE coreMD5( thumbnail, thumbnail2x, preview, master )",
                      .map = &mapCoreMD5},
                     {.sql = "CREATE TABLE selectedPhotos( isSelected )",
                      .mapVersion = "2",
                      .map = &mapSelectedPhotos}},
          .indexes = {
              "CREATE INDEX coreInfo_eventDateTrackList ON coreInfo( eventNameLC, displayDate )",
              "CREATE INDEX coreInfo_eventDateTrackContents ON coreInfo( displayDate, eventName, "
              "eventNameLC, captureDate )",
              "CREATE INDEX coreInfo_importedBy ON coreInfo( importedBy, captureDate, docId )",
              // Has all columns of the grid in the grid's order, so that its query never reads the
              // table.
              "CREATE INDEX coreInfo_grid ON coreInfo( captureDate DESC, docId, aspectRatio, "
              "thumbnailMD5, favoritedCount, contentType, duration, displayDate, timestamp, "
              "copyTimestamp )"}};
}

}  // namespace talvo
