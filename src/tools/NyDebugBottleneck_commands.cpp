// What a developer can ask the debugger's hub for.

#include <algorithm>
#include <cstdlib>

#include "core/Format.h"
#include "core/Literals.h"
#include "core/LkLogging.h"
#include "kernel/NyConfiguration.h"
#include "tools/NyDebugBottleneck.h"

namespace talvo {

namespace {

// The hub waits for the answer on its own thread, so this also limits how long a silent thread can
// hold up other requests.
constexpr double kPatience = 5;  // seconds that a halted thread has to answer

// A parameter that a command declares. `Command::check` uses it to fill in, convert or reject what
// the developer has sent.
struct Expected {
  enum class Kind : uint8_t { optionalNumber, number, text };  // an optional number is 1
  const char* name;
  Kind kind;
};
constexpr Expected kThread{"thread", Expected::Kind::optionalNumber};

// Arguments from a query are texts, so "3" has to become 3 here. "3x" gives an absent value
// because something is left after the number, and so does a text that is a literal of another
// type.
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

}  // namespace

// An entry in the table of commands. `check` runs before `carryOut`, so a command can count on its
// declared parameters being there with the right type.
struct NyDebugBottleneck::Command {
  std::vector<Expected> parameters;
  std::function<Outcome(NyDebugBottleneck&, const Table& arguments)> carryOut;
  /// The answer's `message`, if it isn't the path's name.
  std::string message = {};

