#pragma once

// The part of the debugger that runs in each thread (see NyDebugger.h). A thread is halted when an
// error is thrown, when a script reaches a breakpoint, when code asks for it, or when a developer
// pauses it. A halted thread does nothing but answer the hub's requests, until it is told to
// continue.

#include <atomic>

#include "core/HxDebugTraceback.h"
#include "core/Table.h"
#include "tools/debugger/NyDebugInspector.h"
#include "tools/debugger/NyDebugQueue.h"
#include "tools/script/ScriptEngine.h"

namespace talvo {

class NyDebugBottleneck;
class NyDebugLoop;

/// A line where scripts halt.
struct Breakpoint {
  std::string chunkName;  ///< such as "Foo.lua"
  double lineNumber = 0;  ///< from a request, so it may be any number
  /// Code that returns a condition, such as "return x > 3". It can use the variables there. The
  /// script only halts if the result is true, or if the code fails.
  std::optional<std::string> code = {};

  bool isAt(const Breakpoint& other) const {
    return lineNumber == other.lineNumber && chunkName == other.chunkName;
  }
};
/// Adds a breakpoint to a list, in the place of the one on the same line if there is one. Or, if
/// `isSet` is false, removes the one on that line.
void setOrClear(std::vector<Breakpoint>& breakpoints, const Breakpoint& breakpoint, bool isSet);

/// How other threads refer to a thread that is watched. The thread may have ended already.
class DebuggedThread {
 public:
  DebuggedThread(unsigned id, Universe& universe);

  const unsigned id;
  const std::string name;
  const std::function<std::string()> readStack;  ///< see Threads::stackReader

  /// Makes the thread run the task: between two messages, soon if it is running a script, or at
  /// once if it is halted.
  void send(Task<NyDebugLoop> task);
  /// Makes the thread call `work`, as `send` does, and returns a future for the result. If the
  /// thread ends first, the future throws an exception; `waitFor` handles that.
  template <class F>
  auto ask(F work) {
    using Answer = std::invoke_result_t<F&, NyDebugLoop&>;
    auto answer = std::make_shared<std::promise<Answer>>();
    send([answer, work = std::move(work)](NyDebugLoop& loop) { answer->set_value(work(loop)); });
    return answer->get_future();
  }

 private:
  friend class NyDebugLoop;
  TransitQueue<Task<NyDebugLoop>> tasks_;
  const std::shared_ptr<Mailbox> mailbox_;
};

class NyDebugLoop final : public ModuleState, public ScriptWatcher {
 public:
  /// Starts watching the calling thread. This ends with the thread.
  void begin(NyDebugBottleneck& hub, unsigned id);
  /// Starts watching the thread's scripts.
  void watch(ScriptEngine& engine);

  /// Halts the thread, and returns when it may continue. `script` is the coroutine that caused it,
  /// if any. Does nothing if the thread is halted already. The main thread also continues when a
  /// person stops its script or ends the program.
  void halt(std::string_view reason, lua_State* script = nullptr) noexcept;
  /// Halts the thread, as `halt` does, because an error was thrown. An error that passes through
  /// scripts and their callers is reported here several times, but halts the thread only once.
  void haltAtError(std::string_view message, lua_State* script = nullptr) noexcept;

  /// Returns the frames of a stack as commands do: innermost first, without those of the debugger.
  static Table framesOf(const Traceback& stack);

  // Called by the hub's tasks.

  void pause() noexcept { willPause_ = !isHalted_; }
  void resume() noexcept { willPause_ = isHalted_ = false; }
  /// Where a script halts again if it continues for one step only: before the next line in any
  /// function (`into`), in the same function or its callers (`over`), or in its callers (`out`).
  enum class Step : uint8_t { into, over, out };
  void resumeFor(Step step) noexcept {
    resume();
    step_ = step;
  }
  /// Carries out a command about the halted thread, such as "stack". Returns values with the name
  /// "data" and the result, or with the name "error" and the message.
  PlainValues inspect(const std::string& command, const PlainValues& parameters);
  void setBreakpoints(std::vector<Breakpoint> breakpoints);
  /// Sets or removes a breakpoint, and returns how many functions have code on its line.
  int setClearBreakpoint(bool isSet, const Breakpoint& breakpoint);
  /// Runs code that a developer has typed. When it has finished, `answer` gets what it printed and
  /// the value of an expression, or else the error's message.
  void runCode(const std::string& code, std::shared_ptr<std::promise<std::string>> answer);

  void releaseObjects() override { frames_ = {}; }

 private:
  void onTick(lua_State* lua) override { runTasks(lua); }
  void onLine(lua_State* lua, lua_Debug* line) override;
  void onFailure(lua_State* lua, std::string_view message) override;
  void load(const std::string& name, std::string& text) override;

  void updateLineHook();
  bool endsStep(lua_State* lua, lua_Debug* line) const;
  void runTasks(lua_State* script = nullptr);
  void run(const Task<NyDebugLoop>& task) noexcept;
  void end();
  bool isStopped() const { return engine_ && engine_->isStopped(); }
  void lookAround(lua_State* script);
  Value answer(const std::string& command, const Table& parameters);

  std::shared_ptr<DebuggedThread> thread_;  // null if the debugger doesn't watch this thread
  NyDebugBottleneck* hub_ = nullptr;
  ScriptEngine* engine_ = nullptr;  // once the thread runs scripts
  std::optional<NyDebugInspector> inspector_;
  std::map<std::string, std::string> chunks_;  // the texts of scripts, by their names
  std::vector<Breakpoint> breakpoints_;

  bool willPause_ = false;
  bool isRunningCode_ = false;
  std::optional<double> taskDue_;               // when a developer's code is stopped
  std::pair<uint64_t, std::string> lastError_;  // the number of messages before it, and its text

  bool isHalted_ = false;
  std::string reason_;
  Value frames_;             // a list of all, the innermost first; absent while the thread runs
  size_t scriptsBegin_ = 0;  // the scripts' frames among them
  size_t scriptsEnd_ = 0;

  std::optional<Step> step_;         // while a script continues for one step
  std::vector<lua_State*> scripts_;  // those running when the step began, innermost first
  int levels_ = 0;                   // stack depth of the innermost one
};

}  // namespace talvo
