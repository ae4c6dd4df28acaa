#include "images/Jpeg.h"

#include <algorithm>
#include <csetjmp>
#include <cstdio>
#include <cstdlib>
#include <cstring>

// The headers of libjpeg need <cstdio>.
#include <jerror.h>
#include <jpeglib.h>

#include "core/Error.h"

namespace talvo {

namespace {

/// The beginning of the JPEG comment in which a rendition stores the full size of its photo.
constexpr std::string_view kReference = "Reference size: ";
constexpr int kProfileMarker = JPEG_APP0 + 2;
constexpr unsigned kLongestMarker = 0xffff;
/// A progressive JPEG has about ten passes. Thousands of them would only keep the device busy.
constexpr int kMostPasses = 30;

/// Processes one file with libjpeg, which reports errors with longjmp.
template <class Work>
class Session : public Work {
 public:
  Session() : Work{} {
    this->err = jpeg_std_error(&errors_);
    errors_.error_exit = [](j_common_ptr work) {
      char message[JMSG_LENGTH_MAX];
      (*work->err->format_message)(work, message);
      fail(work, message);
    };
    errors_.emit_message = [](j_common_ptr work, int) {
      if (work->err->msg_code == JWRN_JPEG_EOF) of(work).isCutOff_ = true;
    };
  }
  Session(const Session&) = delete;
  ~Session() { jpeg_destroy(reinterpret_cast<j_common_ptr>(static_cast<Work*>(this))); }

  /// Runs `steps`, which call libjpeg, and raises an Error if libjpeg fails. They must not create
  /// objects with destructors, since longjmp skips these.
  template <class F>
  void run(F steps) {
    if (setjmp(out_)) throw Error("JPEG: " + std::string(message_));
    steps();
  }
  [[noreturn]] static void fail(j_common_ptr work, const char* message) {
    std::snprintf(of(work).message_, sizeof message_, "%s", message);
    std::longjmp(of(work).out_, 1);
  }
  /// Whether the file ended before the picture was complete.
  bool isCutOff() const noexcept { return isCutOff_; }

 private:
  static Session& of(j_common_ptr work) {
    return static_cast<Session&>(*reinterpret_cast<Work*>(work));
  }
  jpeg_error_mgr errors_;
  std::jmp_buf out_;
  char message_[JMSG_LENGTH_MAX];
  bool isCutOff_ = false;
};

class Reader : public Session<jpeg_decompress_struct> {
 public:
  explicit Reader(std::string_view bytes, int marker = 0) {
    run([&] {
      jpeg_create_decompress(this);
      // This limits progressive JPEGs, which have to be in memory as a whole.
      mem->max_memory_to_use = static_cast<long>(mostMemoryFor(bytes));
      jpeg_mem_src(this, reinterpret_cast<const unsigned char*>(bytes.data()), bytes.size());
      if (marker) jpeg_save_markers(this, marker, kLongestMarker);
      jpeg_read_header(this, true);
    });
    checkSize(size(), bytes);
    progressMonitor_.progress_monitor = [](j_common_ptr work) {
      if (reinterpret_cast<j_decompress_ptr>(work)->input_scan_number > kMostPasses)
        fail(work, "The picture has too many passes");
    };
    progress = &progressMonitor_;
  }
  Size size() const noexcept {
    return {static_cast<int>(image_width), static_cast<int>(image_height)};
  }

