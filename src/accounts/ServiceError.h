#pragma once

// Why the cloud service refused a request, as the body of its answer says. ServiceAnswer.h has the
// whole answer.

#include <optional>
#include <string>

#include "core/Table.h"

namespace talvo {

struct ServiceError {
  // Codes of refusals that shut a user out.
  static constexpr int kNoAccess = 4300;
  static constexpr int kForceUpdate = 4999;  // the service wants a newer app

  /// No more people may have the library.
  static constexpr int kTooManyUsers = 1014;

  /// Of a text or a data blob. One that holds no such record says nothing.
  explicit ServiceError(const Value& body);

  std::optional<int> code;
  std::string description;
  /// All of it.
  Table record;
};

}  // namespace talvo
