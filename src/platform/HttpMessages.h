#pragma once

// HTTP requests and responses as plain data. The clients of a server, real or simulated, the server
// of net/ and the service of service/ hand them to one another, on any thread.

#include <functional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "core/PlainValues.h"

namespace talvo {

/// Headers in their order. Their names are compared without regard to case.
class HttpHeaders {
 public:
  HttpHeaders() = default;
  HttpHeaders(std::initializer_list<std::pair<std::string, std::string>> headers)
      : headers_(headers) {}

  /// The first value of that name; null if there is none.
  const std::string* find(std::string_view name) const noexcept;
  /// The same as text; empty if there is none.
  std::string_view operator[](std::string_view name) const noexcept;
  void add(std::string name, std::string value) {
    headers_.emplace_back(std::move(name), std::move(value));
  }
  /// Removes all of that name.
  void remove(std::string_view name);

  auto begin() const noexcept { return headers_.begin(); }
  auto end() const noexcept { return headers_.end(); }

 private:
  std::vector<std::pair<std::string, std::string>> headers_;
};

struct HttpRequest {
  std::string method = "GET";
  /// As it was asked for: "https://api.localhost/v1.0/catalogs?role=user" by a client; a server may
  /// get only the path and what follows it.
  std::string url = {};
  HttpHeaders headers = {};
  SharedBytes body = {};
};

struct HttpResponse {
  int status = 200;
  HttpHeaders headers = {};
  /// May lie in a mapped file.
  SharedBytes body = {};

  // For tests of clients: an answer in trouble.

  /// The body comes in ten pieces, spread over so many seconds.
  double slowness = 0;
  /// The connection breaks after so many bytes of the body.
  size_t breaksAfter = std::string::npos;
};

/// Answers a request: once, from any thread.
using HttpAnswer = std::function<void(HttpResponse)>;

/// What a server does with each request. It returns the response, or takes an HttpAnswer with the
/// request and calls it later, or never.
class HttpHandler : public std::function<void(HttpRequest, HttpAnswer)> {
 public:
  using function::function;
  template <class F>
  requires std::is_invocable_r_v<HttpResponse, F&, const HttpRequest&> HttpHandler(F respond)
      : function([respond = std::move(respond)](const HttpRequest& request,
                                                const HttpAnswer& answer) mutable {
          answer(respond(request));
        }) {}
};

/// The server that an address leads to: "https://photos.example:8443", in lower case, without a
/// port that goes without saying. Empty for an address that isn't http or https.
std::string originOf(std::string_view url);

/// Whether a host is this machine by its very name: "localhost" and all under it, "127.0.0.1".
bool isLocalHost(std::string_view host);

}  // namespace talvo
