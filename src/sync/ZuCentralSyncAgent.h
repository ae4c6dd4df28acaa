#pragma once

// Keeps a catalog in step with the service, where the overlay store keeps its documents. It runs
// one cycle at a time (HxZuSyncCycle.h): the next one at once after one that did something, or
// after an edit, or when the way to the service gets better; else after a pause that grows from 3
// seconds to half a minute, or more without Wi-Fi.

#include "accounts/ZuUserSettings.h"
#include "core/HxTimer.h"
#include "docstore/overlay/ZuDocStore.h"
#include "runtime/diagnostics/HxDiagnosticLog.h"
#include "sync/HxZuSyncCycle.h"
#include "sync/ZuSyncManager.h"

namespace talvo {

class ZuCentralSyncAgent final : public SyncAgent {
 public:
  ZuCentralSyncAgent(const std::string& catalogId, const Ref<ZuUser>& user);

  Behavior<Value> isUploadingToZuB() override { return isUploading_->relayB(); }
  Behavior<Value> isDownloadingFromZuB() override { return isDownloading_->relayB(); }
  /// How far the catalog is here, from 0 to 1, and how many documents it has; or false.
  Behavior<Value, Value> downloadingFromZuProgressB() override { return progress_->relayB(); }
  Behavior<bool> hasDownloadedSuccessfullyB() override {
    return context_.hasDownloadedSuccessfullyB->relayB();
  }
  // A cycle that failed shows on both; while the next one tries, only that there was an error.
  Behavior<Value> uploadErrorB() override { return error_->relayB(); }
  Behavior<Value> downloadErrorB() override { return error_->relayB(); }
  Behavior<Value> existsOnZuB() override { return context_.existsOnZuB->relayB(); }
  Behavior<Value> storeLinkB() override { return context_.storeLinkB->relayB(); }
  Behavior<Value> accessErrorB() override { return context_.accessErrorB->relayB(); }
  Behavior<Value> serviceAvailableB() override { return context_.serviceAvailableB->relayB(); }
  std::string DEBUG_statusReport(std::string_view docId) override;
  /// Resolves once a cycle that began after this call has found nothing to do, or failed. Gives
  /// true, and whether anything came since.
  Promise<Value, Value> syncNowP() override;

  std::string_view className() const noexcept override { return "ZuCentralSyncAgent"; }

 protected:
  void onClose() override;

 private:
  void scheduleSyncCycle();
  void takeOutcome(const Outcome& outcome);
  void rest();
  void updateProgress(bool isBusy);
  LogSection sendDiagnosticLogData() const;

  const Ref<ZuUser> user_;
  const Ref<ZuDocStore> docStore_;
  HxZuDownloadTask::Context context_;
  const Ref<HxZuSyncCycle::Memory> memory_ = make<HxZuSyncCycle::Memory>();
  Log& log_;

  // When to run.
  HxZuSyncCycle::Cycle cycle_;
  HxTimer::Alarm pauseEnds_;
  double pause_ = kNoPause;
  double longestPause_ = 0;
  bool isInCycle_ = false;
  bool isWantedAgain_ = false;
  bool isPostponing_ = false;
  int64_t latestEdit_ = 0;  // change counter of the latest document that waits to be sent
  Behavior<std::string> reachability_;
  AnyBehavior way_;
  Behavior<Rows> waiting_;
  Ref<LkPromiseResolver> syncNowResolver_;
  Promise<Value, Value> syncNow_;
  int64_t receivedBeforeSyncNow_ = 0;

  // What to tell.
  const Variable<Value> isUploading_{Value()};
  const Variable<Value> isDownloading_{Value(false)};
  const Variable<Value, Value> progress_{Value(false), Value()};
  const Variable<Value> error_{Value()};
  HxTimer::Alarm errorEnds_;
  Behavior<Value, int64_t> bookmark_;
  std::optional<int64_t> receivedBefore_;  // documents, by earlier agents of this device
  Value countOnService_ = false;
  int64_t received_ = 0;

  // For the diagnostic log.
  std::deque<Ref<ErrorCapture>> recentErrors_;  // the oldest first
  int cycles_ = 0;
  int cyclesWithError_ = 0;
  int cyclesWithDidAnything_ = 0;
};

}  // namespace talvo
