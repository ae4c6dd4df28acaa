#include "runtime/diagnostics/AnalyticsFile.h"

#include "platform/Files.h"
#include "util/Json.h"
#include "util/LkDate.h"

namespace talvo {

namespace {

constexpr uint64_t kFull = 1000000;

class FileTracker final : public AnalyticsTracker {
 public:
  explicit FileTracker(std::string path) : files_(Files::current()), path_(std::move(path)) {
    open();
  }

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
    if (!file_) open();
    if (size_ + text.size() > kFull) {
      // If the disk failed last time, the file may have been renamed already.
      if (files_.attributes(path_)) files_.rename(path_, path_ + ".before");
      open();
    }
    // If writing fails, the file is opened again for the next line.
    std::unique_ptr<File> file = std::move(file_);
    file->write(text);
    size_ += text.size();
    file_ = std::move(file);
  }

  void open() {
    file_ = nullptr;
    auto file = files_.openToAppend(path_);
    std::optional<Files::Attributes> found = files_.attributes(path_);
    size_ = found ? found->size : 0;
    // The last line may be incomplete, because the disk was full or the app was killed.
    char last = '\n';
    if (size_ > 0) file->read(size_ - 1, {&last, 1});
    if (last != '\n') file->write("\n");
    file_ = std::move(file);
  }

  Files& files_;
  const std::string path_;
  std::unique_ptr<File> file_;
  uint64_t size_ = 0;
  bool isEnabled_ = true;
};

}  // namespace

std::unique_ptr<AnalyticsTracker> AnalyticsFile::initAnalytics(const Table&) {
  try {
    return std::make_unique<FileTracker>(path_);
  } catch (const DiskError&) {
    return nullptr;
  }
}

}  // namespace talvo
