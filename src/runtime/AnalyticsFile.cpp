#include "runtime/AnalyticsFile.h"

#include "core/Universe.h"
#include "platform/Files.h"
#include "util/Json.h"
#include "util/LkDate.h"

namespace talvo {

namespace {

class FileTracker final : public AnalyticsTracker {
 public:
  explicit FileTracker(std::unique_ptr<File> file) : file_(std::move(file)) {}

  void appStateChanged(std::string_view channel, std::string_view appState,
                       const Table& data) override {
    write({{"channel", channel}, {"appState", appState}}, data);
  }
  void sendEvent(std::string_view eventName, const Table& data) override {
    write({{"eventName", eventName}}, data);
  }
  void setEnabled(bool enabled) override { isEnabled_ = enabled; }

 private:
  void write(Table line, const Table& data) {
    if (!isEnabled_) return;
    line.set("time", LkDate::timeInIso8601FormatNearestSecond());
    line.set("data", data.empty() ? Json::emptyObject() : Value(data));
    file_->write(Json::to_string(line) + "\n");
  }

  std::unique_ptr<File> file_;
  bool isEnabled_ = true;
};

}  // namespace

std::unique_ptr<AnalyticsTracker> AnalyticsFile::initAnalytics(const Table&) {
  try {
    Files& files = Universe::current().process().use<Files>();
    return std::make_unique<FileTracker>(files.openToAppend(path_));
  } catch (const DiskError&) {
    return nullptr;
  }
}

}  // namespace talvo
