#pragma once

// Modules that are looked up by name: the init modules of workers, makers of models, filters,
// encoders. Everything else is called directly.
//
// Each folder lists its modules in one function, which a program or a test calls for the folders it
// links; names may be added at run time. A module's loader runs once in every universe that asks
// for it.
//
//   registry.add("HxEchoWorker", [](Module& module) {
//     HxRequestDispatcher::onMessage(echo, ...);
//     module.functions.emplace("initMessageProcessor", Function(begin));
//   });

#include <functional>
#include <map>
#include <mutex>
#include <string>
#include <vector>

#include "core/Call.h"

namespace talvo {

struct Module {
  std::string name;
  /// What scripts get for the module. In a table, or an absent value, they find its functions too.
  Value value;
  /// What others call by name.
  std::map<std::string, Function, std::less<>> functions;
  /// The function of that name, or null.
  const Function* function(std::string_view functionName) const;
};

class ModuleRegistry {
 public:
  using Loader = std::function<void(Module&)>;

  /// Replaces an earlier module of that name for universes that haven't loaded it yet.
  void add(std::string name, Loader loader);
  /// Asks for a module that nobody has added under its name: `find` gives its loader, or none.
  void addFinder(std::function<Loader(std::string_view name)> find);
  bool has(std::string_view name) const;

  /// Calls on each thread that begins from now on, before any module is loaded there. What belongs
  /// to its end is for Universe::addTerminateHandler.
  void addToThreads(std::function<void()> takePart);
  /// The calling thread begins. Said by whoever made its universe.
  static void beginThread();

  /// The calling thread's instance of the module, loaded on first use. Raises the Error
  /// "module '<name>' not found" for a name that nobody added, and whatever the loader raises.
  static Module& load(std::string_view name);

 private:
  Loader loaderOf(std::string_view name) const;

  mutable std::mutex mutex_;
  std::map<std::string, Loader, std::less<>> loaders_;
  std::vector<std::function<Loader(std::string_view name)>> finders_;
  std::vector<std::function<void()>> threadParts_;
};

}  // namespace talvo
