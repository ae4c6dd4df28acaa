#pragma once

// Statistics of the latest imports, for the diagnostic log: results and errors, sizes, and how long
// each step took, for each tenth of a large import. When a developer wants reports for programs,
// they also tell how much memory the app took, and every 15 minutes how far an import was.

#include <map>

#include "core/HxTimer.h"
#include "core/Table.h"

namespace talvo {

class LkImportStats {
 public:
  /// Of one import.
  class Run : public std::enable_shared_from_this<Run> {
   public:
    explicit Run(double startTime);
    void updateTotalQueued(size_t count);
    void addSize(double bytes, double pixels);
    /// A step ends that has begun at that time (LkDate::timeNowForAnimation).
    void endStep(const std::string& step, double start);
    /// "success", "duplicate" or "error", with `file` and `message`.
    void count(const char* result, const Table& detail = {});
    /// So many of its items are done. With 100 or more in all, each tenth is kept.
    void noteProgress(size_t processed, size_t total);
    void updateStatsAfterCancelation();
    /// Nothing more of it is imported.
    void endTimedCheckpoints() noexcept { nextTimedCheckpoint_.cancel(); }
    /// Of a thread, after a tenth has asked for them.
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
    /// "Before" or "After".
    void noteMemory(const std::string& when);
    void planTimedCheckpoint();
    void addTimedCheckpoint();
    void keepThreadStats(size_t tenth);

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
    std::map<std::string, size_t> resultsBefore_;  // at the last of them
    Table timedCheckpoints_;
  };

  /// Of the last five.
  std::shared_ptr<Run> addImportStatEntry();
  void addThreadStats(const Table& stats);
  Table recentImportStats() const;
  /// Writes them to the console's log.
  void dump() const;

 private:
  std::map<double, std::shared_ptr<Run>> runs_;
};

}  // namespace talvo
