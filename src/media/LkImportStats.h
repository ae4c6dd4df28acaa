#pragma once

// Statistics of the latest imports, for the diagnostic log: results and errors, sizes, and how long
// each step took, for each tenth of a large import.

#include <map>

#include "core/Table.h"

namespace talvo {

class LkImportStats {
 public:
  /// Of one import.
  class Run {
   public:
    explicit Run(double startTime);
    void setTotal(size_t count);
    void addSize(double bytes, double pixels);
    void addTime(const std::string& step, double seconds) { timings_[step] += seconds; }
    /// "success", "duplicate" or "error", with `file` and `message`.
    void count(const char* result, const Table& detail = {});
    /// So many of its items are done. With 100 or more in all, each tenth is kept.
    void noteProgress(size_t processed, size_t total);
    void cancel();

    Table toTable() const;

   private:
    struct Tenth {
      double endTime;
      size_t endCount;
      double endFileSize;
      double endMegapixels;
      Table record;
    };
    void end();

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
  };

  /// Of the last five.
  std::shared_ptr<Run> start();
  Table recentRuns() const;

 private:
  std::map<double, std::shared_ptr<Run>> runs_;
};

}  // namespace talvo
