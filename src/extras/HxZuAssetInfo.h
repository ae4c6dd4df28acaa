#pragma once

// The photos of a grid, thousands at a time: they are read where they lie in the index store's
// answer, one by one.
//
//   HxZuAssetInfo::Photos photos(rows);
//   show(photos.getAsset(12).thumbnailMD5);
//
// The query selects docId, aspectRatio, thumbnailMD5, favoritedCount, captureDate, contentType and
// duration from coreInfo, in this order; further columns don't matter.

#include "indexstore/Rows.h"
#include "transfers/HxZuContentTypes.h"

namespace talvo {
class ModuleRegistry;
}

namespace talvo::HxZuAssetInfo {

/// Its texts are valid as long as the answer is.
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
  /// Those that `encodeSql` gave.
  explicit Photos(const Table& encoded) : rows_(encoded["photos"].as<DataBlob>()->bytes()) {}
  size_t count() const noexcept { return rows_.size(); }

  // By their places in the answer, from 0.

  AssetInfo getAsset(size_t index) const {
    const Row row = rows_[index];
    auto type = HxZuContentTypes::contentTypeForContentTypeNumber(row.as<int>(5));
    return {row.text(0), row.number(1), row.as<std::optional<std::string_view>>(2),
            type && type->starts_with("video/"), row.as<std::optional<double>>(6)};
  }
  /// The time at which it was taken.
  std::string_view approxDateForAssetAtIndex(size_t index) const { return rows_[index].text(4); }

 private:
  Rows rows_;
};

/// For those who know a grid by its module's name. That has
///   makeAssetInfo(id, aspectRatio, thumbnailMD5, isVideo, duration)
///              a record of these; only the first two are needed
///   makeArray(count)
///              an empty list with room for so many
///   encodeSql  an encoder (see HxIndexStore::encodedB), which gives `count`, and `photos` in one
///              block
void addTo(ModuleRegistry& registry);

}  // namespace talvo::HxZuAssetInfo
