/*
 * Kills a server process again and again while client processes send it photos over HTTP, and
 * checks that the confirmed ones are still there. The rounds share one folder, in which the test
 * first makes the account and the catalog. The test opens the folder itself only while no server
 * runs, because a service needs it for itself.
 */
#include <future>

#include "net/CurlHttp.h"
#include "net/HttpServer.h"
#include "platform/linux/LinuxFiles.h"
#include "platform/linux/LinuxSystem.h"
#include "platform/linux/LinuxThreads.h"
#include "service/PhotoSenderFixture.h"
#include "testing/KilledProcess.h"
#include "testing/OwnFolder.h"

namespace talvo::cloud {
namespace {

/// A service with the real clock and the real disk.
struct RealService {
  explicit RealService(const std::string& folder) {
    process.provide<Files>(std::make_shared<LinuxFiles>(""));
    process.provide<Randomness>(std::make_shared<LinuxRandomness>());
    service = make<Service>(Service::Options{.folder = folder, .accounts = {.passwordCost = 2}});
  }
  // The body runs before the members are destroyed, so the service closes while its universe is
  // still entered.
  ~RealService() { service->close(); }

  // The order of these members matters: each of the next three builds on the one before, and the
  // universe must be entered before the constructor makes the service.
  SystemClock clock;
  Process process{{.clock = clock, .print = [](std::string_view) {}}};
  ThreadLoop loop{process, "service"};
  Universe::Entered entered{loop.universe()};
  Ref<Service> service;
};

/// Serves the folder, and reports the server's port.
void serve(const std::string& folder, const KilledProcess::Send& send) {
  RealService real(folder);
  HttpServer server(0, real.service->handler());
  send(server.port());
  real.loop.run();
}

/// Sends photos from number `first` on until one isn't confirmed. Reports those that were.
void sendPhotos(PhotoSender sender, int64_t port, int first, const KilledProcess::Send& send) {
  CurlHttp http(std::make_shared<LinuxFiles>(""), "/tmp");
  auto ask = [&](HttpRequest request) {
    request.url = "http://127.0.0.1:" + std::to_string(port) + request.url;
    std::promise<HttpResponse> answer;
    auto running = http.getOrPut(std::move(request), {}, [&](const auto& event) {
      auto* response = std::get_if<HttpResponse>(&event);
      // Without a response the status is 0, so the waiting `ask` gets an answer in that case too.
      answer.set_value(response ? *response : HttpResponse{.status = 0, .headers = {}, .body = {}});
    });
    return answer.get_future().get();
  };
  for (int n = first; sender.send(ask, n); n++) send(n);
}

TEST(ServiceOverHttpTest, KeepsWhatItConfirmedWhenItIsKilledUnderLoad) {
  constexpr int kRounds = 12, kClients = 3, kPhotos = 10'000;  // for each client and round
  const OwnFolder own(testing::TempDir() + "talvo-service-XXXXXX");
  const std::string& folder = own.path;
  PhotoSender sender{.user = {}, .catalog = "/v1.0/catalogs/" + PhotoSender::idOf(1)};
  {
    RealService real(folder);
    sender.user = real.service->signUp("ann@example.com");
    real.service->answer(sender.user.request("PUT", sender.catalog, R"({"name":"Norway"})"));
  }
  for (int round = 0; round < kRounds; round++) {
    KilledProcess server([&](const auto& send) { serve(folder, send); });
    int64_t port = server.receive().value();
    std::vector<KilledProcess> clients;
    for (int i = 0; i < kClients; i++) {
      // Keeps the numbers of all clients and rounds apart: client 2 in round 1 begins at (1 * 3 +
      // 2) * 10000 + 1 = 50001.
      int first = (round * kClients + i) * kPhotos + 1;
      clients.emplace_back([&](const auto& send) { sendPhotos(sender, port, first, send); });
    }
    // Waits for as many confirmations as the round's number, from the clients in turn. The kill
    // thus comes at once in round 0, and after 11 photos in round 11.
    for (int heard = 0; heard < round; heard++)
      sender.confirmed.insert(static_cast<int>(clients[heard % kClients].receive().value()));
    server.kill();
    // Photos confirmed before the kill may not have been read yet. They count as well, so each
    // client is read until it has no more.
    for (KilledProcess& client : clients)
      while (auto number = client.receive()) sender.confirmed.insert(static_cast<int>(*number));

    RealService real(folder);
    ASSERT_NO_FATAL_FAILURE(sender.check([&](const HttpRequest& request) {
      return real.service->answer(request);
    })) << "round "
        << round;
  }
  EXPECT_GT(sender.confirmed.size(), kRounds);
}

}  // namespace
}  // namespace talvo::cloud
