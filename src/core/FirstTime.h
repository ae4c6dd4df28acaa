#pragma once

#include <string_view>

namespace talvo {

/// Returns true if this is the first call with this text in the process, on any thread. For
/// messages that are logged only once. After 1,000 different texts it always returns false.
///
///   if (isFirstTime("long list")) log.warn("The list has %s elements", size);
bool isFirstTime(std::string_view text);

}  // namespace talvo
