#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <future>

#include "platform/linux/LinuxFiles.h"
#include "platform/linux/LinuxSystem.h"
#include "platform/linux/LinuxThreads.h"
#include "service/LocalService.h"
#include "testing/OwnFolder.h"

namespace talvo::cloud {
namespace {

using Transport = HxHttpClientImp_native;

/// Takes the place of the network.
struct Outside final : Transport {
  std::shared_ptr<void> getOrPut(HttpRequest request, Options,
                                 std::function<void(Event)> handler) override {
    handler(Failure{.message = "asked " + request.url});
    return nullptr;
  }
};

struct LocalServiceTest : testing::Test {
  ~LocalServiceTest() override { threads.reset(); }
  /// Returns the result of a request: the status of the response, or the failure.
  std::future<std::string> ask(const std::string& url) {
    auto heard = std::make_shared<std::promise<std::string>>();
    wanted.push_back(service.getOrPut({.method = "GET", .url = url, .headers = {}, .body = {}}, {},
                                      [heard](const Transport::Event& event) {
                                        auto* response = std::get_if<HttpResponse>(&event);
                                        heard->set_value(
                                            response ? std::to_string(response->status)
                                                     : std::get<Transport::Failure>(event).message);
                                      }));
    return heard->get_future();
  }

  const OwnFolder own{testing::TempDir() + "talvo-service-XXXXXX"};
  const std::string& folder = own.path;
  SystemClock clock;
  Process process{{.clock = clock, .print = [](std::string_view) {}}};
  std::optional<LinuxThreads> threads{process};
  LocalService service{process, {.folder = folder + "/service"}, std::make_shared<Outside>()};
  std::vector<std::shared_ptr<void>> wanted;
};

TEST_F(LocalServiceTest, AnswersWhatNeverLeavesTheMachine) {
  process.provide<Files>(std::make_shared<LinuxFiles>(""));
  process.provide<Randomness>(std::make_shared<LinuxRandomness>());
  std::vector<std::future<std::string>> answers;
  for (int i = 0; i < 100; i++)
    answers.push_back(ask("https://api.localhost/v1.0/catalogs?n=" + std::to_string(i)));
  for (auto& answer : answers) EXPECT_EQ(answer.get(), "401");
  EXPECT_EQ(ask("http://admin.localhost:8080/identity/authorize").get(), "400");
  for (const char* url : {"https://photos.example/", "https://localhost.example/",
                          "https://api.localhost@photos.example/", "file:///etc/passwd"})
    EXPECT_EQ(ask(url).get(), std::string("asked ") + url);
}

TEST_F(LocalServiceTest, SaysThatItIsOutOfOrder) {
  process.provide<Files>(std::make_shared<LinuxFiles>(""));
  std::ofstream(folder + "/service") << "This isn't a folder";
  EXPECT_EQ(ask("https://api.localhost/v1.0/catalogs").get(), "503");
  std::filesystem::remove(folder + "/service");
  while (ask("https://api.localhost/v1.0/catalogs").get() != "401") {  // until it has looked again
  }
}

}  // namespace
}  // namespace talvo::cloud
