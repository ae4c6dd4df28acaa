/*
 * Gathers figures about recent imports, one Run for each, and turns them into tables for
 * diagnostics. A run first learns its total through updateTotalQueued; sizes, step times and
 * results then add up, and count ends the run when nothing is pending. In large imports
 * recordProgress also cuts the figures into tenths, each holding what was added since the one
 * before. Thread statistics come in later, and join the tenth that asked for them.
 */
#include "import/LkImportStats.h"

#include <algorithm>
#include <cmath>

#include "core/Format.h"
#include "core/LkLogging.h"
#include "core/Universe.h"
#include "platform/HxAppMemoryUsage.h"
#include "runtime/diagnostics/HxDiagnosticLog.h"

namespace talvo {

namespace {

constexpr size_t kTenths = 10;
constexpr double kTimedCheckpoints = 900;  // seconds
// How long, in seconds, the last tenth waits for thread statistics, as no later tenth will collect
// them.
constexpr double kPatienceWithThreads = 15;
constexpr double kMebibyte = 1 << 20;

Table tableOf(const std::map<std::string, double>& timings) {
  Table table;
  for (const auto& [step, seconds] : timings) table.set(step, seconds);
  return table;
}

}  // namespace

LkImportStats::Run::Run(double startTime) : startTime_(startTime) {
  recordMemory("Before");
  if (HxDiagnosticLog::outputsAutomation()) planTimedCheckpoint();
}

// Called with "Before" and "After", which become part of the keys. The thread's peak is stored in
// KiB, but the app's figures in MiB: 2097152 bytes give 2048 for the thread and 2 for the app.
void LkImportStats::Run::recordMemory(const std::string& when) {
  Universe& universe = Universe::current();
  memory_.set("ImportThreadPeakMemory" + when,
              static_cast<double>(universe.peakBytesInUse()) / 1024);
  if (!HxDiagnosticLog::outputsAutomation()) return;
  const auto& app = universe.process().shared<HxAppMemoryUsage>();
  const auto peak = app.getPeakUsage(), current = app.getCurrentUsage();
  memory_.set("PeakAppMemory" + when + "_VM", peak.virtualMemory / kMebibyte);
  memory_.set("PeakAppMemory" + when + "_RM", peak.realMemory / kMebibyte);
  memory_.set("CurrentAppMemory" + when + "_VM", current.virtualMemory / kMebibyte);
  memory_.set("CurrentAppMemory" + when + "_RM", current.realMemory / kMebibyte);
}

// Sets the pending count as well, so it must come before the first call of count. Otherwise that
// call would find nothing pending and end the run.
void LkImportStats::Run::updateTotalQueued(size_t count) { total_ = results_["pending"] = count; }

void LkImportStats::Run::addSize(double bytes, double pixels) {
  fileSize_ += bytes / kMebibyte;
  megapixels_ += pixels / 1e6;
}

// Expects a start taken from HxTimer::now(). Repeated steps add up in timings_ until
// recordProgress moves them to totalTimings_.
void LkImportStats::Run::endStep(const std::string& step, double start) {
  timings_[step] += HxTimer::now() - start;
}

void LkImportStats::Run::count(const char* result, const Table& detail) {
  results_[result]++;
  if (!detail.empty()) errors_.append(detail);
  size_t& pending = results_["pending"];
  // The count is unsigned, so going below 0 would wrap to a huge number and the run would never
  // end.
  if (pending > 0) pending--;
  if (pending == 0) updateStatsUponTermination();
}

size_t LkImportStats::Run::pending() const {
  // Uses find because operator[] would insert an entry, which a const method can't do.
  const auto found = results_.find("pending");
  return found == results_.end() ? 0 : found->second;
}

void LkImportStats::Run::recordProgress(size_t processed, size_t total) {
  constexpr size_t kLargeImport = 100;
  // This doesn't use `isInProgress_`, which the result of the last item may already have reset.
  if (total < kLargeImport || results_["canceled"] > 0) return;
  // Rounds to the nearest size of a tenth: 104 items give 10, and 106 give 11. With 104 items,
  // checkpoints fall at 10, 20 and so on up to 90, then at 104. The test against target * kTenths
  // skips item 100, which would otherwise take number 10 before the last item does.
  const size_t target = (total + kTenths / 2) / kTenths;
  const bool isLast = processed == total;
  if (!isLast && (processed % target != 0 || processed >= target * kTenths)) return;
  const size_t number = isLast ? kTenths : processed / target;

  // If no checkpoint precedes this one, for example because many items were processed before all
  // were queued, the figures count from the start of the run.
  const auto before = tenths_.find(number - 1);
  const Tenth start = before != tenths_.end() ? before->second : Tenth{startTime_, 0, 0, 0, {}};
  const double now = HxTimer::now();
  Table record{{"Timings", tableOf(timings_)},
               {"TotalTime", now - start.endTime},
               {"TotalCount", processed - start.endCount},
               {"TotalFileSize", fileSize_ - start.endFileSize},
               {"TotalMegapixels", megapixels_ - start.endMegapixels}};
  if (auto first = tenths_.find(1); first != tenths_.end())
    if (double time = first->second.record["TotalTime"].number(); time > 0)
      record.set("TimeComparedToFirstCheckpoint", (now - start.endTime) / time);
  tenths_[number] = {now, processed, fileSize_, megapixels_, record};
  // Empties timings_ so that the next tenth starts from zero, while the totals keep growing.
  for (const auto& [step, seconds] : std::exchange(timings_, {})) totalTimings_[step] += seconds;

  // What has arrived until now was requested at the previous tenth, so it's stored there before
  // new statistics are requested. At the first tenth there is no entry 0, and whatever has arrived
  // is dropped.
  storeThreadStats(number - 1);
  wantsThreadStats_ = true;
  HxDiagnosticLog::requestThreadStats();
  if (isLast)
    HxTimer::afterDelayDo(kPatienceWithThreads, [self = shared_from_this()] {
      self->storeThreadStats(kTenths);
      self->wantsThreadStats_ = false;
    });
}

void LkImportStats::Run::addThreadStats(const Table& stats) {
  if (wantsThreadStats_) threadStats_.push_back(stats);
}

void LkImportStats::Run::storeThreadStats(size_t tenth) {
  auto stats = std::exchange(threadStats_, {});
  // Puts the threads with the largest currentSize first; equal sizes are ordered by name,
  // descending.
  std::ranges::sort(stats, std::greater(), [](const Table& thread) {
    return std::pair(thread["currentSize"].number(), thread["threadName"].toText());
  });
  Table list;
  for (const Table& thread : stats) list.append(thread);
  if (auto found = tenths_.find(tenth); found != tenths_.end())
    found->second.record.set("threadStats", list);
}

// Each alarm plans the next one, so checkpoints repeat every 900 seconds. The constructor calls
// this before a shared pointer owns the run, so shared_from_this can't be used here.
void LkImportStats::Run::planTimedCheckpoint() {
  nextTimedCheckpoint_ = HxTimer::alarmAfter(kTimedCheckpoints, [this] {
    addTimedCheckpoint();
    planTimedCheckpoint();
  });
}

void LkImportStats::Run::addTimedCheckpoint() {
  const auto memory = Universe::current().process().shared<HxAppMemoryUsage>().getCurrentUsage();
  // Gives the increase since the last timed checkpoint. With 30 successes then and 42 now,
  // SuccessCount is 12. A result that hasn't occurred yet counts as 0 on both sides.
  auto grown = [&](const char* result) { return results_[result] - resultsBefore_[result]; };
  const size_t duplicates = grown("duplicate"), errors = grown("error"), added = grown("success");
  timedCheckpoints_.set(formatText("Checkpoint %s", timedCheckpoints_.count() + 1),
                        Table{{"CheckPointTime", HxTimer::now()},
                              {"DuplicateCount", duplicates},
                              {"ErrorCount", errors},
                              {"SuccessCount", added},
                              {"ProcessedCount", duplicates + errors + added},
                              {"CurrentAppMemory_RM", memory.realMemory / kMebibyte},
                              {"CurrentAppMemory_VM", memory.virtualMemory / kMebibyte}});
  resultsBefore_ = results_;
}

// Turns what is still pending into canceled items: of 10 queued with 4 counted, 6 are canceled and
// returned. A run that has already ended stays as it is and gives 0.
size_t LkImportStats::Run::updateStatsAfterCancelation() {
  if (!isInProgress_) return 0;
  const size_t canceled = results_["canceled"] = std::exchange(results_["pending"], 0);
  updateStatsUponTermination();
  return canceled;
}

void LkImportStats::Run::updateStatsUponTermination() {
  isInProgress_ = false;
  totalTime_ = HxTimer::now() - startTime_;
  recordMemory("After");
}

Table LkImportStats::Run::toTable() const {
  Table results{{"errorDetails", errors_}};
  // Lists all five results, with 0 for those that never occurred, so that readers of the table
  // find the same keys in each run.
  for (const char* name : {"canceled", "success", "duplicate", "error", "pending"}) {
    auto found = results_.find(name);
    results.set(name, found == results_.end() ? 0 : found->second);
  }
  // The names start at 0 here: tenth 1 becomes "Checkpoint 0" and tenth 10 "Checkpoint 9". Timed
  // checkpoints start at 1.
  Table tenths;
  for (const auto& [number, tenth] : tenths_)
    tenths.set(formatText("Checkpoint %s", number - 1), tenth.record);
  Table run{{"InProgress", isInProgress_},
            {"TotalEnqueued", total_},
            {"ResultCounts", results},
            {"TotalFileSize", fileSize_},
            {"TotalMegapixels", megapixels_},
            {"TotalTime", totalTime_},
            {"TotalTimings", tableOf(totalTimings_)},
            {"tenthsCheckpointData", tenths}};
  for (auto [name, size] : memory_) run.set(name, size);
  if (!timedCheckpoints_.empty()) run.set("TimedCheckpointData", timedCheckpoints_);
  return run;
}

std::shared_ptr<LkImportStats::Run> LkImportStats::addImportStatEntry() {
  constexpr size_t kMost = 5;
  // Makes room before adding, so at most five runs are kept. A run removed here lives on while its
  // handler still holds it.
  if (runs_.size() == kMost) runs_.erase(runs_.begin());
  // The start time is the key in runs_. If it's taken, the next larger double is tried, so that
  // two imports begun at the same instant don't replace each other.
  double now = HxTimer::now();
  while (runs_.contains(now)) now = std::nextafter(now, now + 1);
  return runs_[now] = std::make_shared<Run>(now);
}

void LkImportStats::addThreadStats(const Table& stats) {
  for (auto& [startTime, run] : runs_) run->addThreadStats(stats);
}

Table LkImportStats::recentImportStats() const {
  Table runs;
  for (const auto& [startTime, run] : runs_)
    runs.set(formatText("Import started at mach_absolute_time: %s", startTime), run->toTable());
  return runs;
}

// Writes one log entry for each run, whereas recentImportStats puts them all into one table.
void LkImportStats::dump() const {
  for (const auto& [startTime, run] : runs_)
    LkLogging::log("LkImportJpegService :: metrics ")
        .debug("Import stats at %f: %s", startTime, run->toTable());
}

}  // namespace talvo
