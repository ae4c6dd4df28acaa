#pragma once

// Where the app reports what its users do. Code asks runtime/diagnostics/HxAnalyticsService.h,
// whose worker is the only thread that calls this.

#include <memory>
#include <string_view>

#include "core/Table.h"

namespace talvo {

/// All values of the data are texts.
class AnalyticsTracker {
 public:
  virtual ~AnalyticsTracker() = default;
  /// The user has come to another screen.
  virtual void appStateChanged(std::string_view channel, std::string_view appState,
                               const Table& data) = 0;
  virtual void sendEvent(std::string_view eventName, const Table& data) = 0;
  virtual void setEnabled(bool enabled) = 0;
};

class HxAnalyticsManager {
 public:
  virtual ~HxAnalyticsManager() = default;
  /// The options are `account`, `trackingServer`, `ssl`, `offlineTrackingEnabled` and
  /// `debugLogging`. Null when nothing can be reported.
  virtual std::unique_ptr<AnalyticsTracker> initAnalytics(const Table& options) = 0;
};

}  // namespace talvo
