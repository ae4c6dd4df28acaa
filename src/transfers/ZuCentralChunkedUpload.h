#pragma once

// Sends a large original in parts, which the service joins. Each call sends one request and records
// its result in the asset, so that an upload that takes hours continues where it stopped.

#include "transfers/UploadSteps.h"

namespace talvo::ZuCentralChunkedUpload {

/// The size of a part, and the largest file that is sent whole, in bytes: the capability
/// "ZuCentralChunkedUpload.minSizeForChunkedUpload", or 5 MiB. The last part may have up to twice
/// this size.
uint64_t minSizeForChunking();

/// Sends the next request of an upload in parts. `options` are those for sending the original
/// whole. Returns whether the service has the complete original now. The caller then has to record
/// that, and that no upload is in progress.
Promise<bool> doChunkedUploadP(Upload& upload, const std::string& masterUrl,
                               const HttpOptions& options, const std::string& path);

}  // namespace talvo::ZuCentralChunkedUpload
