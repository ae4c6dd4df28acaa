#pragma once

// Counts which lines of scripts run, on each thread by itself. Scripts are 4 to 5 times slower
// meanwhile, so this is off unless a tool asks for it:
//
//   ObLuaCoverage::start(process);     // before there are threads
//   ...
//   SetupCoverage::dumpCoverage(folder);    // on each thread: DumpCoverage.h

#include "tools/coverage/LuaCoverage.h"
#include "tools/script/ScriptEngine.h"

namespace talvo {

class ObLuaCoverage final : public ModuleState, public ScriptWatcher {
 public:
  /// Scripts that begin from now on are counted.
  static void start(Process& process);
  /// What the calling thread has counted; nothing when coverage is off.
  static CoverageResults currentResults() {
    return Universe::current().state<ObLuaCoverage>().results_;
  }

  void reachLine(lua_State* lua, lua_Debug* event) override;

 private:
  CoverageResults results_;
};

}  // namespace talvo
