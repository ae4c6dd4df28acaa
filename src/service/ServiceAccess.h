#pragma once

// Where the app finds its cloud service, and as which client it lets people sign in there.

#include <string>

namespace talvo {

struct ServiceAccess {
  /// Without a "/" at the end.
  std::string url;
  std::string clientId;
  std::string clientSecret;

  /// As the configuration names it, in the line that `talvo service` prints:
  ///
  ///   service = { url = "http://127.0.0.1:8080", clientId = "...", clientSecret = "..." }
  ///
  /// Without that, the one that the host has provided to the process.
  static ServiceAccess current();
  /// That line.
  std::string configuration() const;
};

}  // namespace talvo
