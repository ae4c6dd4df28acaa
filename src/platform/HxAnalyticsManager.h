#pragma once

// The interface for reporting how the app is used. Other code uses
// runtime/diagnostics/HxAnalyticsService.h, whose worker is the only thread that calls these
// functions.

#include <memory>
#include <string_view>

#include "core/Table.h"

namespace talvo {

/// Sends reports. All values in `data` are texts.
class AnalyticsTracker {
 public:
  virtual ~AnalyticsTracker() = default;
  /// Reports that the user has opened a screen. `appState` is its name, such as "album". `channel`
  /// is the part of the app that contains it, such as "library", or empty.
  virtual void appStateChanged(std::string_view channel, std::string_view appState,
                               const Table& data) = 0;
  virtual void sendEvent(std::string_view eventName, const Table& data) = 0;
  virtual void setEnabled(bool enabled) = 0;
};

class HxAnalyticsManager {
 public:
  virtual ~HxAnalyticsManager() = default;
  /// Creates a tracker; null if nothing can be reported. The options are `account`,
  /// `trackingServer`, `ssl`, `offlineTrackingEnabled` and `debugLogging`.
  virtual std::unique_ptr<AnalyticsTracker> initAnalytics(const Table& options) = 0;
};

}  // namespace talvo
