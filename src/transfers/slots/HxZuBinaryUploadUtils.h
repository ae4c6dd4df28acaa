#pragma once

// Which binaries of an asset the service lacks: renditions by type, proxies by size, and the
// master. The catalog is one in the slot store; extras/HxZuBinaryUploader.h sends them.
//
// The types to be sent are the capabilities "HxZuBinaryUploader.renditionTypes" and
// "HxZuBinaryUploader.proxyTypes", each a list with commas. Whoever makes an uploader sets them to
// types that the service knows.

#include <string>
#include <vector>

#include "core/Table.h"

namespace talvo {

class HxIndexStoreSchema;

namespace HxZuBinaryUploadUtils {

struct Verdict {
  bool upload;
  /// "notAsset", "metadataNotUploaded", "itemMissingLocally", "itemFailedToUpload" or
  /// "itemIsCurrent"; "itemNotUploaded" or "itemIsInvalid" when it is to be sent.
  std::string_view reason;
};
// The first two raise an Error for an empty type.
Verdict shouldUploadRendition(const Table& asset, std::string_view type);
Verdict shouldUploadProxy(const Table& asset, std::string_view size);
Verdict shouldUploadMaster(const Table& asset);

std::vector<std::string> getRenditionTypes();
std::vector<std::string> getProxyTypes();

/// Adds the table `missingRenditionsOnZu` with a row for each binary that is to be sent: the types
/// are those of now.
void generateIndexSchema(HxIndexStoreSchema& schema);

}  // namespace HxZuBinaryUploadUtils

}  // namespace talvo
