#pragma once

// Constants that the upload, the catalog's index and the sync agents have to agree on.

#include <string_view>

namespace talvo::HxZuSyncConstants {

/// Returns whether an upload status says that fields of a document have to be sent.
constexpr bool isNotUploaded(std::string_view status) {
  return status == "notUploaded" || status == "notUploaded_metadataOnly";
}

// The order in which documents are sent: lower ones first.

/// A change or copy of a photo that other people already see on the service, or any deletion.
constexpr int kChangeOrder = 0;
constexpr int kDefaultOrder = 9999;
constexpr int kAssetPreviewPixels = 10000;  ///< an asset with its renditions
constexpr int kAssetFullPixels = 10001;     ///< its original
constexpr int uploadOrderForDocType(std::string_view docType) {
  constexpr std::string_view kOrder[] = {"album",       "space",       "asset",
                                         "album_asset", "space_album", "space_asset"};
  int order = 0;
  for (std::string_view type : kOrder) {
    order++;
    if (type == docType) return order;
  }
  return kDefaultOrder;
}

/// The `spaceId` of comments that were made in the catalog itself, in the index's table `comment`.
constexpr int kGlobalSpace = 0;

}  // namespace talvo::HxZuSyncConstants
