/*
 * Carries values between C++ and Lua, and turns the errors of each side into those of the other.
 * Tables are copied entry by entry, while functions and objects stay themselves: C++ ones travel
 * inside userdata, and script functions are held through references in Lua's registry. Code that
 * uses the engine runs through protect, which starts it on an empty stack and throws a ScriptError
 * if Lua fails. ScriptState owns the engine and counts its memory. It can be closed while C++
 * still holds script functions, which then fail when called.
 */
#include "tools/script/ScriptValues.h"

#include <algorithm>
#include <cstdlib>
#include <memory>

#include "core/NestingLimit.h"

namespace talvo {

using namespace ScriptValues;

namespace {

/// Maximum memory for the scripts of a thread, in bytes. A script that needs more fails, rather
/// than the program.
constexpr size_t kMostMemory = size_t{1} << 30;

/// An error raised by a script. Its message begins with the script's line, if that is known.
class ScriptError final : public Error {
  using Error::Error;
};

}  // namespace

/// A function of a script, for use in C++.
class ScriptFunction final : public FunctionBody {
 public:
  /// Removes the function from the top of Lua's stack.
  explicit ScriptFunction(lua_State* lua)
      : state_(&ScriptState::of(lua)), reference_(luaL_ref(lua, LUA_REGISTRYINDEX)) {}
  ~ScriptFunction() override { state_->forget(reference_); }

  // The body starts with an empty stack, so after the call everything from index 1 up is a result,
  // however many there are.
  Values call(Args args) override {
    Values results;
    protect(*state_, [&](lua_State* lua) {
      push(lua);
      lua_call(lua, ScriptValues::push(lua, args), LUA_MULTRET);
      results = readFrom(lua, 1);
    });
    return results;
  }

  std::string whereDefined() const {
    lua_Debug facts;
    protect(*state_, [&](lua_State* lua) {
      push(lua);
      // The ">" makes Lua take the function from the top of the stack, and remove it.
      lua_getinfo(lua, ">S", &facts);
    });
    return std::string(facts.short_src) + ":" + std::to_string(facts.linedefined);
  }

  bool belongsTo(lua_State* lua) const { return state_.get() == &ScriptState::of(lua); }
  void push(lua_State* lua) const { lua_rawgeti(lua, LUA_REGISTRYINDEX, reference_); }

