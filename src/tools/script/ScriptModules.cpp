#include "tools/script/ScriptModules.h"

#include "core/ModuleRegistry.h"
#include "reactive/LkReactive.h"
#include "tools/script/DidYouMean.h"
#include "tools/script/ScriptEngine.h"
#include "tools/script/ScriptValues.h"
#include "util/LkFileUtils.h"
#include "util/LkPathUtils.h"

namespace talvo {

using namespace ScriptValues;

namespace {

constexpr const char* kModules = "modules";  // key in Lua's registry: loaded modules by name

/// Pushes the value that `require` returns. Loads the module if necessary.
void pushModule(lua_State* lua, const std::string& name) {
  lua_getfield(lua, LUA_REGISTRYINDEX, kModules);
  lua_getfield(lua, -1, name.c_str());
  if (lua_isnil(lua, -1)) {
    const Module& module = ModuleRegistry::load(name);
    lua_pop(lua, 1);
    lua_getfield(lua, -1, name.c_str());  // set if the module is a script
    if (lua_isnil(lua, -1)) {
      lua_pop(lua, 1);
      push(lua, module.value.isAbsent() ? Value(Table()) : module.value);
      if (lua_istable(lua, -1))
        for (auto& [key, function] : module.functions) {
          push(lua, Value(function));
          lua_setfield(lua, -2, key.c_str());
        }
      lua_pushvalue(lua, -1);
      lua_setfield(lua, -3, name.c_str());
    }
  }
  if (!lua_toboolean(lua, -1)) throw Error("The script " + name + " requires itself");
  lua_remove(lua, -2);
}

/// Returns a module, and also assigns it to the global of its name.
int require(lua_State* lua) {
  std::string name = luaL_checkstring(lua, 1);
  pushModule(lua, name);
  lua_Debug caller;
  if (lua_getstack(lua, 1, &caller) && lua_getinfo(lua, "f", &caller)) {
    lua_getfenv(lua, -1);
    lua_pushvalue(lua, -3);
    lua_setfield(lua, -2, name.c_str());
    lua_pop(lua, 2);
  }
  return 1;
}

/// Returns the name of the module with the methods of an object.
std::string classOf(const Object& object) {
  return dynamic_cast<const Node*>(&object) ? "LkReactive" : std::string(object.className());
}

int findMethod(lua_State* lua) {
  const Value value = read(lua, 1);
  if (!value.isObject()) throw Error("A function has no fields");
  std::string name = classOf(*value.object());
  if (!Universe::current().process().modules().has(name))
    throw Error("Scripts can't use objects of the class " + name);
  pushModule(lua, name);
  lua_pushvalue(lua, 2);
  lua_rawget(lua, -2);
  if (!lua_isnil(lua, -1)) return 1;
  // Some modules compute the members of their objects with a function `__index`.
  lua_getfield(lua, -2, "__index");
  if (lua_isnil(lua, -1)) {
    std::string method = luaL_checkstring(lua, 2);
    throw Error(name + " has no " + method + didYouMean(method, textKeys(lua, -3)));
  }
  lua_pushvalue(lua, 1);
  lua_pushvalue(lua, 2);
  lua_call(lua, 2, 1);
  return 1;
}

/// Runs the script of a module. The value that it returns is the module.
void load(const std::string& path, Module& module) {
  const ScriptState& state = ScriptEngine::current().state();
  const std::string file = LkPathUtils::leafName(path);
  const std::string text = ScriptEngine::current().load(
      file, std::string(LkFileUtils::readFile(path).valuesOrThrow()[0].text()));
  auto setModule = [&](lua_State* lua) {  // takes the value on top of the stack
    lua_getfield(lua, LUA_REGISTRYINDEX, kModules);
    lua_insert(lua, -2);
    lua_setfield(lua, -2, module.name.c_str());
    lua_pop(lua, 1);
  };
  try {
    protect(state, [&](lua_State* lua) {
      lua_pushboolean(lua, false);  // marks the module as loading
      setModule(lua);
      if (!compile(lua, text, file)) lua_error(lua);
      lua_call(lua, 0, 1);
      if (!lua_toboolean(lua, -1)) lua_pushboolean(lua, true);
      if (lua_istable(lua, -1))
        for (auto [key, value] : read(lua, -1).table())
          if (key.isText() && value.isFunction())
            module.functions.emplace(key.text(), value.function());
      setModule(lua);
    });
  } catch (const Error&) {
    protect(state, [&](lua_State* lua) {
      lua_pushnil(lua);
      setModule(lua);
    });
    throw;
  }
}

}  // namespace

void ScriptModules::open(lua_State* lua) {
  lua_newtable(lua);
  lua_setfield(lua, LUA_REGISTRYINDEX, kModules);
  lua_register(lua, "require", guarded<require>);
  pushObjectMetatable(lua);
  lua_pushcfunction(lua, guarded<findMethod>);
  lua_setfield(lua, -2, "__index");
  lua_pop(lua, 1);
}

void ScriptModules::addScripts(ModuleRegistry& registry, std::string folder) {
  registry.addFinder([folder = std::move(folder)](std::string_view name) -> ModuleRegistry::Loader {
    Outcome path = LkPathUtils::checkedChild(folder, std::string(name) + ".lua");
    if (!path.isData() || LkFileUtils::exists(path.message()) != "file") return nullptr;
    return [path = path.message()](Module& module) { load(path, module); };
  });
}

}  // namespace talvo
