#pragma once

// Which forms of a video the service creates, so that it can be played without its original.

#include <string>
#include <utility>

namespace talvo::HxVideoTranscodingOptions {

/// Returns the request header that asks the service to convert a video. Short videos take less than
/// 600 seconds; longer ones are also converted for streaming.
inline std::pair<std::string, std::string> zuTranscodingHeaders(bool isShort) {
  return {"X-Generate-Renditions", isShort ? "mpeg4" : "mpeg4,hls"};
}

}  // namespace talvo::HxVideoTranscodingOptions
