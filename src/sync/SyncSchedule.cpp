/*
 * Runs sync cycles one at a time through a callback. startCycle marks a cycle as running and calls
 * runCycle_; whoever runs it reports the end to endCycle, which starts the next one at once or
 * sets an alarm for it. A change to a connection with a shorter longest pause starts a cycle
 * early.
 */
#include "sync/SyncSchedule.h"

#include <cassert>

#include "accounts/ZuCatalogUrls.h"
#include "runtime/HxReachability.h"

namespace talvo {

namespace {

/// Returns the longest pause between two cycles, in seconds, on this kind of network connection.
double longestPauseOn(std::string_view connection) {
  if (connection == "wifi") return 30;
  return connection == "unreachable" ? 90 : 60;
}

}  // namespace

SyncSchedule::SyncSchedule(std::string catalogId, const Behavior<bool>& isServiceAvailable,
                           std::function<void()> runCycle)
    : catalogId_(std::move(catalogId)),
      runCycle_(std::move(runCycle)),
      reachability_(HxReachability::hostIsReachableB(ZuCatalogUrls::baseServerUrl())),
      connection_(LkReactive::dataCallB(
          [](std::string connection, bool isAvailable) {
            // longestPauseOn gives 60 for this word, so when the service returns on Wi-Fi, the
            // limit falls to 30 and a cycle starts.
            return isAvailable ? connection : std::string("serviceUnavailable");
          },
          reachability_, isServiceAvailable)),
      longestPause_(longestPauseOn(connection_->valueNow().text())) {
  connection_->onDataB([this](std::string_view connection) {
    const double before = std::exchange(longestPause_, longestPauseOn(connection));
    if (longestPause_ < before) startCycle();
  });
  addCloseTarget(connection_.get());
  addCloseTarget(reachability_.get());
}

void SyncSchedule::startCycle() {
  if (isInCycle_ || hasBeenOrWillBeClosed()) return;
  // A cycle can start before its alarm is due, which would otherwise start one more.
  pauseEnds_.cancel();
  // The flags are set before the call because runCycle_ may call endCycle before it returns.
  isInCycle_ = true;
  isWantedAgain_ = false;
  runCycle_();
}

void SyncSchedule::startAnotherCycle() {
  // While a cycle runs, startCycle does nothing, and endCycle uses this flag to start the next
  // one.
  isWantedAgain_ = isInCycle_;
  startCycle();
}

bool SyncSchedule::endCycle(bool didAnything) {
  assert(isInCycle_);
  // Cleared first, since startCycle returns at once while it is set.
  isInCycle_ = false;
  if (didAnything) pause_ = kNoPause;
  if (didAnything || isWantedAgain_) {
    log_.debug("had sync activity in previous session, scheduling new sync cycle immediately");
    startCycle();
    return false;
  }
  pause_ = nextPause(pause_, longestPauseOn(reachability_->valueNow().text()));
  log_.debug("no sync activity in previous session, delaying for %s seconds", pause_);
  pauseEnds_ = HxTimer::alarmAfter(pause_, [this] {
    log_.debug("sync timer fired for catalog %s", catalogId_);
    startCycle();
  });
  return true;
}

}  // namespace talvo
