#pragma once

// Smart pointers that free the objects of libav. Only for the .cpp files that use libav.

extern "C" {
#include <libavcodec/avcodec.h>
}

#include <memory>

namespace talvo::libav {

/// A deleter for functions of libav that take the address of the pointer.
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
