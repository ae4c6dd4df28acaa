/*
 * Reads the metadata of a video with libav and makes a poster from its first frame. `Video::read`
 * wraps the caller's callback in a Source, `open` lets libav detect the format through it, and
 * `readFrom` collects the fields. It then decodes one frame, scales it to the size that the
 * renditions need and turns it upright. The Source must outlive the format context, which reads
 * through it.
 */
#include "images/Video.h"

extern "C" {
#include <libavcodec/avcodec.h>
#include <libavformat/avformat.h>
#include <libavutil/display.h>
#include <libswscale/swscale.h>
}

#include <algorithm>
#include <cmath>
#include <cstring>
#include <exception>

#include "core/Error.h"
#include "images/ColorProfile.h"
#include "images/LibavOwned.h"
#include "images/Renditions.h"

namespace talvo {

namespace {

// libav reports errors as negative numbers. Other results pass through, so a stream index can be
// checked and used at once.
int check(int result, const char* what) {
  if (result < 0) throw Error("The video can't be read: " + std::string(what));
  return result;
}

/// Lets libav read the file through `read`. Keeps an exception of `read`, which can't pass through
/// libav.
class Source {
 public:
  Source(uint64_t size, const Video::ReadAt& read) : size_(size), read_(read) {
    constexpr int kBufferSize = 1 << 16;
    // libav may free or replace this buffer, so it must come from av_malloc. The callbacks get
    // `this`, so the object must stay at its address.
    io_.reset(avio_alloc_context(static_cast<unsigned char*>(av_malloc(kBufferSize)), kBufferSize,
                                 0, this, &Source::read, nullptr, &Source::seek));
  }
  // avio_context_free doesn't free the buffer. The pointer is taken from the context because libav
  // may have replaced the first one.
  ~Source() { av_freep(&io_->buffer); }
  AVIOContext* io() const noexcept { return io_.get(); }
  void raiseFailure() const {
    if (failure_) std::rethrow_exception(failure_);
  }

 private:
  static int read(void* opaque, uint8_t* buffer, int size) {
    auto& source = *static_cast<Source*>(opaque);
    try {
      const size_t count = source.read_(
          source.position_, {reinterpret_cast<char*>(buffer), static_cast<size_t>(size)});
      source.position_ += count;
      // libav expects AVERROR_EOF at the end, not 0.
      return count > 0 ? static_cast<int>(count) : AVERROR_EOF;
    } catch (...) {
      source.failure_ = std::current_exception();
      return AVERROR(EIO);
    }
  }
  static int64_t seek(void* opaque, int64_t position, int from) {
    auto& source = *static_cast<Source*>(opaque);
    // libav asks for the length this way; the position stays.
    if (from == AVSEEK_SIZE) return static_cast<int64_t>(source.size_);
    if (from == SEEK_CUR) position += static_cast<int64_t>(source.position_);
    if (from == SEEK_END) position += static_cast<int64_t>(source.size_);
    // A position behind the end is allowed, as the next read then finds the end. With 100 bytes,
    // SEEK_END and -8 lead to 92.
    if (position < 0) return AVERROR(EINVAL);
    source.position_ = static_cast<uint64_t>(position);
    return position;
  }

