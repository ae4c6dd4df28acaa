#pragma once

// Finds and moves the original files that a catalog has on this device. For the agents that manage
// these files.

#include "accounts/ZuUser.h"
#include "docstore/DocumentStore.h"
#include "documents/AssetFields.h"
#include "indexstore/HxIndexStore.h"

namespace talvo {

/// One of the two originals that a photo may have: the base original, as it was imported, and the
/// latest original, after somebody has edited the file itself elsewhere.
struct OriginalKind {
  const char* name;  ///< of its record in the photo's document
  const AssetFields::OriginalFile& record;
  const Field<std::string_view>& path;
};
inline constexpr OriginalKind kBaseOriginal{"original", AssetFields::original,
                                            AssetFields::originalFilePath};
inline constexpr OriginalKind kLatestOriginal{"latestOriginal", AssetFields::latestOriginal,
                                              AssetFields::latestOriginalFilePath};

/// Returns the path of the original according to the photo's document. Returns std::nullopt if
/// there is no such file. Raises an Error if the disk can't be read.
std::optional<std::string> existingFileOf(const Table& photo, const OriginalKind& kind);

/// Asks the service whether it has the original now. The service may have lost the file since the
/// upload, for example because it was restored from a backup. Then this is recorded in the photo's
/// document, and whichever device has the file uploads it again. Resolves with false, too, if the
/// service can't be reached, or if its file has another size. `photo` is the photo's document.
Promise<bool> isOnServiceNowP(Ref<ZuUser> user, Ref<DocumentStore> documents, Table photo,
                              const OriginalKind* kind);

enum class OriginalsPlace : uint8_t { documents, caches };
/// Moves an original to the documents folder, where it stays, or to the caches folder, where it may
/// be purged, and records the new path in the photo's document. If the file no longer exists,
/// removes its path and everything else that the document records about it. `photo` has to be the
/// current document. A `claim` on the file (FileLocks.h) is held until the move has ended, even if
/// the promise is dropped.
Promise<void> moveOriginalP(const Ref<DocumentStore>& documents, HxIndexStore& index,
                            const Table& photo, const OriginalKind& kind, OriginalsPlace place,
                            const std::shared_ptr<void>& claim = nullptr);

}  // namespace talvo
