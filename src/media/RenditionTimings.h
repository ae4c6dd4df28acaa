#pragma once

// How long photos take until they show, for the diagnostic log: each has stages, and each rendition
// of it its own times since the photo was asked for.

#include <array>
#include <map>
#include <optional>

#include "runtime/diagnostics/HxDiagnosticLogRingBuffer.h"

namespace talvo {

class RenditionTimings {
 public:
  enum class Stage : uint8_t { start, md5QueryResult, md5, startDownload, finishDownload, deliver };

  /// A screen wants the photo. What isn't wanted by a screen isn't timed. The time is that of the
  /// process's monotonic clock; without one it is now.
  void begin(const std::string& photoId, std::optional<double> time = {});
  /// Only the first time counts.
  void note(const std::string& photoId, const char* rendition, Stage stage);

  /// A chart of each stage, by renditions.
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
};

}  // namespace talvo
