#pragma once

// Decides when a catalog's sync cycles start. Only one runs at a time. The next one starts
// immediately if the last one did something, or when the network connection improves. Otherwise it
// starts after a pause, which grows from 3 to 30 seconds. Without Wi-Fi it grows to 60 seconds, and
// while the service can't be reached to 90.

#include "core/HxTimer.h"
#include "core/LkLogging.h"
#include "reactive/LkReactive.h"
#include "sync/Postponed.h"

namespace talvo {

class SyncSchedule final : public Closeable {
 public:
  /// `runCycle` is called whenever a cycle has to start.
  SyncSchedule(std::string catalogId, const Behavior<bool>& isServiceAvailable,
               std::function<void()> runCycle);

  /// Starts a cycle now, unless one is running.
  void startCycle();
  /// Starts a cycle now, or as soon as the running one has ended.
  void startAnotherCycle();
  /// Has to be called when a cycle has ended. Returns whether a pause has begun.
  bool endCycle(bool didAnything);

  bool isInCycle() const noexcept { return isInCycle_; }
  double pause() const noexcept { return pause_; }
  Behavior<std::string> reachabilityB() const { return reachability_; }
  std::string_view className() const noexcept override { return "SyncSchedule"; }

 protected:
  void onClose() override { pauseEnds_.cancel(); }

 private:
  const std::string catalogId_;
  const std::function<void()> runCycle_;
  Log& log_ = LkLogging::log("ZuCentralSyncAgent::Download (idle)");
  bool isInCycle_ = false;
  bool isWantedAgain_ = false;
  HxTimer::Alarm pauseEnds_;
  double pause_ = kNoPause;
  const Behavior<std::string> reachability_;
  const Behavior<std::string> connection_;
  double longestPause_;
};

}  // namespace talvo
