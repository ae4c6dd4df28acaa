/*
 * Collects counts, sizes and timings while an import runs, and turns them into tables that can
 * also be read midway. `setTotal` fills "pending", each `count` takes one item from it, and the
 * run ends when none is left or on `cancel`. `noteProgress` measures a tenth by subtracting the
 * sums stored with the previous one. It ignores a run that has ended, so the last tenth is
 * recorded only if it is noted before the last item is counted.
 */
#include "media/LkImportStats.h"

#include <cmath>

#include "core/Format.h"
#include "util/LkDate.h"

namespace talvo {

namespace {

constexpr size_t kTenths = 10;

Table tableOf(const std::map<std::string, double>& timings) {
  Table table;
  for (const auto& [step, seconds] : timings) table.set(step, seconds);
  return table;
}

}  // namespace

LkImportStats::Run::Run(double startTime) : startTime_(startTime) {}

// Has to come before the first `count`, which would otherwise find nothing pending and end the
// run.
void LkImportStats::Run::setTotal(size_t count) { total_ = results_["pending"] = count; }

void LkImportStats::Run::addSize(double bytes, double pixels) {
  fileSize_ += bytes / (1 << 20);
  megapixels_ += pixels / 1e6;
}

void LkImportStats::Run::count(const char* result, const Table& detail) {
  results_[result]++;
  if (!detail.empty()) errors_.append(detail);
  size_t& pending = results_["pending"];
  // The count is unsigned, so going below zero would wrap to a huge number.
  if (pending > 0) pending--;
  if (pending == 0) end();
}

void LkImportStats::Run::noteProgress(size_t processed, size_t total) {
  constexpr size_t kLargeImport = 100;
  if (total < kLargeImport || !isInProgress_) return;
  // Rounded to the nearest: 104 items give tenths of 10, and 105 give tenths of 11.
  const size_t target = (total + kTenths / 2) / kTenths;
  const bool isLast = processed == total;
  // The last tenth takes up the rest. Of 104 items, the ninth is noted at 90, 100 is passed over,
  // and the tenth follows at 104.
  if (!isLast && (processed % target != 0 || processed >= target * kTenths)) return;
  const size_t number = isLast ? kTenths : processed / target;

  const auto before = tenths_.find(number - 1);
  const Tenth start = before != tenths_.end() ? before->second : Tenth{startTime_, 0, 0, 0, {}};
  const double now = LkDate::timeNowForAnimation();
  Table record{{"Timings", tableOf(timings_)},
               {"TotalTime", now - start.endTime},
               {"TotalCount", processed - start.endCount},
               {"TotalFileSize", fileSize_ - start.endFileSize},
               {"TotalMegapixels", megapixels_ - start.endMegapixels}};
  // The first tenth isn't stored yet when its own record is made, so it has no comparison. Later,
  // 2 means twice as slow as the first.
  if (auto first = tenths_.find(1); first != tenths_.end())
    if (double time = first->second.record["TotalTime"].number(); time > 0)
      record.set("TimeComparedToFirstCheckpoint", (now - start.endTime) / time);
  tenths_[number] = {now, processed, fileSize_, megapixels_, record};
  for (const auto& [step, seconds] : std::exchange(timings_, {})) totalTimings_[step] += seconds;
}

void LkImportStats::Run::cancel() {
  if (!isInProgress_) return;
  results_["canceled"] = std::exchange(results_["pending"], 0);
  end();
}

void LkImportStats::Run::end() {
  isInProgress_ = false;
  totalTime_ = LkDate::timeNowForAnimation() - startTime_;
}

Table LkImportStats::Run::toTable() const {
  Table results{{"errorDetails", errors_}};
  for (const char* name : {"canceled", "success", "duplicate", "error", "pending"}) {
    auto found = results_.find(name);
    results.set(name, found == results_.end() ? 0 : found->second);
  }
  Table tenths;
  for (const auto& [number, tenth] : tenths_)
    tenths.set(formatText("Checkpoint %s", number - 1), tenth.record);
  return {{"InProgress", isInProgress_},
          {"TotalEnqueued", total_},
          {"ResultCounts", results},
          {"TotalFileSize", fileSize_},
          {"TotalMegapixels", megapixels_},
          {"TotalTime", totalTime_},
          {"TotalTimings", tableOf(totalTimings_)},
          {"tenthsCheckpointData", tenths}};
}

std::shared_ptr<LkImportStats::Run> LkImportStats::start() {
  constexpr size_t kMost = 5;
  // The keys are start times, so the first entry is the oldest. Whoever still holds that run can
  // go on using it.
  if (runs_.size() == kMost) runs_.erase(runs_.begin());
  // If this time is already a key, the next larger double is taken, so that no run replaces
  // another.
  double now = LkDate::timeNowForAnimation();
  while (runs_.contains(now)) now = std::nextafter(now, now + 1);
  return runs_[now] = std::make_shared<Run>(now);
}

Table LkImportStats::recentRuns() const {
  Table runs;
  for (const auto& [startTime, run] : runs_)
    runs.set(formatText("Import started at mach_absolute_time: %f", startTime), run->toTable());
  return runs;
}

}  // namespace talvo
