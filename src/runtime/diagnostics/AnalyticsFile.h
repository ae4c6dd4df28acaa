#pragma once

// Writes analytics to a file on this device, a line of JSON for each page view and event:
//
//   {"appState":"album","channel":"library","data":{...},"time":"2021-01-01T00:00:00Z"}
//   {"data":{...},"eventName":"share","time":"2021-01-01T00:00:02Z"}
//
// When the file has reached a megabyte, ".before" is added to its name, and a new file is started.
// The previous ".before" file is deleted.

#include <string>

#include "platform/HxAnalyticsManager.h"

namespace talvo {

class AnalyticsFile final : public HxAnalyticsManager {
 public:
  explicit AnalyticsFile(std::string path) : path_(std::move(path)) {}
  std::unique_ptr<AnalyticsTracker> initAnalytics(const Table& options) override;

 private:
  std::string path_;
};

}  // namespace talvo
