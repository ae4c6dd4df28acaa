#pragma once

// Creates the renditions of a photo again that this device has lost, and that the service doesn't
// have either.

#include "docstore/DocumentStore.h"
#include "transfers/AssetPicture.h"

namespace talvo::MissingPictures {

/// Sets the fields that describe a rendition in the data cache, in an overlay for its photo.
void describe(Table& overlay, const AssetPicture& rendition, const DataBlob& jpeg,
              const std::string& md5, std::optional<int64_t> epoch);

/// Creates the photo's renditions from the original at this path, even those that this device still
/// has, but not those that are `isReplaceable` (AssetPicture.h). Stores them in the data cache and
/// in the photo's document. A rendition that has changed in the document since `photo` was read is
/// kept. `epoch` is the current epoch of the data cache, if it is known.
Promise<void> createP(Ref<DocumentStore> store, std::string photoId, Table photo,
                      std::string original, std::optional<int64_t> epoch = {});

}  // namespace talvo::MissingPictures
