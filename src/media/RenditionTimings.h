#pragma once

// Records for the diagnostic log how long it takes to show a photo: when each of its renditions
// reached each stage, in seconds after the photo was requested. Also records when the latest
// previews were requested, and whether this device had them.

#include <array>
#include <deque>
#include <map>
#include <optional>

#include "runtime/diagnostics/HxDiagnosticLogRingBuffer.h"

namespace talvo {

class RenditionTimings {
 public:
  enum class Stage : uint8_t { start, md5QueryResult, md5, startDownload, finishDownload, deliver };

  /// Starts the measurement when a screen requests the photo. Only such photos are measured. `time`
  /// is a time of the process's monotonic clock; without it, the request is made now.
  void begin(const std::string& photoId, std::optional<double> time = {});
  /// Records that a rendition has reached a stage. Only the first call for each stage counts.
  void recordStage(const std::string& photoId, const std::string& rendition, Stage stage);

  /// Begins a record of a preview that a screen requests. The caller adds further fields to it.
  Table beginPreview(const std::string& photoId, const char* rendition, const std::string& md5Hint);
  /// Adds the preview's MD5 to the latest records of the photo.
  void recordPreviewMd5(const std::string& photoId, const std::string& md5);

  /// Returns the records of the latest previews.
  Table recentPreviews() const;
  /// Returns charts of the stages, one for each rendition.
  Table visualize();

 private:
  static constexpr size_t kStages = 6;
  using Times = std::array<std::optional<double>, kStages>;
  struct Request {
    double start;
    std::map<std::string, std::shared_ptr<Times>, std::less<>> renditions;
  };
  std::map<std::string, Request> requests_;
  std::map<std::string, HxDiagnosticLogRingBuffer, std::less<>> buffers_;
  std::deque<Table> recentPreviews_;
};

}  // namespace talvo
