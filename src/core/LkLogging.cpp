#include "core/LkLogging.h"

#include <algorithm>
#include <map>

#include "core/Error.h"
#include "core/Format.h"
#include "core/HxDebugTraceback.h"
#include "core/Literals.h"
#include "core/LkTableArchiving.h"
#include "core/Universe.h"

namespace talvo {

namespace {

constexpr std::string_view kLevels[] = {"DEBUG", "INFO", "WARN", "ERROR", "FATAL"};

/// Returns the value in the form that messages show. Numbers remain numbers, for formats such as
/// %.3f.
Value render(const Value& value) {
  if (value.isNumber()) return value;
  if (!value.isText()) return LkTableArchiving::textOf(value);
  if (value == ":thread:") return Universe::current().name();
  if (value == ":traceback:") return "\n" + HxDebugTraceback::traceback().toText({"LkLogging"});
  std::string quoted;
  Literals::appendQuoted(quoted, value.text());
  return quoted;
}

}  // namespace

class LogRegistry final : public ModuleState {
 public:
  static LogRegistry& current() { return Universe::current().state<LogRegistry>(); }

  Log& log(std::string_view name) {
    auto found = logs_.find(name);
    if (found == logs_.end()) {
      found = logs_.try_emplace(std::string(name)).first;
      found->second.name_ = name;
      found->second.level_ = defaultLevel();
    }
    return found->second;
  }

  static void renew(Log& log, Log::Appender append) {
    log.level_ = defaultLevel();
    log.append_ = std::move(append);
  }

  // Resets all logs instead of removing them, since modules hold references to them.
  void renewAll() {
    for (auto& [name, log] : logs_) renew(log, nullptr);
  }

  void releaseObjects() override { renewAll(); }

 private:
  static Log::Level defaultLevel() {
    return Universe::current().process().shared<LogDefaults>().level;
  }
  std::map<std::string, Log, std::less<>> logs_;
};

Log& Log::setLevel(std::string_view level) {
  auto found = std::ranges::find(kLevels, level);
  if (found == std::end(kLevels)) throw Error("undefined level `" + render(level).toText() + "'");
  return setLevel(static_cast<Level>(found - kLevels));
}

void Log::write(Level level, const Value& message, Args values) {
  std::string text;
  if (!message.isText()) {
    text = render(message).toText();
  } else if (values.empty()) {
    text = message.text();
  } else {
    Values rendered;
    for (const Value& value : values) rendered.push(render(value));
    text = formatValues(message.text(), rendered);
  }
  if (Appender append = append_) return append(*this, level, text);
  Universe::current().process().print("> LkLog " + name_ + ": " +
                                      std::string(LkLogging::nameOf(level)) + " " + text);
}

Log& LkLogging::log(std::string_view name) { return LogRegistry::current().log(name); }

Log& LkLogging::makeLog(std::string_view name, Log::Appender append) {
  Log& log = LkLogging::log(name);
  LogRegistry::renew(log, std::move(append));
  return log;
}

std::string_view LkLogging::nameOf(Log::Level level) { return kLevels[static_cast<size_t>(level)]; }

void LkLogging::removeAllLogs() { LogRegistry::current().renewAll(); }

}  // namespace talvo
