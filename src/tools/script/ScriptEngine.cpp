#include "tools/script/ScriptEngine.h"

#include "core/Contains.h"
#include "runtime/diagnostics/HxLeakCheck.h"
#include "tools/script/DidYouMean.h"
#include "tools/script/ScriptModules.h"
#include "tools/script/ScriptValues.h"

namespace talvo {

using namespace ScriptValues;

namespace {

constexpr const char* kWaiting = "waiting";  // registry key of the function that kPrelude returns
constexpr int kInstructionsBetweenLooks = 10000;

/// Its address is the first value that a script yields when it waits. Other values are yielded by a
/// script's own coroutines.
const char kWait = 0;

/// Defines the functions of scripts that are written in Lua. A script waits by yielding to its
/// `Run` below. Lua can't yield across its own `pcall`, but it can from a coroutine. So each
/// `pcall` runs its function in a coroutine, and passes on what that yields.
constexpr std::string_view kPrelude = R"(
local WAIT, isPromise, position, failToFind, resumeSuspended = ...
local create, status, yield = coroutine.create, coroutine.status, coroutine.yield
local find, getinfo = string.find, debug.getinfo

local function resume(co, ...)
  local now = status(co)
  if now == "suspended" then return resumeSuspended(co, ...) end
  return false, "cannot resume " .. (now == "dead" and now or "non-suspended") .. " coroutine"
end

local function settle(isData, ...)
  if isData then return ... end
  error(position() .. ..., 0)
end

local function await(...)
  if isPromise((...)) then return settle(yield(WAIT, (...))) end
  return ...
end

wait = await

local function handOn(co, isWell, ...)
  if isWell and status(co) == "suspended" then return handOn(co, resume(co, yield(...))) end
  return isWell, ...
end

function pcall(f, ...)
  local co = create(function(...) return f(...) end)
  return handOn(co, resume(co, ...))
end

local function handle(handler, isWell, ...)
  if isWell then return true, ... end
  return false, handler(...)
end

function xpcall(f, handler) return handle(handler, pcall(f)) end

-- In a script's own coroutines, only waiting is handed on to whoever resumed them.

local function handOnWaits(co, isWell, ...)
  if isWell and (...) == WAIT then return handOnWaits(co, resume(co, yield(...))) end
  return isWell, ...
end

function coroutine.resume(co, ...) return handOnWaits(co, resume(co, ...)) end

local function raise(isWell, ...)
  if isWell then return ... end
  error(..., 0)
end

function coroutine.wrap(f)
  local co = create(f)
  return function(...) return raise(coroutine.resume(co, ...)) end
end

-- The rest of `debug` reaches into the engine.

debug = {traceback = debug.traceback, print = print}
function debug.printTraceback(label) print(debug.traceback(label, 2)) end

-- Reading a global that was never set is an error. In a file, so is setting one for the first time
-- within a function: most likely it lacks a `local`.

local known = {}
setmetatable(_G, {
  __newindex = function(globals, name, value)
    local setter = getinfo(2, "S")
    if not known[name] and setter.what == "Lua" and find(setter.source, "^@") then
      name = tostring(name)
      error("attempt to write undefined global variable " .. name ..
            " disallowed; did you mean local " .. name .. "?", 2)
    end
    known[name] = true
    rawset(globals, name, value)
  end,
  __index = function(_, name)
    if not known[name] then failToFind(name) end
  end,
})

return function(f)
  return function(...) return await(f(...)) end
end
)";

int loadString(lua_State* lua) {
  size_t size;
  const char* text = luaL_checklstring(lua, 1, &size);
  if (compile(lua, {text, size}, luaL_optstring(lua, 2, ""))) return 1;
  lua_pushnil(lua);
  lua_insert(lua, -2);
  return 2;
}

int isPromise(lua_State* lua) {
  lua_pushboolean(lua, lua_isuserdata(lua, 1) && read(lua, 1).as<LkPromise>());
  return 1;
}

int pushPosition(lua_State* lua) {
  push(lua, Value(ScriptValues::position(lua)));
  return 1;
}

int failToFind(lua_State* lua) {
  std::string name = luaL_checkstring(lua, 1);
  lua_pushvalue(lua, LUA_GLOBALSINDEX);
  // At the prompt, the message is for people who may not know what a variable is.
  throw Error((ScriptValues::position(lua).empty()
                   ? "There is no " + name
                   : "attempt to read undefined global variable " + name + " disallowed") +
              didYouMean(name, textKeys(lua, -1)));
}

int print(lua_State* lua) {
  std::string line;
  for (const Value& value : readFrom(lua, 1)) line += (line.empty() ? "" : "\t") + value.toText();
  Universe::current().process().print(line);
  return 0;
}

void look(lua_State* lua, lua_Debug* event) {
  const ScriptEngine& engine = ScriptEngine::current();
  if (event->event == LUA_HOOKLINE) {
    // Use indexes, since watchers may be added and removed during the calls.
    const auto& watchers = engine.lineWatchers();
    for (size_t i = 0; i < watchers.size(); i++) watchers[i]->onLine(lua, event);
  } else {
    if (engine.isStopped()) luaL_error(lua, "stopped");
    for (ScriptWatcher* watcher : engine.watchers()) watcher->onTick(lua);
  }
}

void setHook(lua_State* lua, bool seesLines) {
  const int mask = LUA_MASKCOUNT | (seesLines ? LUA_MASKLINE : 0);
  if (lua_gethookmask(lua) != mask) lua_sethook(lua, look, mask, kInstructionsBetweenLooks);
}

/// Where the outermost running script begins on the thread's stack. Null if no script is running.
struct StackBegin final : ModuleState {
  const char* place = nullptr;
};
const char* stackNow() { return static_cast<const char*>(__builtin_frame_address(0)); }

/// Resumes a coroutine like `lua_resume`, and tells watchers if it fails.
int resume(lua_State* coroutine, int argumentCount) {
  const ScriptEngine& engine = ScriptEngine::current();
  setHook(coroutine, !engine.lineWatchers().empty());
  const auto task = make<ScriptCoroutine>(coroutine);
  const char*& begin = Universe::current().state<StackBegin>().place;
  const char* before = begin;
  if (!begin) begin = stackNow();
  const Outcome outcome = NyCoroutineSupport::resume(task, Values{argumentCount});
  begin = before;
  const int status = static_cast<int>(outcome[0].number());
  if (status > LUA_YIELD && lua_type(coroutine, -1) == LUA_TSTRING)
    for (ScriptWatcher* watcher : engine.watchers())
      watcher->onFailure(coroutine, lua_tostring(coroutine, -1));
  return status;
}

/// Resumes a coroutine for a script. Returns true and the values that it yields or returns, or
/// false and the error.
int resumeSuspended(lua_State* lua) {
  // Lua limits nested calls within each coroutine, which can take almost 2 MB of the stack. Nested
  // coroutines need a limit too.
  constexpr ptrdiff_t kMostStack = 2 << 20;
  const char* begin = Universe::current().state<StackBegin>().place;
  if (begin && begin - stackNow() > kMostStack) throw Error("stack overflow");
  lua_State* coroutine = lua_tothread(lua, 1);
  int count = lua_gettop(lua) - 1;
  if (!lua_checkstack(coroutine, count)) luaL_error(lua, "too many arguments to resume");
  lua_xmove(lua, coroutine, count);
  const bool isWell = resume(coroutine, count) <= LUA_YIELD;
  count = isWell ? lua_gettop(coroutine) : 1;
  luaL_checkstack(lua, count + 1, "too many results to resume");
  lua_pushboolean(lua, isWell);
  lua_xmove(coroutine, lua, count);
  return count + 1;
}

// Some arguments crash functions of Lua's library. These check the arguments, and then call the
// original.

int callOriginal(lua_State* lua) { return lua_tocfunction(lua, lua_upvalueindex(1))(lua); }

/// Refuses patterns with so many repeated items that a match would overflow the thread's stack.
int matchPattern(lua_State* lua) {
  constexpr int kMostRepeats = 1000;
  size_t size = 0;
  const char* pattern = lua_tolstring(lua, 2, &size);
  const auto repeats = std::ranges::count_if(std::string_view(pattern, size), [](char c) {
    return c == '*' || c == '+' || c == '-' || c == '?';
  });
  return repeats > kMostRepeats ? luaL_error(lua, "pattern too complex") : callOriginal(lua);
}
int find(lua_State* lua) {
  const bool isPlain = lua_toboolean(lua, 4);
  return isPlain ? callOriginal(lua) : matchPattern(lua);
}

/// Lua counts the results in an `int`, which can overflow.
int unpack(lua_State* lua) {
  luaL_checktype(lua, 1, LUA_TTABLE);
  const int64_t first = luaL_optint(lua, 2, 1);
  const int64_t last = luaL_opt(lua, luaL_checkint, 3, static_cast<int>(lua_objlen(lua, 1)));
  if (last - first >= LUAI_MAXCSTACK) return luaL_error(lua, "too many results to unpack");
  return callOriginal(lua);
}

/// Unlike the original, accepts any value for %s, even a missing one.
int format(lua_State* lua) {
  size_t size = 0;
  const char* text = lua_tolstring(lua, 1, &size);
  const int last = static_cast<int>(std::ranges::count(std::string_view(text, size), '%')) + 1;
  luaL_checkstack(lua, last + 2, "too many values");
  lua_settop(lua, std::max(lua_gettop(lua), last));
  for (int i = 2; i <= last; i++) {
    if (lua_isstring(lua, i)) continue;  // also true for numbers
    lua_getglobal(lua, "tostring");
    lua_pushvalue(lua, i);
    lua_call(lua, 1, 1);
    lua_replace(lua, i);
  }
  return callOriginal(lua);
}

/// Replaces a function in the table on top of the stack. The new function gets the original as its
/// upvalue.
void putBefore(lua_State* lua, const char* name, lua_CFunction function) {
  lua_getfield(lua, -1, name);
  lua_pushcclosure(lua, function, 1);
  lua_setfield(lua, -2, name);
}

void prepare(lua_State* lua) {
  for (lua_CFunction open :
       {luaopen_base, luaopen_table, luaopen_string, luaopen_math, luaopen_debug}) {
    lua_pushcfunction(lua, open);
    lua_call(lua, 0, 0);
  }
  // Remove functions that read files, load precompiled code, or create userdata of unknown content.
  for (const char* name : {"dofile", "loadfile", "load", "newproxy"}) {
    lua_pushnil(lua);
    lua_setglobal(lua, name);
  }
  const Process& process = Universe::current().process();
  lua_pushboolean(lua, process.debug());
  lua_setglobal(lua, "DEBUG");
  lua_pushboolean(lua, process.distribution());
  lua_setglobal(lua, "DISTRIBUTION");
  lua_pushvalue(lua, LUA_GLOBALSINDEX);
  putBefore(lua, "unpack", unpack);
  lua_getfield(lua, -1, "string");
  putBefore(lua, "find", find);
  putBefore(lua, "format", format);
  for (const char* name : {"gfind", "gmatch", "gsub", "match"}) putBefore(lua, name, matchPattern);
  lua_pop(lua, 2);
  lua_register(lua, "loadstring", guarded<loadString>);
  lua_register(lua, "print", guarded<print>);
  ScriptModules::open(lua);
  if (luaL_loadbuffer(lua, kPrelude.data(), kPrelude.size(), "=engine") != 0) lua_error(lua);
  lua_pushlightuserdata(lua, const_cast<char*>(&kWait));
  for (lua_CFunction function :
       {guarded<isPromise>, guarded<pushPosition>, guarded<failToFind>, guarded<resumeSuspended>})
    lua_pushcfunction(lua, function);
  lua_call(lua, 5, 1);
  lua_setfield(lua, LUA_REGISTRYINDEX, kWaiting);
  setHook(lua, false);
}

}  // namespace

