#pragma once

// Puts assets into an album on the service: the request, of at most 50 memberships, and what its
// answer says of each.

#include <string>
#include <vector>

#include "core/Table.h"

namespace talvo::MembershipRequest {

inline constexpr size_t kMost = 50;

struct Membership {
  std::string id;  ///< of its document
  std::string asset;
};
/// For a PUT to an album's address and "/assets".
std::string body(const std::vector<Membership>& memberships);

struct Refusal {
  std::string asset;
  /// 1000: the asset is gone. 1002: it is in the album already, by the membership `existing`. 1029:
  /// another membership has this id.
  int code;
  Table existing;
};
struct Answer {
  explicit Answer(const Value& body);
  std::vector<std::string> completed;  ///< assets
  std::vector<Refusal> refused;
  bool isAlbumGone = false;
};

}  // namespace talvo::MembershipRequest
