#pragma once

// What goes wrong between the service and its clients, for tests of the clients:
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
  /// The requests that it befalls. "*" stands for any text; what follows a "?" doesn't count.
  std::string method = "*";
  std::string path = "*";
  /// How many of them, unless it is taken back before.
  size_t times = std::numeric_limits<size_t>::max();

  /// The request never arrives.
  bool losesRequest = false;
  /// The request is carried out, but the client hears nothing.
  bool losesAnswer = false;
  /// Given in place of carrying the request out.
  std::optional<HttpResponse> answer = {};
  /// Changes the answer, and how it travels.
  std::function<void(HttpResponse&)> spoil = {};
  /// Seconds by which the answer comes late.
  double delay = 0;
};

class Faults {
 public:
  /// Gives a number to take it back by. Where several fit a request, the latest counts.
  int add(Fault fault);
  void takeBack(int number);

  /// The fault that befalls this request, if any.
  std::optional<Fault> next(std::string_view method, std::string_view path);

 private:
  std::list<std::pair<int, Fault>> faults_;
  int last_ = 0;
};

}  // namespace talvo::cloud
