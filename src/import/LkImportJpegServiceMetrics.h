#pragma once

// How far the imports are: the counts that the import worker posts while there is something to do,
// and by which it decides what of the others' timings is worth a line in the log.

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
  /// All is done.
  void resetQueueEntryCounts();

  /// One timing of a name in each tenth of the imports, and all that are long.
  bool shouldPrintImportMetrics(const std::string& name, double elapsed);

  /// The module of this name, for threads that don't know of imports: whoever loads it there can
  /// ask "shouldPrintImportMetricsP".
  static void addTo(ModuleRegistry& registry);

 private:
  size_t processed_ = 0;
  size_t total_ = 0;
  std::map<std::string, double> printedAt_;  // by name, the part that was done
};

}  // namespace talvo
