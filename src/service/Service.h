#pragma once

// The cloud service for the app's photos, with the identity service at which its users sign in. It
// answers HTTP requests. Whatever it has answered with success survives a kill and a power failure.
// It takes clock, random numbers and disk from its process, and belongs to one thread.
//
//   auto service = make<cloud::Service>(cloud::Service::Options{.folder = folder});
//   cloud::User ann = service->signUp("ann@example.com");
//   service->answer(ann.request("PUT", "/v1.0/catalogs/" + id, R"({"name":"Norway"})"));
//   service->contentsOf(id);
//
// Tests of the service's clients use it through SimulatedService.h.
//
// Each part answers the requests below its address:
//   Identity.h    /identity        pages to sign in, tokens
//   Accounts.h    /v1.0/accounts   people, their settings and devices
//   Catalogs.h    /v1.0/catalogs   catalogs and their users
//   Documents.h   .../updates      what has changed, and each thing by itself
//   Assets.h      .../assets       photos, videos and their revisions
//   Binaries.h    .../revisions    renditions, proxies and masters; Uploads.h those in parts
//   Albums.h      .../albums       albums and what is in them
//   Sharing.h     .../spaces       what is shared by web links, and comments

#include <deque>
#include <memory>

#include "core/HxCloseSupport.h"
#include "core/Table.h"
#include "service/Faults.h"
#include "service/Identity.h"

namespace talvo::cloud {

/// A user who has signed in.
struct User {
  std::string id;
  std::string accessToken;
  std::string refreshToken;
  /// Returns a request with the access token. A body that begins with "{" is sent as JSON.
  HttpRequest request(std::string method, std::string url, std::string body = {},
                      HttpHeaders headers = {}) const;
};

/// A request to `Service::serve`.
struct Served {
  /// The request without its "Authorization" header. Queries and bodies are recorded only below
  /// /v1.0/catalogs, and no body of more than 4 KB.
  HttpRequest request;
  /// The status of the response, even if a fault has lost the response. 0 if a fault has lost the
  /// request.
  int status;
};

class Service final : public Closeable {
 public:
  struct Options {
    /// The folder for all data of the service. It is created if it is missing. Nobody else may use
    /// it.
    std::string folder;
    /// The address at which clients reach the service. It is also in the links that the service
    /// returns.
    std::string url = "https://api.localhost";
    /// The address at which people sign in; by default below `url`.
    std::string identityUrl = {};
    /// The apps that may ask people to sign in.
    std::vector<Client> clients = {};
    /// The number of entries on a page of the feed and of lists.
    size_t pageSize = 100;
    Accounts::Options accounts = {};
    /// How many requests `served` remembers.
    size_t recordedRequests = 10'000;
  };
  explicit Service(const Options& options);
  /// Changes the address at which clients reach the service. People then sign in below this
  /// address.
  void setUrl(const std::string& url);
  ~Service() override;
  std::string_view className() const noexcept override { return "cloud::Service"; }

  /// Carries out a request and returns the response. Ignores the faults that a test has added, and
  /// doesn't record the request.
  HttpResponse answer(const HttpRequest& request);
  /// Answers a request as a server does: with the faults that a test has added. Each request is
  /// recorded.
  void serve(const HttpRequest& request, const HttpAnswer& answer);
  /// Returns a function that can be called on any thread. It passes the request to the service's
  /// thread, where `serve` answers it. After this call, the service stays alive until its thread
  /// ends.
  HttpHandler handler();

  // For tests.

  /// Creates an account, and signs in with the first client.
  User signUp(std::string_view email, std::string_view password = "secret",
              std::string_view firstName = "Ann", std::string_view lastName = "Example");
  Faults& faults() noexcept { return faults_; }

  /// The latest requests to `serve`, the oldest first.
  std::deque<Served>& served() noexcept { return served_; }

  /// Returns the contents of a catalog, by the ids of the documents:
  ///
  ///   {type = "asset", payload = {...}, files = {["/rels/master"] = its SHA-256, ...}}
  ///   {type = "album", name = "Norway"}
  ///
  /// There are no times, links or deleted documents, so that the contents can be compared with a
  /// device's.
  Table contentsOf(std::string_view catalog);
  /// Changes fields in a link of an asset, such as "/rels/master". Devices receive the change in
  /// their next sync. `{invalid = true}` makes a device send the file again.
  void changeLink(std::string_view catalog, std::string_view asset, std::string_view relation,
                  const Table& fields);

 protected:
  void onClose() override;

 private:
  struct Parts;
  void record(const HttpRequest& request, std::string_view path, int status);

  const std::string client_;  // for `signUp`
  const size_t recordedRequests_;
  std::unique_ptr<Parts> parts_;
  Faults faults_;
  std::deque<Served> served_;
};

}  // namespace talvo::cloud
