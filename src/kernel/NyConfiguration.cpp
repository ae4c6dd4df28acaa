#include "kernel/NyConfiguration.h"

#include <map>

#include "core/Mutex.h"
#include "core/PlainValues.h"
#include "core/Universe.h"
#include "kernel/NySerializeConfiguration.h"
#include "util/LkFileUtils.h"
#include "util/LkPathUtils.h"

namespace talvo::NyConfiguration {

namespace {

struct Shared {
  std::map<std::string, PlainValues, std::less<>> sections;  // set before other threads start
  Mutex updating;
};

Shared& shared() { return Universe::current().process().shared<Shared>(); }

void warn(std::string_view message) {
  Universe::current().process().print("NyConfiguration\tWARN\t" + std::string(message));
}

std::string appFolder() { return LkPathUtils::getStandardFilePath("app"); }
std::string dataFolder() { return LkPathUtils::getStandardFilePath("zorvaAppData"); }

std::string kernelFile() {
  std::string folder = dataFolder();
  return LkPathUtils::child(folder.empty() ? appFolder() : folder, "config-kernel.lua");
}

/// Applies the statements of a file, if it can be read.
void read(Configuration& configuration, const std::string& path, const Configuration::Warn& warn) {
  const Outcome text = LkFileUtils::readFile(path);
  if (!text.isData()) return;
  try {
    configuration.apply(text[0].text(), warn);
  } catch (const Error& error) {
    warn("Could not load file: \t" + path + "\t" + error.message());
  }
}

}  // namespace

void start(NativeSwitches& switches) {
  Configuration configuration;
  for (const std::string& folder : {appFolder(), dataFolder()}) {
    if (folder.empty()) continue;
    for (const char* name : {"config.lua", "config.lua.txt"})
      read(configuration, LkPathUtils::child(folder, name), warn);
  }
  read(configuration, kernelFile(), warn);

  shared().sections.clear();
  for (auto [name, section] : configuration.sections()) {
    try {
      shared().sections.emplace(name.toText(), PlainValues(section));
    } catch (const Error& error) {
      warn("Could not use section: \t" + name.toText() + "\t" + error.message());
    }
  }

  if (switches.areNativeSwitchesInited()) return;
  for (auto [name, value] : configuration.section("nativeSwitches")) {
    Outcome set = switches.setNativeSwitch(name.toText(), value);
    if (set.isError()) Universe::current().process().print(set.message());
  }
}

Table section(std::string_view name) {
  const auto& sections = shared().sections;
  auto found = sections.find(name);
  return found == sections.end() ? Table() : found->second.values()[0].table();
}

Outcome update(const std::function<void(Configuration&)>& change) {
  Lock lock(shared().updating);
  std::string path = kernelFile();
  Configuration configuration;
  read(configuration, path, [](std::string_view) {});
  change(configuration);
  return LkFileUtils::replaceFile(path, NySerializeConfiguration(configuration, warn));
}

}  // namespace talvo::NyConfiguration
