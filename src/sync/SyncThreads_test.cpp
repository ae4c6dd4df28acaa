// Two devices and the service with real threads and disks, connected over HTTP.

#include <gtest/gtest.h>

#include <thread>

#include "accounts/SignInFixture.h"
#include "catalog/CatalogModules.h"
#include "catalog/ZuCatAlbums.h"
#include "catalog/ZuCatSyncStatus.h"
#include "media/MediaModules.h"
#include "net/CurlHttp.h"
#include "net/HttpServer.h"
#include "platform/linux/LinuxFiles.h"
#include "platform/linux/LinuxFolders.h"
#include "platform/linux/LinuxReachability.h"
#include "platform/linux/LinuxSystem.h"
#include "platform/linux/LinuxThreads.h"
#include "platform/sim/SimulatedDevice.h"
#include "reactive/LkReactiveTimer.h"
#include "runtime/HxCapabilities.h"
#include "service/Service.h"
#include "sync/SyncModules.h"
#include "testing/OwnFolder.h"

namespace talvo {
namespace {

const std::string kCatalog = std::string(31, '0') + "1";
const cloud::Client kClient{
    .id = "talvo", .secret = "6ba7b810-9dad-11d1-80b4-00c04fd430c8", .redirects = {"talvo://x"}};

/// A process with the real clock, disk and threads.
struct RealProcess {
  explicit RealProcess(const std::string& folder) {
    // The environment answers null for each name, so the variables of whoever runs the test can't
    // redirect the folders.
    LinuxFolders places{.environment = [](const char*) -> const char* { return nullptr; },
                        .app = folder,
                        .language = "en",
                        .data = folder};
    auto folders = std::make_shared<StandardFolders>(places.find());
    auto files = std::make_shared<LinuxFiles>("");
    process.provide<Files>(files);
    process.provide<Randomness>(std::make_shared<LinuxRandomness>());
    process.provide<HxHttpClientImp_native>(
        std::make_shared<CurlHttp>(files, folders->paths["spindaraCaches"]));
    process.provide<StandardFolders>(folders);
    // Keychain, reachability and time zone stay simulated, so that the test neither touches the
    // system's keychain nor depends on the machine's settings.
    process.provide<LkKeychainManager>(std::make_shared<sim::SimulatedKeychain>());
    process.provide<HxReachabilityImp>(std::make_shared<sim::SimulatedReachability>());
    process.provide<HxLocalizationUtils>(std::make_shared<LinuxLocalization>());
    process.provide<TimeZone>(std::make_shared<sim::SimulatedTimeZone>());
    process.provide<HxPlatformInfo>(std::make_shared<HxPlatformInfo>(linuxPlatformInfo()));
    process.provide<LkDeviceUtils>(std::make_shared<LkDeviceUtils>());
  }
  // Members are destroyed in reverse order: first the threads, then the process they work for, and
  // last the clock it refers to.
  SystemClock clock;
  Process process{{.clock = clock, .print = [](std::string_view) {}}};
  // Optional so that runDevice can end the threads with reset() before the other members go.
  std::optional<LinuxThreads> threads{process};
};

/// Runs the app on one of Ann's devices. `use` is called with the catalog, and has to end the main
/// thread's loop when it is done.
void runDevice(const std::string& folder, const std::string& url, const cloud::User& ann,
               bool usesSlotStore,
               const std::function<AnyBehavior(ZuCatalogService& catalog)>& use) {
  RealProcess device(folder);
  // The modules are loaded by name, so they are registered before the loop and the catalog exist.
  ModuleRegistry& modules = device.process.modules();
  addModulesForAccountsTo(modules);
  CatalogModules::addTo(modules);
  MediaModules::addTo(modules);
  SyncModules::addTo(modules);
  {
    ThreadLoop loop(device.process, "main");
    Universe::Entered entered(loop.universe());
    if (usesSlotStore) HxCapabilities::setCapability("ZuDocStore.disable", "yes");
    LkPrefs::set("zuServerOverrideUrl", url);
    ZuAccountService::setCurrentUser(ann.id);
    Ref<ZuUser> user = ZuUser::make(ann.id);
    // The tokens come from signUp, so no sign-in takes place. They are stored before the catalog
    // is made and its sync is switched on.
    user->session().storeTokensP(ann.refreshToken, ann.accessToken)->runUntilDone();
    auto catalog = make<ZuCatalogService>(kCatalog, user);
    ZuCatSyncStatus::setSyncEnabled(*catalog, true);
    // Holds the behaviour that `use` returns for as long as the loop runs.
    AnyBehavior watched = use(*catalog);
    loop.run();
    // The order matters: end() lists the objects that are still alive, so a reference kept here
    // would fail the check below.
    watched = nullptr;
    catalog->close();
    user->close();
    catalog = nullptr;
    user = nullptr;
    EXPECT_TRUE(loop.universe().end().empty()) << "objects are still alive";
  }
  device.threads.reset();
}

/// The parameter says whether the devices keep their documents in the slot store.
struct SyncThreadsTest : testing::TestWithParam<bool> {};

TEST_P(SyncThreadsTest, BringsAnAlbumToTheOtherDevice) {
  const OwnFolder own(testing::TempDir() + "talvo-sync-XXXXXX");
  const std::string& folder = own.path;
  RealProcess cloud(folder + "/cloud");
  ThreadLoop loop(cloud.process, "service");
  Universe::Entered entered(loop.universe());
  auto service = make<cloud::Service>(cloud::Service::Options{
      .folder = folder + "/service", .clients = {kClient}, .accounts = {.passwordCost = 2}});
  const cloud::User ann = service->signUp("ann@example.com");
  // Both devices open the catalog with this id, so the service has to know it before they start.
  service->answer(ann.request("PUT", "/v1.0/catalogs/" + kCatalog, R"({"name":"Norway"})"));
  // Port 0 lets the system choose a free port, so the service can be told its address only after
  // the server exists.
  HttpServer server(0, service->handler());
  service->setUrl(server.url());

  // The devices that haven't finished. Atomic, because two device threads lower it while the
  // service's thread reads it.
  std::atomic<int> running = 2;
  std::thread phone([&] {
    runDevice(folder + "/phone", server.url(), ann, GetParam(), [](ZuCatalogService& catalog) {
      // The sync is asked for only once the album exists, and the loop ends when that sync has an
      // outcome, whether or not it succeeded.
      ZuCatAlbums::createAlbumP(catalog, "Fjords")
          ->mapDataP([&catalog] { return ZuCatSyncStatus::syncNowP(catalog); })
          ->whenResolvedDo([](const Outcome&) { Universe::current().requestEnd(); })
          ->runUntilDone();
      // There is nothing to watch, as the chain above ends the loop itself.
      return AnyBehavior();
    });
    running--;
  });
  std::thread tablet([&] {
    runDevice(folder + "/tablet", server.url(), ann, GetParam(), [](ZuCatalogService& catalog) {
      // The tablet doesn't ask for a sync: the one switched on in runDevice has to bring the
      // album. The query reports again when its rows change.
      return catalog.shared()
          ->indexStore()
          .queryB("SELECT docId FROM albums")
          ->onDataB([](Rows albums) {
            // The first answer can be empty, as the album may not have arrived yet.
            if (!albums.empty()) Universe::current().requestEnd();
          });
    });
    running--;
  });
  // On the device threads Universe::current() is their own, so they can't end this loop that way.
  // It looks at their count every 0.1 seconds instead.
  Event check = LkReactiveTimer::repeatingE(0.1)->onDataE([&] {
    if (running == 0) Universe::current().requestEnd();
  });
  // Returns once both devices are done, so the joins wait only for threads that are about to end.
  loop.run();
  phone.join();
  tablet.join();
  check->close();
  service->close();
}

// Bool() gives false and true, so the test runs once with each store.
INSTANTIATE_TEST_SUITE_P(Stores, SyncThreadsTest, testing::Bool());

}  // namespace
}  // namespace talvo
