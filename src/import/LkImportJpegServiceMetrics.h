#pragma once

// Counts the queued and the processed items of all imports. The import worker posts these counts,
// and decides with them which durations are logged.

#include <cstddef>
#include <map>
#include <string>

namespace talvo {

class ModuleRegistry;

class LkImportJpegServiceMetrics {
 public:
  void adjustQueueEntryCounts(size_t processed, size_t total) noexcept;
  size_t getNumProcessedQueueEntries() const noexcept { return processed_; }
  size_t getNumTotalQueueEntries() const noexcept { return total_; }
  /// Resets the counts when all imports are done.
  void resetQueueEntryCounts();

  /// Whether to log that the operation `name` took `elapsed` seconds. True once for each name in
  /// each tenth of the imports, and for all operations of more than 7 seconds. False until the
  /// first item has been processed.
  bool shouldPrintImportMetrics(const std::string& name, double elapsed);

  /// Registers the module "LkImportJpegServiceMetrics". Threads that have nothing to do with
  /// imports load it to send the request "shouldPrintImportMetricsP".
  static void addTo(ModuleRegistry& registry);

 private:
  size_t processed_ = 0;
  size_t total_ = 0;
  std::map<std::string, double> printedAt_;  // by name: the progress at the last log entry
};

}  // namespace talvo
