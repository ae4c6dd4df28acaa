#pragma once

// Sends a large original in parts, which the service puts together. Each call makes one request and
// notes in the asset what came of it, so that an upload of hours goes on where it stopped.

#include "transfers/UploadSteps.h"

namespace talvo::ZuCentralChunkedUpload {

/// The largest file that is sent whole, and the size of a part: the capability
/// "ZuCentralChunkedUpload.minSizeForChunkedUpload", or 5 MB.
uint64_t minSizeForChunking();

/// Makes the next request. `options` are those of the original sent whole. Gives whether the
/// service has all of it now; then the caller notes that, and that no upload is under way.
Promise<bool> doChunkedUploadP(Upload& upload, const std::string& masterUrl,
                               const HttpOptions& options, const std::string& path);

}  // namespace talvo::ZuCentralChunkedUpload
