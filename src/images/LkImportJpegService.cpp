/*
 * Turns a photo's bytes into the answer table: first the facts of the file, then the renditions,
 * made from pixels that are decoded at a reduced scale. A correction is computed and applied
 * between the two, so the renditions show it.
 */
#include "images/LkImportJpegService.h"

#include "images/Renditions.h"
#include "platform/Files.h"
#include "util/LkData.h"

namespace talvo::LkImportJpegService {

namespace {

Ref<DataBlob> readPhoto(const std::string& path) {
  auto& files = Files::current();
  // The size is checked before reading, to keep huge files out of memory. If no attributes are
  // found, the read goes ahead and reports the problem itself.
  if (auto found = files.attributes(path); found && found->size > kLargestPhoto)
    throw Error("incompatibleFileSize");
  return LkData::make(files.read(path));
}

}  // namespace

Table analyzeImageData(const Table& request) {
  Table answer;
  Ref<DataBlob> original(request["originalData"].as<DataBlob>());
  if (!original) {
    original = readPhoto(std::string(request["filePath"].text()));
    answer.set("originalData", original);
    answer.set("sha256Hash", LkData::digest(*original, "SHA256"));
  }
  const Picture picture(original->view());
  const Size size = picture.size();
  answer.set("PixelWidth", size.width);
  answer.set("PixelHeight", size.height);
  answer.set("ContentType", picture.contentType());
  answer.set("fileSize", original->view().size());
  const Metadata::Facts& facts = picture.metadata();
  answer.set("{Exif}", Table{{"DateTimeOriginal", facts.dateTimeOriginal}});
  Table keywords;
  for (const std::string& keyword : facts.keywords) keywords.append(keyword);
  // An empty Value instead of an empty list leaves the field out.
  answer.set("{IPTC}", Table{{"Keywords", facts.keywords.empty() ? Value() : Value(keywords)},
                             {"Description", facts.description}});

  Bitmap pixels = picture.pixels(Renditions::scaleFor(size));
  if (request["wantAutoCorrect"].isTrue()) {
    const auto settings = DevelopSettings::automatic(pixels);
    // Empty XMP means that the photo needs no correction.
    if (std::string xmp = settings.toXmp(); !xmp.empty()) {
      answer.set("{Develop}", Table{{"xmpBase", xmp}});
      pixels = settings.applyTo(std::move(pixels));
    }
  }
  // `size` is that of the whole photo, which the small JPEGs record as their reference size.
  Renditions::of(pixels, size).addTo(answer);
  return answer;
}

}  // namespace talvo::LkImportJpegService
