#pragma once

// Looks for an original that was lost before its upload, on the device that imported the photo: in
// the place from which it was imported, and in the device's photo library.
//
// Documents also come from other members, who must not get any files of this device in this way. A
// file is therefore only accepted if it has the digest of the original. If the document contains no
// digest, only the path that this device itself has recorded is accepted.

#include "docstore/DocumentStore.h"
#include "indexstore/HxIndexStore.h"

namespace talvo::ZuOriginalsRecovery {

/// Searches for the original of an asset, and records the result in the asset's document: either
/// the path of the file that was found, or that the original is lost until somebody imports it
/// again. Fails if the disk can't be read or written now: then the search has to be repeated.
Running<void> recoveryEffortOriginalP(const Ref<DocumentStore>& documents,
                                      const Ref<HxIndexStore>& index, const Table& asset);

/// Records that a lost original is available again at this path on this device. The next call of
/// `recoveryEffortOriginalP` looks for it there.
Running<void> recoverLostOriginalP(const Ref<DocumentStore>& documents, std::string_view assetId,
                                   std::string_view path);

}  // namespace talvo::ZuOriginalsRecovery
