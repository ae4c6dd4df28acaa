#pragma once

// What a catalog's sync shows to the user: whether it is working, how much of the catalog has been
// downloaded, and the latest error.

#include "accounts/ZuUserSettings.h"
#include "core/HxTimer.h"

namespace talvo {

class SyncProgress final : public Closeable {
 public:
  SyncProgress(const Ref<ZuUser>& user, std::string catalogId);

  void beginCycle();
  /// Takes the outcome of a cycle (HxZuSyncCycle.h).
  void endCycle(const Outcome& outcome);
  /// The number of changes that all cycles have received.
  int64_t received() const noexcept { return received_; }

  /// Whether there are changes to upload. Absent until this is known.
  const Variable<Value> isUploading{Value()};
  const Variable<Value> isDownloading{Value(false)};
  /// How much of the catalog has been downloaded, from 0 to 1, and its number of documents. False
  /// if this isn't known.
  const Variable<Value, Value> downloaded{Value(false), Value()};
  /// The error message if the latest cycle failed. While the next cycle runs, this holds true for
  /// 15 seconds, then false.
  const Variable<Value> error{Value()};

  std::string_view className() const noexcept override { return "SyncProgress"; }

 protected:
  void onClose() override { errorEnds_.cancel(); }

 private:
  void updateDownloaded(bool isBusy);

  const Ref<ZuUser> user_;
  const std::string catalogId_;
  HxTimer::Alarm errorEnds_;
  const Behavior<Value, int64_t> bookmark_;
  std::optional<int64_t> receivedBefore_;  // number of documents, by earlier agents of this device
  Value countOnService_ = false;
  int64_t received_ = 0;
};

}  // namespace talvo