void ScriptEngine::collect(const ScriptState& state) {
  protect(state, [](lua_State* lua) { lua_gc(lua, LUA_GCCOLLECT, 0); });
}

/// A running script, in a coroutine of its own.
class ScriptEngine::Run final : public PromiseResolver {
 public:
  Run(Ref<ScriptState> state, Script script)
      : state_(std::move(state)), script_(std::move(script)) {}
  std::string_view className() const noexcept override { return "ScriptEngine::Run"; }

  void startResolution(double) override {
    if (coroutine_) return;
    try {
      const std::string text = ScriptEngine::current().load(script_.name, script_.text);
      protect(*state_, [&](lua_State* lua) {
        coroutine_ = lua_newthread(lua);
        reference_ = luaL_ref(lua, LUA_REGISTRYINDEX);
        if (!compile(lua, text, script_.name)) lua_error(lua);
        lua_xmove(lua, coroutine_, 1);
      });
      continueWith(std::move(script_.arguments));
    } catch (const Error& error) {
      finish(Outcome::error(error.message()));
    }
  }

 protected:
  void onClose() override { state_->forget(std::exchange(reference_, LUA_NOREF)); }

 private:
  /// Returns what `yield` returns to a script that waited for a promise: true and the data, or
  /// false and the error.
  static Values answerOf(const Outcome& outcome) {
    if (!outcome.isData()) return {false, outcome.isError() ? outcome.message() : outcome.toText()};
    Values answer{true};
    answer.append(outcome.values());
    return answer;
  }

