#pragma once

// Looks for an original that has gone before it was sent: in the app's own folder, which may have
// moved; where the photo was imported from; and in the device's photo library. The latter two are
// only known to the device that imported the photo.
//
// Documents come from other members too, who must not get files of this device that way. What is
// found therefore counts only if it has the digest of the original; of a photo without a digest,
// only what this device itself has noted.

#include "docstore/DocumentStore.h"
#include "indexstore/HxIndexStore.h"

namespace talvo::ZuOriginalsRecovery {

/// Notes in the asset how it ended: it has its original again, or that is lost for good, unless
/// somebody imports it once more. An error when the disk can't tell now: then it is to be tried
/// again.
Running<void> recoveryEffortOriginalP(const Ref<DocumentStore>& documents,
                                      const Ref<HxIndexStore>& index, const Table& asset);

/// A lost original is there again, at that path on this device: the next effort looks for it there.
Running<void> recoverLostOriginalP(const Ref<DocumentStore>& documents, std::string_view assetId,
                                   std::string_view path);

}  // namespace talvo::ZuOriginalsRecovery
