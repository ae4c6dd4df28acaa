/*
 * Checks the simulated service from the side of a device, whose HTTP client sends requests through
 * the simulated network. `ask` sends one request and lets the world run until it has an outcome,
 * which it returns as a short text. The tests compare these texts with what the service has
 * recorded and stored, first under faults, then across a kill and a new start.
 */
#include "service/SimulatedService.h"

#include "testing/Documents.h"
#include "testing/Simulated.h"

namespace talvo::cloud {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using Transport = HxHttpClientImp_native;

struct SimulatedServiceTest : sim::Simulated {
  SimulatedService cloud{world};
  User ann = cloud.signUp("ann@example.com");
  const std::string kCatalog = "/v1.0/catalogs/" + std::string(32, 'c');

  /// Sends a request from the device. Returns the status of the response, or what went wrong.
  std::string ask(const char* method, const std::string& path, std::string body = {}) {
    std::string heard;
    begun = world.now();
    // `request` has to stay in scope while the world runs, and the callback writes to `heard` by
    // reference. So this function doesn't return before there is an outcome.
    auto request = device.process().platform<Transport>().getOrPut(
        ann.request(method, cloud.url() + path, std::move(body)), {.timeout = 10},
        [&](const Transport::Event& event) {
          if (auto* response = std::get_if<HttpResponse>(&event)) {
            heard = std::to_string(response->status);
          } else if (auto* failure = std::get_if<Transport::Failure>(&event)) {
            bool isTimeout = failure->reason == Transport::Failure::Reason::timedOut;
            // A failure without a message would leave `heard` empty, and the loop below would go
            // on.
            heard = isTimeout ? "timeout" : failure->message;
          }
        });
    world.runUntil([&] { return !heard.empty(); });
    return heard;
  }
  double begun = 0;
};

TEST_F(SimulatedServiceTest, SpoilsWhatATestWantsSpoilt) {
  EXPECT_EQ(ask("PUT", kCatalog, R"({"name":"Norway"})"), "201");
  Faults& faults = cloud.faults();
  // The request is carried out and only its answer gets lost. So the device sees a timeout, but
  // the album exists afterwards.
  faults.add({.method = "PUT", .path = "*/albums/*", .times = 1, .losesAnswer = true});
  const std::string album = kCatalog + "/albums/" + std::string(32, 'a');
  EXPECT_EQ(ask("PUT", album, R"({"name":"Fjords"})"), "timeout");
  EXPECT_EQ(ask("GET", album), "200");

  // Here the request itself gets lost. The album isn't deleted, and the record shows the status 0.
  faults.add({.path = "/v1.0/catalogs/*", .times = 1, .losesRequest = true});
  EXPECT_EQ(ask("DELETE", album), "timeout");
  // This fault has no path and no limit, so it fits whatever is asked. The two that are added
  // after it take precedence: each is used up once, and only then does the 429 show.
  int busy = faults.add({.answer = HttpResponse{.status = 429, .headers = {}, .body = {}}});
  faults.add({.path = kCatalog, .times = 1, .spoil = [](HttpResponse& r) { r.breaksAfter = 5; }});
  // The delay of 8 seconds stays below the timeout of 10, so the answer still arrives.
  faults.add({.path = "*/users", .times = 1, .delay = 8});
  EXPECT_EQ(ask("GET", kCatalog), "The connection broke");
  EXPECT_EQ(ask("GET", kCatalog + "/users"), "200");
  EXPECT_GT(world.now() - begun, 8);
  EXPECT_EQ(ask("GET", kCatalog + "/users"), "429");
  faults.remove(busy);
  EXPECT_EQ(ask("GET", kCatalog + "/users"), "200");

  std::vector<std::string> served;
  for (const Served& each : cloud.served()) {
    served.push_back(each.request.method + " " + std::to_string(each.status));
    EXPECT_EQ(each.request.headers.find("Authorization"), nullptr);
  }
  // The record has what the service did, not what the device saw: the album's PUT counts as 201
  // and the broken answer as 200.
  EXPECT_THAT(served, ElementsAre("PUT 201", "PUT 201", "GET 200", "DELETE 0", "GET 200", "GET 200",
                                  "GET 429", "GET 200"));
}

TEST_F(SimulatedServiceTest, CanBeKilledAndStartedAgain) {
  EXPECT_EQ(ask("PUT", kCatalog, R"({"name":"Norway"})"), "201");
  EXPECT_EQ(ask("PUT", kCatalog + "/albums/" + std::string(32, 'a'), R"({"name":"Fjords"})"),
            "201");
  cloud.kill();
  EXPECT_EQ(ask("GET", kCatalog), "Nobody answers there");
  cloud.start();
  EXPECT_EQ(ask("GET", kCatalog), "200");
  // The two PUTs from before the kill and the last GET. The GET in between reached nobody.
  EXPECT_EQ(cloud.served().size(), 3);
  EXPECT_EQ(cloud.contentsOf(std::string(32, 'c'))[std::string(32, 'a')].table()["name"],
            Value("Fjords"));
}

}  // namespace
}  // namespace talvo::cloud
