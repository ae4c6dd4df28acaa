#pragma once

// Named switches of the process, through which the host chooses how the logic behaves, and chains
// of filters, through which the logic passes values so that the host can adjust them. All threads
// share them, and any may change them. Many modules read their switch once, when they load: set it
// before.
//
//   HxCapabilities::setCapability("HxIndexStoreImp.rebuildIndexStore", "rebuild");
//   HxCapabilities::addFilter("TalvoErrors.messageProcessor", "tests", "QuietErrors.chooseModule");
//
// Names and values are texts that aren't empty; others raise an Error.

#include <optional>
#include <string>

#include "core/Value.h"

namespace talvo::HxCapabilities {

/// Without a value it removes the capability.
void setCapability(std::string_view name, std::optional<std::string_view> value);
std::optional<std::string> getCapability(std::string_view name);

/// The selector names a module and a function in it, "Module.function": every thread calls its own
/// instance of the module, which loads when it is first needed. A client has one filter in a chain,
/// and keeps its place when it replaces it; without a selector it removes it.
void addFilter(std::string_view filterName, std::string_view clientId,
               std::optional<std::string_view> selector);
/// Passes the values through the chain, in the order in which its clients came; what a filter gives
/// is what the next one gets. Raises what a filter raises.
Values callFilters(std::string_view filterName, Values values = {});

}  // namespace talvo::HxCapabilities
