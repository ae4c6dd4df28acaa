// Measures what the user's session adds to a request. Sends 1,000 small requests over HTTP to a
// service in another process, alternately through the HTTP client alone and through ZuUser.

#include "App.h"
#include "accounts/ZuAccountService.h"
#include "accounts/ZuCatalogUrls.h"
#include "net/HttpServer.h"
#include "service/Service.h"
#include "testing/KilledProcess.h"

namespace talvo {
namespace {

constexpr int kRequests = 1000;
constexpr int kRounds = 7;

/// Without `send`, signs a user up at the service and returns the user. With `send`, serves
/// requests until the process is killed.
cloud::User runService(const std::string& folder, const KilledProcess::Send& send) {
  SystemClock clock;
  Process process({.clock = clock, .print = App::print});
  process.provide<Files>(std::make_shared<LinuxFiles>(""));
  process.provide<Randomness>(std::make_shared<LinuxRandomness>());
  ThreadLoop loop(process, "service");
  Universe::Entered entered(loop.universe());
  auto service =
      make<cloud::Service>(cloud::Service::Options{.folder = folder, .recordedRequests = 0});
  cloud::User user;
  if (send) {
    HttpServer server(0, service->handler());
    send(server.port());
    loop.run();
  } else {
    user = service->signUp("ada@example.com");
  }
  service->close();
  return user;
}

/// Sends all requests at once. After the last response, calls `done` with the seconds that this
/// took.
void measure(const std::function<HttpResult()>& send, const std::function<void(double)>& done) {
  const Clock& clock = Universe::current().process().clock();
  auto answered = std::make_shared<int>(0);
  const double start = clock.monotonic();
  for (int i = 0; i < kRequests; i++)
    send()
        ->whenResolvedDo([=, &clock](const Outcome& outcome) {
          if (!outcome.isData()) App::print(outcome.toText());
          if (++*answered == kRequests) done(clock.monotonic() - start);
        })
        ->runUntilDone();
}

void run(const std::string& folder) {
  const cloud::User ada = runService(folder + "/service", nullptr);
  KilledProcess server([&](const auto& send) { runService(folder + "/service", send); });
  const std::string url = "http://127.0.0.1:" + std::to_string(server.receive().value());

  App app(folder + "/data");
  LkPrefs::set("zuServerOverrideUrl", url);
  ZuAccountService::setCurrentUser(ada.id);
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
    if (signedIn.size() == kRounds) return app.loop.universe().requestEnd();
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
  app.loop.run();
  const double a = median(alone), b = median(signedIn);
  std::printf("HTTP client alone: %.0f us a request, through ZuUser: %.0f us, ratio %.2f\n",
              a / kRequests * 1e6, b / kRequests * 1e6, b / a);
  user->close();
}

}  // namespace
}  // namespace talvo

int main() { talvo::run(talvo::OwnFolder().path); }
