#pragma once

// What the diagnostic log says about a catalog's sync: its state, and what its cycles have done.

#include <deque>

#include "runtime/diagnostics/HxDiagnosticLog.h"
#include "sync/HxZuSyncCycle.h"
#include "sync/SyncProgress.h"
#include "sync/SyncSchedule.h"

namespace talvo {

class SyncDiagnostics {
 public:
  /// Starts the record of a new cycle and returns it.
  Ref<ErrorCapture> beginCycle(const std::string& catalogUrl);
  void endCycle(const Outcome& outcome);

  LogSection section(const HxZuDownloadTask::Context& context, const SyncSchedule& schedule,
                     const SyncProgress& progress) const;

 private:
  Ref<ErrorCapture> latest_;
  std::deque<Ref<ErrorCapture>> recentErrors_;  // the oldest first
  int cycles_ = 0;
  int cyclesWithError_ = 0;
  int cyclesWithDidAnything_ = 0;
};

}  // namespace talvo
