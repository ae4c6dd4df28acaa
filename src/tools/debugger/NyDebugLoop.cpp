#include "tools/debugger/NyDebugLoop.h"

#include <algorithm>

#include "core/Contains.h"
#include "core/HxTimer.h"
#include "core/LkLogging.h"
#include "platform/Threads.h"
#include "tools/debugger/NyDebugBottleneck.h"
#include "tools/script/ScriptValues.h"

namespace talvo {

namespace {

constexpr std::string_view kTask = "NyDebugLoop";
constexpr double kPause = 0.3;  // seconds until a halted thread checks again whether to end

Log& log() { return LkLogging::log("NyDebugLoop"); }

/// Returns whether a stack frame belongs to the code that halts a thread or reads its stack. Such
/// frames aren't shown.
bool isOfDebugger(const Traceback::Frame& frame) {
  constexpr std::string_view kFiles[] = {
      "Error.cpp",      "HxDebugTraceback.cpp", "LinuxThreads_stack.cpp",
      "NyDebugger.cpp", "NyDebugLoop.cpp",      "NyDebugLoop.h"};
  return contains(kFiles, frame.file);
}

/// Returns whether a stack frame belongs to the script engine.
bool isOfEngine(const Traceback::Frame& frame) {
  return frame.file.starts_with("ScriptEngine.") || frame.file.starts_with("ScriptValues.") ||
         frame.file == "NyCoroutineSupport.cpp";
}

Table recordOf(const Traceback::Frame& frame) {
  return {{"name", frame.function.empty() ? "< ? >" : frame.function},
          {"namewhat", ""},
          {"what", "C++"},
          {"chunk", frame.file},
          {"currentline", frame.line}};
}

/// Returns the frames of a stack, innermost first, without those of the debugger.
std::vector<Traceback::Frame> framesOutsideDebugger(const Traceback& stack) {
  std::vector<Traceback::Frame> frames = stack.frames();
  frames.erase(frames.begin(), std::ranges::find_if_not(frames, isOfDebugger));
  return frames;
}

/// Returns the running coroutines, innermost first: the given one, if any, and those that wait for
/// it.
std::vector<lua_State*> runningScripts(lua_State* innermost) {
  std::vector<lua_State*> scripts;
  if (innermost) scripts.push_back(innermost);
  for (auto* task = NyCoroutineSupport::current(); task; task = NyCoroutineSupport::callerOf(*task))
    if (auto* script = dynamic_cast<ScriptCoroutine*>(task); script && script->lua != innermost)
      scripts.push_back(script->lua);
  return scripts;
}

int countLevels(lua_State* script) {
  lua_Debug level;
  int count = 0;
  while (lua_getstack(script, count, &level)) count++;
  return count;
}

}  // namespace

void setOrClear(std::vector<Breakpoint>& breakpoints, const Breakpoint& breakpoint, bool isSet) {
  auto known =
      std::ranges::find_if(breakpoints, [&](auto& other) { return other.isAt(breakpoint); });
  if (known == breakpoints.end()) {
    if (isSet) breakpoints.push_back(breakpoint);
  } else if (isSet) {
    *known = breakpoint;
  } else {
    breakpoints.erase(known);
  }
}

DebuggedThread::DebuggedThread(unsigned id, Universe& universe)
    : id(id),
      name(universe.name().empty() ? "Unnamed" : universe.name()),
      readStack(universe.process().platform<Threads>().stackReader()),
      mailbox_(universe.mailbox()) {}

void DebuggedThread::send(Task<NyDebugLoop> task) {
  tasks_.enqueue(std::move(task));
  mailbox_->post(Message(Message::Kind::notification, PlainValues::named(kTask)), true);
}

void NyDebugLoop::begin(NyDebugBottleneck& hub, unsigned id) {
  Universe& universe = Universe::current();
  thread_ = std::make_shared<DebuggedThread>(id, universe);
  hub_ = &hub;
  universe.addMessageHandler(Message::Kind::notification, [this](const Message& message) {
    if (message.name() == kTask) runTasks();
  });
  universe.addTerminateHandler([this] { end(); });
  log().debug("ObDebugger init'd for thread %d", id);
  setBreakpoints(hub.addThread(thread_));
  log().debug("Received initial breakpoints: %d", breakpoints_.size());
}

void NyDebugLoop::watch(ScriptEngine& engine) {
  if (!thread_) return;
  engine_ = &engine;
  inspector_.emplace(engine);
  engine.addWatcher(*this);
  updateLineHook();
  // Lets the debugger stop a developer's code that never ends. On the main thread, a person can do
  // that.
  if (thread_->id != 0)
    engine.stopWhen(
        [this] { return hub_->hasEnded() || (taskDue_ && HxTimer::now() > *taskDue_); });
}

void NyDebugLoop::end() {
  auto thread = std::exchange(thread_, nullptr);
  log().debug("Requesting termination: %d", thread->id);
  hub_->removeThread(*thread);
  log().debug("Termination accepted: %d", thread->id);
  thread->tasks_.close();
  log().debug("Thread terminating: %d", thread->id);
}

void NyDebugLoop::runTasks(lua_State* script) {
  if (!thread_ || isHalted_) return;
  int count = 0;
  for (; auto task = thread_->tasks_.dequeue(0); count++) run(*task);
  if (count > 0) log().debug("Processed %d messages.", count);
  if (std::exchange(willPause_, false)) halt("pause", script);
}

void NyDebugLoop::halt(std::string_view reason, lua_State* script) noexcept {
  if (!thread_ || isHalted_) return;
  if (isRunningCode_) {
    log().error(
        "Halting from inside a task started by Ostrel is not supported. You can work around this with an event loop post.");
    return;
  }
  isHalted_ = true;
  step_.reset();
  reason_ = reason;
  run([&](auto&) { lookAround(script); });
  hub_->addHalted(thread_);
  while (isHalted_) {
    if (auto task = thread_->tasks_.dequeue(kPause)) {
      run(*task);
    } else if (thread_->id == 0 && isStopped()) {
      resume();
    }
  }
  constexpr const char* kSteps[] = {"Into", "Over", "Out"};
  log().debug("Exiting halt() with stepIntent %s",
              step_ ? kSteps[static_cast<size_t>(*step_)] : "Run");
  hub_->removeHalted(thread_);
  frames_ = {};
  if (!inspector_) return;
  run([](NyDebugLoop& self) {
    self.inspector_->release();
    self.updateLineHook();
  });
}

void NyDebugLoop::run(const Task<NyDebugLoop>& task) noexcept {
  constexpr double kLongest = 60;
  const auto before = std::exchange(taskDue_, HxTimer::now() + kLongest);
  Universe::guarded("the debugger", [&] { task(*this); });
  taskDue_ = before;
}

void NyDebugLoop::haltAtError(std::string_view message, lua_State* script) noexcept {
  const uint64_t now = Universe::current().messagesDelivered();
  const auto& [then, text] = lastError_;
  if (isHalted_ || isStopped() || (then == now && !text.empty() && message.ends_with(text))) return;
  lastError_ = {now, std::string(message)};
  halt(message, script);
}

void NyDebugLoop::onFailure(lua_State* lua, std::string_view message) {
  if (thread_ && hub_->breakOnThrow) haltAtError(message, lua);
}

void NyDebugLoop::lookAround(lua_State* script) {
  // Use the slower way to read the stack. The faster one needs frame pointers, which Lua doesn't
  // have.
  const void* addresses[200];
  const size_t count = HxDebugTraceback::unwind(addresses, std::size(addresses));
  auto frames = framesOutsideDebugger(
      Traceback::ofBytes({reinterpret_cast<const char*>(addresses), count * sizeof *addresses}));
  auto engine = std::ranges::find_if(frames, isOfEngine);
  Table scripts;
  scripts_.clear();
  if (engine_ && engine != frames.end()) {
    scripts_ = runningScripts(script);
    if (scripts_.empty()) scripts_.push_back(engine_->state().get());
    levels_ = countLevels(scripts_[0]);
    scripts = inspector_->lookAt(scripts_);
  }
  Table all;
  for (auto frame = frames.begin(); frame != engine; ++frame) all.append(recordOf(*frame));
  scriptsBegin_ = all.length();
  for (auto [level, frame] : scripts) all.append(frame);
  scriptsEnd_ = all.length();
  for (auto frame = engine; frame != frames.end(); ++frame)
    if (!isOfEngine(*frame)) all.append(recordOf(*frame));
  frames_ = all;
}

Table NyDebugLoop::framesOf(const Traceback& stack) {
  Table frames;
  for (const Traceback::Frame& frame : framesOutsideDebugger(stack)) frames.append(recordOf(frame));
  return frames;
}

PlainValues NyDebugLoop::inspect(const std::string& command, const PlainValues& parameters) {
  try {
    return PlainValues::named("data", answer(command, parameters.values()[0].table()));
  } catch (const std::exception& error) {
    return PlainValues::named("error", Value(error.what()));
  }
}

Value NyDebugLoop::answer(const std::string& command, const Table& parameters) {
  if (command == "traceback") {
    Table frames = frames_.tableOrEmpty().copy();
    frames.set("reason", reason_);
    frames.set("thread", thread_->id);
    return frames;
  }
  if (command == "objectInfo") {
    const Value& id = parameters["marshal_value"];
    Value items = inspector_ ? inspector_->answer("objectInfo", id) : Value();
    if (items.isAbsent()) log().warn("Cannot locate marshalled object for id %d", id);
    return items;
  }
  const double level = parameters["level"].number();
  const Value frame = frames_.tableOrEmpty()[level];
  if (command == "runLua") {
    if (!inspector_) ScriptEngine::current();  // creates the engine, and with it the inspector
    const bool isScripts = level > scriptsBegin_ && level <= scriptsEnd_;
    return inspector_->answer("runLua", isScripts ? level - scriptsBegin_ : 0, parameters["code"]);
  }
  if (frame.isAbsent()) {
    log().error("Can't get info for %s: %s : %d", command == "code" ? "code chunk" : "stack",
                thread_->name, level);
    return command == "code" ? Value(Table()) : Value();
  }
  if (command == "code") {
    auto chunk = chunks_.find(frame.table()["chunk"].toText());
    return Table{{"code", chunk == chunks_.end() ? "No source available" : chunk->second},
                 {"line", frame.table()["currentline"]}};
  }
  if (level > scriptsBegin_ && level <= scriptsEnd_)
    return inspector_->answer("stack", level - scriptsBegin_);
  return Table{{"fenv", Table()}, {"upvalue", Table()}, {"local", Table()}};
}

void NyDebugLoop::setBreakpoints(std::vector<Breakpoint> breakpoints) {
  breakpoints_ = std::move(breakpoints);
  updateLineHook();
}

void NyDebugLoop::updateLineHook() {
  if (engine_) engine_->setLineHook(*this, !breakpoints_.empty() || step_);
}

int NyDebugLoop::setClearBreakpoint(bool isSet, const Breakpoint& breakpoint) {
  auto breakpoints = breakpoints_;
  setOrClear(breakpoints, breakpoint, isSet);
  setBreakpoints(std::move(breakpoints));
  const int count =
      inspector_ ? inspector_->countFunctions(breakpoint.chunkName, breakpoint.lineNumber) : 0;
  log().debug("Done with scan '%s' @ %d . %d functions modified", breakpoint.chunkName,
              breakpoint.lineNumber, count);
  return count;
}

bool NyDebugLoop::endsStep(lua_State* lua, lua_Debug* line) const {
  if (!step_ || isRunningCode_) return false;
  lua_getinfo(lua, "S", line);
  if (std::string_view(line->source) == "=engine") return false;
  if (*step_ == Step::into) return true;
  auto script = std::ranges::find(scripts_, lua);
  if (script == scripts_.end()) return false;  // this coroutine began after the step
  lua_Debug deeper;
  return script != scripts_.begin() ||
         !lua_getstack(lua, *step_ == Step::out ? levels_ - 1 : levels_, &deeper);
}

void NyDebugLoop::onLine(lua_State* lua, lua_Debug* line) {
  if (isHalted_ || !thread_) return;
  const bool isStep = endsStep(lua, line);
  auto isHere = [&](const Breakpoint& breakpoint) {
    if (breakpoint.lineNumber != line->currentline) return false;
    lua_getinfo(lua, "S", line);
    const std::string_view source = line->source;
    return source.substr(source.starts_with('@') || source.starts_with('=')) ==
           breakpoint.chunkName;
  };
  auto breakpoint = std::ranges::find_if(breakpoints_, isHere);
  if ((breakpoint == breakpoints_.end() && !isStep) || isStopped()) return;
  if (isStep) return halt("step", lua);
  std::string reason = "breakpoint";
  if (breakpoint->code) {
    Values result{true, false};
    isHalted_ = true;  // so that the condition itself can't halt
    run([&](auto&) {
      inspector_->lookAt({lua});
      result = inspector_->check(*breakpoint->code);
      inspector_->release();
    });
    isHalted_ = false;
    if (result[0].isTrue() && !result[1].isTrue()) return;
    if (!result[0].isTrue()) {
      log().warn("Breakpoint action failed to run: %s", result[1]);
      reason += " breakpoint code error: " + result[1].toText();
    }
  }
  halt(reason, lua);
}

void NyDebugLoop::load(const std::string& name, std::string& text) {
  if (!thread_) return;
  if (auto replacement = hub_->replacementOf(name)) text = *replacement;
  chunks_[name] = text;
}

void NyDebugLoop::runCode(const std::string& code,
                          std::shared_ptr<std::promise<std::string>> answer) {
  log().debug("Running code : %s", code);
  ScriptEngine& engine = ScriptEngine::current();
  isRunningCode_ = true;
  AnyPromise result = engine.runP({.text = "local run, code = ... return run(code)",
                                   .arguments = {inspector_->interactive(), code}});
  result.runUntilDone();
  if (result->isResolved()) {
    // Read the outcome directly. While a callback of a promise hangs, such as a halted script,
    // callbacks for new promises might not be called.
    answer->set_value(result->outcome().message());
  } else {
    result
        ->whenResolvedDo([answer](const Outcome& outcome) { answer->set_value(outcome.message()); })
        ->runUntilDone();
  }
  isRunningCode_ = false;
}

}  // namespace talvo
