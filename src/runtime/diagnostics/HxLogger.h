#pragma once

// Loggers for long traces, which developers switch on; all else goes to core/LkLogging.h. They are
// silent unless the section `loggers` of the configuration, or code, says otherwise:
//
//   loggers = { ["HxSync*"] = "debug", HxImport = { logLevel = "info", action = "logfile" } }
//
// A name there is a pattern: "*" stands for one or more characters and "?" for one or none, and
// what matches may lie anywhere in a logger's name. A new logger takes over what the longest
// registered name that matches its own has switched on.
//
//   Ref<HxLogger> logger = HxLogger::get("HxSyncAgent");
//   logger->debug("merged", documentId, overlay);
//   logger->infof("%d documents in %.1f s", count, seconds);
//
// A level that is off costs a comparison. Each level that is on has an action: "print", "traceback"
// (prints the stack as well), "traceback_once" (only once for each way that leads here), "logfile"
// (adds to the file of the logger's name, see HxFileLogger), or a function that gets the line.
// Whatever goes wrong in an action stays in it.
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

  /// The thread's logger of that name. It is forgotten when nobody holds it any more.
  static Ref<HxLogger> get(std::string_view name = "(default)");
  /// Prints how many there are.
  static void reportMemoryUsage();

  /// Silent, and known to nobody; everybody else calls `get`.
  explicit HxLogger(std::string_view name) : name_(name) {}

  void disable() noexcept { actions_ = {}; }
  /// One action for all levels; or a table of actions by the levels' names, where those left out
  /// are off. Raises an Error for an unknown action.
  void enable(const Value& actions);
  /// The name of the last level that is on; or a record of it as `logLevel`, the `action`, and
  /// actions for single levels under their names. What isn't valid is told on the console, and
  /// changes nothing.
  void configure(const Value& configuration);
  void saveConfiguration() { saved_.push_back(actions_); }
  /// Raises an Error when none is saved.
  void restoreConfiguration();

  bool isOn(Level level) const noexcept { return !actions_[index(level)].isAbsent(); }

  template <class... T>
  void log(Level level, const T&... values) {
    if (isOn(level)) write(level, Values{Value(values)...});
  }
  /// The format is that of core/Format.h. Values that don't fit are told on the console.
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

  /// A function that logs at the level if that is on now, and otherwise does nothing. `quickf`'s
  /// takes a format first.
  Function quick(Level level);
  Function quickf(Level level);
  /// For methods as functions, whose first argument is their object: when trace is on now, a
  /// function that logs the name and the other arguments before it calls the method.
  Function wrapMethodWithTrace(std::string methodName, const Function& method);
  /// The same for a table of methods by name.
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
