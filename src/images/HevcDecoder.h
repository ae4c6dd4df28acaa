#pragma once

namespace talvo {

/// Makes libheif decode HEIC images with libav, in the whole process. libav is faster, and a file
/// of a few bytes can't make it allocate gigabytes. May be called repeatedly and from any thread.
void useLibavForHeic();

}  // namespace talvo
