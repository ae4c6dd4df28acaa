#pragma once

// The configuration of the process: settings for developers, read once when the program starts.
// These files are read in this order, and later ones override earlier ones:
//
//   config.lua, config.lua.txt   in the app's folder
//   config.lua, config.lua.txt   in the folder of the app's data
//   config-kernel.lua            there too; the program writes it itself
//
// If a file contains an error, the console gets a warning with its path and line, and the program
// starts anyway. A file that can't be read is ignored.

#include "core/Outcome.h"
#include "kernel/Configuration.h"

namespace talvo {

/// Implemented by the host: the switches in its own code that the section `nativeSwitches` sets.
class NativeSwitches {
 public:
  virtual ~NativeSwitches() = default;
  /// Returns true if the switches have their values already. The configuration then leaves them
  /// alone.
  virtual bool areNativeSwitchesInited() const = 0;
  /// Sets a switch. Returns an error if there is no such switch, or if it refuses the value.
  virtual Outcome setNativeSwitch(std::string_view name, const Value& value) = 0;
};

namespace NyConfiguration {

/// Reads the configuration files, and sets the switches in the section `nativeSwitches`. The host
/// calls this on its main thread, before it starts other threads. Until then all sections are
/// empty.
void start(NativeSwitches& switches);

/// Returns a copy of a section as it was when the program started, or an empty table if no file has
/// it. Can be called from any thread.
Table section(std::string_view name);

/// Rewrites config-kernel.lua: `change` gets the settings that could be read from the file, and
/// modifies them. They take effect at the next start. Returns an error if the file can't be
/// written; it then holds either the old or the new settings. Can be called from any thread.
Outcome update(const std::function<void(Configuration&)>& change);

}  // namespace NyConfiguration

}  // namespace talvo
