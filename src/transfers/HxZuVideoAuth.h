#pragma once

// Where a player gets a video: from the original on this device, or from the service, by a URL that
// is valid for a while.

#include "accounts/ZuUser.h"

namespace talvo::HxZuVideoAuth {

struct Video {
  std::string assetId;
  Ref<ZuUser> zuUser;
  /// The store of the catalog's documents.
  Ref<DocumentStore> docStore;
  /// Returns the path of the original if this device has it. Doesn't download it.
  std::function<Promise<std::optional<std::string>>(const std::string& assetId)> originalDataPathP;
};

/// Whether the video can be played. If not, the second value tells why: "loading", "not_video",
/// "transcoding" or "uploading". Otherwise it is a table that says of each form, "local",
/// "hls", "720p" and "360p", whether it is available.
Behavior<bool, Value> isReadyToPlayB(const Video& video);

/// Returns what the player needs: `url`, and `auth_type`, which is "none" or "s3". With "s3" there
/// are also `access_key_id`, `session_token`, `secret_access_key` and `bucket_name`.
///
/// The user should be told of these errors: "no_hls" (the service has been asked to prepare the
/// video), "missing_original", "not_authorized" and "unknown_code", which comes with the code.
Promise<Table> getStreamingPlaybackAuthInfoP(Video video);

}  // namespace talvo::HxZuVideoAuth
