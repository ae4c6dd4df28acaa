#pragma once

// Faults between the service and its clients, for tests of the clients:
//
//   faults.add({.path = "/v1.0/catalogs/*/updates", .times = 2, .losesAnswer = true});
//   faults.add({.method = "PUT", .path = "*/master", .answer = HttpResponse{.status = 429}});
//   faults.add({.spoil = [](HttpResponse& answer) { answer.headers = {}; }});

#include <functional>
#include <limits>
#include <list>
#include <optional>
#include <string>

#include "platform/HttpMessages.h"

namespace talvo::cloud {

struct Fault {
  /// The requests that have this fault. "*" stands for any text; the query of a URL is ignored.
  std::string method = "*";
  std::string path = "*";
  /// How many requests have this fault, unless it is removed before.
  size_t times = std::numeric_limits<size_t>::max();

  /// The request never arrives.
  bool losesRequest = false;
  /// The request is carried out, but the client gets no response.
  bool losesAnswer = false;
  /// The response to send instead of carrying the request out.
  std::optional<HttpResponse> answer = {};
  /// Changes the response, and how it is transferred.
  std::function<void(HttpResponse&)> spoil = {};
  /// The delay of the response, in seconds.
  double delay = 0;
};

class Faults {
 public:
  /// Adds a fault and returns its number, for `remove`. If several faults fit a request, the
  /// latest one is used.
  int add(Fault fault);
  /// Removes a fault.
  void remove(int number);

  /// Returns the fault for this request, if there is one, and counts the request.
  std::optional<Fault> next(std::string_view method, std::string_view path);

 private:
  std::list<std::pair<int, Fault>> faults_;
  int last_ = 0;
};

}  // namespace talvo::cloud
