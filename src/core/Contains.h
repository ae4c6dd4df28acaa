#pragma once

#include <algorithm>
#include <iterator>

namespace talvo {

/// Returns whether an element of the range equals `value`.
constexpr bool contains(const auto& range, const auto& value) {
  return std::ranges::find(range, value) != std::end(range);
}

}  // namespace talvo
