#pragma once

// The named logs of a thread, for all that new code has to report. A log prints messages of its
// level and above; a new one's level is WARN, so that debug and info messages cost next to nothing
// until somebody wants them. To see those of all threads, lower
// `process.shared<LogDefaults>().level` before any starts.
//
//   Log& log = LkLogging::log("HxWorkQueueScheduler");  // once, where the module keeps its state
//   log.warn("%s took %d steps", task, steps);
//
// Values in a format show as they would in stored text: texts in quotes, tables archived. The text
// ":thread:" becomes the thread's name, and ":traceback:" the stack that led here. A message
// without values is printed as it is.

#include <atomic>
#include <functional>

#include "core/Value.h"

namespace talvo {

class Log {
 public:
  enum class Level : uint8_t { DEBUG, INFO, WARN, ERROR, FATAL };
  /// Where messages go.
  using Appender = std::function<void(const Log&, Level, std::string_view message)>;

  const std::string& name() const noexcept { return name_; }
  Level level() const noexcept { return level_; }
  Log& setLevel(Level level) noexcept {
    level_ = level;
    return *this;
  }
  /// By the level's name. Raises an Error for an unknown one.
  Log& setLevel(std::string_view level);

  /// Raises an Error when the values don't fit the format. A message that is no text shows as a
  /// value does.
  template <class M, class... T>
  void log(Level level, const M& message, const T&... values) {
    if (level >= level_) write(level, Value(message), Values{Value(values)...});
  }
  template <class... T>
  void debug(const T&... message) {
    log(Level::DEBUG, message...);
  }
  template <class... T>
  void info(const T&... message) {
    log(Level::INFO, message...);
  }
  template <class... T>
  void warn(const T&... message) {
    log(Level::WARN, message...);
  }
  template <class... T>
  void error(const T&... message) {
    log(Level::ERROR, message...);
  }
  template <class... T>
  void fatal(const T&... message) {
    log(Level::FATAL, message...);
  }

 private:
  friend class LogRegistry;
  void write(Level level, const Value& message, Args values);

  std::string name_;
  Level level_ = Level::WARN;
  Appender append_;  // none: the console
};

/// What the logs of a process begin with.
struct LogDefaults {
  std::atomic<Log::Level> level = Log::Level::WARN;
};

namespace LkLogging {

using enum Log::Level;

/// The thread's log of that name, made when it is first asked for. It lives as long as the thread.
Log& log(std::string_view name);
/// The log of that name as if it were new, with the appender; without one it prints to the console.
Log& makeLog(std::string_view name, Log::Appender append);
inline Log& makeDefaultLog(std::string_view name) { return makeLog(name, nullptr); }
/// Every log is as if it were new.
void removeAllLogs();

std::string_view nameOf(Log::Level level);

}  // namespace LkLogging

}  // namespace talvo
