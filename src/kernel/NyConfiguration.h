#pragma once

// The configuration of the process: settings for developers, read once when the program starts. The
// files, of which later ones win:
//
//   config.lua, config.lua.txt   in the app's folder
//   config.lua, config.lua.txt   in the folder of the app's data
//   config-kernel.lua            there too; the program writes it itself
//
// A file that can't be read to its end gives a warning with its path and line, and the start goes
// on.

#include "core/Outcome.h"
#include "kernel/Configuration.h"

namespace talvo {

/// Switches in the host's own code that the section `nativeSwitches` sets.
class NativeSwitches {
 public:
  virtual ~NativeSwitches() = default;
  /// True when they have their values already; the configuration then leaves them alone.
  virtual bool areNativeSwitchesInited() const = 0;
  /// An error when there is no such switch or it refuses the value.
  virtual Outcome setNativeSwitch(std::string_view name, const Value& value) = 0;
};

namespace NyConfiguration {

/// Reads the files. The host calls this on its main thread before it starts any other; until then
/// all sections are empty.
void start(NativeSwitches& switches);

/// A copy of a section as it was at the start; empty when no file has it. From any thread.
Table section(std::string_view name);

/// Rewrites config-kernel.lua: `change` gets what the file holds, or nothing when that can't be
/// understood. This takes effect at the next start. When writing fails, this gives the error, and
/// the file holds the old settings or the new ones. From any thread.
Outcome update(const std::function<void(Configuration&)>& change);

}  // namespace NyConfiguration

}  // namespace talvo
