#pragma once

// What scripts have in their variables while their thread is halted, and code that runs among them
// (see NyDebugger.h). It looks from a coroutine of its own, so that it doesn't stand in the stacks
// that it shows.

#include "tools/script/ScriptEngine.h"

namespace talvo {

class NyDebugInspector {
 public:
  explicit NyDebugInspector(const ScriptEngine& engine);

  /// Looks at these coroutines, the innermost first, until `letGo`. Gives their frames, which are
  /// counted from 1 on.
  Table lookAt(const std::vector<lua_State*>& coroutines);
  void letGo() { call("letGo", {}); }

  /// The answer to a command about a frame or an object, such as "stack"; absent when there is no
  /// such thing.
  Value answer(const char* command, const Value& which, const Value& code = {}) {
    return call(command, {which, code})[0];
  }
  /// Whether code that runs in the innermost frame is well; then whether it gives something true,
  /// or the reason.
  Values check(std::string_view code) { return call("check", {code}); }
  /// How many functions have that line.
  int countFunctions(std::string_view chunkName, double lineNumber) {
    return static_cast<int>(call("countFunctions", {chunkName, lineNumber})[0].number());
  }
  /// The function that runs what a developer types, and gives what it prints.
  Function interactive() { return call("getInteractive", {})[0].function(); }

 private:
  Values call(const char* function, const Values& arguments,
              const std::vector<lua_State*>& coroutines = {});

  lua_State* own_ = nullptr;
};

}  // namespace talvo
