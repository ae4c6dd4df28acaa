#pragma once

// Reads the variables of scripts while their thread is halted, and runs code that can use them (see
// NyDebugger.h). It runs in a coroutine of its own, so that it doesn't appear in the stacks that it
// shows.

#include "tools/script/ScriptEngine.h"

namespace talvo {

class NyDebugInspector {
 public:
  explicit NyDebugInspector(const ScriptEngine& engine);

  /// Selects the coroutines to inspect, innermost first, until `release` is called. Returns a list
  /// of their stack frames. The other functions refer to a frame by its index there, from 1.
  Table lookAt(const std::vector<lua_State*>& coroutines);
  void release() { call("release", {}); }

  /// Returns the answer to a command.
  ///
  ///   "stack"        the variables of the frame with the index `which`; absent if there is none
  ///   "objectInfo"   the contents of the object with the id `which`; absent if there is none
  ///   "runLua"       the results of `code` in this frame as text, or its error message; if there
  ///   is
  ///                  no such frame, as for 0, the code runs among the globals
  Value answer(const char* command, const Value& which, const Value& code = {}) {
    return call(command, {which, code})[0];
  }
  /// Runs code in the innermost frame. Returns true and whether the code's result is true, or false
  /// and the error message.
  Values check(std::string_view code) { return call("check", {code}); }
  /// Returns how many functions of scripts have code on this line.
  int countFunctions(std::string_view chunkName, double lineNumber) {
    return static_cast<int>(call("countFunctions", {chunkName, lineNumber})[0].number());
  }
  /// Returns a function that runs code typed by a developer, and returns what it printed.
  Function interactive() { return call("getInteractive", {})[0].function(); }

 private:
  Values call(const char* function, const Values& arguments,
              const std::vector<lua_State*>& coroutines = {});

  lua_State* own_ = nullptr;
};

}  // namespace talvo
