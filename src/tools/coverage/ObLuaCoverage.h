#pragma once

// Counts which lines of scripts run, separately for each thread. Scripts are 4 to 5 times slower
// with it, so it is off unless a tool starts it:
//
//   ObLuaCoverage::start(process);     // before there are threads
//   ...
//   SetupCoverage::dumpCoverage(folder);    // on each thread: DumpCoverage.h

#include "tools/coverage/LuaCoverage.h"
#include "tools/script/ScriptEngine.h"

namespace talvo {

class ObLuaCoverage final : public ModuleState, public ScriptWatcher {
 public:
  /// Starts to count which lines of scripts run, on all threads that begin later.
  static void start(Process& process);
  /// Returns what the calling thread has counted. Empty if coverage is off.
  static CoverageResults currentResults() {
    return Universe::current().state<ObLuaCoverage>().results_;
  }

  void onLine(lua_State* lua, lua_Debug* event) override;

 private:
  CoverageResults results_;
};

}  // namespace talvo
