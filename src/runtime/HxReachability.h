#pragma once

// The way to a server, as a value that changes: "unreachable" when no route leads there, "wifi",
// "wwan" for a cellular connection, "interventionRequired".

#include "reactive/LkReactive.h"

namespace talvo::HxReachability {

/// For the server of a URL. Everybody who asks on a thread shares one watch, which ends with the
/// last of them.
Behavior<std::string> hostIsReachableB(std::string_view address);

/// Whether the device could use cellular data.
bool hasCellularDataCapability();

}  // namespace talvo::HxReachability
