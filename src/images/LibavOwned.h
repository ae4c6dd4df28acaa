#pragma once

// What libav makes, freed in time. For the files that wrap the library.

extern "C" {
#include <libavcodec/avcodec.h>
}

#include <memory>

namespace talvo::libav {

/// Frees through a pointer to the pointer, as the library likes it.
template <auto free>
struct Frees {
  template <class T>
  void operator()(T* object) const {
    free(&object);
  }
};
template <class T, auto free>
using Owned = std::unique_ptr<T, Frees<free>>;

using Decoder = Owned<AVCodecContext, avcodec_free_context>;
using Frame = Owned<AVFrame, av_frame_free>;
using Packet = Owned<AVPacket, av_packet_free>;

}  // namespace talvo::libav
