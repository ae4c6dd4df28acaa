#pragma once

// Converts values between scripts and C++. This is the only header that includes those of Lua. It
// is for tools that inspect scripts; to run scripts, ScriptEngine.h is enough.
//
// Booleans, numbers, texts and absent values are copied, and so are tables with all that is in
// them. A function can be called from the other side. When it is passed back, it is the same
// function again. An object lives at least as long as a script refers to it.
//
// Lua reports an error by unwinding the stack. That runs destructors, but a C++ exception that
// passes through Lua loses its message. So each side converts the other's errors: C++ calls Lua in
// `protect`, and the functions that Lua calls are `guarded`.

#include <lua5.1/lauxlib.h>
#include <lua5.1/lua.h>
#include <lua5.1/lualib.h>

#include "core/Call.h"
#include "kernel/NyCoroutineSupport.h"

namespace talvo {

/// The Lua state of a thread. References to functions of scripts can exist for longer than it is
/// open.
class ScriptState final : public Counted {
 public:
  ScriptState();
  ~ScriptState() override { close(); }
  /// Releases everything that scripts refer to. From then on, their functions can't be called.
  void close() noexcept;
  /// Returns the Lua state. Raises an Error if it is closed.
  lua_State* get() const;

  bool isOpen() const noexcept { return lua_ && !isClosing_; }
  /// Releases a reference that `luaL_ref` has returned.
  void forget(int reference) const noexcept;
  /// Returns the ScriptState to which a Lua state belongs. For functions that Lua calls.
  static ScriptState& of(lua_State* lua);

 private:
  static void* reallocate(void* state, void* block, size_t before, size_t size);

  size_t bytes_ = 0;  // of memory that scripts use
  lua_State* lua_;
  bool isClosing_ = false;
};

/// A script's coroutine, as a task of NyCoroutineSupport.
class ScriptCoroutine final : public CooperativeTask {
 public:
  explicit ScriptCoroutine(lua_State* lua) noexcept : lua(lua) {}
  std::string_view className() const noexcept override { return "ScriptCoroutine"; }
  /// Resumes the coroutine. `count` is the number of arguments on its stack. Returns the status
  /// that Lua gives.
  Values step(Args count) override {
    return {lua_resume(lua, static_cast<int>(count[0].number()))};
  }
  lua_State* const lua;
};

namespace ScriptValues {

// Only called in `protect`, or in a guarded function. A value that can't be converted raises an
// error.

void push(lua_State* lua, const Value& value);
/// Returns how many values were pushed.
int push(lua_State* lua, Args values);
Value read(lua_State* lua, int index);
/// Returns all values from this index of the stack to its top.
Values readFrom(lua_State* lua, int index);

/// Compiles a script and pushes its function. If it can't be compiled, pushes the reason and
/// returns false. `name` is the script's name in messages, such as "Foo.lua"; empty for text from a
/// prompt.
bool compile(lua_State* lua, std::string_view text, const std::string& name = {});
/// Returns the keys of a table that are texts, sorted.
std::vector<std::string> textKeys(lua_State* lua, int index);

/// Calls `body(lua)` with an empty Lua stack. If it fails, throws an Error with the reason.
template <class F>
void protect(lua_State* lua, F body);
template <class F>
void protect(const ScriptState& state, F body) {
  protect(state.get(), std::move(body));
}

/// Turns a function into one that Lua can call: its exceptions become errors of the script.
template <int (*function)(lua_State*)>
int guarded(lua_State* lua);

/// Returns the line that a script is running, for the beginning of a message: "Foo.lua:3: ". Empty
/// if no script from a file is running, for example at the prompt.
std::string position(lua_State* lua);
/// Returns where a function of a script begins, such as "Foo.lua:3". Empty for any other function.
std::string whereDefined(const Function& function);
/// Pushes the metatable of objects, in which scripts find their methods.
void pushObjectMetatable(lua_State* lua);

namespace detail {
void protect(lua_State* lua, void (*body)(lua_State*, void*), void* context);
/// Pushes the message of the exception that is being handled, with the script's line.
void pushCurrentError(lua_State* lua);
}  // namespace detail

}  // namespace ScriptValues

template <class F>
void ScriptValues::protect(lua_State* lua, F body) {
  detail::protect(
      lua, [](lua_State* lua, void* context) { (*static_cast<F*>(context))(lua); }, &body);
}

template <int (*function)(lua_State*)>
int ScriptValues::guarded(lua_State* lua) {
  try {
    return function(lua);
  } catch (const std::exception&) {  // but not Lua's own errors, which pass through
    detail::pushCurrentError(lua);
  }
  return lua_error(lua);
}

}  // namespace talvo
