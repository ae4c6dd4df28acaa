#pragma once

// How long ago something happened, for feeds and comments: "just now", "5m" or "5 minutes ago";
// from thirty days on, the date.

#include <cstdint>
#include <string>
#include <string_view>

namespace talvo::TalRelativeDates {

/// How to write a date that is at least thirty days ago: "Mar 05" or "2mo".
enum class Older : uint8_t { dated, counted };

std::string shortDate(std::string_view stamp, Older older = Older::dated);
std::string longDate(std::string_view stamp, Older older = Older::dated);

}  // namespace talvo::TalRelativeDates
