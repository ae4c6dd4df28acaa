#include "tools/debugger/NyDebugInspector.h"

#include "tools/script/ScriptValues.h"

namespace talvo {

using namespace ScriptValues;

namespace {

constexpr std::string_view kInspector = R"lua(
local debug, globals = ...
local getinfo, getlocal, getupvalue = debug.getinfo, debug.getlocal, debug.getupvalue
local loadstring, pcall, setfenv, tostring, type = loadstring, pcall, setfenv, tostring, type

local inspector = {}
local frames = {}
local ids, objects = {}, {}  -- of what was shown, until somebody looks at a stack again

local function chunkOf(info) return (info.source:gsub("^[@=]", "")) end

function inspector.lookAt(...)
  frames, ids, objects = {}, {}, {}
  globals.DEBUGGING = true
  local list = {}
  for _, coroutine in ipairs {...} do
    local level, isEngines = 0, false
    local info = getinfo(coroutine, level, "nSl")
    while info do
      isEngines = info.source == "=engine" or info.name == "resumeSuspended" or
                  info.what == "C" and not info.name or info.what == "tail" and isEngines
      if not isEngines then
        frames[#frames + 1] = {coroutine = coroutine, level = level}
        list[#list + 1] = {
          name = info.name or "< " .. (info.namewhat ~= "" and info.namewhat or "?") .. " >",
          namewhat = info.namewhat,
          what = info.what,
          chunk = chunkOf(info),
          currentline = info.currentline,
        }
      end
      level = level + 1
      info = getinfo(coroutine, level, "nSl")
    end
    if list[1] and list[#list].what == "tail" then  -- from the engine's own function
      list[#list], frames[#frames] = nil, nil
    end
  end
  return list
end

function inspector.release()
  frames, ids, objects = {}, {}, {}
  globals.DEBUGGING = nil
end

-- What is shown of a value.

local function cut(text)
  local most = 20000
  if type(text) ~= "string" or #text <= most then return text end
  return text:sub(1, most) .. " ... (truncated " .. #text - most .. " characters)"
end

local function textOf(value)
  local isWell, text = pcall(tostring, value)
  if isWell then return text end
  return "!>" .. (type(text) == "string" and text or type(text)) .. "<!"
end

local function marshal(value)
  local kind = type(value)
  if kind == "nil" or kind == "boolean" or kind == "number" then return value end
  if kind == "string" then return cut(value) end
  if not ids[value] then
    objects[#objects + 1] = value
    ids[value] = #objects
  end
  return {type = kind, marshal_value = ids[value]}
end

local function item(name, kind, value)
  local info = {}
  if type(value) == "function" then
    local known = getinfo(value, "S")
    info = {source = chunkOf(known), linedefined = known.linedefined}
  end
  return {name = name, kind = kind, type = type(value), value = marshal(value), extendedInfo = info,
          string_rep = cut(textOf(value))}
end

-- Calls with the place, name and value of each variable.

local function eachUpvalue(f, call)
  local place = 1
  local name, value = getupvalue(f, place)
  while name do
    call(place, name, value)
    place = place + 1
    name, value = getupvalue(f, place)
  end
end

local function eachLocal(coroutine, level, call)
  local place = 1
  local name, value = getlocal(coroutine, level, place)
  while name do
    if name ~= "(*temporary)" then call(place, name, value) end
    place = place + 1
    name, value = getlocal(coroutine, level, place)
  end
end

local function itemsOfFunction(f)
  local items = {fenv = {item("< function environment >", "fenv", debug.getfenv(f))}, upvalue = {}}
  eachUpvalue(f, function(_, name, value)
    items.upvalue[#items.upvalue + 1] = item(name, "upvalue", value)
  end)
  return items
end

function inspector.stack(level)
  local frame = frames[level]
  if not frame then return end
  ids, objects = {}, {}
  local items = itemsOfFunction(getinfo(frame.coroutine, frame.level, "f").func)
  local locals = {}
  eachLocal(frame.coroutine, frame.level, function(_, name, value)
    locals[#locals + 1] = item(name, "local", value)
  end)
  items["local"] = locals
  return items
end

function inspector.objectInfo(id)
  local object = objects[id]
  if type(object) == "function" then return itemsOfFunction(object) end
  if type(object) ~= "table" then return object and {} end
  local keys = {}
  for key in next, object do keys[#keys + 1] = {text = textOf(key), key = key} end
  table.sort(keys, function(a, b) return a.text < b.text end)
  local items = {item = {}}
  for _, entry in ipairs(keys) do
    if type(entry.key) == "table" then
      items.table_key = items.table_key or {}
      table.insert(items.table_key, item(entry.text .. "<-", nil, entry.key))
    end
    table.insert(items.item, item(entry.text, nil, rawget(object, entry.key)))
  end
  local metatable = debug.getmetatable(object)
  if metatable then items.mt = {item("< metatable >", nil, metatable)} end
  return items
end

-- Code among the variables of a frame; without one, among the globals.

local function scopeOf(frame)
  if not frame then return globals end
  local coroutine, level = frame.coroutine, frame.level
  local f = getinfo(coroutine, level, "f").func
  local environment, locals, upvalues = debug.getfenv(f), {}, {}
  eachLocal(coroutine, level, function(place, name) locals[name] = place end)
  eachUpvalue(f, function(place, name) upvalues[name] = place end)
  local scope = {}
  function scope.__index(_, name)
    if name == "co" then return coroutine end
    if locals[name] then return (select(2, getlocal(coroutine, level, locals[name]))) end
    if upvalues[name] then return (select(2, getupvalue(f, upvalues[name]))) end
    return environment[name]
  end
  function scope.__newindex(_, name, value)
    if locals[name] then
      debug.setlocal(coroutine, level, locals[name], value)
    elseif upvalues[name] then
      debug.setupvalue(f, upvalues[name], value)
    else
      environment[name] = value
    end
  end
  return setmetatable({}, scope)
end

local function run(frame, code)
  local f, reason = loadstring(code, "runLua")
  if not f then return false, reason end
  return pcall(setfenv(f, scopeOf(frame)))
end

function inspector.runLua(level, code)
  local results = {run(frames[level], code)}
  if not results[1] then return textOf(results[2]) end
  local texts = {}
  for place = 2, 8 do
    if results[place] == nil then break end
    texts[#texts + 1] = textOf(results[place])
  end
  return table.concat(texts, "\t")
end

function inspector.check(code)
  local isWell, result = run(frames[1], code)
  if isWell then return true, not not result end
  return false, textOf(result)
end

-- Goes through all that scripts hold.

function inspector.countFunctions(chunk, line)
  local count, known, waiting, seen = 0, {}, {debug.getregistry()}, {}
  local function add(value)
    local kind = type(value)
    if seen[value] or kind == "nil" or kind == "number" or kind == "string" or kind == "boolean" then
      return
    end
    seen[value] = true
    waiting[#waiting + 1] = value
  end
  while #waiting > 0 do
    local thing = table.remove(waiting)
    local kind = type(thing)
    add(debug.getmetatable(thing))
    if kind == "table" then
      for key, value in next, thing do add(key) add(value) end
    elseif kind == "function" then
      local info = getinfo(thing, "SL")
      if chunkOf(info) == chunk and info.activelines and info.activelines[line] and
         not known[info.linedefined] then
        known[info.linedefined] = true
        count = count + 1
      end
      add(debug.getfenv(thing))
      eachUpvalue(thing, function(_, _, value) add(value) end)
    elseif kind == "thread" then
      local level = 0
      local info = getinfo(thing, level, "f")
      while info do
        add(info.func)
        eachLocal(thing, level, function(_, _, value) add(value) end)
        level = level + 1
        info = getinfo(thing, level, "f")
      end
    end
  end
  return count
end

-- What a developer types. Names that it assigns stay in a scope of their own.

local lines, prefix = {}, ""

local function say(...)
  local texts = {}
  for place = 1, select("#", ...) do texts[place] = textOf((select(place, ...))) end
  lines[#lines + 1] = prefix .. table.concat(texts, "\t")
end

local typed = setmetatable({}, {__index = function(scope, name)
  if name == "print" then return say end
  if name == "env" or name == "_S" then return scope end
  return globals[name]
end})

local function finish(isExpression, isWell, ...)
  if not isWell then return (...) == nil and "no result" or textOf((...)) end
  if isExpression and select("#", ...) > 0 then say(...) end
  local text = table.concat(lines, "\n")
  lines = {}
  return text
end

local function interactive(code)
  local f, reason = loadstring("return " .. code, "interactive code")
  local isExpression = f ~= nil
  prefix = isExpression and "\n-- " or "-- "
  if not f then f, reason = loadstring(code, "interactive code") end
  if not f then return reason end
  return finish(isExpression, pcall(setfenv(f, typed)))
end

function inspector.getInteractive() return interactive end

inspector.release()
return inspector
)lua";

constexpr const char* kRegistryKey = "inspector";  // in the registry of Lua

}  // namespace

NyDebugInspector::NyDebugInspector(const ScriptEngine& engine) {
  protect(engine.state(), [this](lua_State* lua) {
    if (luaL_loadbuffer(lua, kInspector.data(), kInspector.size(), "=engine") != 0) lua_error(lua);
    lua_getfield(lua, LUA_REGISTRYINDEX, "_LOADED");
    lua_getfield(lua, -1, "debug");  // the whole module, of which scripts only have a part
    lua_remove(lua, -2);
    lua_pushvalue(lua, LUA_GLOBALSINDEX);
    lua_call(lua, 2, 1);
    lua_setfield(lua, LUA_REGISTRYINDEX, kRegistryKey);
    own_ = lua_newthread(lua);
    luaL_ref(lua, LUA_REGISTRYINDEX);
  });
}

Table NyDebugInspector::lookAt(const std::vector<lua_State*>& coroutines) {
  return call("lookAt", {}, coroutines)[0].table();
}

Values NyDebugInspector::call(const char* function, const Values& arguments,
                              const std::vector<lua_State*>& coroutines) {
  Values results;
  protect(own_, [&](lua_State* lua) {
    lua_getfield(lua, LUA_REGISTRYINDEX, kRegistryKey);
    lua_getfield(lua, -1, function);
    int count = push(lua, arguments);
    for (lua_State* coroutine : coroutines) {
      luaL_checkstack(lua, 3, "");
      lua_checkstack(coroutine, 1);
      lua_pushthread(coroutine);
      lua_xmove(coroutine, lua, 1);
      count++;
    }
    lua_call(lua, count, LUA_MULTRET);
    results = readFrom(lua, 2);
  });
  return results;
}

}  // namespace talvo
