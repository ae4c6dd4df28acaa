#pragma once

// The app's process as the program `talvo` runs it: with real threads, the files and settings of a
// Linux machine, and the modules of all folders.

#include <memory>
#include <optional>
#include <string>

#include "core/Process.h"
#include "platform/linux/LinuxFolders.h"
#include "platform/linux/LinuxThreads.h"
#include "tools/debugger/NyDebugger.h"

namespace talvo {

/// Destroy this object to end the app, usually by returning from `main`. That waits until the other
/// threads have finished what they are doing. `exit` doesn't, so the program may crash. It may also
/// crash if a global variable, or another that lives longer, still has a model or a value.
class Host {
 public:
  struct Options {
    /// Folder for all data of the app. By default it is ~/.local/share/talvo, as for the program
    /// `talvo`; only one program at a time can use it.
    std::optional<std::string> data = {};
    /// If set, the app runs as on a phone, and this folder is the phone's photo library.
    std::optional<std::string> photoLibrary = {};
    /// Prints a line of diagnostic output. Called on any thread.
    std::function<void(std::string_view line)> print;
    /// Whether the app runs in debug mode (see Process::Options). An exception in a callback for a
    /// value or an event is then printed each time, otherwise only the first time.
    bool debug = false;
  };
  /// Raises an Error if another program is using the same data folder.
  explicit Host(Options options);

  Process& process() noexcept { return process_; }
  /// Reads the configuration, and starts the debugger (tools/debugger/NyDebugger.h) if the
  /// configuration asks for it. Called once, on the main thread in its universe, before any other
  /// thread starts.
  void start();

 private:
  std::optional<OwnedFolder> data_;  // locked until nothing can write there any more
  SystemClock clock_;
  Process process_;
  std::unique_ptr<NyDebugger> debugger_;
  LinuxThreads threads_{process_};  // destroyed before the debugger and the process
};

}  // namespace talvo
