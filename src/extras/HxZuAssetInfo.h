#pragma once

// The photos of a grid, of which there may be thousands. Each photo is only read from the query's
// result when it is needed.
//
//   HxZuAssetInfo::Photos photos(rows);
//   show(photos.getAsset(12).thumbnailMD5);
//
// The query selects docId, aspectRatio, thumbnailMD5, favoritedCount, captureDate, contentType and
// duration from coreInfo, in this order. Further columns are ignored.

#include "indexstore/Rows.h"
#include "transfers/HxZuContentTypes.h"

namespace talvo {
class ModuleRegistry;
}

namespace talvo::HxZuAssetInfo {

/// The texts are valid as long as the query's result exists.
struct AssetInfo {
  std::string_view id;
  double aspectRatio;
  std::optional<std::string_view> thumbnailMD5;  ///< the key of its thumbnail in the cache
  bool isVideo;
  std::optional<double> duration;  ///< in seconds
};

class Photos {
 public:
  explicit Photos(Rows rows) noexcept : rows_(std::move(rows)) {}
  /// Reads the result of the module's function `encodeSql` (see `addTo`).
  explicit Photos(const Table& encoded) : rows_(encoded["photos"].as<DataBlob>()->bytes()) {}
  size_t count() const noexcept { return rows_.size(); }

  // `index` is the photo's position in the result, starting at 0.

  AssetInfo getAsset(size_t index) const {
    const Row row = rows_[index];
    auto type = HxZuContentTypes::contentTypeForContentTypeNumber(row.as<int>(5));
    return {row.text(0), row.number(1), row.as<std::optional<std::string_view>>(2),
            type && type->starts_with("video/"), row.as<std::optional<double>>(6)};
  }
  /// Returns when the photo was taken, as a stamp in the photo's own time zone.
  std::string_view approxDateForAssetAtIndex(size_t index) const { return rows_[index].text(4); }

 private:
  Rows rows_;
};

/// Registers the module "HxZuAssetInfo", for code that loads it by name. Its functions:
///   makeAssetInfo(id, aspectRatio, thumbnailMD5, isVideo, duration)
///              returns a record with these fields; only the first two are required
///   makeArray(count)
///              returns an empty list with memory for `count` records
///   encodeSql  an encoder (see HxIndexStore::encodedB). Its result has the `count`, and all
///              `photos` in one data blob
void addTo(ModuleRegistry& registry);

}  // namespace talvo::HxZuAssetInfo
