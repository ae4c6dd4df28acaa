#pragma once

namespace talvo {

/// From now on libheif has libav decode what a HEIC holds. That takes less time, and a few bytes
/// can't ask for gigabytes. May be called again, from any thread.
void useLibavForHeic();

}  // namespace talvo
