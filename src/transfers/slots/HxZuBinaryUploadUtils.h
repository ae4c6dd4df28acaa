#pragma once

// Which binaries of an asset the service lacks: renditions by type, proxies by size, and the
// master. This is for catalogs in the slot store. extras/HxZuBinaryUploader.h sends the binaries.
//
// The types to send are in the capabilities "HxZuBinaryUploader.renditionTypes" and
// "HxZuBinaryUploader.proxyTypes", each a list separated by commas. Whoever creates an uploader has
// to set them to types that the service knows.

#include <string>
#include <vector>

#include "core/Table.h"

namespace talvo {

class HxIndexStoreSchema;

namespace HxZuBinaryUploadUtils {

/// Whether a binary has to be uploaded, and why.
struct Verdict {
  bool upload;
  /// Why the binary has to be sent: "itemNotUploaded" or "itemIsInvalid". Or why not: "notAsset",
  /// "metadataNotUploaded", "itemMissingLocally", "itemFailedToUpload" or "itemIsCurrent".
  std::string_view reason;
};
// The first two raise an Error for an empty type.
Verdict shouldUploadRendition(const Table& asset, std::string_view type);
Verdict shouldUploadProxy(const Table& asset, std::string_view size);
Verdict shouldUploadMaster(const Table& asset);

std::vector<std::string> getRenditionTypes();
std::vector<std::string> getProxyTypes();

/// Adds the table `missingRenditionsOnZu`, with a row for each binary that has to be sent. It uses
/// the types that the capabilities have during this call.
void generateIndexSchema(HxIndexStoreSchema& schema);

}  // namespace HxZuBinaryUploadUtils

}  // namespace talvo