 private:
  // Keeps the ScriptState alive for the destructor, even after its engine was closed. It must be
  // declared before the reference, because luaL_ref changes the stack and both are set in this
  // order.
  const Ref<ScriptState> state_;
  const int reference_;
};

// Lua's allocator: size 0 frees the block, and null reports a failure, upon which Lua keeps the
// old block. Only growth is checked against the limit, so shrinking always passes.
void* ScriptState::reallocate(void* state, void* block, size_t before, size_t size) {
  size_t& bytes = static_cast<ScriptState*>(state)->bytes_;
  if (size > before && size - before > kMostMemory - bytes) return nullptr;
  void* result = size > 0 ? std::realloc(block, size) : nullptr;
  if (size == 0) std::free(block);
  // If a block shrinks, the unsigned difference wraps around, and so does the sum, which gives the
  // right total: with 100 bytes in use, going from 40 to 10 leaves 70. After a failure the old
  // block still counts.
  if (result || size == 0) bytes += size - before;
  return result;
}

ScriptState::ScriptState() : lua_(lua_newstate(reallocate, this)) {
  if (!lua_) throw std::bad_alloc();
  protect(*this, [](lua_State* lua) {
    // This table finds the userdata or function that was already made for a C++ value, see
    // pushKept. It serves as its own metatable, so that it can carry the field "__mode" itself.
    lua_newtable(lua);
    lua_pushvalue(lua, -1);
    lua_setmetatable(lua, -2);
    lua_pushliteral(lua, "v");  // the table doesn't keep its values alive
    lua_setfield(lua, -2, "__mode");
    lua_setfield(lua, LUA_REGISTRYINDEX, "kept");
  });
}

void ScriptState::close() noexcept {
  // lua_close runs the finalizers of all userdata, which can destroy C++ values and get back here
  // or to forget. The flag stops a second close, while lua_ stays set until the end so that forget
  // still works.
  if (!lua_ || std::exchange(isClosing_, true)) return;
  lua_close(lua_);
  lua_ = nullptr;
}

lua_State* ScriptState::get() const {
  if (!lua_ || isClosing_) throw Error("The scripts of this thread have ended");
  return lua_;
}

void ScriptState::forget(int reference) const noexcept {
  // Once the engine is closed, its registry is gone and there is nothing to release.
  if (lua_) luaL_unref(lua_, LUA_REGISTRYINDEX, reference);
}

ScriptState& ScriptState::of(lua_State* lua) {
  void* state = nullptr;
  // The constructor passed the ScriptState to Lua as the allocator's context. All coroutines of an
  // engine share it, so this works for any of them.
  lua_getallocf(lua, &state);
  return *static_cast<ScriptState*>(state);
}

namespace {

// C++ functions and objects are kept in Lua's userdata. No other userdata exist.

Value& valueAt(lua_State* lua, int index) {
  return *static_cast<Value*>(lua_touserdata(lua, index));
}

int dropValue(lua_State* lua) {
  // Runs only the destructor, since the memory belongs to Lua.
  std::destroy_at(&valueAt(lua, 1));
  return 0;
}

int callFunction(lua_State* lua) {
  const Values arguments = readFrom(lua, 1);
  return push(lua, valueAt(lua, lua_upvalueindex(1)).function()(Args(arguments)));
}

/// Pushes a function or an object. While a script still refers to the same value, it gets the same
/// userdata or function again.
void pushKept(lua_State* lua, const Value& value) {
  lua_getfield(lua, LUA_REGISTRYINDEX, "kept");
  lua_pushlightuserdata(lua, value.identity());
  lua_rawget(lua, -2);
  if (lua_isnil(lua, -1)) {
    lua_pop(lua, 1);
    // The Value is constructed before the userdata gets its metatable. The other way round, the
    // collector might run dropValue on raw memory.
    new (lua_newuserdata(lua, sizeof(Value))) Value(value);
    pushObjectMetatable(lua);
    lua_setmetatable(lua, -2);
    // A function becomes a closure with the userdata as its upvalue, where callFunction and
    // readFunction find it.
    if (value.isFunction()) lua_pushcclosure(lua, guarded<callFunction>, 1);
    lua_pushlightuserdata(lua, value.identity());
    lua_pushvalue(lua, -2);
    lua_rawset(lua, -4);
  }
  lua_remove(lua, -2);
}

void pushFunction(lua_State* lua, const Value& value) {
  auto* script = dynamic_cast<ScriptFunction*>(value.function().body());
  // A function that came from this engine goes back as the original, without a wrapper. One from
  // another engine is pushed like a C++ function.
  if (script && script->belongsTo(lua)) return script->push(lua);
  pushKept(lua, value);
}

Value readFunction(lua_State* lua, int index) {
  // The reverse of pushKept: a wrapped C++ function is unpacked, so that it doesn't gain another
  // layer with each trip through a script.
  if (lua_tocfunction(lua, index) == guarded<callFunction>) {
    lua_getupvalue(lua, index, 1);
    Value value = valueAt(lua, -1);
    lua_pop(lua, 1);
    return value;
  }
  lua_pushvalue(lua, index);
  return Function(Ref<FunctionBody>(make<ScriptFunction>(lua)));
}

void pushTable(lua_State* lua, const Table& table, int depth);

void push(lua_State* lua, const Value& value, int depth) {
  switch (value.kind()) {
    case Value::Kind::absent:
      return lua_pushnil(lua);
    case Value::Kind::boolean:
      return lua_pushboolean(lua, value.boolean());
    case Value::Kind::number:
      return lua_pushnumber(lua, value.number());
    case Value::Kind::text:
      return lua_pushlstring(lua, value.text().data(), value.text().size());
    case Value::Kind::table:
      return pushTable(lua, value.table(), depth + 1);
    case Value::Kind::function:
      return pushFunction(lua, value);
    case Value::Kind::object:
      return pushKept(lua, value);
  }
}

void pushTable(lua_State* lua, const Table& table, int depth) {
  // The outermost table has depth 1 here as well as in read, so both directions accept the same
  // nesting.
  if (depth > kDeepestNesting) throw Error("Tables are nested too deep");
  luaL_checkstack(lua, 3, "too many values");
  size_t length = table.length();
  lua_createtable(lua, static_cast<int>(length), static_cast<int>(table.count() - length));
  for (auto [key, value] : table) {
    push(lua, key, depth);
    push(lua, value, depth);
    lua_rawset(lua, -3);
  }
}

Value read(lua_State* lua, int index, int depth) {
  switch (lua_type(lua, index)) {
    case LUA_TNIL:
    case LUA_TNONE:
      return {};
    case LUA_TBOOLEAN:
      return lua_toboolean(lua, index) != 0;
    case LUA_TNUMBER:
      return lua_tonumber(lua, index);
    case LUA_TSTRING: {
      // Only real strings get here. This matters for the keys of a table, as lua_tolstring would
      // turn a number into a string in place, and lua_next would then lose its way.
      size_t size;
      const char* text = lua_tolstring(lua, index, &size);
      return std::string_view(text, size);
    }
    case LUA_TFUNCTION:
      return readFunction(lua, index);
    case LUA_TUSERDATA:
      return valueAt(lua, index);
    case LUA_TTABLE:
      break;
    default:
      throw Error("A coroutine can't leave its script");
  }
  // A table that holds itself would be read forever; the limit ends that too.
  if (depth > kDeepestNesting) throw Error("Tables are nested too deep, or one holds itself");
  luaL_checkstack(lua, 3, "too many values");
  // The loop below pushes keys and values, which would shift what a negative index refers to. With
  // 5 values on the stack, -1 becomes 5.
  if (index < 0) index = lua_gettop(lua) + index + 1;
  Table table;
  // Removes just the value after each round, because lua_next needs the key to find the next
  // entry.
  for (lua_pushnil(lua); lua_next(lua, index); lua_pop(lua, 1))
    table.set(read(lua, -2, depth + 1), read(lua, -1, depth + 1));
  return table;
}

int describeObject(lua_State* lua) {
  push(lua, valueAt(lua, 1).object()->className(), 0);
  return 1;
}

}  // namespace

void ScriptValues::push(lua_State* lua, const Value& value) {
  luaL_checkstack(lua, 3, "too many values");
  talvo::push(lua, value, 0);
}

int ScriptValues::push(lua_State* lua, Args values) {
  luaL_checkstack(lua, static_cast<int>(values.size()) + 3, "too many values");
  for (const Value& value : values) talvo::push(lua, value, 0);
  return static_cast<int>(values.size());
}

Value ScriptValues::read(lua_State* lua, int index) { return talvo::read(lua, index, 1); }

// The index has to count from the bottom of the stack. If it lies above the top, the result is
// empty.
Values ScriptValues::readFrom(lua_State* lua, int index) {
  Values values;
  for (int top = lua_gettop(lua); index <= top; index++) values.push(read(lua, index));
  return values;
}

// Leaves one value on the stack: the compiled function if this returns true, or else the error
// message.
bool ScriptValues::compile(lua_State* lua, std::string_view text, const std::string& name) {
  // luaL_loadbuffer would accept precompiled code as well, so its first character is checked
  // before.
  if (text.starts_with(*LUA_SIGNATURE)) {
    lua_pushliteral(lua, "Precompiled scripts can't be run");
    return false;
  }
  // Skip a first line such as "#!/usr/bin/talvo".
  if (text.starts_with('#')) text.remove_prefix(std::min(text.find('\n'), text.size()));
  // Lua shows these names without their first character. The "@" marks a file, which is what
  // position looks for.
  std::string chunk = name.empty() ? "=prompt" : "@" + name;
  return luaL_loadbuffer(lua, text.data(), text.size(), chunk.c_str()) == 0;
}

std::vector<std::string> ScriptValues::textKeys(lua_State* lua, int index) {
  std::vector<std::string> keys;
  // With a copy on top, the table is at -2 whenever lua_next is called, whether the index was
  // negative or not.
  lua_pushvalue(lua, index);
  for (lua_pushnil(lua); lua_next(lua, -2); lua_pop(lua, 1))
    if (lua_type(lua, -2) == LUA_TSTRING) keys.emplace_back(lua_tostring(lua, -2));
  lua_pop(lua, 1);
  // Lua's order of keys is arbitrary; sorting makes the result repeatable.
  std::ranges::sort(keys);
  return keys;
}

std::string ScriptValues::position(lua_State* lua) {
  lua_Debug frame;  // the innermost frame that belongs to a file
  for (int level = 0; lua_getstack(lua, level, &frame); level++) {
    lua_getinfo(lua, "Sl", &frame);
    // C functions have no current line, so the search passes them on its way out to the calling
    // script. The result looks like "a.lua:12: ".
    if (frame.currentline > 0 && *frame.source == '@')
      return std::string(frame.short_src) + ":" + std::to_string(frame.currentline) + ": ";
  }
  return "";
}

std::string ScriptValues::whereDefined(const Function& function) {
  auto* script = dynamic_cast<const ScriptFunction*>(function.body());
  return script ? script->whereDefined() : "";
}

void ScriptValues::pushObjectMetatable(lua_State* lua) {
  // The metatable is pushed in either case, but filled only the first time. ScriptModules::open
  // later adds "__index" to the same table.
  if (!luaL_newmetatable(lua, "object")) return;
  const luaL_Reg functions[] = {
      {"__gc", dropValue}, {"__tostring", guarded<describeObject>}, {nullptr, nullptr}};
  luaL_register(lua, nullptr, functions);
  lua_pushliteral(lua, "object");  // scripts get this instead of the metatable
  lua_setfield(lua, -2, "__metatable");
}

namespace {

struct ProtectedCall {
  void (*body)(lua_State*, void*);
  void* context;
  static int run(lua_State* lua) {
    // lua_cpcall passes a single pointer, hence the struct. It also drops results, so a body has
    // to hand them over through its context.
    auto [body, context] = *static_cast<const ProtectedCall*>(lua_touserdata(lua, 1));
    lua_settop(lua, 0);
    body(lua, context);
    return 0;
  }
};

}  // namespace

void ScriptValues::detail::protect(lua_State* lua, void (*body)(lua_State*, void*), void* context) {
  ProtectedCall call{body, context};
  if (lua_cpcall(lua, guarded<ProtectedCall::run>, &call) == 0) return;
  const char* text = lua_tostring(lua, -1);
  // The text belongs to Lua and may be collected after the pop, so it is copied first. It is null
  // if a script raised, for example, a table.
  std::string message =
      text ? text : "An error that is a " + std::string(luaL_typename(lua, -1)) + ", not a text";
  lua_pop(lua, 1);
  constexpr std::string_view kCantYield = "attempt to yield across metamethod/C-call boundary";
  if (message.ends_with(kCantYield))
    message.replace(message.size() - kCantYield.size(), kCantYield.size(),
                    "A function can't wait where its caller needs the answer at once");
  throw ScriptError(message);
}

// Has to be called while an exception is being handled, as it throws that one again to learn its
// type.
void ScriptValues::detail::pushCurrentError(lua_State* lua) {
  std::string message;
  try {
    throw;
  } catch (const ScriptError& error) {
    // This error has already passed through protect, so its message stays as it is. Adding a
    // position at every level would pile them up when scripts and C++ call each other.
    message = error.message();
  } catch (const std::exception& error) {
    message = position(lua) + error.what();
  }
  lua_pushlstring(lua, message.data(), message.size());
}

}  // namespace talvo
