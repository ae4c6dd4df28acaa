#pragma once

// The files of originals that a catalog has on this device, for the agents that keep them in order.

#include "docstore/DocumentStore.h"
#include "documents/AssetFields.h"
#include "indexstore/HxIndexStore.h"

namespace talvo {

/// One of the two originals that a photo may have: the first one, and that of a newer master.
struct OriginalKind {
  const char* name;  ///< of its record
  const AssetFields::OriginalFile& record;
  const Field<std::string_view>& path;
};
inline constexpr OriginalKind kBaseOriginal{"original", AssetFields::original,
                                            AssetFields::originalFilePath};
inline constexpr OriginalKind kLatestOriginal{"latestOriginal", AssetFields::latestOriginal,
                                              AssetFields::latestOriginalFilePath};

/// Where the photo's document says that the file lies; nothing if it isn't there. Raises an Error
/// when the disk can't tell.
std::optional<std::string> existingFileOf(const Table& photo, const OriginalKind& kind);

/// Moves the original among the documents, where it stays, or among the caches, where it may be
/// purged. The document is that of now; if the file has gone, it forgets it.
enum class OriginalsPlace : uint8_t { documents, caches };
Promise<void> moveOriginalP(const Ref<DocumentStore>& documents, HxIndexStore& index,
                            const Table& photo, const OriginalKind& kind, OriginalsPlace place);

}  // namespace talvo
