#pragma once

// Loggers for detailed traces, which developers switch on. For everything else see
// core/LkLogging.h. All loggers are off, unless the configuration's section `loggers`, or code,
// switches them on:
//
//   loggers = { ["HxSync*"] = "debug", HxImport = { logLevel = "info", action = "logfile" } }
//
// Each name in this section is a pattern, which can match any part of a logger's name. "*" stands
// for one or more characters, "?" for one or none. A new logger takes its settings from the
// existing logger whose name, as a pattern, matches its own. If there are several, the longest name
// counts.
//
//   Ref<HxLogger> logger = HxLogger::get("HxSyncAgent");
//   logger->debug("merged", documentId, overlay);
//   logger->infof("%d documents in %.1f s", count, seconds);
//
// A level that is off costs almost nothing. Each level that is on has an action: "print",
// "traceback" (also prints the stack), "traceback_once" (the same, but only once for each stack),
// "logfile" (writes to the log file with the logger's name, see HxFileLogger.h), or a function that
// is called with the line. Errors in an action don't reach the code that logs.
//
// Each thread has its own loggers.

#include <array>
#include <string>
#include <vector>

#include "core/Call.h"

namespace talvo {

class HxLogger final : public Object {
 public:
  enum class Level : uint8_t { fatal, error, warn, info, debug, trace };

  /// Returns this thread's logger with this name, and creates it if necessary. It is destroyed when
  /// nobody holds it any more.
  static Ref<HxLogger> get(std::string_view name = "(default)");
  /// Prints the number of this thread's loggers.
  static void reportMemoryUsage();

  /// Only called by `get`. Use `get` to obtain a logger. The new logger is off.
  explicit HxLogger(std::string_view name) : name_(name) {}

  void disable() noexcept { actions_ = {}; }
  /// Sets the action of all levels, or a table of actions by the levels' names. Levels that aren't
  /// in the table are off. Raises an Error for an unknown action.
  void enable(const Value& actions);
  /// Applies an entry of the configuration: the name of the most detailed level that is on, or a
  /// table. The table has this name as `logLevel`, an `action`, and perhaps other actions for
  /// single levels under their names. An invalid entry changes nothing, and is reported on the
  /// console.
  void configure(const Value& configuration);
  void saveConfiguration() { saved_.push_back(actions_); }
  /// Restores the configuration that was saved last. Raises an Error if there is none.
  void restoreConfiguration();

  bool isOn(Level level) const noexcept { return !actions_[index(level)].isAbsent(); }

  template <class... T>
  void log(Level level, const T&... values) {
    if (isOn(level)) write(level, Values{Value(values)...});
  }
  /// `format` is described in core/Format.h. If the values don't fit, the console says so.
  template <class... T>
  void logf(Level level, std::string_view format, const T&... values) {
    if (isOn(level)) writeFormatted(level, format, Values{Value(values)...});
  }

  void trace(const auto&... values) { log(Level::trace, values...); }
  void debug(const auto&... values) { log(Level::debug, values...); }
  void info(const auto&... values) { log(Level::info, values...); }
  void warn(const auto&... values) { log(Level::warn, values...); }
  void error(const auto&... values) { log(Level::error, values...); }
  void fatal(const auto&... values) { log(Level::fatal, values...); }
  void tracef(std::string_view format, const auto&... values) {
    logf(Level::trace, format, values...);
  }
  void debugf(std::string_view format, const auto&... values) {
    logf(Level::debug, format, values...);
  }
  void infof(std::string_view format, const auto&... values) {
    logf(Level::info, format, values...);
  }
  void warnf(std::string_view format, const auto&... values) {
    logf(Level::warn, format, values...);
  }
  void errorf(std::string_view format, const auto&... values) {
    logf(Level::error, format, values...);
  }
  void fatalf(std::string_view format, const auto&... values) {
    logf(Level::fatal, format, values...);
  }

  /// Returns a function that logs its arguments at this level. If the level is off now, that
  /// function never does anything. The function that `quickf` returns takes a format first.
  Function quick(Level level);
  Function quickf(Level level);
  /// Wraps a method, which is a function whose first argument is its object. If trace is on now,
  /// returns a function that logs the method's name and its other arguments, and then calls the
  /// method. Otherwise returns the method itself.
  Function wrapMethodWithTrace(std::string methodName, const Function& method);
  /// If trace is on now, returns a copy of a table of methods, with each of them wrapped by
  /// `wrapMethodWithTrace`. Otherwise returns the table itself.
  Table wrapMethodsWithTrace(const Table& methods);

  std::string_view className() const noexcept override { return "HxLogger"; }
  std::string toText() const override;

 private:
  friend class LoggerRegistry;
  using Actions = std::array<Value, 6>;  // by level; absent where it is off
  static size_t index(Level level) noexcept { return static_cast<size_t>(level); }
  void write(Level level, Args values) noexcept;
  void writeFormatted(Level level, std::string_view format, Args values) noexcept;

  const std::string name_;
  Actions actions_;
  std::vector<Actions> saved_;
};

}  // namespace talvo
