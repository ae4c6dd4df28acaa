#pragma once

// Which part of the service answers what. Each part lists its routes when it is made:
//
//   routes.add(Access::member, "PUT /v1.0/catalogs/{catalog}/albums/{album}", this, &Albums::put);
//
// A place in braces stands for an id, {number} for a number. What a route asks of its caller is
// checked before its handler is called.

#include <functional>
#include <string>
#include <vector>

#include "service/Exchange.h"

namespace talvo::cloud {

/// Who may ask. The last three are about the catalog in the address.
enum class Access : uint8_t { everybody, signedIn, invited, member, owner };

class Routes {
 public:
  using Handler = std::function<HttpResponse(const Exchange&)>;
  struct Route {
    Access access;
    std::string method;
    std::vector<std::string> pattern;
    Handler handler;
  };

  void add(Access access, std::string_view methodAndPath, Handler handler);
  template <class T>
  void add(Access access, std::string_view methodAndPath, T* part,
           HttpResponse (T::*handler)(const Exchange&)) {
    add(access, methodAndPath,
        [part, handler](const Exchange& exchange) { return (part->*handler)(exchange); });
  }
  /// Finds the route and fills in the exchange's ids. Refuses a path that nobody answers, another
  /// method, and ids that aren't well-formed.
  const Route& find(Exchange& exchange) const;

 private:
  std::vector<Route> routes_;
};

}  // namespace talvo::cloud
