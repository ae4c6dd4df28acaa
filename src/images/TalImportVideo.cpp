/*
 * Turns a request with a video's bytes or path into a table of metadata and renditions. The video
 * is read through a callback, so a file needn't be in memory as a whole. Its poster then provides
 * the pictures, and its time of recording is rewritten in the format of photos.
 */
#include "images/TalImportVideo.h"

#include "images/Renditions.h"
#include "images/Video.h"
#include "platform/Files.h"
#include "util/LkDate.h"

namespace talvo::TalImportVideo {

namespace {

/// Returns when the video was recorded, in local time and in the format of photos: "2013:05:06
/// 12:34:56".
std::optional<std::string> dateTimeOriginalOf(const Video& video) {
  constexpr std::string_view kClockNeverSet = "1970-01-01T00:00:00";
  if (!video.recorded || video.recorded->starts_with(kClockNeverSet)) return std::nullopt;
  std::string local = *video.recorded;
  // UTC is converted to local time. A time with another zone already shows the local clock, so its
  // zone is just cut off: "2013-05-06T12:34:56+0200" becomes "2013:05:06 12:34:56".
  if (local.ends_with('Z')) {
    const std::optional<double> time = LkDate::differenceInSeconds("2001-01-01T00:00:00Z", local);
    if (!time) return std::nullopt;
    local = LkDate::formatDateTimeAsLocal(*time);
  }
  // The positions written below exist only in a text of at least 11 characters, and a full date
  // and time takes 19.
  if (local.size() < 19) return std::nullopt;
  local.resize(19);
  local[4] = local[7] = ':';
  local[10] = ' ';
  return local;
}

Video readVideo(const Table& request) {
  // The bytes win if the request has both.
  if (auto* data = request["originalData"].as<DataBlob>()) {
    const std::string_view bytes = data->view();
    // substr raises an exception for a position behind the end; limited to the length, it gives 0
    // bytes, which means the end.
    return Video::read(bytes.size(), [bytes](uint64_t position, std::span<char> buffer) {
      return bytes.substr(std::min<uint64_t>(position, bytes.size()))
          .copy(buffer.data(), buffer.size());
    });
  }
  const std::string path(request["filePath"].text());
  auto& files = Files::current();
  const auto file = files.openToRead(path);
  const auto found = files.attributes(path);
  return Video::read(found ? found->size : 0, [&file](uint64_t position, std::span<char> buffer) {
    return file->read(position, buffer);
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
  Renditions::of(video.poster, video.size).addTo(answer);
  return answer;
}

}  // namespace talvo::TalImportVideo
