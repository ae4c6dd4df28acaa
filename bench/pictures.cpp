// Measures how long it takes to decode a phone's photo of 12 megapixels, to make its renditions and
// to decode its preview. Compares this with the codec library alone.

#include <benchmark/benchmark.h>
#include <jpeglib.h>

#include <cstdio>
#include <fstream>
#include <iterator>

#include "images/ImagesModules.h"
#include "images/LkJpegDecodeServiceEPInit.h"
#include "images/Renditions.h"
#include "platform/sim/World.h"
#include "runtime/workers/HxWorkerThread.h"
#include "util/LkData.h"

namespace talvo {
namespace {

// Times JPEG work done by libjpeg directly and by the Picture, Renditions and worker classes, so
// that the figures can be set side by side. photo() reads its file once and preview() is made from
// it once; the benchmarks share these two strings. The direct side runs through codecAlone, which
// decodes and, if asked, encodes the result again. previewForTheScreen sends its work to a worker
// and drives a simulated world until the answer is there.
const std::string& photo() {
  static const std::string file = [] {
    std::ifstream stream("/usr/share/forensics-samples/original-files/pic2/IMG_20200608_111614.jpg",
                         std::ios::binary);
    return std::string(std::istreambuf_iterator<char>(stream), {});
  }();
  return file;
}
// The first call makes all renditions of the whole photo to get this one; later calls cost
// nothing.
const std::string& preview() {
  static const std::string file = Renditions::of(Picture(photo())).preview;
  return file;
}

/// Decodes a JPEG with libjpeg alone, with each side reduced to 1/`part`.
std::unique_ptr<uint8_t[]> decodeAlone(const std::string& file, unsigned part, Size& size) {
  jpeg_decompress_struct call{};
  jpeg_error_mgr errors;
  // The standard handler ends the process on a fatal error, so the code below has no path for
  // failure.
  call.err = jpeg_std_error(&errors);
  jpeg_create_decompress(&call);
  // libjpeg reads straight from the string without a copy, so `file` has to stay unchanged until
  // decoding ends.
  jpeg_mem_src(&call, reinterpret_cast<const unsigned char*>(file.data()), file.size());
  jpeg_read_header(&call, true);
  // These settings belong between jpeg_read_header, which fills in the defaults, and
  // jpeg_start_decompress, which computes the output size from them. With a `part` of 4, a picture
  // of 4000 by 3000 comes out as 1000 by 750.
  call.scale_denom = part;
  call.out_color_space = JCS_EXT_RGBA;
  jpeg_start_decompress(&call);
  size = {static_cast<int>(call.output_width), static_cast<int>(call.output_height)};
  // The memory isn't zeroed first, as the loop writes each row. Starting with size_t{4} makes the
  // product 64 bits wide where size_t is.
  auto pixels =
      std::make_unique_for_overwrite<uint8_t[]>(size_t{4} * call.output_width * call.output_height);
  // jpeg_read_scanlines advances output_scanline, which therefore both ends the loop and gives the
  // place of the next row.
  while (call.output_scanline < call.output_height) {
    JSAMPROW row = pixels.get() + size_t{4} * call.output_width * call.output_scanline;
    jpeg_read_scanlines(&call, &row, 1);
  }
  jpeg_finish_decompress(&call);
  jpeg_destroy_decompress(&call);
  return pixels;
}

// Compresses RGBA rows into memory and throws the result away, since only the time matters.
void encodeAlone(uint8_t* pixels, Size size) {
  jpeg_compress_struct call{};
  jpeg_error_mgr errors;
  call.err = jpeg_std_error(&errors);
  jpeg_create_compress(&call);
  // Given null and 0, jpeg_mem_dest allocates a buffer and enlarges it as needed. It leaves the
  // buffer to the caller, hence the free() at the end.
  unsigned char* bytes = nullptr;
  unsigned long length = 0;
  jpeg_mem_dest(&call, &bytes, &length);
  call.image_width = static_cast<JDIMENSION>(size.width);
  call.image_height = static_cast<JDIMENSION>(size.height);
  call.input_components = 4;
  call.in_color_space = JCS_EXT_RGBA;
  // The defaults depend on in_color_space, so that is set first. The quality follows, because the
  // defaults would overwrite it.
  jpeg_set_defaults(&call);
  jpeg_set_quality(&call, 80, true);
  jpeg_start_compress(&call, true);
  while (call.next_scanline < call.image_height) {
    JSAMPROW row = pixels + size_t{4} * call.image_width * call.next_scanline;
    jpeg_write_scanlines(&call, &row, 1);
  }
  jpeg_finish_compress(&call);
  jpeg_destroy_compress(&call);
  free(bytes);
}

/// `part` is 1 for the whole picture, and 4 for one that is about as large as the preview.
void codecAlone(benchmark::State& state, const std::string& file, unsigned part, bool encodes) {
  Size size;
  for (auto _ : state) {
    auto pixels = decodeAlone(file, part, size);
    if (encodes) encodeAlone(pixels.get(), size);
  }
}
void wholePhotoByTheCodecAlone(benchmark::State& state) { codecAlone(state, photo(), 1, false); }
void renditionByTheCodecAlone(benchmark::State& state) { codecAlone(state, photo(), 4, true); }
void previewByTheCodecAlone(benchmark::State& state) { codecAlone(state, preview(), 1, false); }

void wholePhoto(benchmark::State& state) {
  for (auto _ : state) benchmark::DoNotOptimize(Picture(photo()).pixels());
}
void allRenditions(benchmark::State& state) {
  for (auto _ : state) benchmark::DoNotOptimize(Renditions::of(Picture(photo())));
}

void previewForTheScreen(benchmark::State& state) {
  sim::World world;
  sim::SimulatedProcess& device = world.startProcess("bench", /*debug=*/false);
  Universe::Entered entered(device.main());
  ImagesModules::addTo(device.process().modules());
  auto worker = make<HxWorkerThread>(LkJpegDecodeServiceEPInit::kWorker);
  // Wrapped once outside the loop, so that the passes time only the request and its answer.
  const auto data = LkData::make(preview());
  for (auto _ : state) {
    auto picture = worker->requestP(LkJpegDecodeServiceEPInit::decode(data, {}));
    picture->runUntilDone();
    world.runUntil([&] { return picture->isResolved(); });
  }
  worker->close();
}

BENCHMARK(wholePhotoByTheCodecAlone)->Unit(benchmark::kMillisecond);
BENCHMARK(wholePhoto)->Unit(benchmark::kMillisecond);
BENCHMARK(renditionByTheCodecAlone)->Unit(benchmark::kMillisecond);
BENCHMARK(allRenditions)->Unit(benchmark::kMillisecond);
BENCHMARK(previewByTheCodecAlone)->Unit(benchmark::kMillisecond);
BENCHMARK(previewForTheScreen)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace talvo

BENCHMARK_MAIN();
