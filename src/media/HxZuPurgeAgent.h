#pragma once

// Keeps a catalog's files from filling the disk. Every 40 seconds, a session
//
//   - deletes the least recently used previews and originals, if the disk is too full, and only
//     those that the service has, too (PurgeableFiles.h);
//   - deletes entries of the data cache that no photo refers to (StrayRenditions.h);
//   - moves originals that the service has to where they may be purged (PurgeableFiles.h);
//   - gives originals back to their photos after documents were lost (StrayOriginals.h).
//
// The agent lives on the sync worker.

#include "core/HxTimer.h"
#include "media/PurgeableFiles.h"
#include "media/StrayRenditions.h"

namespace talvo {

class HxZuPurgeAgent final : public Closeable {
 public:
  explicit HxZuPurgeAgent(std::string_view catalogId);

  /// Starts the next session after this number of seconds. Does nothing if a session is already
  /// scheduled or running.
  void schedulePurgeSession(double delay = kPause);

  // Purging everything means to delete all previews and originals that the service has, however
  // much disk space is free. Only previews, if the user wants to keep all originals on this device.

  void setPurgeAllEnabled();
  void setPurgeAllDisabled();
  /// Resolves when everything is purged, or after `setPurgeAllDisabled`. Resolves at once if
  /// `setPurgeAllEnabled` wasn't called before. Fails if some files can't be deleted, if a session
  /// fails, or if the agent closes.
  Promise<void> purgeFinishedP() const;

  std::string_view className() const noexcept override { return "HxZuPurgeAgent"; }

 protected:
  void onClose() override;

 private:
  static constexpr double kPause = 40;  // seconds
  void endSession(const Outcome& outcome);
  void endPurgeAll(const Outcome& outcome);

  Promise<void> sessionP();

  const std::string catalogId_;
  const Ref<ZuDocStore> documents_;
  const Ref<HxIndexStore> index_;
  Ref<PurgeableFiles> purgeable_;
  const Ref<StrayRenditions> strayRenditions_;

  HxTimer::Alarm nextSession_;
  bool isScheduled_ = false;  // or running
  ActionSlot session_;
  bool hasPurged_ = false;  // whether the last session has tried to delete any file

  Ref<LkPromiseResolver> purgingAll_;  // set while everything is purged
  Promise<void> purgeFinished_;
};

}  // namespace talvo
