// The commands that a developer can send to the debugger's hub.

#include <algorithm>
#include <cstdlib>

#include "core/Contains.h"
#include "core/Format.h"
#include "core/Literals.h"
#include "core/LkLogging.h"
#include "kernel/NyConfiguration.h"
#include "tools/debugger/NyDebugBottleneck.h"

namespace talvo {

namespace {

// How many seconds the hub waits for an answer: from one thread, and from all threads together.
constexpr double kTimeout = 5;
constexpr double kTimeoutForAll = 1.5;

struct Expected {
  enum class Kind : uint8_t { optionalNumber, number, text };  // an optional number is 1 if absent
  const char* name;
  Kind kind;
};
constexpr Expected kThread{"thread", Expected::Kind::optionalNumber};
constexpr Expected kLevel{"level", Expected::Kind::optionalNumber};
constexpr Expected kCode{"code", Expected::Kind::text};

Value numberOf(const Value& value) {
  if (!value.isText()) return value.isNumber() ? value : Value();
  std::string_view text = value.text();
  try {
    Value number = Literals::read(text);
    return number.isNumber() && text.empty() ? number : Value();
  } catch (const Error&) {
    return {};
  }
}

Log& log() { return LkLogging::log("NyDebugBottleneck"); }

Table record(const DebuggedThread& thread) { return {{"name", thread.name}, {"id", thread.id}}; }

Outcome notHalted(const std::string& action, const Table& arguments) {
  return Outcome::error(
      formatText("Can't %s.  Thread %d is not currently halted.", action, arguments["thread"]),
      "nothalted");
}

/// Returns the task that lets a thread continue as the argument `step` says.
Task<NyDebugLoop> resumeTask(const Value& step) {
  using Step = NyDebugLoop::Step;
  if (step.isAbsent() || step == "Run") return &NyDebugLoop::resume;
  for (auto [name, kind] :
       {std::pair("Into", Step::into), std::pair("Over", Step::over), std::pair("Out", Step::out)})
    if (step == name) return [kind](NyDebugLoop& loop) { loop.resumeFor(kind); };
  throw Error("There is no step " + step.toText() + "; there are Into, Over and Out");
}

}  // namespace

struct NyDebugBottleneck::Command {
  std::vector<Expected> parameters;
  std::function<Outcome(NyDebugBottleneck&, const Table& arguments)> execute;
  /// The `message` of the answer. If empty, it is the command's name.
  std::string message = {};