  /// Resumes the script until it ends, or waits for a promise that isn't resolved yet.
  void continueWith(Values answer) {
    Ref<Run> running(this);  // the script may close it
    try {
      while (!hasBeenOrWillBeClosed()) {
        bool hasEnded = false;
        Values results = resume(answer, hasEnded);
        if (hasEnded) return finish(Outcome("data", results));
        AnyPromise awaited(results[0].as<LkPromise>());
        if (!awaited->isResolved()) {
          awaited
              ->whenResolvedDo([this](const Outcome& outcome) { continueWith(answerOf(outcome)); })
              ->suppressCloseLogging()
              ->attachTo(this);
          return;
        }
        answer = answerOf(awaited->outcome());
      }
    } catch (const Error& error) {
      finish(Outcome::error(error.message()));
    }
  }

  /// Resumes the script once. Returns the values that it returns if `hasEnded`, otherwise the
  /// promise that it waits for.
  Values resume(const Values& answer, bool& hasEnded) {
    Values results;
    protect(*state_, [&](lua_State* lua) {
      // Keep the coroutine on the stack, in case this object is closed while it runs.
      lua_rawgeti(lua, LUA_REGISTRYINDEX, reference_);
      int count = push(lua, answer);
      luaL_checkstack(lua, 3, "");
      lua_checkstack(coroutine_, count + 3);
      lua_xmove(lua, coroutine_, count);
      int status = talvo::resume(coroutine_, count);
      if (status > LUA_YIELD) {
        lua_xmove(coroutine_, lua, 1);
        lua_error(lua);
      }
      count = lua_gettop(coroutine_);
      luaL_checkstack(lua, count + 3, "too many results");
      lua_xmove(coroutine_, lua, count);
      hasEnded = status == 0;
      if (!hasEnded && lua_touserdata(lua, 2) != &kWait) throw Error("Only a coroutine can yield");
      results = readFrom(lua, hasEnded ? 2 : 3);
    });
    return results;
  }