 private:
  jpeg_progress_mgr progressMonitor_{};
};

PictureFacts readFacts(std::string_view bytes) {
  Reader reader(bytes, kProfileMarker);
  PictureFacts facts{.size = reader.size()};
  JOCTET* profile = nullptr;
  unsigned size = 0;
  reader.run([&] { jpeg_read_icc_profile(&reader, &profile, &size); });
  std::unique_ptr<JOCTET, void (*)(void*)> owned(profile, std::free);
  if (profile) facts.profile.assign(reinterpret_cast<const char*>(profile), size);
  return facts;
}

/// Converts CMYK pixels to RGB. JPEG files store CMYK values inverted.
void convertCmykToRgb(uint8_t* pixel, const uint8_t* end) {
  for (; pixel < end; pixel += 4) {
    for (int i = 0; i < 3; i++) pixel[i] = static_cast<uint8_t>(pixel[i] * pixel[3] / 255);
    pixel[3] = 255;
  }
}

Bitmap decode(std::string_view bytes, double scale) {
  Reader reader(bytes);
  const bool isCmyk = reader.num_components == 4;
  reader.out_color_space = isCmyk ? JCS_CMYK : JCS_EXT_RGBA;
  for (unsigned part : {2, 4, 8})
    if (part * scale <= 1) reader.scale_denom = part;
  reader.run([&] { jpeg_start_decompress(&reader); });

  const auto height = static_cast<int>(reader.output_height);
  const Size size{static_cast<int>(reader.output_width), height};
  checkMemory(size, bytes);
  Bitmap pixels(size);
  // Of a truncated file, reads the rows that are there. A progressive JPEG has all of its rows, in
  // lower quality.
  const bool hasMultipleScans = jpeg_has_multiple_scans(&reader);
  int done = 0;
  reader.run([&] {
    while (done < height && (hasMultipleScans || !reader.isCutOff())) {
      JSAMPROW rows[] = {pixels.row(done)};
      done += static_cast<int>(jpeg_read_scanlines(&reader, rows, 1));
    }
  });
  if (reader.isCutOff() && reader.input_iMCU_row == 0 && reader.input_scan_number <= 1)
    throw Error("JPEG: The file ends before the picture");
  uint8_t* rest = pixels.row(done);
  if (isCmyk) convertCmykToRgb(pixels.row(0), rest);
  std::fill(rest, pixels.row(height), uint8_t{255});
  return pixels;
}

/// `rows` has four bytes a pixel.
std::string write(const uint8_t* rows, Size size, int quality, Size reference) {
  std::string comment;
  if (reference != Size{})
    comment = std::string(kReference) + std::to_string(reference.width) + " x " +
              std::to_string(reference.height);
  // libjpeg allocates a larger buffer if it needs one.
  unsigned char first[16 << 10];
  unsigned char* buffer = first;
  unsigned long length = sizeof first;
  Session<jpeg_compress_struct> writer;
  writer.run([&] {
    jpeg_create_compress(&writer);
    jpeg_mem_dest(&writer, &buffer, &length);
    writer.image_width = static_cast<JDIMENSION>(size.width);
    writer.image_height = static_cast<JDIMENSION>(size.height);
    writer.input_components = 4;
    writer.in_color_space = JCS_EXT_RGBA;
    jpeg_set_defaults(&writer);
    jpeg_set_quality(&writer, quality, true);
    jpeg_start_compress(&writer, true);
    if (!comment.empty())
      jpeg_write_marker(&writer, JPEG_COM, reinterpret_cast<const JOCTET*>(comment.data()),
                        static_cast<unsigned>(comment.size()));
    while (writer.next_scanline < writer.image_height) {
      // libjpeg doesn't change the row.
      JSAMPROW row = const_cast<uint8_t*>(rows) + ptrdiff_t{4} * size.width * writer.next_scanline;
      jpeg_write_scanlines(&writer, &row, 1);
    }
    jpeg_finish_compress(&writer);
  });
  const std::unique_ptr<unsigned char, void (*)(void*)> owned(buffer == first ? nullptr : buffer,
                                                              std::free);
  return {reinterpret_cast<const char*>(buffer), length};
}

constexpr std::string_view kExtensions[] = {"jpg", "jpeg", "jpe", "jif", "jfif", "jfi"};

}  // namespace

constinit const Codec kJpegCodec{
    "image/jpeg", kExtensions,
    [](std::string_view bytes) { return bytes.starts_with("\xff\xd8\xff"); }, readFacts, decode};

Jpeg::Header Jpeg::readHeader(std::string_view bytes) {
  Reader reader(bytes, JPEG_COM);
  Header header{reader.size(), reader.num_components, {}};
  for (auto* marker = reader.marker_list; marker; marker = marker->next) {
    std::string text(reinterpret_cast<const char*>(marker->data), marker->data_length);
    Size size;
    if (text.starts_with(kReference) &&
        std::sscanf(text.c_str() + kReference.size(), "%9d x %9d", &size.width, &size.height) == 2)
      header.reference = size;
  }
  return header;
}

bool Jpeg::isWhole(std::string_view bytes) {
  constexpr std::string_view kEnd = "\xff\xd9";
  try {
    const Reader reader(bytes);
    // An embedded thumbnail in the header has an end of its own.
    return bytes.substr(bytes.size() - reader.src->bytes_in_buffer).rfind(kEnd) != bytes.npos;
  } catch (const Error&) {
    return false;
  }
}

std::string Jpeg::encode(const Bitmap& pixels, int quality, Size reference) {
  return write(pixels.row(0), pixels.size(), quality, reference);
}

std::string Jpeg::encode(const LkImage& image, int quality) {
  if (image.hasBeenOrWillBeClosed()) throw Error("The picture has been closed");
  return write(reinterpret_cast<const uint8_t*>(image.pixels().view().data()),
               {static_cast<int>(image.width), static_cast<int>(image.height)}, quality, {});
}

}  // namespace talvo