  /// The arguments as the command takes them, or an error.
  Outcome check(const Table& given, const std::string& name) const {
    // Works on a copy, so the given table stays as it is. Arguments that the command doesn't
    // declare are passed along.
    Table arguments = given.copy();
    for (const auto& [parameter, kind] : parameters) {
      const bool isText = kind == Expected::Kind::text;
      Value value = given[parameter];
      // The default has to be set before the test for a missing value, or leaving out an optional
      // number would be an error.
      if (value.isAbsent() && kind == Expected::Kind::optionalNumber) value = 1;
      if (value.isAbsent())
        return Outcome::error(formatText("Missing required %s parameter '%s' for command '%s'",
                                         isText ? "string" : "number", parameter, name));
      // Turns a malformed number into an absent value, so that the second test can tell it from a
      // missing one. With thread=abc the command fails, although it could have done without the
      // parameter.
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
  // Built at the first call and kept until the program ends, so the returned pointers stay valid.
  // "/continueAll" answers under the name "continue", like the command for a single thread.
  static const std::map<std::string_view, Command> commands = {
      {"/traceback",
       {{kThread},
        [](Hub& hub, const Table& arguments) { return hub.inspect("traceback", arguments); }}},
      {"/listThreads", {{}, &Hub::listThreads}},
      {"/pause", {{}, &Hub::pause}},
      {"/continue", {{kThread}, &Hub::goOn}},
      {"/continueAll", {{kThread}, &Hub::goOnAll, "continue"}},
      {"/toggleBreakOnThrow", {{}, &Hub::toggleBreakOnThrow}},
      {"/toggleBreakOnHalt", {{}, &Hub::toggleBreakOnHalt}},
      {"/takeProfilingSample", {{}, &Hub::takeProfilingSample}},
      {"/listProfilerSamples", {{}, &Hub::listProfilerSamples}},
      {"/kill", {{}, &Hub::kill}},
  };
  auto found = commands.find(path);
  return found == commands.end() ? nullptr : &found->second;
}

Table NyDebugBottleneck::carryOut(const std::string& path, const Value& arguments) {
  const Command* command = find(path);
  if (!command) return {{"message", "error"}, {"value", "Command '" + path + "' not understood"}};
  // A known path begins with a slash, so this gives "traceback" for "/traceback".
  const std::string name = path.substr(1);
  // A body whose value isn't a table counts as no arguments at all.
  Outcome outcome = command->check(arguments.isTable() ? arguments.table() : Table(), name);
  if (outcome.isData()) outcome = command->carryOut(*this, outcome[0].table());
  if (outcome.isData())
    return {{"message", command->message.empty() ? name : command->message}, {"value", outcome[0]}};
  // The code is the error's second value, such as "nothalted", which a client can test without
  // reading the message.
  return {{"message", "error"}, {"value", outcome[0]}, {"code", outcome[1]}};
}

Outcome NyDebugBottleneck::listThreads(const Table&) {
  auto isIn = [](const Threads& threads, auto& thread) {
    return std::ranges::find(threads, thread) != threads.end();
  };
  // Sorts a copy by id, so the hub's own list keeps the order in which threads were added.
  Threads threads = threads_;
  std::ranges::sort(threads, {}, [](auto& thread) { return thread->id; });
  Table list;
  for (auto& thread : threads) {
    Table entry = record(*thread);
    entry.set("halted", isIn(halted_, thread));
    // `halted` is in each entry, but `pausing` is there only when it is true.
    if (isIn(pausing_, thread)) entry.set("pausing", true);
    list.append(entry);
  }
  return Outcome::data(list);
}

Outcome NyDebugBottleneck::pause(const Table&) {
  int count = 0;
  for (auto& thread : threads_) {
    // Halted threads and those already asked are passed over, so none is asked twice. The answer
    // counts the new requests: with three threads, one halted and one pausing, it is 1.
    if (std::ranges::find(halted_, thread) != halted_.end()) continue;
    if (std::ranges::find(pausing_, thread) != pausing_.end()) continue;
    pausing_.push_back(thread);
    thread->send(&NyDebugLoop::pause);
    count++;
  }
  return Outcome::data(count);
}

std::shared_ptr<DebuggedThread> NyDebugBottleneck::haltedThread(const Table& arguments) const {
  if (halted_.empty()) return nullptr;
  auto isMeant = [&](auto& thread) { return thread->id == arguments["thread"].number(); };
  auto found = std::ranges::find_if(halted_, isMeant);
  // If the wanted thread isn't halted, the one that has been halted longest is taken, since
  // `addHalted` appends at the end. With threads 7 and then 9 halted, the default of 1 finds 7.
  return found == halted_.end() ? halted_.front() : *found;
}

namespace {
Outcome notHalted(const char* deed, const Table& arguments) {
  return Outcome::error(
      formatText("Can't %s.  Thread %d is not currently halted.", deed, arguments["thread"]),
      "nothalted");
}
}  // namespace

Outcome NyDebugBottleneck::goOn(const Table& arguments) {
  auto thread = haltedThread(arguments);
  if (!thread) return notHalted("continue", arguments);
  // Taken off the list before it is released, so a repeated request can't pick it again. The local
  // pointer keeps the thread's object alive meanwhile.
  std::erase(halted_, thread);
  thread->send(&NyDebugLoop::goOn);
  return Outcome::data("ok");
}

Outcome NyDebugBottleneck::goOnAll(const Table& arguments) {
  // The thread's number plays no part in what is released; it is only needed for the text of this
  // error.
  if (halted_.empty() && pausing_.empty()) return notHalted("continue", arguments);
  // Pausing threads are released too and leave their list, so a later pause asks them again.
  for (Threads* threads : {&halted_, &pausing_})
    for (auto& thread : std::exchange(*threads, {})) thread->send(&NyDebugLoop::goOn);
  return Outcome::data("ok");
}

Outcome NyDebugBottleneck::inspect(const std::string& command, const Table& arguments) {
  auto thread = haltedThread(arguments);
  if (!thread) return notHalted(("get " + command).c_str(), arguments);
  // The function runs on the halted thread and may outlast this call if the time runs out, so it
  // holds copies of the command and the arguments. The arguments travel as PlainValues, not as a
  // table of the hub.
  auto answer = thread->ask(kPatience, [=, parameters = PlainValues(Value(arguments))](auto& loop) {
    return loop.inspect(command, parameters);
  });
  if (answer) return Outcome(answer->name(), answer->values());
  // The thread stays in the list of halted ones, so the developer can ask again or let it
  // continue.
  log().warn("Timed out receiving from resultQueue.");
  return Outcome::error("Timeout awaiting response");
}

Outcome NyDebugBottleneck::toggleBreakOnThrow(const Table&) {
  const bool isOn = !breakOnThrow;
  // If the setting can't be saved, this is only logged. The switch below still takes effect for
  // the running app.
  Outcome kept = NyConfiguration::update(
      [&](Configuration& configuration) { configuration.set("ObDebugger", "breakOnThrow", isOn); });
  if (!kept.isData())
    log().error("Failed to write ObDebugger.breakOnThrow into kernel config: %s", kept.message());
  breakOnThrow = isOn;
  return Outcome::data(isOn);
}

Outcome NyDebugBottleneck::toggleBreakOnHalt(const Table&) {
  // Unlike the switch for thrown errors, this one isn't saved in the configuration. The answer is
  // the new state.
  return Outcome::data(breakOnHalt = !breakOnHalt);
}

Outcome NyDebugBottleneck::takeProfilingSample(const Table&) {
  // Samples every registered thread, halted or not. Samples from repeated calls pile up until they
  // are listed.
  for (auto& thread : threads_) {
    Table sample = record(*thread);
    sample.set("frames", NyDebugLoop::framesOf(Traceback::ofBytes(thread->readStack())));
    samples_.emplace_back(Value(sample));
  }
  return Outcome::data("ok");
}

Outcome NyDebugBottleneck::listProfilerSamples(const Table&) {
  Table list;
  // Takes the samples out of the hub, so each is listed once and a second call gives an empty
  // list.
  for (const PlainValues& sample : std::exchange(samples_, {})) list.append(sample.values()[0]);
  return Outcome::data(list);
}

// Ends the app at once, without running destructors or exit handlers, so the developer gets no
// answer. On POSIX systems the parent process sees the low eight bits of the status: 256 - 99 =
// 157.
Outcome NyDebugBottleneck::kill(const Table&) { std::_Exit(-99); }

}  // namespace talvo
