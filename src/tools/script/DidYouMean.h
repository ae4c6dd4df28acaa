#pragma once

// Suggests names to people who have mistyped one.

#include <string>
#include <string_view>
#include <vector>

namespace talvo {

/// Returns the end of a message that says that a name doesn't exist: "; did you mean rename?", or a
/// list of all valid names if there are only few. Returns an empty text if there is nothing to
/// suggest.
std::string didYouMean(std::string_view name, const std::vector<std::string>& names);

}  // namespace talvo
