#pragma once

// Adds up to 50 assets to an album on the service: the body of the request, and the contents of the
// response.

#include <string>
#include <vector>

#include "core/Table.h"

namespace talvo::MembershipRequest {

inline constexpr size_t kMost = 50;

struct Membership {
  std::string id;  ///< of the membership's document
  std::string asset;
};
/// Returns the body of a PUT request to the album's URL and "/assets".
std::string body(const std::vector<Membership>& memberships);

struct Refusal {
  std::string asset;
  /// The service's code. 1000: the asset doesn't exist any more. 1002: it is in the album already,
  /// by the membership `existing`. 1029: another membership has this id.
  int code;
  Table existing;
};
struct Answer {
  explicit Answer(const Value& body);
  std::vector<std::string> completed;  ///< ids of assets
  std::vector<Refusal> refused;
  bool isAlbumGone = false;
};

}  // namespace talvo::MembershipRequest