  /// Checks the arguments and converts them for the command, or returns an error.
  Outcome check(const Table& given, const std::string& name) const {
    Table arguments = given.copy();
    for (const auto& [parameter, kind] : parameters) {
      const bool isText = kind == Expected::Kind::text;
      Value value = given[parameter];
      if (value.isAbsent() && kind == Expected::Kind::optionalNumber) value = 1;
      if (value.isAbsent())
        return Outcome::error(formatText("Missing required %s parameter '%s' for command '%s'",
                                         isText ? "string" : "number", parameter, name));
      if (!isText) value = numberOf(value);
      if (value.isAbsent())
        return Outcome::error(
            formatText("The required number parameter '%s' for command '%s' must be a valid number",
                       parameter, name));
      arguments.set(parameter, value);
    }
    return Outcome::data(arguments);
  }
};

const NyDebugBottleneck::Command* NyDebugBottleneck::find(std::string_view path) {
  using Hub = NyDebugBottleneck;
  auto inspecting = [](std::string command, std::vector<Expected> parameters) {
    parameters.push_back(kThread);
    return Command{std::move(parameters), [command](Hub& hub, const Table& arguments) {
                     return hub.inspect(command, arguments);
                   }};
  };
  static const std::map<std::string_view, Command> commands = {
      {"/stack", inspecting("stack", {kLevel})},
      {"/code", inspecting("code", {kLevel})},
      {"/traceback", inspecting("traceback", {})},
      {"/objectInfo", inspecting("objectInfo", {{"marshal_value", Expected::Kind::number}})},
      {"/runLua", inspecting("runLua", {kCode, kLevel})},
      {"/listThreads", {{}, &Hub::listThreads}},
      {"/pause", {{}, &Hub::pause}},
      {"/continue", {{kThread}, &Hub::resume}},
      {"/continueAll", {{kThread}, &Hub::resumeAll, "continue"}},
      {"/toggleBreakOnThrow", {{}, &Hub::toggleBreakOnThrow}},
      {"/toggleBreakOnHalt", {{}, &Hub::toggleBreakOnHalt}},
      {"/takeProfilingSample", {{}, &Hub::takeProfilingSample}},
      {"/listProfilerSamples", {{}, &Hub::listProfilerSamples}},
      {"/listSetBreakpoints", {{}, &Hub::listSetBreakpoints}},
      {"/setClearBreakpoint",
       {{{"chunkName", Expected::Kind::text},
         {"set", Expected::Kind::number},
         {"lineNumber", Expected::Kind::number}},
        &Hub::setClearBreakpoint}},
      {"/runMainThreadCode", {{kCode}, &Hub::runMainThreadCode}},
      {"/attach", {{}, &Hub::attach}},
      {"/detach", {{}, &Hub::detach}},
      {"/kill", {{}, [](Hub&, const Table&) -> Outcome { std::_Exit(-99); }}},
  };
  auto found = commands.find(path);
  return found == commands.end() ? nullptr : &found->second;
}

Table NyDebugBottleneck::execute(const std::string& path, const Value& arguments) {
  const std::string name = path.substr(std::min<size_t>(path.size(), 1));
  std::string message = name;
  Outcome outcome = Outcome::error("Command '" + path + "' not understood");
  // These two commands take any value instead of named arguments.
  if (path == "/initialBreakpoints") {
    outcome = installBreakpoints(arguments);
  } else {
    expectNoBreakpoints();
    if (path == "/updateCodeLoading") {
      outcome = Outcome::data(setCodeLoading(arguments) ? "ok" : "malformed request");
    } else if (const Command* command = find(path)) {
      outcome = command->check(arguments.tableOrEmpty(), name);
      if (outcome.isData()) outcome = command->execute(*this, outcome[0].table());
      if (!command->message.empty()) message = command->message;
    }
  }
  if (outcome.isData()) return {{"message", message}, {"value", outcome[0]}};
  return {{"message", "error"}, {"value", outcome[0]}, {"code", outcome[1]}};
}

Outcome NyDebugBottleneck::inspect(const std::string& command, const Table& arguments) {
  std::shared_ptr<DebuggedThread> thread = haltedThread(arguments);
  if (!thread) return notHalted("get " + command, arguments);
  log().debug("Sending %s request to thread %d", command, thread->id);
  auto answer =
      waitFor(thread->ask([=, parameters = PlainValues(Value(arguments))](NyDebugLoop& loop) {
        return loop.inspect(command, parameters);
      }),
              kTimeout);
  if (answer) return Outcome(answer->name(), answer->values());
  log().warn("Timed out receiving from resultQueue.");
  return Outcome::error("Timeout awaiting response");
}

std::shared_ptr<DebuggedThread> NyDebugBottleneck::haltedThread(const Table& arguments) {
  Lock lock(mutex_);
  if (halted_.empty()) return nullptr;
  auto isMeant = [&](auto& thread) { return thread->id == arguments["thread"].number(); };
  auto found = std::ranges::find_if(halted_, isMeant);
  return found == halted_.end() ? halted_.front() : *found;
}

Outcome NyDebugBottleneck::listThreads(const Table&) {
  Lock lock(mutex_);
  Threads threads = threads_;
  std::ranges::sort(threads, {}, [](auto& thread) { return thread->id; });
  Table list;
  for (auto& thread : threads) {
    Table entry = record(*thread);
    entry.set("halted", contains(halted_, thread));
    if (contains(pausing_, thread)) entry.set("pausing", true);
    list.append(entry);
  }
  return Outcome::data(list);
}

Outcome NyDebugBottleneck::pause(const Table&) {
  Lock lock(mutex_);
  int count = 0;
  for (auto& thread : threads_) {
    if (contains(halted_, thread) || contains(pausing_, thread)) continue;
    pausing_.push_back(thread);
    thread->send(&NyDebugLoop::pause);
    count++;
  }
  return Outcome::data(count);
}

Outcome NyDebugBottleneck::resume(const Table& arguments) {
  std::shared_ptr<DebuggedThread> thread = haltedThread(arguments);
  if (!thread) return notHalted("continue", arguments);
  const auto task = resumeTask(arguments["step"]);
  Lock lock(mutex_);
  std::erase(halted_, thread);
  thread->send(task);
  return Outcome::data("ok");
}

Outcome NyDebugBottleneck::resumeAll(const Table& arguments) {
  Lock lock(mutex_);
  if (halted_.empty() && pausing_.empty()) return notHalted("continue", arguments);
  const auto task = resumeTask(arguments["step"]);
  for (auto& thread : std::exchange(halted_, {})) thread->send(task);
  for (auto& thread : std::exchange(pausing_, {})) thread->send(&NyDebugLoop::resume);
  return Outcome::data("ok");
}

Outcome NyDebugBottleneck::toggleBreakOnThrow(const Table&) {
  const bool isOn = !breakOnThrow;
  Outcome kept = NyConfiguration::update(
      [&](Configuration& configuration) { configuration.set("ObDebugger", "breakOnThrow", isOn); });
  if (!kept.isData())
    log().error("Failed to write ObDebugger.breakOnThrow into kernel config: %s", kept.message());
  breakOnThrow = isOn;
  return Outcome::data(isOn);
}

Outcome NyDebugBottleneck::toggleBreakOnHalt(const Table&) {
  return Outcome::data(breakOnHalt = !breakOnHalt);
}

NyDebugBottleneck::Threads NyDebugBottleneck::threads() {
  Lock lock(mutex_);
  return threads_;
}

Outcome NyDebugBottleneck::takeProfilingSample(const Table&) {
  for (auto& thread : threads()) {
    Table sample = record(*thread);
    sample.set("frames", NyDebugLoop::framesOf(Traceback::ofBytes(thread->readStack())));
    samples_.emplace_back(Value(sample));
  }
  return Outcome::data("ok");
}

Outcome NyDebugBottleneck::listProfilerSamples(const Table&) {
  Table list;
  for (const PlainValues& sample : std::exchange(samples_, {})) list.append(sample.values()[0]);
  return Outcome::data(list);
}

Outcome NyDebugBottleneck::listSetBreakpoints(const Table&) {
  Lock lock(mutex_);
  Table list;
  for (const Breakpoint& breakpoint : *breakpoints_)
    list.append(Table{{"chunkName", breakpoint.chunkName},
                      {"lineNumber", breakpoint.lineNumber},
                      {"code", breakpoint.code},
                      {"set", 1}});
  return Outcome::data(list);
}

Outcome NyDebugBottleneck::setClearBreakpoint(const Table& arguments) {
  const Breakpoint breakpoint = breakpointOf(arguments);
  const bool isSet = arguments["set"] == 1;
  log().debug("setClearBreakpoint %s : %d", breakpoint.chunkName, breakpoint.lineNumber);
  std::vector<std::future<int>> answers;
  {
    Lock lock(mutex_);
    setOrClear(*breakpoints_, breakpoint, isSet);
    for (auto& thread : threads_)
      answers.push_back(thread->ask(
          [=](NyDebugLoop& loop) { return loop.setClearBreakpoint(isSet, breakpoint); }));
  }
  std::optional<int> functions;
  size_t pending = answers.size();
  for (auto& answer : answers) {
    auto count = waitFor(std::move(answer), kTimeoutForAll / static_cast<double>(answers.size()));
    if (!count) continue;
    pending--;
    // Use the first count that isn't 0. Many threads run no scripts, or other ones.
    if (functions.value_or(0) == 0) functions = count;
  }
  return Outcome::data(
      Table{{"success", functions}, {"numThreads", answers.size()}, {"numPending", pending}});
}

Outcome NyDebugBottleneck::runMainThreadCode(const Table& arguments) {
  const Value& name = arguments["universe"];
  const Threads known = threads();
  auto thread = std::ranges::find_if(
      known, [&](auto& thread) { return name.isAbsent() || name == thread->name; });
  if (thread == known.end())
    return Outcome::error(
        formatText("Universe %s not found!", name.isAbsent() ? "(unspecified)" : name));
  const Value& timeout = arguments["timeout"];
  const Value seconds = timeout.isAbsent() ? kTimeout : numberOf(timeout);
  if (!seconds.isNumber() || !(seconds.number() > 0))
    return Outcome::error(formatText("Timeout must be positive: %s", timeout));

  auto promise = std::make_shared<std::promise<std::string>>();
  auto future = promise->get_future();
  (*thread)->send([promise = std::move(promise), code = arguments["code"].toText()](
                      NyDebugLoop& loop) { loop.runCode(code, promise); });
  if (auto answer = waitFor(std::move(future), seconds.number())) return Outcome::data(*answer);
  return Outcome::error("Code runner timed out for: " + (*thread)->name);
}

Outcome NyDebugBottleneck::attach(const Table& arguments) {
  const std::string url = urlOf(numberOf(arguments["port"]), arguments["service"]);
  const auto old = attachedUrl();
  Table answer = url == old ? Table{{"status", true}, {"message", "Already attached."}}
                            : setUrl(url, port_ != "none");
  answer.set("newBaseUrl", url);
  answer.set("oldBaseUrl", old);
  return Outcome::data(answer);
}

Outcome NyDebugBottleneck::detach(const Table&) {
  const auto old = attachedUrl();
  Table answer = setUrl(std::nullopt, true);
  answer.set("oldBaseUrl", old);
  return Outcome::data(answer);
}

}  // namespace talvo