  void finish(const Outcome& outcome) {
    if (canResolvePromise()) resolvePromise(outcome);
    // Release the objects that the script no longer refers to.
    if (state_->isOpen()) collect(*state_);
  }

  const Ref<ScriptState> state_;
  Script script_;
  lua_State* coroutine_ = nullptr;
  int reference_ = LUA_NOREF;
};

ScriptEngine::ScriptEngine() : state_(make<ScriptState>()) {
  protect(*state_, prepare);
  HxLeakCheck::addCollector([this] { collect(); });
  for (auto& callback : Universe::current().process().shared<ScriptWatchers>().onNewEngine)
    callback(*this);
}

ScriptEngine::~ScriptEngine() = default;

void ScriptEngine::releaseObjects() { state_->close(); }

std::string ScriptEngine::load(const std::string& name, std::string text) const {
  if (!name.empty())
    for (ScriptWatcher* watcher : watchers_) watcher->load(name, text);
  return text;
}

void ScriptEngine::setLineHook(ScriptWatcher& watcher, bool isWanted) {
  const bool isThere = contains(lineWatchers_, &watcher);
  if (isThere == isWanted) return;
  if (isWanted) {
    lineWatchers_.push_back(&watcher);
  } else {
    std::erase(lineWatchers_, &watcher);
  }
  // Only update the coroutines that are running. The others are updated when they are resumed.
  setHook(state_->get(), !lineWatchers_.empty());
  for (auto* task = NyCoroutineSupport::current(); task; task = NyCoroutineSupport::callerOf(*task))
    if (auto* script = dynamic_cast<ScriptCoroutine*>(task))
      setHook(script->lua, !lineWatchers_.empty());
}

