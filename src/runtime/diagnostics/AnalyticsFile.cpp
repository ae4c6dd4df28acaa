#include "runtime/diagnostics/AnalyticsFile.h"

#include "platform/Files.h"
#include "util/Json.h"
#include "util/LkDate.h"

namespace talvo {

namespace {

constexpr uint64_t kFull = 1000000;

class FileTracker final : public AnalyticsTracker {
 public:
  explicit FileTracker(std::string path) : path_(std::move(path)) {}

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
    const std::string text = Json::to_string(line) + "\n";
    Files& files = Files::current();
    const auto found = files.attributes(path_);
    if (found && found->size + text.size() > kFull) files.rename(path_, path_ + ".before");
    files.openToAppend(path_)->write(text);
  }

  const std::string path_;
  bool isEnabled_ = true;
};

}  // namespace

std::unique_ptr<AnalyticsTracker> AnalyticsFile::initAnalytics(const Table&) {
  return std::make_unique<FileTracker>(path_);
}

}  // namespace talvo
