#pragma once

// The cloud service of the app's photos, with the identity service at which its users sign in. A
// request goes in, a response comes out; what was answered with success outlasts a kill and a power
// failure. Clock, chance and disk are those of the process, and the service belongs to one thread.
//
//   auto service = make<cloud::Service>(cloud::Service::Options{.folder = folder});
//   cloud::User ann = service->signUp("ann@example.com");
//   service->answer(ann.request("PUT", "/v1.0/catalogs/" + id, R"({"name":"Norway"})"));
//   service->contentsOf(id);
//
// Tests of the service's clients use it through SimulatedService.h.
//
// Each part answers what lies below its addresses:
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

/// Somebody who has signed in.
struct User {
  std::string id;
  std::string accessToken;
  std::string refreshToken;
  /// A request with the access token. A body that begins with "{" is sent as JSON.
  HttpRequest request(std::string method, std::string url, std::string body = {},
                      HttpHeaders headers = {}) const;
};

/// A request that has come.
struct Served {
  /// Without what proves who sent it. Bodies and what follows a "?" are there only below
  /// /v1.0/catalogs, and no body of more than 4 KB.
  HttpRequest request;
  /// 0 when the request was lost.
  int status;
};

class Service final : public Closeable {
 public:
  struct Options {
    /// Everything that the service keeps. It is made if it is missing, and used by nobody else.
    std::string folder;
    /// Where clients reach the service; it stands in the links that it gives out.
    std::string url = "https://api.localhost";
    /// Where people sign in; by default below `url`.
    std::string identityUrl = {};
    /// The apps that may ask for them.
    std::vector<Client> clients = {};
    /// Entries on a page of the feed and of lists.
    size_t pageSize = 100;
    Accounts::Options accounts = {};
    /// How many requests are noted.
    size_t remembers = 10'000;
  };
  explicit Service(const Options& options);
  /// Clients reach the service at another address from now on, and sign in below it.
  void moveTo(const std::string& url);
  ~Service() override;
  std::string_view className() const noexcept override { return "cloud::Service"; }

  /// Carries a request out.
  HttpResponse answer(const HttpRequest& request);
  /// The same as a server does it: in the way there are the faults that a test has added, and each
  /// request is noted.
  void serve(const HttpRequest& request, const HttpAnswer& answer);
  /// The same from any thread. The service then lives as long as its own thread.
  HttpHandler handler();

  // For tests.

  /// Makes an account and signs in with the first client.
  User signUp(std::string_view email, std::string_view password = "secret",
              std::string_view firstName = "Ann", std::string_view lastName = "Example");
  Faults& faults() noexcept { return faults_; }

  /// The latest requests that came, the oldest first.
  std::deque<Served>& served() noexcept { return served_; }

  /// What a catalog holds, by the documents' ids:
  ///
  ///   {type = "asset", payload = {...}, files = {["/rels/master"] = its SHA-256, ...}}
  ///   {type = "album", name = "Norway"}
  ///
  /// Times, links and what was deleted are left out, so that it can be compared with a device's.
  Table contentsOf(std::string_view catalog);
  /// Changes a link of an asset, as news for all devices: `{invalid = true}` has a file sent again.
  void changeLink(std::string_view catalog, std::string_view asset, std::string_view relation,
                  const Table& fields);

 protected:
  void onClose() override;

 private:
  struct Parts;
  void note(const HttpRequest& request, std::string_view path, int status);

  const std::string client_;  // with which people sign up in tests
  const size_t remembers_;
  std::unique_ptr<Parts> parts_;
  Faults faults_;
  std::deque<Served> served_;
};

}  // namespace talvo::cloud
