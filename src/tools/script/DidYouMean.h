#pragma once

// Helps people who have mistyped a name.

#include <string>
#include <string_view>
#include <vector>

namespace talvo {

/// "; did you mean rename?", or the names if they are few, or nothing: for the end of a message
/// that there is no such name.
std::string didYouMean(std::string_view name, const std::vector<std::string>& names);

}  // namespace talvo
