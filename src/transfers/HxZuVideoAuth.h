#pragma once

// How a player gets a video: from the original on this device, or from the service, by an address
// that is good for a while.

#include "accounts/ZuUser.h"

namespace talvo::HxZuVideoAuth {

struct Video {
  std::string assetId;
  Ref<ZuUser> zuUser;
  /// The catalog's documents.
  Ref<DocumentStore> docStore;
  /// The path of the original if this device has it. Nothing is downloaded for it.
  std::function<Promise<std::optional<std::string>>(const std::string& assetId)> originalDataPathP;
};

/// Whether it can be played; and why not: "loading", "not_video", "transcoding" or "uploading". Or
/// what there is, as a table of "local", "hls", "720p" and "360p".
Behavior<bool, Value> isReadyToPlayB(const Video& video);

/// What the player needs: `url`, and `auth_type`, which is "none", or "s3" with `access_key_id`,
/// `session_token`, `secret_access_key` and `bucket_name`.
///
/// Of the errors, the user is to be told of "no_hls" (the service has been asked to prepare the
/// video), "missing_original", "not_authorized" and "unknown_code", with the code.
Promise<Table> getStreamingPlaybackAuthInfoP(Video video);

}  // namespace talvo::HxZuVideoAuth
