#pragma once

// What the service makes of a video, so that it can be played before its original has arrived.

#include <string>
#include <utility>

namespace talvo::HxVideoTranscodingOptions {

/// A request header. Short videos take less than 600 seconds; longer ones are also streamed.
inline std::pair<std::string, std::string> zuTranscodingHeaders(bool isShort) {
  return {"X-Generate-Renditions", isShort ? "mpeg4" : "mpeg4,hls"};
}

}  // namespace talvo::HxVideoTranscodingOptions
