// Measures what an import adds to the work of reading photos, making their renditions and storing
// the files, with twelve photos of 12 megapixels. Also measures whether imports get slower as the
// catalog grows.

#include <fstream>
#include <iterator>

#include "App.h"
#include "accounts/ZuAccountService.h"
#include "core/Format.h"
#include "images/Jpeg.h"
#include "images/Renditions.h"
#include "import/ImportMessages.h"
#include "util/HxDigest.h"
#include "util/LkFileUtils.h"
#include "util/LkIdGenerator.h"

namespace talvo {
namespace {

// The benchmark needs this file on the machine. contentsOf() returns an empty string for a file
// that it cannot open.
constexpr const char* kPhoto =
    "/usr/share/forensics-samples/original-files/pic2/IMG_20200124_231153.jpg";

std::string contentsOf(const std::string& path) {
  std::ifstream file(path, std::ios::binary);
  return {std::istreambuf_iterator<char>(file), {}};
}

/// Fills a folder with photos, each marked with its number in black and white squares. All photos
/// have to look different: identical renditions would be written only once.
void fill(const std::string& folder, Bitmap& photo, int firstNumber, int count) {
  std::filesystem::create_directories(folder);
  // Eight squares fit side by side in both sizes used here: a width of 4,000 gives squares of 62
  // pixels, and a width of 64 gives the minimum of 8, which fills the width exactly.
  const int side = std::max(photo.size().width / 64, 8);
  for (int i = 0; i < count; i++) {
    for (int bit = 0; bit < 16; bit++) {
      // Bit by bit, the photo's number chooses white for 1 and black for 0: number 5 has white
      // squares at bits 0 and 2. Sixteen bits tell 65,536 photos apart.
      const uint8_t shade = (firstNumber + i) >> bit & 1 ? 255 : 0;
      for (int y = 0; y < side; y++) {
        // Bits 0 to 7 form the upper row of squares and 8 to 15 the lower one. Bit 10 starts
        // `side` rows down and two squares to the right. A pixel has four bytes, of which the
        // fourth is left as it is.
        uint8_t* pixel = photo.row(bit / 8 * side + y) + 4 * side * (bit % 8);
        for (int x = 0; x < side; x++, pixel += 4) std::fill_n(pixel, 3, shade);
      }
    }
    // The bitmap is changed in place. That is fine for the next photo, because it paints all
    // sixteen squares again. File names start at 00000 in each folder, so each call needs a folder
    // of its own.
    std::ofstream(formatText("%s/%05d.jpg", folder, i), std::ios::binary)
        << Jpeg::encode(photo, Jpeg::kExportQuality);
  }
}

// The worker does the import while this thread runs its loop, so the result is the time that
// passes until the answer arrives. A failure is printed, and its time is still returned.
double importAll(App& app, HxWorkerThread& worker, const std::string& catalogId,
                 const std::string& userId, const std::string& folder) {
  return app.runUntilDone(
      worker.requestP(ImportMessages::importFolder(catalogId, userId, folder, {})));
}

// Does the steps of an import one after another on this thread, with no catalog. Only their cost
// matters, so the digest and the saved paths are dropped. Creating the target folder is not timed.
double importAlone(App& app, const std::string& from, const std::string& to) {
  std::filesystem::create_directories(to);
  const double start = app.clock.monotonic();
  for (const auto& entry : std::filesystem::directory_iterator(from)) {
    const std::string bytes = contentsOf(entry.path());
    (void)HxDigest::digest(bytes, "SHA256");
    (void)LkFileUtils::saveToUniquelyNamedFile(bytes, to + "/photo.jpg");
    const Renditions renditions = Renditions::of(Picture(bytes));
    for (const std::string* rendition :
         {&renditions.thumbnail, &renditions.thumbnail2x, &renditions.preview})
      (void)LkFileUtils::saveToUniquelyNamedFile(*rendition, to + "/rendition.jpg");
  }
  return app.clock.monotonic() - start;
}

void run(const std::string& folder) {
  App app(folder);
  const std::string ada = LkIdGenerator::uuidInLowercaseHex();
  const std::string catalogId = LkIdGenerator::uuidInLowercaseHex();
  ZuAccountService::setCurrentUser(ada);
  auto worker = make<HxWorkerThread>(ImportMessages::kWorker);

  constexpr int kLarge = 12;
  // Decoded once. All cards are made from this bitmap, with other squares.
  Bitmap photo = Picture(contentsOf(kPhoto)).pixels();
  std::vector<double> ours, alone;
  for (int round = 0; round < 5; round++) {
    const std::string card = folder + "/card" + std::to_string(round);
    // Numbers go on from round to round, 0 to 11, then 12 to 23, so no photo is imported into the
    // catalog twice. Both ways then read the same card.
    fill(card, photo, round * kLarge, kLarge);
    ours.push_back(importAll(app, *worker, catalogId, ada, card));
    alone.push_back(importAlone(app, card, folder + "/alone" + std::to_string(round)));
  }
  const double with = median(ours) / kLarge, without = median(alone) / kLarge;
  std::printf("a photo of 12 megapixels: %.0f ms; without a catalog %.0f ms; ratio %.2f\n",
              with * 1e3, without * 1e3, with / without);

  constexpr int kSmall = 1000, kThousands = 10;
  // A small photo keeps the cost of pixels low, so that a growing cost of the catalog would show.
  Bitmap small = photo.cropped(0, 0, {64, 48});
  std::vector<double> thousands;
  // All ten folders go into the same catalog, which already has the 60 large photos. A ratio near
  // 1 between the last and the first means that its size does not slow imports down.
  for (int i = 0; i < kThousands; i++) {
    const std::string card = folder + "/small" + std::to_string(i);
    fill(card, small, i * kSmall, kSmall);
    thousands.push_back(importAll(app, *worker, catalogId, ada, card));
  }
  std::printf("1,000 small photos: the first %.1f s, the tenth %.1f s; ratio %.2f\n",
              thousands.front(), thousands.back(), thousands.back() / thousands.front());
  worker->close();
}

}  // namespace
}  // namespace talvo

int main() { talvo::run(talvo::OwnFolder().path); }
