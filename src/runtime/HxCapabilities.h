#pragma once

// Capabilities are named switches, with which the host chooses how the logic behaves. Filters are
// functions, with which the host can adjust values of the logic. All threads share both, and any
// thread may change them. Many modules read their capability only once, when they load, so set it
// before that.
//
//   HxCapabilities::setCapability("HxIndexStoreImp.rebuildIndexStore", "rebuild");
//   HxCapabilities::addFilter("TalvoErrors.messageProcessor", "tests", "QuietErrors.chooseModule");
//
// Names and values can't be empty; an empty one raises an Error.

#include <optional>
#include <string>

#include "core/Value.h"

namespace talvo::HxCapabilities {

/// Sets a capability, or removes it if `value` is std::nullopt.
void setCapability(std::string_view name, std::optional<std::string_view> value);
std::optional<std::string> getCapability(std::string_view name);

/// Adds a filter to the end of the chain `filterName`. `selector` has the form "Module.function".
/// Each thread calls its own instance of the module, which is loaded when it is first needed. A
/// client has at most one filter in a chain. Adding another one replaces it in its place, or
/// removes it if `selector` is std::nullopt.
void addFilter(std::string_view filterName, std::string_view clientId,
               std::optional<std::string_view> selector);
/// Passes the values through the filters of a chain, in the order in which they were added, and
/// returns the result. Each filter gets what the previous one returned. Errors of filters are
/// passed on.
Values callFilters(std::string_view filterName, Values values = {});

}  // namespace talvo::HxCapabilities
