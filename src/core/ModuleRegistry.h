#pragma once

// The modules that are looked up by name: the init modules of workers, makers of models, filters
// and encoders. All other code is called directly.
//
// Each folder registers its modules in one function. A program or a test calls that function for
// each folder it links. More modules can be added at run time. A module's loader runs once in every
// universe that asks for the module.
//
//   registry.add("HxEchoWorker", [](Module& module) {
//     HxRequestDispatcher::onMessage(echo, ...);
//     module.functions.emplace("initMessageProcessor", Function(begin));
//   });

#include <functional>
#include <map>
#include <string>
#include <vector>

#include "core/Call.h"
#include "core/Mutex.h"

namespace talvo {

struct Module {
  std::string name;
  /// The value that a script gets for this module. If it is a table or absent, the script also
  /// finds the functions below in it.
  Value value;
  /// The functions that other modules can call by name.
  std::map<std::string, Function, std::less<>> functions;
  /// Returns the function of that name; null if there is none.
  const Function* function(std::string_view functionName) const;
};

class ModuleRegistry {
 public:
  using Loader = std::function<void(Module&)>;

  /// Adds a module. If the name is already registered, the new loader replaces the old one in all
  /// universes that haven't loaded the module yet.
  void add(std::string name, Loader loader);
  /// Adds a callback that finds modules which nobody has added by name. It returns the module's
  /// loader, or an empty one if it doesn't know the name.
  void addFinder(std::function<Loader(std::string_view name)> find);
  bool has(std::string_view name) const;

  /// Adds a callback that runs on each thread that starts from now on, before any module is loaded
  /// there. Work for the end of the thread belongs in Universe::addTerminateHandler.
  void onThreadStart(std::function<void()> callback);
  /// Runs the callbacks of `onThreadStart` on the calling thread. Called once by the code that
  /// created the thread's universe.
  static void beginThread();

  /// Returns the calling thread's instance of a module. The first call on a thread runs the loader,
  /// and passes on any Error that it raises. Raises the Error "module '<name>' not found" if there
  /// is no such module.
  static Module& load(std::string_view name);

 private:
  Loader loaderOf(std::string_view name) const;

  mutable Mutex mutex_;
  std::map<std::string, Loader, std::less<>> loaders_ GUARDED_BY(mutex_);
  std::vector<std::function<Loader(std::string_view name)>> finders_ GUARDED_BY(mutex_);
  std::vector<std::function<void()>> threadStartCallbacks_ GUARDED_BY(mutex_);
};

}  // namespace talvo
