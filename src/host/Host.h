#pragma once

// The process as this program runs it: real threads, the files and settings of a Linux machine, and
// the modules of all folders.

#include <memory>
#include <optional>
#include <string>

#include "core/Process.h"
#include "platform/linux/LinuxFolders.h"
#include "platform/linux/LinuxThreads.h"
#include "tools/debugger/NyDebugger.h"

namespace talvo {

class Host {
 public:
  struct Options {
    /// Keeps everything in this folder instead of the user's.
    std::optional<std::string> data = {};
    /// Makes the device a phone, whose photo library is this folder.
    std::optional<std::string> photoLibrary = {};
    /// Diagnostic output of any thread.
    std::function<void(std::string_view line)> print;
    /// As in Process::Options.
    bool debug = false;
  };
  /// Raises an Error when another program is at work with the data.
  explicit Host(Options options);

  Process& process() noexcept { return process_; }
  /// Reads the configuration, and lets developers look into the app if that says so. Called once on
  /// the main thread, in its universe, before any other thread starts.
  void start();

 private:
  std::optional<OwnedFolder> data_;  // as long as anything can write there
  SystemClock clock_;
  Process process_;
  std::unique_ptr<NyDebugger> debugger_;
  LinuxThreads threads_{process_};  // goes before the process, and before what watches it
};

}  // namespace talvo