AnyPromise ScriptEngine::runP(Script script) {
  return LkPromises::promiseForResolverP(make<Run>(state_, std::move(script)),
                                         {.retained = true, .closeTarget = true});
}

ScriptEngine::Check ScriptEngine::check(const std::string& text) {
  Check result = Check::whole;
  protect(*state_, [&](lua_State* lua) {
    if (compile(lua, text)) return;
    std::string_view reason = lua_tostring(lua, -1);
    bool endsTooSoon =
        reason.ends_with("'<eof>'") && !reason.ends_with(" unfinished string near '<eof>'");
    result = endsTooSoon ? Check::unfinished : Check::wrong;
  });
  return result;
}

Value ScriptEngine::global(std::string_view name) {
  Value value;
  protect(*state_, [&](lua_State* lua) {
    push(lua, Value(name));
    lua_rawget(lua, LUA_GLOBALSINDEX);
    value = read(lua, -1);
  });
  return value;
}

void ScriptEngine::setGlobal(std::string_view name, const Value& value) {
  protect(*state_, [&](lua_State* lua) {
    push(lua, Value(name));
    push(lua, value);
    lua_settable(lua, LUA_GLOBALSINDEX);
  });
}

std::vector<std::string> ScriptEngine::globalNames() {
  std::vector<std::string> names;
  protect(*state_, [&](lua_State* lua) {
    lua_pushvalue(lua, LUA_GLOBALSINDEX);
    names = textKeys(lua, -1);
  });
  return names;
}

std::string ScriptEngine::nameOf(const Value& object) {
  std::string name;
  protect(*state_, [&](lua_State* lua) {
    push(lua, object);
    for (lua_pushnil(lua); lua_next(lua, LUA_GLOBALSINDEX); lua_pop(lua, 1))
      if (lua_rawequal(lua, -1, 1) && lua_type(lua, -2) == LUA_TSTRING)
        name = lua_tostring(lua, -2);
  });
  return name;
}

Function ScriptEngine::asBlocking(const Function& function) {
  Value result;
  protect(*state_, [&](lua_State* lua) {
    lua_getfield(lua, LUA_REGISTRYINDEX, kWaiting);
    push(lua, Value(function));
    lua_call(lua, 1, 1);
    result = read(lua, -1);
  });
  return result.function();
}

}  // namespace talvo
