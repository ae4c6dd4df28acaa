#pragma once

// Statistics of the latest imports, for the diagnostic log: results and errors, sizes, and how long
// each step took. Large imports have these for each tenth of their items. If a developer wants
// reports for programs, the statistics also contain the app's memory usage and, every 15 minutes,
// the progress.

#include <map>

#include "core/HxTimer.h"
#include "core/Table.h"

namespace talvo {

class LkImportStats {
 public:
  /// The statistics of one import.
  class Run : public std::enable_shared_from_this<Run> {
   public:
    explicit Run(double startTime);
    void updateTotalQueued(size_t count);
    void addSize(double bytes, double pixels);
    /// Records that a step ends now, which began at the time `start` (HxTimer::now).
    void endStep(const std::string& step, double start);
    /// Counts the result of one item: "success", "duplicate" or "error". For an error, `detail`
    /// contains the `file` and a `message`.
    void count(const char* result, const Table& detail = {});
    /// Returns how many items have no result yet.
    size_t pending() const;
    /// Call this after each item. Keeps the statistics of each tenth of the items. Does nothing if
    /// there are less than 100 items in total.
    void recordProgress(size_t processed, size_t total);
    /// Counts all remaining items as canceled, and returns how many there were.
    size_t updateStatsAfterCancelation();
    /// Stops the statistics that are recorded every 15 minutes. Called when the import ends.
    void endTimedCheckpoints() noexcept { nextTimedCheckpoint_.cancel(); }
    /// Adds the memory statistics of a thread. All threads send them after each tenth of a large
    /// import.
    void addThreadStats(const Table& stats);

    Table toTable() const;

   private:
    struct Tenth {
      double endTime;
      size_t endCount;
      double endFileSize;
      double endMegapixels;
      Table record;
    };
    void updateStatsUponTermination();
    /// Records the memory usage. `when` is "Before" or "After".
    void recordMemory(const std::string& when);
    void planTimedCheckpoint();
    void addTimedCheckpoint();
    void storeThreadStats(size_t tenth);

    const double startTime_;
    double totalTime_ = 0;
    bool isInProgress_ = true;
    size_t total_ = 0;
    std::map<std::string, size_t> results_;
    Table errors_;
    double fileSize_ = 0;  // in MiB
    double megapixels_ = 0;
    std::map<std::string, double> timings_;  // since the last tenth
    std::map<std::string, double> totalTimings_;
    std::map<size_t, Tenth> tenths_;  // by number, from 1
    Table memory_;
    std::vector<Table> threadStats_;  // since the last tenth
    bool wantsThreadStats_ = false;
    HxTimer::Alarm nextTimedCheckpoint_;
    std::map<std::string, size_t> resultsBefore_;  // at the last timed checkpoint
    Table timedCheckpoints_;
  };

  /// Starts the statistics of another import. Only those of the last five imports are kept.
  std::shared_ptr<Run> addImportStatEntry();
  void addThreadStats(const Table& stats);
  Table recentImportStats() const;
  /// Writes the statistics to the log, as debug messages.
  void dump() const;

 private:
  std::map<double, std::shared_ptr<Run>> runs_;
};

}  // namespace talvo
