#pragma once

// The app as benchmarks run it: with this machine's disk, clock and threads, and with its data in a
// temporary folder.

#include <algorithm>
#include <cstdio>

#include "accounts/AccountsModules.h"
#include "accounts/HxIvqAppIdentity.h"
#include "accounts/ZuUser.h"
#include "catalog/CatalogModules.h"
#include "catalog/ZuCatalogService.h"
#include "core/Format.h"
#include "core/HxTimer.h"
#include "docstore/DocStoreModules.h"
#include "images/ImagesModules.h"
#include "import/ImportModules.h"
#include "media/MediaModules.h"
#include "net/CurlHttp.h"
#include "net/NetModules.h"
#include "platform/linux/LinuxFiles.h"
#include "platform/linux/LinuxFolders.h"
#include "platform/linux/LinuxReachability.h"
#include "platform/linux/LinuxSystem.h"
#include "platform/linux/LinuxThreads.h"
#include "platform/sim/SimulatedDevice.h"
#include "runtime/RuntimeModules.h"
#include "service/ServiceAccess.h"
#include "sync/SyncModules.h"
#include "testing/OwnFolder.h"
#include "util/LkData.h"
#include "util/LkIdGenerator.h"
#include "util/LkPrefs.h"

namespace talvo {

class App {
 public:
  static void print(std::string_view line) {
    std::fprintf(stderr, "%.*s\n", static_cast<int>(line.size()), line.data());
  }

  explicit App(const std::string& folder) {
    auto files = std::make_shared<LinuxFiles>("");
    LinuxFolders folders{
        .environment = std::getenv, .app = folder, .language = "en", .data = folder};
    process.provide<Files>(files);
    process.provide<Randomness>(std::make_shared<LinuxRandomness>());
    process.provide<StandardFolders>(std::make_shared<StandardFolders>(folders.find()));
    process.provide<HxHttpClientImp_native>(std::make_shared<CurlHttp>(files, folder));
    process.provide<LkKeychainManager>(std::make_shared<sim::SimulatedKeychain>());
    process.provide<HxLocalizationUtils>(std::make_shared<LinuxLocalization>());
    process.provide<TimeZone>(std::make_shared<LinuxTimeZone>());
    process.provide<HxReachabilityImp>(std::make_shared<LinuxReachability>());
    process.provide<LkDeviceUtils>(std::make_shared<LkDeviceUtils>(linuxDevice(folder)));
    // No service listens at this address. A benchmark that needs one sets another URL.
    process.provide(
        std::make_shared<ServiceAccess>(ServiceAccess{"http://127.0.0.1:1", "talvo", "secret"}));
    process.provide<HxPlatformInfo>(std::make_shared<HxPlatformInfo>(linuxPlatformInfo()));
    for (auto add : {RuntimeModules::addTo, DocStoreModules::addTo, NetModules::addTo,
                     AccountsModules::addTo, ImagesModules::addTo, CatalogModules::addTo,
                     MediaModules::addTo, ImportModules::addTo, SyncModules::addTo})
      add(process.modules());
  }

  /// Runs the main loop until the condition is true. Returns how many seconds this took.
  double runUntil(const std::function<bool()>& condition) {
    const double start = clock.monotonic();
    loop.runUntil(condition);
    return clock.monotonic() - start;
  }
  /// Gives the workers three seconds to finish what they are doing.
  void rest() {
    bool isOver = false;
    HxTimer::afterDelayDo(3, [&] { isOver = true; });
    runUntil([&] { return isOver; });
  }
  /// Runs the main loop until the promise has resolved. Returns how many seconds this took.
  double runUntilDone(const auto& promise) {
    promise->runUntilDone();
    const double seconds = runUntil([&] { return promise->isResolved(); });
    if (!promise->outcome().isData()) print(promise->outcome().toText());
    return seconds;
  }

  SystemClock clock;
  Process process{{.clock = clock, .print = print}};
  LinuxThreads threads{process};
  ThreadLoop loop{process, "main"};
  Universe::Entered entered{loop.universe()};
};

inline double median(std::vector<double> seconds) {
  std::ranges::sort(seconds);
  return seconds[seconds.size() / 2];
}

/// The data-cache key of the thumbnail that all photos of `addPhotos` share.
inline constexpr std::string_view kThumbnail = "0123456789abcdef0123456789abcdef";

/// How many photos one write contains.
inline constexpr size_t kBatch = 100;

/// Adds photos without originals to the catalog. Returns their ids.
inline std::vector<std::string> addPhotos(App& app, Catalog& catalog, int count) {
  app.runUntilDone(catalog.docStore().dataCache()->putP(std::string(kThumbnail),
                                                        LkData::make(std::string("a thumbnail"))));
  std::vector<std::string> ids;
  Table edits;
  for (int i = 0; i < count; i++) {
    ids.push_back(LkIdGenerator::uuidInLowercaseHex());
    edits.append(Table{
        {"docType", "asset"},
        {"docId", ids.back()},
        {"overlay", Table{{"captureDate", formatText("%04d-%02d-%02dT%02d:00:00", 2000 + i % 20,
                                                     1 + i % 12, 1 + i % 28, i % 24)},
                          {"width", 3000},
                          {"height", 2000},
                          {"importSource", Table{{"fileName", "photo.jpg"}}},
                          {"_localOnly", Table{{"thumbnail", Table{{"md5", kThumbnail}}}}}}}});
    if (edits.length() < kBatch && i + 1 < count) continue;
    app.runUntilDone(catalog.docStore().applyOverlaysP(edits));
    edits = Table();
  }
  return ids;
}

}  // namespace talvo
