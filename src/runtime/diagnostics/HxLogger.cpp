/*
 * Decides which log lines are wanted and carries each one to its action. A registry for each
 * thread hands out loggers by name. A new logger gets a copy of the actions of the live logger
 * that matches best, so later changes to that model don't reach it. A message that passes the
 * level check is turned into one text and goes to the console, a file or a function, guarded so
 * that a failure doesn't disturb the caller.
 */
#include "runtime/diagnostics/HxLogger.h"

#include <algorithm>
#include <map>
#include <set>

#include "core/Format.h"
#include "core/HxDebugTraceback.h"
#include "core/Literals.h"
#include "core/LkTableArchiving.h"
#include "core/Universe.h"
#include "kernel/NyConfiguration.h"
#include "runtime/diagnostics/HxFileLogger.h"
#include "util/LkStringUtils.h"

namespace talvo {

namespace {

// In the order of HxLogger::Level, whose values serve as indexes here. HxLogger::configure also
// needs the order from fatal to trace, because it stops at the last level that is on.
constexpr std::string_view kLevels[] = {"fatal", "error", "warn", "info", "debug", "trace"};
constexpr std::string_view kActions[] = {"print", "traceback", "traceback_once", "logfile"};

bool isAction(const Value& value) {
  return value.isFunction() || (value.isText() && std::ranges::count(kActions, value.text()));
}

void print(std::string_view line) { Universe::current().process().print(line); }

// Reads the pattern once and keeps all positions where a match could end. At first every position
// counts, so a match may begin anywhere, and at the end any position will do. With "Hx*" and the
// name "Hx", only ends[2] is left after the x. The star finds no further character there, so
// nothing matches.
bool isMatchAnywhere(std::string_view pattern, std::string_view name) {
  // ends[i] says whether the pattern, as far as it has been read, matches a text that ends before
  // name[i].
  std::vector<bool> ends(name.size() + 1, true);
  for (char c : pattern) {
    std::vector<bool> next(name.size() + 1, false);
    for (size_t i = 0; i <= name.size(); i++) {
      if (c == '?' && ends[i]) next[i] = true;
      if (i == 0) continue;
      // Lets a star that has already taken a character take the next one too. This needs i to go
      // upwards, as next[i - 1] must be final.
      if (c == '*' && next[i - 1]) next[i] = true;
      if (ends[i - 1] && (c == '*' || c == '?' || c == name[i - 1])) next[i] = true;
    }
    ends = std::move(next);
  }
  return std::ranges::count(ends, true) > 0;
}

std::string join(Args values) {
  std::string text;
  for (const Value& value : values) {
    if (&value != values.begin()) text += " \t ";
    text += LkTableArchiving::textOf(value);
  }
  return text;
}

}  // namespace

// loggers_ finds loggers without keeping them alive. configured_ holds those from the
// configuration, which would otherwise vanish at once and leave later loggers without a model.
class LoggerRegistry final : public ModuleState {
 public:
  LoggerRegistry() {
    Table section = NyConfiguration::section("loggers");
    if (section.empty()) return;
    for (auto [pattern, configuration] : section) configure(pattern.toText(), configuration);
    // With a section but no "*" in it, loggers that match nothing else still get this level.
    // Without a section they stay off.
    if (!find("*")) configure("*", Universe::current().process().debug() ? "info" : "error");
  }
  static LoggerRegistry& current() { return Universe::current().state<LoggerRegistry>(); }

  Ref<HxLogger> get(std::string_view name) {
    if (Ref<HxLogger> known = find(name)) return known;
    std::erase_if(loggers_, [](const auto& entry) { return !entry.second; });
    auto logger = make<HxLogger>(name);
    if (const HxLogger* model = findModel(name)) logger->actions_ = model->actions_;
    // Entered only after the search for a model: the logger's name, taken as a pattern, matches
    // itself and could win over the real model.
    loggers_[std::string(name)] = logger;
    return logger;
  }

  size_t count() const {
    return static_cast<size_t>(
        std::ranges::count_if(loggers_, [](const auto& entry) { return bool(entry.second); }));
  }

  /// Returns whether this traceback is new, and remembers it.
  bool addIfNew(const std::string& traceback) { return seen_.insert(traceback).second; }

  void releaseObjects() override { configured_.clear(); }

 private:
  Ref<HxLogger> find(std::string_view name) const {
    auto found = loggers_.find(name);
    return found == loggers_.end() ? nullptr : found->second.lock();
  }

  // For "HxZuCatalog", "HxZu*" with 5 characters beats "Hx*" with 3. Of two equally long names,
  // the first in the map's order stays.
  const HxLogger* findModel(std::string_view name) const {
    const HxLogger* longest = nullptr;
    for (const auto& [pattern, logger] : loggers_)
      if (logger && (!longest || pattern.size() > longest->name_.size()) &&
          isMatchAnywhere(pattern, name))
        longest = logger.get();
    return longest;
  }

  void configure(std::string_view pattern, const Value& configuration) {
    configured_.push_back(get(pattern));
    configured_.back()->configure(configuration);
  }

