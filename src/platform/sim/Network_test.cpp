/*
 * Checks the simulated HTTP transport from the client's side. ask() sends one request and runs the
 * world until the handler has recorded a result, while the tests vary who serves the address, what
 * gets lost, and how slowly or incompletely the response comes. The durations are simulated
 * seconds.
 */
#include "platform/sim/Network.h"

#include "testing/Simulated.h"

namespace talvo::sim {
namespace {

using testing::ElementsAre;
using Transport = HxHttpClientImp_native;

struct NetworkTest : Simulated {
  /// Sends a request. Returns a text that describes the result, and how many seconds it took.
  std::pair<std::string, double> ask(const std::string& url, const char* method = "GET") {
    // Empty means that no final event has come yet, so each result must give a text that isn't
    // empty.
    std::string heard;
    double begun = world.now();
    // This must stay alive while the world runs, because the transfer ends silently when its last
    // owner is gone.
    auto request = device.process().platform<Transport>().getOrPut(
        {.method = method, .url = url}, {.timeout = 10}, [&](const Transport::Event& event) {
          if (auto* response = std::get_if<HttpResponse>(&event)) {
            heard = std::to_string(response->status) + " " + std::string(response->body.view());
          } else if (auto* failure = std::get_if<Transport::Failure>(&event)) {
            bool isTimeout = failure->reason == Transport::Failure::Reason::timedOut;
            heard = isTimeout ? "timeout" : failure->message;
          }
        });
    // The limit must exceed the longest response below, whose pauses add up to 81 seconds.
    world.runUntil([&] { return !heard.empty(); }, 200);
    return {heard, world.now() - begun};
  }
  std::vector<std::string> served;
  HttpHandler albums = [this](const HttpRequest& request) {
    served.push_back(request.method + " " + request.url);
    return HttpResponse{.status = 201, .body = std::string("albums")};
  };
};

TEST_F(NetworkTest, BringsRequestsToWhoServesTheirAddress) {
  SimulatedProcess& cloud = world.startProcess("cloud");
  cloud.serve("https://photos.example", albums);
  // Upper case and the default port don't change the origin, but the server still sees the URL as
  // it was written.
  auto [heard, seconds] = ask("https://Photos.example:443/albums?page=2");
  EXPECT_EQ(heard, "201 albums");
  EXPECT_GT(seconds, 2 * world.network().fastest);
  // Two trips take less than 0.4 seconds; the rest allows for the small clock advances of the
  // steps.
  EXPECT_LT(seconds, 2 * world.network().slowest + 0.1);
  EXPECT_THAT(served, ElementsAre("GET https://Photos.example:443/albums?page=2"));

  // Another scheme is another origin, even with the same host.
  EXPECT_EQ(ask("http://photos.example/albums").first, "Nobody answers there");
  cloud.kill();
  EXPECT_EQ(ask("https://photos.example/albums").first, "Nobody answers there");
}

TEST_F(NetworkTest, LosesRequestsAndAnswers) {
  device.serve("https://photos.example", albums);
  world.network().fate = [](const HttpRequest& request) {
    return request.method == "PUT"      ? Network::Fate::answerLost
           : request.method == "DELETE" ? Network::Fate::requestLost
                                        : Network::Fate::arrives;
  };
  for (const char* method : {"PUT", "DELETE"}) {
    auto [heard, seconds] = ask("https://photos.example/", method);
    EXPECT_EQ(heard, "timeout");
    EXPECT_GE(seconds, 10);
    EXPECT_LT(seconds, 11);
  }
  // Only the PUT was served, as its answer was lost on the way back. The DELETE never arrived.
  EXPECT_EQ(served.size(), 1);
  device.reachability().set("unreachable");
  EXPECT_EQ(ask("https://photos.example/").first, "The network is unreachable");
  device.reachability().set("wwan");
  EXPECT_EQ(ask("https://photos.example/").first, "201 albums");
}

TEST_F(NetworkTest, BringsAnswersInTrouble) {
  HttpResponse response{.body = std::string("0123456789")};
  device.serve("https://photos.example", [&](const HttpRequest&) { return response; });
  // The handler refers to `response`, so each change applies to the next request. Here a piece
  // comes every 9 seconds, and each one restarts the timeout of 10.
  response.slowness = 90;  // the pauses between the pieces are shorter than the client's timeout
  EXPECT_EQ(ask("https://photos.example/").first, "200 0123456789");
  response.slowness = 110;
  EXPECT_EQ(ask("https://photos.example/").first, "timeout");
  response.slowness = 0;
  // All ten bytes come at once, which is more than 9.
  response.breaksAfter = 9;
  EXPECT_EQ(ask("https://photos.example/").first, "The connection broke");
}

}  // namespace
}  // namespace talvo::sim
