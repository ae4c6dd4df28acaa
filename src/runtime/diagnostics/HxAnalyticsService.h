#pragma once

// Reports what the user does: page views, when a record has an `appState`, and events, when it has
// an `eventName`. Its other fields go with them.
//
//   HxAnalyticsService::send(Table{{"appState", "album"}, {"channel", "library"}, {"photos", 12}});
//   HxAnalyticsService::send(Table{{"eventName", "share"}, {"to", "friends"}});
//
// Any thread may call this, and needn't hold what it gives: everything asked for is carried out, on
// a worker of its own.

#include "reactive/LkPromises.h"
#include "reactive/LkReactive.h"

namespace talvo::HxAnalyticsService {

/// Until this has been called, the service ignores records. The options are those of
/// platform/HxAnalyticsManager.h.
Running<void> initP(const Table& options);
Running<void> send(const Value& record);
Running<void> enableTracking(const Value& enable);

/// Stores a value that goes with every page view from now on; an absent one removes it.
Running<void> storeAppStateData(std::string_view key, const Value& value);
/// The same with every value that the behaviour takes, until the key is stored again.
Running<void> storeAppStateDataB(std::string_view key, const AnyBehavior& value);

/// Gives the promise's outcome, once it has sent the record that the table has for its status; a
/// cancel's is "canceled".
AnyPromise sendAnalyticsP(const AnyPromise& promise, const Table& recordsByStatus);

/// For the host: sends a record.
void sendFromNative(Args values);

}  // namespace talvo::HxAnalyticsService
