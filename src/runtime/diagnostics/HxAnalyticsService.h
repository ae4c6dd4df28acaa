#pragma once

// Reports what the user does. A record with an `appState` is a page view, one with an `eventName`
// is an event. Its other fields are sent with it.
//
//   HxAnalyticsService::send(Table{{"appState", "album"}, {"channel", "library"}, {"photos", 12}});
//   HxAnalyticsService::send(Table{{"eventName", "share"}, {"to", "friends"}});
//
// These functions can be called from any thread. A separate worker carries out all requests, even
// if nobody keeps the promise.

#include "reactive/LkPromises.h"
#include "reactive/LkReactive.h"

namespace talvo::HxAnalyticsService {

/// Starts the service. Until then it ignores all records. `options` are described in
/// platform/HxAnalyticsManager.h.
Running<void> initP(const Table& options);
Running<void> send(const Value& record);
Running<void> enableTracking(const Value& enable);

/// Stores a value that is sent with every page view from now on. An absent value removes the key.
Running<void> storeAppStateData(std::string_view key, const Value& value);
/// Stores each value of the behaviour under this key, until the key is stored again.
Running<void> storeAppStateDataB(std::string_view key, const AnyBehavior& value);

/// Returns a promise with the same outcome. When it resolves, sends the record that
/// `recordsByStatus` has under the outcome's status, such as "data", "error" or "canceled".
AnyPromise sendAnalyticsP(const AnyPromise& promise, const Table& recordsByStatus);

/// Called by the host to send a record.
void sendFromNative(Args values);

}  // namespace talvo::HxAnalyticsService
