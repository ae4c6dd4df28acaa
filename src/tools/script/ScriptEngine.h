#pragma once

// Runs scripts in Lua 5.1, which can inspect and control the running app: lines typed at the
// prompt, the examples, and self-tests. Each thread has its own engine, created when a script first
// needs it.
//
//   AnyPromise answer = ScriptEngine::current().runP({"return 6 * 7"});
//
// A script uses the app through modules and objects:
//
//   local HxWorkerThread = require "HxWorkerThread"     -- a module (core/ModuleRegistry.h)
//   local store = HxWorkerThread.make("HxDocStoreMessageProcessor", path)
//   local document = wait(store:requestP("document", id, "main"))
//
// A module's functions take the same arguments as in C++ (ScriptValues.h tells how values are
// converted). An object's methods are the functions of the module with the name of its class. They
// get the object as their first argument. `require` also finds scripts (ScriptModules.h).
//
// While a script waits, its thread goes on with other work. Scripts can also wait inside `pcall`
// and in their own coroutines. They can't wait in a function that is called by C++ or by Lua
// itself, as in `table.sort` and `for ... in`.
//
// Precompiled scripts are refused, since they can crash the engine. Lua's own functions for files
// and for other programs are missing. Reading a global that was never set is an error.

#include <functional>
#include <string>
#include <vector>

#include "reactive/LkPromises.h"

struct lua_Debug;
struct lua_State;

namespace talvo {

class ScriptEngine;
class ScriptState;

/// Observes the scripts of a thread while they run.
class ScriptWatcher {
 public:
  virtual ~ScriptWatcher() = default;
  /// Called again and again while scripts run.
  virtual void onTick(lua_State*) {}
  /// Called before each line, if `ScriptEngine::setLineHook` has asked for it.
  virtual void onLine(lua_State*, lua_Debug*) {}
  /// Called when an error ends a coroutine or a function called by `pcall`, while its stack still
  /// exists.
  virtual void onFailure(lua_State*, std::string_view /*message*/) {}
  /// Called before a script with a name is compiled. The watcher may change the script's text.
  virtual void load(const std::string& /*name*/, std::string& /*text*/) {}
};

/// Functions that are called with each new engine, so that they can watch its scripts. They are
/// kept in `process.shared<ScriptWatchers>()`, and have to be added before other threads start.
struct ScriptWatchers {
  std::vector<std::function<void(ScriptEngine&)>> onNewEngine;
};

struct Script {
  std::string text;
  /// The script's name in error messages, such as "Foo.lua".
  std::string name = {};
  Values arguments = {};
};

class ScriptEngine final : public ModuleState {
 public:
  static ScriptEngine& current() { return Universe::current().state<ScriptEngine>(); }
  ScriptEngine();
  ~ScriptEngine() override;
  void releaseObjects() override;

  /// Runs the script, and resolves with the values that it returns. The script stops if nobody
  /// requests the outcome any more.
  AnyPromise runP(Script script);
  /// Returns whether the text is a whole script without syntax errors.
  bool canRun(const std::string& text) { return check(text) == Check::whole; }
  /// Returns whether the text is the beginning of a script, and needs more text.
  bool isUnfinished(const std::string& text) { return check(text) == Check::unfinished; }

  Value global(std::string_view name);
  void setGlobal(std::string_view name, const Value& value);
  std::vector<std::string> globalNames();
  /// Returns the name of a global that has this object. Empty if there is none.
  std::string nameOf(const Value& object);
  /// Returns the function in a form for scripts: if it returns a promise, the script waits for the
  /// promise and gets its data, or an error if the promise fails.
  Function asBlocking(const Function& function);

  /// Runs Lua's garbage collector, which releases what scripts no longer use.
  void collect() { collect(*state_); }

  /// Sets a function that is called again and again while scripts run. As soon as it returns true,
  /// all scripts fail.
  void stopWhen(std::function<bool()> isStopped) { isStopped_ = std::move(isStopped); }
  bool isStopped() const { return isStopped_ && isStopped_(); }

  // For tools that inspect scripts.

  /// Adds a watcher, which has to outlive all scripts.
  void addWatcher(ScriptWatcher& watcher) { watchers_.push_back(&watcher); }
  /// Starts or stops calling the watcher's `onLine`. Meanwhile scripts are 4 to 5 times slower.
  void setLineHook(ScriptWatcher& watcher, bool isWanted);
  /// Returns the text of a script after all watchers have had the chance to change it.
  std::string load(const std::string& name, std::string text) const;
  const std::vector<ScriptWatcher*>& watchers() const noexcept { return watchers_; }
  /// The watchers whose `onLine` is called.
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
