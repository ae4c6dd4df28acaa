#include "core/ModuleRegistry.h"

#include "core/Universe.h"

namespace talvo {

namespace {

struct Loaded final : ModuleState {
  void letGo() override {
    for (auto& [name, module] : modules) module.functions.clear();
  }
  std::map<std::string, Module, std::less<>> modules;
};

}  // namespace

const Function* Module::function(std::string_view functionName) const {
  auto found = functions.find(functionName);
  return found == functions.end() ? nullptr : &found->second;
}

void ModuleRegistry::add(std::string name, Loader loader) {
  std::scoped_lock lock(mutex_);
  loaders_.insert_or_assign(std::move(name), std::move(loader));
}

bool ModuleRegistry::has(std::string_view name) const {
  std::scoped_lock lock(mutex_);
  return loaders_.contains(name);
}

Module& ModuleRegistry::load(std::string_view name) {
  Universe& universe = Universe::current();
  auto& modules = universe.state<Loaded>().modules;
  if (auto found = modules.find(name); found != modules.end()) return found->second;

  Loader loader;
  {
    ModuleRegistry& registry = universe.process().modules();
    std::scoped_lock lock(registry.mutex_);
    auto found = registry.loaders_.find(name);
    if (found == registry.loaders_.end())
      throw Error("module '" + std::string(name) + "' not found");
    loader = found->second;
  }
  Module& module = modules[std::string(name)];
  module.name = name;
  try {
    loader(module);
  } catch (...) {
    modules.erase(modules.find(name));
    throw;
  }
  return module;
}

}  // namespace talvo
