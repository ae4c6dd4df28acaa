#pragma once

// Which part of the service answers which requests. Each part adds its routes when it is created:
//
//   routes.add(Access::member, "PUT /v1.0/catalogs/{catalog}/albums/{album}", this, &Albums::put);
//
// A name in braces stands for an id, and {number} for a number. Whether the user has access is
// checked before the handler is called.

#include <functional>
#include <string>
#include <vector>

#include "service/Exchange.h"

namespace talvo::cloud {

/// Who may use a route. Each value includes those after it: members and the owner can use what is
/// for people who are `invited`. The last three refer to the catalog in the address.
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
  /// Returns the route for a request, and sets the request's ids. Raises a Refusal for an unknown
  /// path, another method, or an id that isn't well-formed.
  const Route& find(Exchange& exchange) const;

 private:
  std::vector<Route> routes_;
};

}  // namespace talvo::cloud
