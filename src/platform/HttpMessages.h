#pragma once

// HTTP requests and responses as plain data, which can be used on any thread. They are shared by
// the HTTP clients, real and simulated, the server in net/ and the cloud service in service/.

#include <functional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "core/PlainValues.h"

namespace talvo {

/// HTTP headers in their original order. Upper and lower case in their names make no difference.
class HttpHeaders {
 public:
  HttpHeaders() = default;
  HttpHeaders(std::initializer_list<std::pair<std::string, std::string>> headers)
      : headers_(headers) {}

  /// Returns the first value with that name; null if there is none.
  const std::string* find(std::string_view name) const noexcept;
  /// Returns the first value with that name; an empty text if there is none.
  std::string_view operator[](std::string_view name) const noexcept;
  void add(std::string name, std::string value) {
    headers_.emplace_back(std::move(name), std::move(value));
  }
  /// Removes all headers with that name.
  void remove(std::string_view name);

  auto begin() const noexcept { return headers_.begin(); }
  auto end() const noexcept { return headers_.end(); }

 private:
  std::vector<std::pair<std::string, std::string>> headers_;
};

struct HttpRequest {
  std::string method = "GET";
  /// For a client, the full address: "https://api.localhost/v1.0/catalogs?role=user". A server may
  /// only get the part that begins with the path.
  std::string url = {};
  HttpHeaders headers = {};
  SharedBytes body = {};
};

struct HttpResponse {
  int status = 200;
  HttpHeaders headers = {};
  /// May be a mapped file.
  SharedBytes body = {};

  // For tests of clients: problems with the response.

  /// The body is sent in ten pieces, over this many seconds.
  double slowness = 0;
  /// The connection breaks after this many bytes of the body.
  size_t breaksAfter = std::string::npos;
};

/// A callback that sends the response to a request. It may be called on any thread, but only once.
using HttpAnswer = std::function<void(HttpResponse)>;

/// A server's function for handling requests. It either takes a request and returns the response,
/// or it takes a request and an HttpAnswer, which it calls later or never.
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

/// Returns the server part of an address in lower case, such as "https://photos.example:8443". The
/// port is left out if it is the default one. Returns an empty text if the address isn't http or
/// https.
std::string originOf(std::string_view url);

/// Returns whether a host name always means this machine: "localhost", names that end in
/// ".localhost", and "127.0.0.1".
bool isLocalHost(std::string_view host);

}  // namespace talvo
