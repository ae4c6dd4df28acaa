#pragma once

// Why the cloud service refused a request, as the body of the response says. ServiceAnswer.h has
// the whole response.

#include <optional>
#include <string>

#include "core/Table.h"

namespace talvo {

struct ServiceError {
  // Codes of refusals that shut a user out.
  static constexpr int kNoAccess = 4300;
  static constexpr int kForceUpdate = 4999;  // the service wants a newer app

  /// The library has as many users as it may have.
  static constexpr int kTooManyUsers = 1014;

  /// Reads the error in a body, which is a text or a data blob. The fields stay empty if there is
  /// none.
  explicit ServiceError(const Value& body);

  std::optional<int> code;
  std::string description;
  /// The whole error as the service has sent it.
  Table record;
};

}  // namespace talvo
