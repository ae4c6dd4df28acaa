#pragma once

// Counts the queued and the processed items of all imports. The import worker posts these counts,
// and decides with them which durations are logged.

#include <map>
#include <string>

#include "core/Universe.h"

namespace talvo {

class ModuleRegistry;

class LkImportJpegServiceMetrics final : public ModuleState {
 public:
  static constexpr const char* kModule = "LkImportJpegServiceMetrics";
  /// Returns the counts of this thread. Only those of the import worker ever change.
  static LkImportJpegServiceMetrics& current();

  void adjustQueueEntryCounts(size_t processed, size_t total) noexcept;
  size_t getNumProcessedQueueEntries() const noexcept { return processed_; }
  size_t getNumTotalQueueEntries() const noexcept { return total_; }
  /// Resets the counts when all imports are done.
  void resetQueueEntryCounts() noexcept { processed_ = total_ = 0; }

  /// Whether to log that the operation `name` took `elapsed` seconds. True if it took more than 7
  /// seconds, and once for each name whenever another tenth of all items has been processed. False
  /// until the first item has been processed.
  bool shouldPrintImportMetrics(const std::string& name, double elapsed);

  /// Registers the module `kModule`. A worker that loads it handles the request
  /// "shouldPrintImportMetricsP".
  static void addTo(ModuleRegistry& registry);

 private:
  size_t processed_ = 0;
  size_t total_ = 0;
  std::map<std::string, double> printedAt_;  // by name: the progress at the last log entry
};

}  // namespace talvo
