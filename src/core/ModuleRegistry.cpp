/*
 * Finds modules by name and loads each one on first use. The registry with its loaders, finders
 * and callbacks is shared by the threads of a process and guarded by a mutex, while loaded modules
 * belong to the current universe and need no lock. Code from outside runs only after the mutex is
 * released, so it may use the registry itself.
 */
#include "core/ModuleRegistry.h"

#include "core/Universe.h"

namespace talvo {

namespace {

struct Loaded final : ModuleState {
  void releaseObjects() override {
    for (auto& [name, module] : modules) {
      module.functions.clear();
      module.value = {};
    }
  }
  std::map<std::string, Module, std::less<>> modules;
};

}  // namespace

const Function* Module::function(std::string_view functionName) const {
  auto found = functions.find(functionName);
  return found == functions.end() ? nullptr : &found->second;
}

void ModuleRegistry::add(std::string name, Loader loader) {
  Lock lock(mutex_);
  loaders_.insert_or_assign(std::move(name), std::move(loader));
}

void ModuleRegistry::addFinder(std::function<Loader(std::string_view name)> find) {
  Lock lock(mutex_);
  finders_.push_back(std::move(find));
}

void ModuleRegistry::onThreadStart(std::function<void()> callback) {
  Lock lock(mutex_);
  threadStartCallbacks_.push_back(std::move(callback));
}

void ModuleRegistry::beginThread() {
  ModuleRegistry& registry = Universe::current().process().modules();
  Lock lock(registry.mutex_);
  // Copied, so that a callback can register another one without a deadlock; the new one doesn't
  // run in this round.
  auto callbacks = registry.threadStartCallbacks_;
  lock.unlock();
  for (auto& callback : callbacks) callback();
}

bool ModuleRegistry::has(std::string_view name) const { return loaderOf(name) != nullptr; }

ModuleRegistry::Loader ModuleRegistry::loaderOf(std::string_view name) const {
  Lock lock(mutex_);
  // Added loaders take precedence over finders, which are asked in the order they were added.
  if (auto found = loaders_.find(name); found != loaders_.end()) return found->second;
  auto finders = finders_;
  lock.unlock();  // a finder may read files
  for (auto& find : finders)
    if (Loader loader = find(name)) return loader;
  return nullptr;
}

Module& ModuleRegistry::load(std::string_view name) {
  Universe& universe = Universe::current();
  auto& modules = universe.state<Loaded>().modules;
  if (auto found = modules.find(name); found != modules.end()) return found->second;

  Loader loader = universe.process().modules().loaderOf(name);
  if (!loader) throw Error("module '" + std::string(name) + "' not found");
  // Entered before the loader runs, so modules that load each other get the unfinished entry
  // instead of recursing forever. References into the map stay valid while others are added.
  Module& module = modules[std::string(name)];
  module.name = name;
  try {
    loader(module);
  } catch (...) {
    // Without this, the next `load` would return the half-loaded module instead of trying again.
    modules.erase(modules.find(name));
    throw;
  }
  return module;
}

}  // namespace talvo
