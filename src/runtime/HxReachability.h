#pragma once

// The kind of connection that the device has to a server: "wifi", "wwan" for a cellular connection,
// "unreachable", or "interventionRequired" if the user has to do something first.

#include "reactive/LkReactive.h"

namespace talvo::HxReachability {

/// Follows the kind of connection to the server of a URL. Callers on the same thread share one
/// watch on the network, which ends when all of them have closed their behaviours.
Behavior<std::string> hostIsReachableB(std::string_view address);

/// Returns whether the device could use cellular data.
bool hasCellularDataCapability();

}  // namespace talvo::HxReachability
