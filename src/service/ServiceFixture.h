#pragma once

// What the service's own tests share: a service in the test's thread, with a user and a catalog.

#include "core/Format.h"
#include "service/Service.h"
#include "testing/Simulated.h"
#include "util/LkJsonDecoder.h"

namespace talvo::cloud {

struct ServiceFixture : sim::Simulated {
  static std::string id(int n) { return formatText("%032d", n); }
  const std::string kCatalog = "/v1.0/catalogs/" + id(1000);
  const std::string kAsset = kCatalog + "/assets/" + id(100);
  const std::string kRevision = kAsset + "/revisions/" + id(1);
  const std::string kJpeg = "\xff\xd8\xff a small picture";

  void SetUp() override {
    start();
    ann = service->signUp("ann@example.com");
    expect(201, ann, "PUT", kCatalog, R"({"name":"Norway"})");
  }
  void TearDown() override {
    service = nullptr;
    Simulated::TearDown();
  }
  void start() {
    if (service) service->close();
    service = make<Service>(Service::Options{
        .folder = device.disk().root() + "/service",
        .clients = {{.id = "talvo", .secret = secret, .redirects = {"talvo://spindara"}}},
        .pageSize = 3,
        .accounts = {.usersPerCatalog = 3, .passwordCost = 2}});
  }
  std::string secret = "6ba7b810-9dad-11d1-80b4-00c04fd430c8";

  /// Sends a request and checks the status of the response.
  void expect(int status, const User& user, const std::string& method, const std::string& url,
              std::string body = {}, HttpHeaders headers = {}) {
    response = service->answer(user.request(method, url, std::move(body), std::move(headers)));
    EXPECT_EQ(response.status, status) << method << " " << url << "\n" << response.body.view();
  }
  /// Makes assets with these numbers.
  void addAssets(std::initializer_list<int> numbers) {
    for (int n : numbers)
      expect(201, ann, "PUT", kCatalog + "/assets/" + id(n) + "/revisions/" + id(n),
             R"({"subtype":"jpeg","payload":{}})");
  }
  /// Returns a line for each document in the feed, such as "asset 100" or "album deleted 7".
  std::vector<std::string> news() {
    std::vector<std::string> lines;
    for (std::string next = kCatalog + "/updates?updated_since=", last; next != last;) {
      last = next;
      Table page = json(ann, next);
      for (const Value& entry : page["updates"].table().items()) {
        std::string line = entry.table()["type"].toText();
        if (!entry.table()["deleted"].isAbsent()) line += " deleted";
        lines.push_back(line + " " + std::to_string(std::stoi(entry.table()["_id"].toText())));
      }
      next = page["links"].table()["next"].table()["href"].toText();
    }
    return lines;
  }
  /// The JSON object in the latest response.
  Table json() const {
    return LkJsonDecoder::decodeWebSafeJson(Value(response.body.view())).table();
  }
  Table json(const User& user, const std::string& url) {
    expect(200, user, "GET", url);
    return json();
  }

  Ref<Service> service;
  User ann;
  HttpResponse response;
};

}  // namespace talvo::cloud
