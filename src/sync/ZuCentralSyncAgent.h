#pragma once

// Keeps a catalog in sync with the service, for an app that keeps its documents in the overlay
// store (ZuDocStore). It runs one cycle (HxZuSyncCycle.h) after another. The next cycle starts
// immediately if the last one did something, after an edit, or when the network connection
// improves. Otherwise it starts after a pause, which grows from 3 to 30 seconds. Without
// Wi-Fi it grows to 60 seconds, and while the service can't be reached to 90.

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
  /// How much of the catalog has been downloaded, from 0 to 1, and its number of documents. False
  /// if this isn't known.
  Behavior<Value, Value> downloadingFromZuProgressB() override { return progress_->relayB(); }
  Behavior<bool> hasDownloadedSuccessfullyB() override {
    return context_.hasDownloadedSuccessfullyB->relayB();
  }
  // Both hold the same: the error message if the latest cycle failed. While the next cycle runs,
  // they hold true for 15 seconds, then false.
  Behavior<Value> uploadErrorB() override { return error_->relayB(); }
  Behavior<Value> downloadErrorB() override { return error_->relayB(); }
  Behavior<Value> existsOnZuB() override { return context_.existsOnZuB->relayB(); }
  Behavior<Value> storeLinkB() override { return context_.storeLinkB->relayB(); }
  Behavior<Value> accessErrorB() override { return context_.accessErrorB->relayB(); }
  Behavior<Value> serviceAvailableB() override { return context_.serviceAvailableB->relayB(); }
  std::string DEBUG_statusReport(std::string_view docId) override;
  /// Syncs until a cycle that began after this call has found nothing to do, or has failed.
  /// Resolves with true in either case, and with whether anything was received meanwhile.
  Promise<Value, Value> syncNowP() override;

  std::string_view className() const noexcept override { return "ZuCentralSyncAgent"; }

 protected:
  void onClose() override;

 private:
  void scheduleSyncCycle();
  void finishCycle(const Outcome& outcome);
  void startPause();
  void updateProgress(bool isBusy);
  LogSection sendDiagnosticLogData() const;

  const Ref<ZuUser> user_;
  const Ref<ZuDocStore> docStore_;
  HxZuDownloadTask::Context context_;
  const Ref<HxZuSyncCycle::State> cycleState_ = make<HxZuSyncCycle::State>();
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
  AnyBehavior connection_;
  Behavior<Rows> waiting_;
  Ref<LkPromiseResolver> syncNowResolver_;
  Promise<Value, Value> syncNow_;
  int64_t receivedBeforeSyncNow_ = 0;

  // What is reported to the user.
  const Variable<Value> isUploading_{Value()};
  const Variable<Value> isDownloading_{Value(false)};
  const Variable<Value, Value> progress_{Value(false), Value()};
  const Variable<Value> error_{Value()};
  HxTimer::Alarm errorEnds_;
  Behavior<Value, int64_t> bookmark_;
  std::optional<int64_t> receivedBefore_;  // number of documents, by earlier agents of this device
  Value countOnService_ = false;
  int64_t received_ = 0;

  // For the diagnostic log.
  std::deque<Ref<ErrorCapture>> recentErrors_;  // the oldest first
  int cycles_ = 0;
  int cyclesWithError_ = 0;
  int cyclesWithDidAnything_ = 0;
};

}  // namespace talvo
