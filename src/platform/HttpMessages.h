#pragma once

// HTTP requests and responses as plain data. The clients of a server, real or simulated, the server
// of net/ and the service of service/ hand them to one another, on any thread.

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

  auto begin() const noexcept { return headers_.begin(); }
  auto end() const noexcept { return headers_.end(); }

 private:
  std::vector<std::pair<std::string, std::string>> headers_;
};

struct HttpRequest {
  std::string method = "GET";
  /// As it was asked for: "https://api.localhost/v1.0/catalogs?role=user" by a client; a server may
  /// get only the path and what follows it.
  std::string url;
  HttpHeaders headers;
  SharedBytes body;
};

struct HttpResponse {
  int status = 200;
  HttpHeaders headers;
  /// May lie in a mapped file.
  SharedBytes body;
};

}  // namespace talvo
