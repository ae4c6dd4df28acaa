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
        .folder = device.disk().root() + "/service", .pageSize = 3, .passwordCost = 2});
  }

  /// Sends a request and compares the answer's status.
  void expect(int status, const User& user, const std::string& method, const std::string& url,
              std::string body = {}, HttpHeaders headers = {}) {
    response = service->answer(user.request(method, url, std::move(body), std::move(headers)));
    EXPECT_EQ(response.status, status) << method << " " << url << "\n" << response.body.view();
  }
  /// What the latest answer holds.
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
