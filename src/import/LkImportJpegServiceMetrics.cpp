/*
 * Keeps running counts of import items and uses them to thin out the log of durations. Callers add
 * to the counts, and the message handler asks shouldPrintImportMetrics, which remembers for each
 * name the progress at its last entry. The state belongs to the current universe, so each worker
 * that loads the module answers from its own counts.
 */
#include "import/LkImportJpegServiceMetrics.h"

#include <cmath>

#include "core/LkLogging.h"
#include "core/ModuleRegistry.h"
#include "import/ImportMessages.h"
#include "runtime/workers/HxRequestDispatcher.h"

namespace talvo {

void LkImportJpegServiceMetrics::adjustQueueEntryCounts(size_t processed, size_t total) noexcept {
  processed_ += processed;
  total_ += total;
}

bool LkImportJpegServiceMetrics::shouldPrintImportMetrics(const std::string& name, double elapsed) {
  constexpr double kLong = 7;
  if (processed_ == 0 || total_ == 0) return false;
  // Rounds down to a tenth: 3 of 20 items give floor(1.5) / 10 = 0.1.
  const double tenth = std::floor(10.0 * processed_ / total_) / 10;
  // A new name starts at 0, so before the first full tenth only an operation of more than 7
  // seconds is logged. The test is for equality, so progress that falls after a reset counts as a
  // change, too.
  double& last = printedAt_[name];
  if (tenth == last && elapsed <= kLong) return false;
  LkLogging::log("LkImportJpegService").debug(" percentage of import done =  %s", tenth);
  last = tenth;
  return true;
}

LkImportJpegServiceMetrics& LkImportJpegServiceMetrics::current() {
  return Universe::current().state<LkImportJpegServiceMetrics>();
}

void LkImportJpegServiceMetrics::addTo(ModuleRegistry& registry) {
  // A diagnostic utility: see HxDiagnosticLog::registerDiagnosticUtilityP.
  registry.add(kModule, [](Module&) {
    HxRequestDispatcher::onMessage(ImportMessages::shouldPrintImportMetricsP,
                                   [](const std::string& name, double elapsed) {
                                     return current().shouldPrintImportMetrics(name, elapsed);
                                   });
  });
}

}  // namespace talvo
