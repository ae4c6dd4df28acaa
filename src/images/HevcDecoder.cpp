/*
 * Plugs libav into libheif as a decoder for HEVC pictures. For each decoder, libheif gets a
 * `Stream` from `new_decoder`, fills it through `pushData`, has `decodeImage` turn it into a
 * picture, and gives it back to `free_decoder`. Decoding takes the whole stream as one packet,
 * then copies the planes of the frame into an image of libheif. Failures are returned as
 * `heif_error` values.
 */
#include "images/HevcDecoder.h"

#include <libheif/heif.h>
#include <libheif/heif_plugin.h>

extern "C" {
#include <libavcodec/avcodec.h>
#include <libavutil/pixdesc.h>
}

#include <algorithm>
#include <cstring>
#include <mutex>
#include <string>

#include "images/LibavOwned.h"

namespace talvo {

namespace {

constexpr heif_error kDone{heif_error_Ok, heif_suberror_Unspecified, "Success"};
constexpr heif_error kFailed{heif_error_Decoder_plugin_error, heif_suberror_Unspecified,
                             "The picture is damaged"};

/// The HEVC units that libheif has passed so far, each after a start code.
using Stream = std::string;

/// Called by libheif with HEVC units, each after its length in four bytes.
heif_error pushData(void* decoder, const void* data, size_t size) {
  std::string_view bytes(static_cast<const char*>(data), size);
  while (bytes.size() >= 4) {
    size_t length = 0;
    // The length has its highest byte first: 0, 0, 1, 2 means 258.
    for (size_t i = 0; i < 4; i++) length = length << 8 | static_cast<uint8_t>(bytes[i]);
    bytes.remove_prefix(4);
    // Without this check, `append` would silently take a shorter unit, and `remove_prefix` would
    // go past the end.
    if (length > bytes.size()) return kFailed;
    // The size 4 is necessary because the start code begins with zero bytes, where a C string
    // would end.
    static_cast<Stream*>(decoder)->append("\0\0\0\1", 4).append(bytes, 0, length);
    bytes.remove_prefix(length);
  }
  return kDone;
}

// Returns the first picture of the stream, or null if libav can't decode one.
libav::Frame decode(const Stream& stream) {
  av_log_set_level(AV_LOG_QUIET);
  const AVCodec* codec = avcodec_find_decoder(AV_CODEC_ID_HEVC);
  const libav::Decoder decoder(avcodec_alloc_context3(codec));
  decoder->thread_count = 1;
  // Must be set before the decoder reads the picture's size. Streams of up to 500,000 bytes may
  // have 50 million pixels, longer ones 100 pixels a byte: 1,000,000 bytes allow 100 million.
  decoder->max_pixels = std::max<int64_t>(50'000'000, 100 * static_cast<int64_t>(stream.size()));
  const libav::Packet packet(av_packet_alloc());
  libav::Frame frame(av_frame_alloc());
  if (!codec || avcodec_open2(decoder.get(), codec, nullptr) < 0 ||
      av_new_packet(packet.get(), static_cast<int>(stream.size())) < 0)
    return nullptr;
  // Copied because libav reads a little past the end of the data; `av_new_packet` adds the padding
  // for that.
  std::memcpy(packet->data, stream.data(), stream.size());
  // The results aren't checked here: if sending fails, no frame arrives below.
  avcodec_send_packet(decoder.get(), packet.get());
  // A null packet ends the stream, so the decoder hands out a picture that it would otherwise hold
  // back while waiting for more.
  avcodec_send_packet(decoder.get(), nullptr);
  return avcodec_receive_frame(decoder.get(), frame.get()) == 0 ? std::move(frame) : nullptr;
}

// The casts work because libav numbers primaries, transfer curves and matrices with the same
// standard codes that libheif uses.
void describeColours(heif_image* image, const AVFrame& frame) {
  heif_color_profile_nclx* colours = heif_nclx_color_profile_alloc();
  heif_nclx_color_profile_set_color_primaries(colours,
                                              static_cast<uint16_t>(frame.color_primaries));
  heif_nclx_color_profile_set_transfer_characteristics(colours,
                                                       static_cast<uint16_t>(frame.color_trc));
  heif_nclx_color_profile_set_matrix_coefficients(colours, static_cast<uint16_t>(frame.colorspace));
  colours->full_range_flag = frame.color_range == AVCOL_RANGE_JPEG;
  heif_image_set_nclx_color_profile(image, colours);
  // The image keeps a copy of its own, so this one has to be freed.
  heif_nclx_color_profile_free(colours);
}

heif_error decodeImage(void* decoder, heif_image** result) {
  const libav::Frame frame = decode(*static_cast<Stream*>(decoder));
  if (!frame) return kFailed;
  const AVPixFmtDescriptor& format =
      *av_pix_fmt_desc_get(static_cast<AVPixelFormat>(frame->format));
  // The planes are passed on as Y, Cb and Cr below, which would give wrong colours for RGB.
  if (format.flags & AV_PIX_FMT_FLAG_RGB) return kFailed;
  const int planes = format.nb_components;
  // The height is tested first: 4:2:0 halves both sides of the colour planes, so testing the width
  // first would take it for 4:2:2.
  const heif_chroma chroma = planes == 1                 ? heif_chroma_monochrome
                             : format.log2_chroma_h == 1 ? heif_chroma_420
                             : format.log2_chroma_w == 1 ? heif_chroma_422
                                                         : heif_chroma_444;
  heif_image_create(frame->width, frame->height,
                    planes == 1 ? heif_colorspace_monochrome : heif_colorspace_YCbCr, chroma,
                    result);
  describeColours(*result, *frame);
  const int depth = format.comp[0].depth;
  const heif_channel channels[] = {heif_channel_Y, heif_channel_Cb, heif_channel_Cr};
  for (int i = 0; i < planes; i++) {
    // Colour planes are rounded up, so that the last column of an odd width has colour, too: 5
    // pixels need 3 samples.
    const int width = i == 0 ? frame->width : AV_CEIL_RSHIFT(frame->width, format.log2_chroma_w);
    const int height = i == 0 ? frame->height : AV_CEIL_RSHIFT(frame->height, format.log2_chroma_h);
    heif_image_add_plane(*result, channels[i], width, height, depth);
    int stride = 0;
    uint8_t* plane = heif_image_get_plane(*result, channels[i], &stride);
    // Copied row by row, as the two libraries may pad their rows differently. Samples of more than
    // 8 bits take two bytes.
    for (int y = 0; y < height; y++)
      std::memcpy(plane + ptrdiff_t{stride} * y, frame->data[i] + ptrdiff_t{frame->linesize[i]} * y,
                  static_cast<size_t>(width) * (depth > 8 ? 2 : 1));
  }
  return kDone;
}

constexpr heif_decoder_plugin kPlugin{
    .plugin_api_version = 3,
    .get_plugin_name = [] { return "libav"; },
    .init_plugin = nullptr,
    .deinit_plugin = nullptr,
    .does_support_format =
        [](heif_compression_format format) {
          // libheif chooses the plugin that returns the highest number for a format; 0 means that
          // it can't decode it.
          constexpr int kBeforeOthers = 1000;
          return format == heif_compression_HEVC ? kBeforeOthers : 0;
        },
    .new_decoder =
        [](void** decoder) {
          *decoder = new Stream;
          return kDone;
        },
    .free_decoder = [](void* decoder) { delete static_cast<Stream*>(decoder); },
    .push_data = pushData,
    .decode_image = decodeImage,
    .set_strict_decoding = [](void*, int) {},
    .id_name = "libav"};

}  // namespace

void useLibavForHeic() {
  static std::once_flag isRegistered;
  // libheif keeps the pointer, which stays valid because `kPlugin` lives as long as the process.
  std::call_once(isRegistered, [] { heif_register_decoder_plugin(&kPlugin); });
}

}  // namespace talvo
