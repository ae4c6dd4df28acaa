/*
 * Assembles the app's process on Linux and then starts it. The constructor finds the folders,
 * locks the data folder, provides the platform's services one by one, and finally adds the modules
 * of all folders. Some steps use what earlier ones have provided, so their order matters. What can
 * only happen in a running universe is left to `start`, which reads the configuration and then
 * starts the debugger.
 */
#include "host/Host.h"

#include <cstdlib>
#include <filesystem>

#include "accounts/AccountsModules.h"
#include "accounts/TalZuSetup.h"
#include "catalog/CatalogModules.h"
#include "core/ModuleRegistry.h"
#include "docstore/DocStoreModules.h"
#include "host/CloudAccess.h"
#include "images/ImagesModules.h"
#include "import/ImportModules.h"
#include "kernel/NyConfiguration.h"
#include "media/MediaModules.h"
#include "models/Models.h"
#include "net/CurlHttp.h"
#include "net/NetModules.h"
#include "platform/HxCommandManagerImp.h"
#include "platform/PhotoLibrary.h"
#include "platform/linux/LinuxFiles.h"
#include "platform/linux/LinuxKeychain.h"
#include "platform/linux/LinuxMail.h"
#include "platform/linux/LinuxReachability.h"
#include "platform/linux/LinuxSystem.h"
#include "runtime/RuntimeModules.h"
#include "runtime/diagnostics/AnalyticsFile.h"
#include "sync/SyncModules.h"
#include "tools/ToolsModules.h"

namespace talvo {

namespace {

/// A terminal has no menus or buttons to enable.
struct NoMenus final : HxCommandManagerImp {
  void updateCommandState(std::string_view, bool) override {}
};

/// This program's own code has no switches.
struct NoSwitches final : NativeSwitches {
  bool areNativeSwitchesInited() const override { return true; }
  Outcome setNativeSwitch(std::string_view name, const Value&) override {
    return Outcome::error("There is no native switch " + std::string(name));
  }
};

}  // namespace

// `clock_` is declared before `process_`, so it already exists when the process receives it. The
// other options are used up one at a time below.
Host::Host(Options options)
    : process_({.clock = clock_, .print = std::move(options.print), .debug = options.debug}) {
  auto localization = std::make_shared<LinuxLocalization>();
  // The app's folder is that of the running executable, found through the link in /proc, so it
  // doesn't depend on the working directory.
  LinuxFolders folders{.environment = std::getenv,
                       .app = std::filesystem::read_symlink("/proc/self/exe").parent_path(),
                       .language = localization->getLanguageCode(),
                       .data = std::move(options.data)};
  auto found = std::make_shared<StandardFolders>(folders.find());
  // Locks the data folder before any of the services below is given a path in it. If another
  // program holds the lock, the Error ends the constructor here.
  data_.emplace(found->paths["zorvaAppData"]);
  auto files = std::make_shared<LinuxFiles>(
      folders.trash(), std::vector{found->paths["zorvaAppData"], found->paths["caches"]});
  process_.provide<Files>(files);
  process_.provide<Randomness>(std::make_shared<LinuxRandomness>());
  process_.provide<StandardFolders>(found);
  // Needs the Randomness and StandardFolders provided above, for the client's secret and the
  // service's folder. CurlHttp handles the requests to all other servers.
  provideCloudService(process_, std::make_shared<CurlHttp>(files, found->paths["zorvaAppData"]));
  process_.provide<LkDeviceUtils>(
      std::make_shared<LkDeviceUtils>(linuxDevice(found->paths["zorvaAppData"])));
  process_.provide<LkKeychainManager>(std::make_shared<LinuxKeychain>(
      found->paths["zorvaAppData"], [this](std::string_view text) { process_.print(text); }));
  process_.provide<HxAnalyticsManager>(
      std::make_shared<AnalyticsFile>(found->paths["zorvaAppData"] + "/analytics.jsonl"));
  process_.provide<HxReachabilityImp>(std::make_shared<LinuxReachability>());
  process_.provide<HxLocalizationUtils>(std::move(localization));
  process_.provide<HxAppMemoryUsage>(std::make_shared<LinuxMemoryUsage>());
  process_.provide<TimeZone>(std::make_shared<LinuxTimeZone>());
  process_.provide<Mail>(std::make_shared<LinuxMail>());
  process_.provide<HxCommandManagerImp>(std::make_shared<NoMenus>());
  auto platform = std::make_shared<HxPlatformInfo>(linuxPlatformInfo());
  platform->appName = "Talvo";
  // On a simulated phone, `found` is changed after it was provided. The process shares this
  // object, so it sees the new pictures folder, too. The path is copied there first, because the
  // next statement moves it away.
  if (options.photoLibrary) {
    platform->isDesktop = false;
    platform->isPhone = true;
    found->paths["pictures"] = *options.photoLibrary;
    process_.provide<PhotoLibrary>(
        std::make_shared<PhotoLibrary>(PhotoLibrary{std::move(*options.photoLibrary)}));
  }
  process_.provide<HxPlatformInfo>(std::move(platform));

  ModuleRegistry& modules = process_.modules();
  RuntimeModules::addTo(modules);
  DocStoreModules::addTo(modules);
  NetModules::addTo(modules);
  ImagesModules::addTo(modules);
  AccountsModules::addTo(modules);
  CatalogModules::addTo(modules);
  MediaModules::addTo(modules);
  ImportModules::addTo(modules);
  SyncModules::addTo(modules);
  Models::addTo(modules);
  ToolsModules::addTo(modules);
}

// Checks for the resources first, so that a missing folder is reported before the configuration is
// read or the debugger starts.
void Host::start() {
  // Without its pages, nobody could sign in.
  const std::string& resources = process_.platform<StandardFolders>().paths.at("Resources");
  if (!std::filesystem::is_directory(resources))
    throw Error("There is no folder " + resources + "; link Talvo's folder resources there");
  NoSwitches switches;
  NyConfiguration::start(switches);
  debugger_ = NyDebugger::start(process_);
  ModuleRegistry::beginThread();
  TalZuSetup::setupCredentials();
}

}  // namespace talvo
