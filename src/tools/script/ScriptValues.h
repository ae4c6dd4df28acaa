#pragma once

// How values cross between scripts and C++. The engine's own headers are included here alone; tools
// that look into scripts, instead of only running them (ScriptEngine.h), include this.
//
// Booleans, numbers, texts and absent values are copied, and so are tables with all that they hold.
// A function can be called from the other side, and is the same one again when it comes back. An
// object is held as long as a script knows it.
//
// The engine reports a failure by unwinding the stack. That runs destructors, but an exception that
// crosses the engine loses its text. So each side turns the other's failures into its own: C++
// calls through `protect`, and what the engine calls is `guarded`.

#include <lua5.1/lauxlib.h>
#include <lua5.1/lua.h>
#include <lua5.1/lualib.h>

#include "core/Call.h"
#include "kernel/NyCoroutineSupport.h"

namespace talvo {

/// A thread's engine. Functions of scripts may outlive it.
class ScriptState final : public Counted {
 public:
  ScriptState();
  ~ScriptState() override { close(); }
  /// Lets go of all that scripts hold. From then on their functions can't be called.
  void close() noexcept;
  /// Raises an Error once this is closed.
  lua_State* get() const;

  bool isOpen() const noexcept { return lua_ && !isClosing_; }
  /// Lets go of what `luaL_ref` has given.
  void forget(int reference) const noexcept;
  /// The one that the engine's functions run in.
  static ScriptState& of(lua_State* lua);

 private:
  static void* reallocate(void* state, void* block, size_t before, size_t size);

  size_t bytes_ = 0;  // that scripts have
  lua_State* lua_;
  bool isClosing_ = false;
};

/// A script's coroutine while it runs.
class ScriptCoroutine final : public CooperativeTask {
 public:
  explicit ScriptCoroutine(lua_State* lua) noexcept : lua(lua) {}
  std::string_view className() const noexcept override { return "ScriptCoroutine"; }
  /// Takes the number of arguments on the coroutine's stack, and gives its status.
  Values step(Args count) override {
    return {lua_resume(lua, static_cast<int>(count[0].number()))};
  }
  lua_State* const lua;
};

namespace ScriptValues {

// These run inside `protect` or in a guarded function. What can't cross is an error.

void push(lua_State* lua, const Value& value);
/// Gives their number.
int push(lua_State* lua, Args values);
Value read(lua_State* lua, int index);
/// All values from the index on.
Values readFrom(lua_State* lua, int index);

/// Compiles a script and puts it on the stack, or else the reason why it can't be. `name` is what
/// messages call it, such as "Foo.lua"; text from a prompt has none.
bool compile(lua_State* lua, std::string_view text, const std::string& name = {});
/// The keys of a table that are texts, in order.
std::vector<std::string> textKeys(lua_State* lua, int index);

/// Calls `body(lua)` with an empty stack. Whatever fails is thrown as an Error.
template <class F>
void protect(lua_State* lua, F body);
template <class F>
void protect(const ScriptState& state, F body) {
  protect(state.get(), std::move(body));
}

/// Makes a function one that the engine can call.
template <int (*function)(lua_State*)>
int guarded(lua_State* lua);

/// The line of the script that runs, for the beginning of a message: "Foo.lua:3: ", or nothing.
std::string position(lua_State* lua);
/// Where a function of a script begins, such as "Foo.lua:3"; empty for any other function.
std::string whereDefined(const Function& function);
/// The metatable of objects, where scripts find their methods.
void pushObjectMetatable(lua_State* lua);

namespace detail {
void protect(lua_State* lua, void (*body)(lua_State*, void*), void* context);
/// The text of the exception that is being handled, with the script's line.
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
  } catch (const std::exception&) {  // the engine's own errors aren't among these: they pass
    detail::pushCurrentError(lua);
  }
  return lua_error(lua);
}

}  // namespace talvo
