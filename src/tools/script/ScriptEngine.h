#pragma once

// Scripts in Lua 5.1, which question and drive the running app: what is typed at the prompt, the
// examples, self-tests. Each thread has an engine of its own, made when a script first needs it.
//
//   AnyPromise answer = ScriptEngine::current().runP({"return 6 * 7"});
//
// A script reaches the app by names:
//
//   local HxWorkerThread = require "HxWorkerThread"     -- a module (core/ModuleRegistry.h)
//   local store = HxWorkerThread.make("HxDocStoreMessageProcessor", path)
//   local document = wait(store:requestP("document", id, "main"))
//
// A module's functions are called as they are in C++ (how values cross is told in ScriptValues.h).
// An object's methods are the functions of the module that has the name of its class, called with
// the object first. `require` also finds scripts (ScriptModules.h).
//
// A script waits while its thread goes on, also inside `pcall` and in coroutines of its own. Where
// C++ or the engine itself calls a function of a script, as `table.sort` and `for ... in` do, it
// has to answer at once.
//
// Scripts are text: precompiled chunks, which can crash the engine, are refused. Nothing in the
// language itself reaches files or other programs. A global that was never set is an error.

#include <functional>
#include <string>
#include <vector>

#include "reactive/LkPromises.h"

struct lua_Debug;
struct lua_State;

namespace talvo {

class ScriptEngine;
class ScriptState;

/// Looks into the scripts of a thread while they run.
class ScriptWatcher {
 public:
  virtual ~ScriptWatcher() = default;
  /// Now and then.
  virtual void look(lua_State*) {}
  /// Before each line, for those who asked for it.
  virtual void reachLine(lua_State*, lua_Debug*) {}
  /// A coroutine fails, or what is called by `pcall`; its stack is still whole.
  virtual void noteFailure(lua_State*, std::string_view) {}
  /// A script is about to be compiled. The watcher may change its text.
  virtual void load(const std::string&, std::string&) {}
};

/// Who watches the scripts of all threads: `process.shared<ScriptWatchers>()`. Each is called when
/// a thread's engine is made. Filled before there are threads.
struct ScriptWatchers {
  std::vector<std::function<void(ScriptEngine&)>> join;
};

struct Script {
  std::string text;
  /// What errors call it: a file's name, such as "Foo.lua".
  std::string name = {};
  Values arguments = {};
};

class ScriptEngine final : public ModuleState {
 public:
  static ScriptEngine& current() { return Universe::current().state<ScriptEngine>(); }
  ScriptEngine();
  ~ScriptEngine() override;
  void letGo() override;

  /// Runs the script as long as the promise is wanted, and gives what it returns.
  AnyPromise runP(Script script);
  /// Whether it is a script, or could become one with more text.
  bool canRun(const std::string& text) { return check(text) == Check::whole; }
  bool isUnfinished(const std::string& text) { return check(text) == Check::unfinished; }

  Value global(std::string_view name);
  void setGlobal(std::string_view name, const Value& value);
  std::vector<std::string> globalNames();
  /// The name of a global that has this object; empty if there is none.
  std::string nameOf(const Value& object);
  /// The function as scripts call it: if it gives a promise, they wait for its data.
  Function waiting(const Function& function);

  /// Lets go of what scripts have dropped.
  void collect() { collect(*state_); }

  /// Asked again and again while scripts run; once it is true, they fail.
  void stopWhen(std::function<bool()> isStopped) { isStopped_ = std::move(isStopped); }
  bool isStopped() const { return isStopped_ && isStopped_(); }

  // For tools that look into scripts.

  /// The watcher outlives all scripts.
  void addWatcher(ScriptWatcher& watcher) { watchers_.push_back(&watcher); }
  /// Scripts are 4 to 5 times slower while anybody sees each line.
  void showLines(ScriptWatcher& watcher, bool isWanted);
  /// What a watcher makes of a script's text.
  std::string load(const std::string& name, std::string text) const;
  const std::vector<ScriptWatcher*>& watchers() const noexcept { return watchers_; }
  /// Those who see each line.
  const std::vector<ScriptWatcher*>& lineWatchers() const noexcept { return lineWatchers_; }
  const ScriptState& state() const noexcept { return *state_; }

 private:
  class Run;
  enum class Check : uint8_t { whole, unfinished, wrong };
  Check check(const std::string& text);
  static void collect(const ScriptState& state);

  const Ref<ScriptState> state_;
  std::function<bool()> isStopped_;
  std::vector<ScriptWatcher*> watchers_;
  std::vector<ScriptWatcher*> lineWatchers_;
};

}  // namespace talvo
