#pragma once

// Keeps a catalog in sync with the service, for an app that keeps its documents in the overlay
// store (ZuDocStore). An edit starts a cycle at once (HxZuSyncCycle.h), unless one is running.
// SyncSchedule decides when the other cycles start, SyncProgress has what the user sees, and
// SyncDiagnostics what the diagnostic log says.

#include "docstore/overlay/ZuDocStore.h"
#include "sync/SyncDiagnostics.h"
#include "sync/ZuSyncManager.h"

namespace talvo {

class ZuCentralSyncAgent final : public SyncAgent {
 public:
  ZuCentralSyncAgent(const std::string& catalogId, const Ref<ZuUser>& user);

  Behavior<Value> isUploadingToZuB() override { return progress_->isUploading.relayB(); }
  Behavior<Value> isDownloadingFromZuB() override { return progress_->isDownloading.relayB(); }
  Behavior<Value, Value> downloadingFromZuProgressB() override {
    return progress_->downloaded.relayB();
  }
  Behavior<bool> hasDownloadedSuccessfullyB() override {
    return context_.hasDownloadedSuccessfullyB->relayB();
  }
  Behavior<Value> uploadErrorB() override { return progress_->error.relayB(); }
  Behavior<Value> downloadErrorB() override { return progress_->error.relayB(); }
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
  void watchEdits();
  void runCycle();
  void finishCycle(const Outcome& outcome);

  HxZuDownloadTask::Context context_;
  const Ref<HxZuSyncCycle::State> cycleState_ = make<HxZuSyncCycle::State>();
  const Ref<SyncSchedule> schedule_;
  const Ref<SyncProgress> progress_;
  SyncDiagnostics diagnostics_;

  HxZuSyncCycle::Cycle cycle_;
  Behavior<Rows> waiting_;

  Promise<Value, Value> syncNow_;
  Ref<LkPromiseResolver> syncNowResolver_;
  int64_t receivedBeforeSyncNow_ = 0;
};

}  // namespace talvo
