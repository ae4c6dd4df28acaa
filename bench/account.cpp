// What the user's session adds to a request: 1,000 small ones over HTTP to a service in another
// process, through the HTTP client alone and through ZuUser, in turns.

#include <algorithm>
#include <cstdio>
#include <filesystem>

#include "accounts/AccountsModules.h"
#include "accounts/HxIvqAppIdentity.h"
#include "accounts/ZuCatalogUrls.h"
#include "accounts/ZuUser.h"
#include "docstore/DocStoreModules.h"
#include "net/CurlHttp.h"
#include "net/HttpServer.h"
#include "net/NetModules.h"
#include "platform/linux/LinuxFiles.h"
#include "platform/linux/LinuxFolders.h"
#include "platform/linux/LinuxReachability.h"
#include "platform/linux/LinuxSystem.h"
#include "platform/linux/LinuxThreads.h"
#include "platform/sim/SimulatedDevice.h"
#include "runtime/RuntimeModules.h"
#include "service/Service.h"
#include "testing/KilledProcess.h"
#include "util/LkPrefs.h"

namespace talvo {
namespace {

constexpr int kRequests = 1000;
constexpr int kRounds = 7;

void prepare(Process& process, const std::string& folder) {
  process.provide<Files>(std::make_shared<LinuxFiles>(""));
  process.provide<Randomness>(std::make_shared<LinuxRandomness>());
  LinuxFolders folders{.environment = std::getenv, .app = folder, .language = "en", .data = folder};
  process.provide<StandardFolders>(std::make_shared<StandardFolders>(folders.find()));
  process.provide<HxHttpClientImp_native>(
      std::make_shared<CurlHttp>(std::make_shared<LinuxFiles>(""), folder));
  process.provide<LkKeychainManager>(std::make_shared<sim::SimulatedKeychain>());
  process.provide<HxLocalizationUtils>(std::make_shared<LinuxLocalization>());
  process.provide<TimeZone>(std::make_shared<LinuxTimeZone>());
  process.provide<HxReachabilityImp>(std::make_shared<LinuxReachability>());
  process.provide<HxPlatformInfo>(std::make_shared<HxPlatformInfo>(linuxPlatformInfo()));
  for (auto add :
       {RuntimeModules::addTo, DocStoreModules::addTo, NetModules::addTo, AccountsModules::addTo})
    add(process.modules());
}

void print(std::string_view line) {
  std::fprintf(stderr, "%.*s\n", static_cast<int>(line.size()), line.data());
}

/// Signs somebody up, or serves until it is killed.
cloud::User runService(const std::string& folder, const KilledProcess::Tell& tell) {
  SystemClock clock;
  Process process({.clock = clock, .print = print});
  process.provide<Files>(std::make_shared<LinuxFiles>(""));
  process.provide<Randomness>(std::make_shared<LinuxRandomness>());
  ThreadLoop loop(process, "service");
  Universe::Entered entered(loop.universe());
  auto service = make<cloud::Service>(cloud::Service::Options{.folder = folder, .remembers = 0});
  cloud::User user;
  if (tell) {
    HttpServer server(0, service->handler());
    tell(server.port());
    loop.run();
  } else {
    user = service->signUp("ada@example.com");
  }
  service->close();
  return user;
}

/// Sends all requests at once, and calls with the seconds until the last was answered.
void measure(const std::function<HttpResult()>& send, const std::function<void(double)>& done) {
  const Clock& clock = Universe::current().process().clock();
  auto answered = std::make_shared<int>(0);
  const double start = clock.monotonic();
  for (int i = 0; i < kRequests; i++)
    send()
        ->whenResolvedDo([=, &clock](const Outcome& outcome) {
          if (!outcome.isData()) print(outcome.toText());
          if (++*answered == kRequests) done(clock.monotonic() - start);
        })
        ->runUntilDone();
}

void run(const std::string& folder) {
  const cloud::User ada = runService(folder + "/service", nullptr);
  KilledProcess server([&](const auto& tell) { runService(folder + "/service", tell); });
  const std::string url = "http://127.0.0.1:" + std::to_string(server.hear().value());

  SystemClock clock;
  Process process({.clock = clock, .print = print});
  prepare(process, folder + "/data");
  LinuxThreads threads(process);
  ThreadLoop loop(process, "main");
  Universe::Entered entered(loop.universe());
  LkPrefs::set("zuServerOverrideUrl", url);
  LkPrefs::set("currentUserId", ada.id);
  HxIvqAppIdentity::setClientIdAndSecret("talvo", "secret");
  Ref<ZuUser> user = ZuUser::make(ada.id);
  user->session().storeTokensP(ada.refreshToken, ada.accessToken);

  const std::string address = ZuCatalogUrls::catalogsUrl();
  auto sendAlone = [&] {
    return HttpResult(HxHttpClient::getP(
        address, {.requestHeaders = {{"Authorization", "Bearer " + ada.accessToken}}}));
  };
  std::vector<double> alone, signedIn;
  std::function<void()> next = [&] {
    if (signedIn.size() == kRounds) return loop.universe().requestEnd();
    measure(sendAlone, [&](double seconds) {
      alone.push_back(seconds);
      measure([&] { return HttpResult(user->getP(address)); },
              [&](double seconds) {
                signedIn.push_back(seconds);
                next();
              });
    });
  };
  next();
  loop.run();
  for (auto* times : {&alone, &signedIn}) std::ranges::sort(*times);
  const double a = alone[kRounds / 2], b = signedIn[kRounds / 2];
  std::printf("HTTP client alone: %.0f us a request, through ZuUser: %.0f us, ratio %.2f\n",
              a / kRequests * 1e6, b / kRequests * 1e6, b / a);
  user->close();
}

}  // namespace
}  // namespace talvo

int main() {
  std::string folder = "bench-account-XXXXXX";
  if (!mkdtemp(folder.data())) return 1;
  talvo::run(std::filesystem::absolute(folder));
  std::filesystem::remove_all(folder);
}
