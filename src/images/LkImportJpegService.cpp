#include "images/LkImportJpegService.h"

#include "core/Universe.h"
#include "images/Renditions.h"
#include "images/Video.h"
#include "platform/Files.h"
#include "util/LkData.h"
#include "util/LkDate.h"

namespace talvo::LkImportJpegService {

namespace {

void addRenditions(Table& answer, Renditions renditions) {
  answer.set("thumbData", LkData::make(std::move(renditions.thumbnail)));
  answer.set("thumbnail2xData", LkData::make(std::move(renditions.thumbnail2x)));
  answer.set("previewData", LkData::make(std::move(renditions.preview)));
}

Ref<DataBlob> readPhoto(const std::string& path) {
  auto& files = Universe::current().process().use<Files>();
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
  answer.set("{IPTC}", Table{{"Keywords", facts.keywords.empty() ? Value() : Value(keywords)},
                             {"Description", facts.description}});

  Bitmap pixels = picture.pixels(Renditions::scaleFor(size));
  if (request["wantAutoCorrect"].isTrue()) {
    const auto settings = DevelopSettings::automatic(pixels);
    if (std::string xmp = settings.toXmp(); !xmp.empty()) {
      answer.set("{Develop}", Table{{"xmpBase", xmp}});
      pixels = settings.applyTo(std::move(pixels));
    }
  }
  addRenditions(answer, Renditions::of(pixels, size));
  return answer;
}

namespace {

/// What the device's clock showed, as photos have it.
std::optional<std::string> dateTimeOriginalOf(const Video& video) {
  if (!video.recorded) return std::nullopt;
  std::string local = *video.recorded;
  if (local.ends_with('Z')) {
    const std::optional<double> time = LkDate::differenceInSeconds("2001-01-01T00:00:00Z", local);
    if (!time) return std::nullopt;
    local = LkDate::formatDateTimeAsLocal(*time);
  }
  if (local.size() < 19) return std::nullopt;
  local.resize(19);
  local[4] = local[7] = ':';
  local[10] = ' ';
  return local;
}

Video readVideo(const Table& request) {
  if (auto* data = request["originalData"].as<DataBlob>()) {
    const std::string_view bytes = data->view();
    return Video::read(bytes.size(), [bytes](uint64_t place, std::span<char> room) {
      return bytes.substr(std::min<uint64_t>(place, bytes.size())).copy(room.data(), room.size());
    });
  }
  const std::string path(request["filePath"].text());
  auto& files = Universe::current().process().use<Files>();
  const auto file = files.openToRead(path);
  const auto found = files.attributes(path);
  return Video::read(found ? found->size : 0, [&file](uint64_t place, std::span<char> room) {
    return file->read(place, room);
  });
}

}  // namespace

Table analyzeVideo(const Table& request) {
  const Video video = readVideo(request);
  Table answer{{"PixelWidth", video.size.width},
               {"PixelHeight", video.size.height},
               {"ContentType", video.contentType},
               {"fileSize", video.fileSize},
               {"{Exif}", Table{{"DateTimeOriginal", dateTimeOriginalOf(video)}}},
               {"duration", Table::list({video.duration, video.durationParts})},
               {"videoCodec", video.videoCodec},
               {"audioCodec", video.audioCodec}};
  if (video.audioCodec) {
    answer.set("audioSampleRate", video.audioSampleRate);
    answer.set("audioChannel", video.audioChannels);
  }
  addRenditions(answer, Renditions::of(video.poster, video.size));
  return answer;
}

}  // namespace talvo::LkImportJpegService
