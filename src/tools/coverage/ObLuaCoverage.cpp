#include "tools/coverage/ObLuaCoverage.h"

#include "tools/script/ScriptValues.h"

namespace talvo {

void ObLuaCoverage::start(Process& process) {
  process.shared<ScriptWatchers>().onNewEngine.emplace_back([](ScriptEngine& engine) {
    engine.setLineHook(Universe::current().state<ObLuaCoverage>(), true);
  });
}

void ObLuaCoverage::onLine(lua_State* lua, lua_Debug* event) {
  lua_getinfo(lua, "S", event);
  // Only count lines of files, not those of the prompt or the engine itself.
  if (*event->source == '@') ++results_.lines[event->currentline][event->source + 1];
}

}  // namespace talvo