  const uint64_t size_;
  // Only a reference: the callback must live longer than this object.
  const Video::ReadAt& read_;
  uint64_t position_ = 0;
  std::exception_ptr failure_;
  libav::Owned<AVIOContext, avio_context_free> io_;
};

using Format = libav::Owned<AVFormatContext, avformat_close_input>;

Format open(const Source& source) {
  AVFormatContext* format = avformat_alloc_context();
  format->pb = source.io();
  // Other formats are refused: a playlist would make libav read other files, or download them.
  format->format_whitelist = av_strdup("mov,matroska,mpeg,mpegts");
  // Matches no protocol, so libav can't open other files or addresses by itself. The strings are
  // copied because the context frees them.
  format->protocol_whitelist = av_strdup("none");
  check(avformat_open_input(&format, nullptr, nullptr, nullptr), "its format isn't known");
  // Takes ownership only now, since avformat_open_input frees the context itself when it fails.
  Format opened(format);
  check(avformat_find_stream_info(format, nullptr), "it is damaged");
  return opened;
}

std::optional<std::string> textOf(const AVDictionary* dictionary, const char* name) {
  const AVDictionaryEntry* entry = av_dict_get(dictionary, name, nullptr, 0);
  return entry ? std::optional<std::string>(entry->value) : std::nullopt;
}

std::string_view contentTypeOf(const AVFormatContext& format) {
  // The name can be a list such as "mov,mp4,m4a", so only its beginning is compared.
  const std::string_view name = format.iformat->name;
  // Files without a brand are from the time before MP4.
  if (name.starts_with("mov"))
    return textOf(format.metadata, "major_brand").value_or("qt  ") == "qt  " ? "video/quicktime"
                                                                             : "video/mp4";
  if (name.starts_with("matroska")) return "video/x-matroska";
  return "video/mpeg";
}

/// Returns how the camera was held; see Bitmap::turned.
int orientationOf(const AVStream& stream) {
  const uint8_t* matrix = av_stream_get_side_data(&stream, AV_PKT_DATA_DISPLAYMATRIX, nullptr);
  if (!matrix) return 1;
  const double angle = av_display_rotation_get(reinterpret_cast<const int32_t*>(matrix));
  if (std::isnan(angle)) return 1;
  constexpr int kByQuarters[] = {1, 8, 3, 6};
  // The angle is counterclockwise and may be negative, as may its remainder, so 4 is added: -90
  // gives -1, then 3, and so orientation 6.
  return kByQuarters[(std::lround(angle / 90) % 4 + 4) % 4];
}

libav::Frame firstFrame(AVFormatContext& format, const AVStream& stream, const AVCodec& codec) {
  constexpr int kMostPackets = 1000;
  const libav::Decoder decoder(avcodec_alloc_context3(&codec));
  check(avcodec_parameters_to_context(decoder.get(), stream.codecpar), "it is damaged");
  // Limits the memory that a file with huge frames can demand.
  decoder->max_pixels = 64'000'000;
  check(avcodec_open2(decoder.get(), &codec, nullptr), "its codec isn't known");
  const libav::Packet packet(av_packet_alloc());
  libav::Frame frame(av_frame_alloc());
  for (int i = 0; i < kMostPackets; i++) {
    const bool isAtEnd = av_read_frame(&format, packet.get()) < 0;
    // A decoder may need several packets before it gives a frame. At the end, the null packet
    // makes it release the frames that it still holds back.
    if (isAtEnd || packet->stream_index == stream.index)
      avcodec_send_packet(decoder.get(), isAtEnd ? nullptr : packet.get());
    av_packet_unref(packet.get());
    if (avcodec_receive_frame(decoder.get(), frame.get()) == 0) return frame;
    if (isAtEnd) break;
  }
  throw Error("The video can't be read: it has no pictures");
}

Bitmap pixelsOf(const AVFrame& frame, Size size) {
  const std::unique_ptr<SwsContext, void (*)(SwsContext*)> scaler(
      sws_getContext(frame.width, frame.height, static_cast<AVPixelFormat>(frame.format),
                     size.width, size.height, AV_PIX_FMT_RGBA, SWS_AREA, nullptr, nullptr, nullptr),
      sws_freeContext);
  if (!scaler) throw Error("The video can't be read: its colours aren't known");
  // A frame that doesn't name its colour space gets the usual one for its height: 1080 rows mean
  // BT.709, 480 rows BT.601.
  const int usual = frame.height >= 720 ? SWS_CS_ITU709 : SWS_CS_ITU601;
  // Frames and the scaler have the same numbers for colour spaces.
  const int colors = frame.colorspace == AVCOL_SPC_UNSPECIFIED ? usual : frame.colorspace;
  // The result uses the full range 0 to 255. The last three values leave brightness, contrast and
  // saturation unchanged.
  sws_setColorspaceDetails(scaler.get(), sws_getCoefficients(colors),
                           frame.color_range == AVCOL_RANGE_JPEG,
                           sws_getCoefficients(SWS_CS_DEFAULT), 1, 0, 1 << 16, 1 << 16);
  // libav may write some bytes behind each row. Its own frames have room for them.
  const libav::Frame scaled(av_frame_alloc());
  scaled->width = size.width;
  scaled->height = size.height;
  scaled->format = AV_PIX_FMT_RGBA;
  check(av_frame_get_buffer(scaled.get(), 0), "it is too large");
  sws_scale(scaler.get(), frame.data, frame.linesize, 0, frame.height, scaled->data,
            scaled->linesize);
  Bitmap pixels(size);
  // Copies row by row, since the rows of the frame may be padded.
  for (int y = 0; y < size.height; y++)
    std::memcpy(pixels.row(y), scaled->data[0] + ptrdiff_t{scaled->linesize[0]} * y,
                static_cast<size_t>(pixels.rowBytes()));
  using ColorProfile::Brightness;
  // Frames with one of these two HDR curves would look wrong as sRGB; others stay as they are.
  if (frame.color_trc == AVCOL_TRC_ARIB_STD_B67)
    ColorProfile::convertToSrgb(pixels, ColorProfile::ofHdrVideos(Brightness::hlg));
  if (frame.color_trc == AVCOL_TRC_SMPTE2084)
    ColorProfile::convertToSrgb(pixels, ColorProfile::ofHdrVideos(Brightness::pq));
  return pixels;
}

Video readFrom(const Source& source) {
  const Format format = open(source);
  const AVCodec* codec = nullptr;
  // Also picks a decoder, so `codec` isn't null after the check.
  const int index = check(av_find_best_stream(format.get(), AVMEDIA_TYPE_VIDEO, -1, -1, &codec, 0),
                          "it has no pictures");
  const AVStream& stream = *format->streams[index];
  Video video;
  video.contentType = contentTypeOf(*format);
  // The duration of the whole file, as players show it. The sound may be longer than the pictures.
  if (format->duration > 0) {
    // An unknown duration is negative in libav and leaves 0 / 1.
    video.duration = format->duration;
    video.durationParts = AV_TIME_BASE;
  }
  video.videoCodec = avcodec_get_name(stream.codecpar->codec_id);
  const int audio = av_find_best_stream(format.get(), AVMEDIA_TYPE_AUDIO, -1, index, nullptr, 0);
  if (audio >= 0) {
    const AVCodecParameters& sound = *format->streams[audio]->codecpar;
    video.audioCodec = avcodec_get_name(sound.codec_id);
    video.audioSampleRate = sound.sample_rate;
    video.audioChannels = sound.ch_layout.nb_channels;
  }
  // Some phones store the local time in a field of their own.
  video.recorded = textOf(format->metadata, "com.apple.quicktime.creationdate");
  if (!video.recorded) video.recorded = textOf(format->metadata, "creation_time");

  const libav::Frame frame = firstFrame(*format, stream, *codec);
  // The width of a pixel, divided by its height. Some files contain nonsense here, which could make
  // the app allocate gigabytes.
  const double shape =
      av_q2d(av_guess_sample_aspect_ratio(format.get(), format->streams[index], frame.get()));
  // An unknown ratio is 0 and so counts as 1. With 16:15, a frame of 720 x 576 becomes 768 x 576.
  const double stretch = shape > 0.1 && shape < 10 ? shape : 1;
  const Size size{std::max(1, static_cast<int>(std::lround(frame->width * stretch))),
                  frame->height};
  const int orientation = orientationOf(stream);
  // The scale depends on which side is the height, so it needs the upright size, but it is applied
  // before the turn: 1920 x 1080 with orientation 6 counts as 1080 x 1920, is scaled by 0.533 to
  // 1024 x 576 and then turned.
  video.size = size.turned(orientation);
  video.poster =
      pixelsOf(*frame, size.scaledBy(Renditions::scaleFor(video.size))).turned(orientation);
  return video;
}

}  // namespace

Video Video::read(uint64_t size, const ReadAt& read) {
  // Applies to the whole process.
  av_log_set_level(AV_LOG_QUIET);
  const Source source(size, read);
  try {
    Video video = readFrom(source);
    video.fileSize = size;
    return video;
  } catch (const Error&) {
    source.raiseFailure();  // the error of `read`, which libav doesn't pass on
    throw;
  }
}

}  // namespace talvo