  std::map<std::string, Weak<HxLogger>, std::less<>> loggers_;
  std::vector<Ref<HxLogger>> configured_;
  std::set<std::string> seen_;  // tracebacks
};

Ref<HxLogger> HxLogger::get(std::string_view name) { return LoggerRegistry::current().get(name); }

void HxLogger::reportMemoryUsage() {
  print(formatText("HxLogger: %d active loggers", LoggerRegistry::current().count()));
}

void HxLogger::enable(const Value& actions) {
  if (!actions.isText() && !actions.isFunction() && !actions.isTable())
    throw Error("HxLogger:enable(): actions must be a table or string");
  // Filled first and assigned at the end, so an Error for one level leaves all the old actions in
  // place.
  Actions enabled;
  for (size_t level = 0; level < enabled.size(); level++) {
    const Value action = actions.isTable() ? actions.table()[kLevels[level]] : actions;
    if (!action.isAbsent() && !isAction(action))
      throw Error("HxLogger:enable: unknown log behavior " + action.toText());
    enabled[level] = action;
  }
  actions_ = enabled;
}

void HxLogger::configure(const Value& configuration) {
  const Table record =
      configuration.isTable() ? configuration.table() : Table{{"logLevel", configuration}};
  auto field = [&](std::string_view name, const Value& otherwise) {
    return record[name].isTrue() ? record[name] : otherwise;
  };
  const Value last = field("logLevel", "error");
  const Value usual = field("action", "print");
  if (!last.isText() || !std::ranges::count(kLevels, last.text()))
    return print("Invalid log configuration for " + name_);
  Actions configured;
  for (size_t level = 0; level < configured.size(); level++) {
    const Value action = field(kLevels[level], usual);
    if (!isAction(action))
      return print("Invalid log action " + action.toText() + " defined for " + name_);
    configured[level] = action;
    // The levels after this one stay absent, that is off, and actions given for them aren't even
    // checked. With "warn" as the last level, three entries are set.
    if (kLevels[level] == last.text()) break;
  }
  actions_ = configured;
}

void HxLogger::restoreConfiguration() {
  if (saved_.empty()) throw Error("unbalanced call to restoreConfiguration");
  actions_ = std::move(saved_.back());
  saved_.pop_back();
}

// Needs a level that is on. An absent action would equal none of the names below and end in the
// branch for tracebacks.
void HxLogger::write(Level level, Args values) noexcept {
  Universe::guarded("HxLogger", [&] {
    const Value action = actions_[index(level)];  // which may change it
    const std::string fileLine = LkStringUtils::upper(kLevels[index(level)]) + "\t" + join(values);
    const std::string line = name_ + "\t" + fileLine;
    if (action.isFunction()) {
      action.function()(line);
    } else if (action == "logfile") {
      HxFileLogger::writeLine(name_, fileLine);
    } else if (action == "print") {
      print(line);
    } else {
      const std::string traceback = HxDebugTraceback::traceback().toText({"HxLogger"});
      // Only "traceback_once" gets as far as addIfNew, which remembers the stack for all loggers
      // of this thread.
      if (action == "traceback" || LoggerRegistry::current().addIfNew(traceback))
        print(line + "\n" + traceback);
    }
  });
}

void HxLogger::writeFormatted(Level level, std::string_view format, Args values) noexcept {
  Universe::guarded("HxLogger", [&] {
    std::string text;
    try {
      text = formatValues(format, values);
    } catch (const Error& error) {
      return print("Text formatting failed: " + error.message() + " " + std::string(format) + " " +
                   join(values));
    }
    write(level, Value(text));
  });
}

Function HxLogger::quick(Level level) {
  if (!isOn(level)) return Function([](Args) {});
  // Holds the logger, so that it lives as long as the function, and checks the level again, since
  // it may be switched off later.
  return Function([logger = Ref<HxLogger>(this), level](Args values) {
    if (logger->isOn(level)) logger->write(level, values);
  });
}

Function HxLogger::quickf(Level level) {
  if (!isOn(level)) return Function([](Args) {});
  return Function([logger = Ref<HxLogger>(this), level](std::string_view format, Args values) {
    if (logger->isOn(level)) logger->writeFormatted(level, format, values);
  });
}

Function HxLogger::wrapMethodWithTrace(std::string methodName, const Function& method) {
  if (!isOn(Level::trace)) return method;
  return Function([trace = quick(Level::trace), name = std::move(methodName), method](Args values) {
    // The object itself isn't shown: add("self", 1, 2) logs add, 1 and 2, while the method still
    // gets all three arguments.
    Values shown{name};
    shown.append(values.from(1));
    trace(Args(shown));
    return method(values);
  });
}

Table HxLogger::wrapMethodsWithTrace(const Table& methods) {
  if (!isOn(Level::trace)) return methods;
  Table wrapped;
  for (auto [name, method] : methods)
    wrapped.set(name, wrapMethodWithTrace(std::string(name.text()), method.function()));
  return wrapped;
}

std::string HxLogger::toText() const {
  std::string text = "HxLogger( ";
  Literals::appendQuoted(text, name_);
  return text + " )";
}

}  // namespace talvo
