#pragma once

// Named logs, one set for each thread. A log prints messages of its own level and above. New logs
// have the level WARN, so debug and info messages cost almost nothing until somebody enables them.
// To change the level on all threads, set `process.shared<LogDefaults>().level` before any thread
// starts.
//
//   Log& log = LkLogging::log("HxWorkQueueScheduler");  // once, in the module's state
//   log.warn("%s took %d steps", task, steps);
//
// Values are printed as literals: texts in quotes, tables in their archived form. For the value
// ":thread:" the thread's name is printed, and for ":traceback:" the current stack trace. A message
// without values is printed unchanged.

#include <atomic>
#include <functional>

#include "core/Value.h"

namespace talvo {

class Log {
 public:
  enum class Level : uint8_t { DEBUG, INFO, WARN, ERROR, FATAL };
  /// Receives the messages of a log.
  using Appender = std::function<void(const Log&, Level, std::string_view message)>;

  const std::string& name() const noexcept { return name_; }
  Level level() const noexcept { return level_; }
  Log& setLevel(Level level) noexcept {
    level_ = level;
    return *this;
  }
  /// Sets the level by its name, such as "INFO". Raises an Error if there is no such level.
  Log& setLevel(std::string_view level);

  /// Formats and prints a message, unless its level is below the log's. Raises an Error if the
  /// values don't fit the format. A message that isn't a text is printed like a value.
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
  Appender append_;  // if empty, messages go to the console
};

/// Settings with which every new log of the process starts.
struct LogDefaults {
  std::atomic<Log::Level> level = Log::Level::WARN;
};

namespace LkLogging {

using enum Log::Level;

/// Returns this thread's log with that name; creates it on the first call. The log lives as long as
/// the thread.
Log& log(std::string_view name);
/// Returns this thread's log with that name, as `log` does, but resets its level and replaces its
/// appender. With an empty appender, the log prints to the console.
Log& makeLog(std::string_view name, Log::Appender append);
inline Log& makeDefaultLog(std::string_view name) { return makeLog(name, nullptr); }
/// Resets every log of this thread to its initial state. References to logs stay valid.
void removeAllLogs();

std::string_view nameOf(Log::Level level);

}  // namespace LkLogging

}  // namespace talvo
