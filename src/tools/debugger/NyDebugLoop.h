#pragma once

// The debugger's part in each thread that it watches (see NyDebugger.h). A thread is halted when an
// error is thrown, when a script reaches a breakpoint, when code asks for it, or when a developer
// pauses it. It then waits right where it is, and answers what the hub asks, until it is told to go
// on.

#include <atomic>

#include "core/HxDebugTraceback.h"
#include "core/Table.h"
#include "tools/debugger/NyDebugInspector.h"
#include "tools/debugger/NyDebugQueue.h"
#include "tools/script/ScriptEngine.h"

namespace talvo {

class NyDebugBottleneck;
class NyDebugLoop;

/// Where scripts halt.
struct Breakpoint {
  std::string chunkName;  ///< such as "Foo.lua"
  double lineNumber = 0;  ///< as it was given
  /// Runs among the variables there. Unless it gives something true, the script goes on.
  std::optional<std::string> code = {};

  bool isAt(const Breakpoint& other) const {
    return lineNumber == other.lineNumber && chunkName == other.chunkName;
  }
};

/// A thread as all others know it. It may have ended.
class DebuggedThread {
 public:
  DebuggedThread(unsigned id, Universe& universe);

  const unsigned id;
  const std::string name;
  const std::function<std::string()> readStack;  ///< see Threads::stackReader

  /// The thread runs the errand between two messages, or soon if it runs a script; at once while it
  /// is halted.
  void send(Errand<NyDebugLoop> errand);
  /// The same; the answer is that of the errand, if it is ever run.
  template <class F>
  auto ask(F work) {
    using Answer = std::invoke_result_t<F&, NyDebugLoop&>;
    auto answer = std::make_shared<std::promise<Answer>>();
    send([answer, work = std::move(work)](NyDebugLoop& loop) { answer->set_value(work(loop)); });
    return answer->get_future();
  }

 private:
  friend class NyDebugLoop;
  TransitQueue<Errand<NyDebugLoop>> errands_;
  const std::shared_ptr<Mailbox> mailbox_;
};

class NyDebugLoop final : public ModuleState, public ScriptWatcher {
 public:
  /// The calling thread takes part until it ends.
  void begin(NyDebugBottleneck& hub, unsigned id);
  /// So do its scripts.
  void watch(ScriptEngine& engine);

  /// Waits until the thread may go on; a script's coroutine if that is what halts. Does nothing
  /// while the thread is halted already. The main thread also goes on when a person stops its
  /// script, or ends the program.
  void halt(std::string_view reason, lua_State* script = nullptr) noexcept;
  /// The same for an error. As it makes its way through scripts and their callers it is told again.
  void haltAtError(std::string_view message, lua_State* script = nullptr) noexcept;

  /// The frames as commands answer them, innermost first, without the debugger's own.
  static Table framesOf(const Traceback& stack);

  // Errands of the hub.

  void pause() noexcept { willPause_ = !isHalted_; }
  void goOn() noexcept { willPause_ = isHalted_ = false; }
  /// Where a script halts again that goes on by a step: before its next line in any function, in
  /// the same one or its callers, or in these alone.
  enum class Step : uint8_t { into, over, out };
  void take(Step step) noexcept {
    goOn();
    step_ = step;
  }
  /// The answer to a command about the halted thread, such as "stack".
  PlainValues inspect(const std::string& command, const PlainValues& parameters);
  void setBreakpoints(std::vector<Breakpoint> breakpoints);
  /// Gives how many functions have that line.
  int setClearBreakpoint(bool isSet, const Breakpoint& breakpoint);
  /// Runs what a developer has typed; what it prints comes once it is done.
  void runCode(const std::string& code, std::shared_ptr<std::promise<std::string>> answer);

  void letGo() override { frames_ = {}; }

 private:
  void look(lua_State* lua) override { runErrands(lua); }
  void reachLine(lua_State* lua, lua_Debug* line) override;
  void noteFailure(lua_State* lua, std::string_view message) override;
  void load(const std::string& name, std::string& text) override;

  void showLines();
  bool endsStep(lua_State* lua, lua_Debug* line) const;
  void runErrands(lua_State* script = nullptr);
  void run(const Errand<NyDebugLoop>& errand) noexcept;
  void end();
  bool isStopped() const { return engine_ && engine_->isStopped(); }
  void lookAround(lua_State* script);
  Value answer(const std::string& command, const Table& parameters);

  std::shared_ptr<DebuggedThread> thread_;  // null for one that the debugger doesn't watch
  NyDebugBottleneck* hub_ = nullptr;
  ScriptEngine* engine_ = nullptr;  // once the thread runs scripts
  std::optional<NyDebugInspector> inspector_;
  std::map<std::string, std::string> chunks_;  // the texts of scripts, by their names
  std::vector<Breakpoint> breakpoints_;

  bool willPause_ = false;
  bool isRunningCode_ = false;
  std::optional<double> errandDue_;             // when what a developer runs is stopped
  std::pair<uint64_t, std::string> lastError_;  // after how many messages, and its text

  bool isHalted_ = false;
  std::string reason_;
  Table frames_;             // all, the innermost first
  size_t scriptsBegin_ = 0;  // which of them are scripts'
  size_t scriptsEnd_ = 0;

  std::optional<Step> step_;         // on its way
  std::vector<lua_State*> scripts_;  // the coroutines that ran when it began, the innermost first
  int levels_ = 0;                   // of the innermost
};

}  // namespace talvo
