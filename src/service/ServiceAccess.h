#pragma once

// Where the app finds its cloud service, and the client id and secret with which people sign in
// there.

#include <string>

#include "core/Table.h"

namespace talvo {

struct ServiceAccess {
  /// Without a "/" at the end.
  std::string url;
  std::string clientId;
  std::string clientSecret;

  /// Returns the access that the configuration sets, in the line that `talvo service` prints:
  ///
  ///   service = { url = "http://127.0.0.1:8080", clientId = "...", clientSecret = "..." }
  ///
  /// If there is no `url`, returns the access that the host has provided to the process. Raises an
  /// Error if another setting is missing.
  static ServiceAccess current();
  /// Reads an access from the configuration. `place` is where it has these settings, for example
  /// "service.test". Raises an Error if one is missing.
  static ServiceAccess read(const Table& settings, const std::string& place);
  /// Returns this access as a line for the configuration.
  std::string configuration() const;
};

}  // namespace talvo
