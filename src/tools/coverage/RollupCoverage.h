#pragma once

// Coverage statistics: counts the covered lines of each file, of each subsystem and in total, and
// writes them as JSON.

#include <functional>
#include <set>
#include <vector>

#include "tools/coverage/LuaCoverage.h"
#include "tools/coverage/PartitionCoverage.h"

namespace talvo {

struct CoverageStatistics {
  struct Counts {
    int hit = 0;     ///< lines that ran
    int active = 0;  ///< lines that can run
    int missed = 0;  ///< lines that ran although they aren't known to have code
    double percent() const { return active > 0 ? hit * 100.0 / active : 0; }
    void increment(const Counts& more);
  };
  struct Chunk : Counts {
    std::string name;
    std::string filepath;
    std::map<int, int> hitLines;
    std::set<int> activeLines;
  };
  struct Subsystem : Counts {
    std::string name;
    std::vector<Chunk> chunks;
  };

  Counts totals;
  std::vector<Subsystem> subsystems;  ///< in the order in which they came
  FileCoverage rawinput;              ///< the coverage that the counts were made from

  void addChunk(const std::string& subsystem, Chunk chunk);

  /// Returns the script of a treemap, which is a call of `loadTreemap`. Each area stands for a
  /// file, and is as large as the file has lines that can run.
  std::string toJSON() const;
  /// Returns a report as JSON. `idOf` returns the id by which the report names the file at a path.
  std::string toJSON_Tanbury(const std::function<std::string(const std::string& path)>& idOf) const;
};

namespace RollupCoverage {

/// Shows people the progress of `accumulateStatistics`.
class Progress {
 public:
  virtual ~Progress() = default;
  virtual void setCaption(std::string_view) {}
  virtual void setPortionComplete(size_t /*done*/, size_t /*total*/) {}
  /// Called before each file. May take this long, so that the progress can be drawn.
  virtual void pause(double /*seconds*/) {}
  /// Returns true to stop after the current file.
  virtual bool isCanceled() { return false; }
};

/// Counts the lines of the files at `paths`. `partition` returns a file's subsystem and name, or
/// std::nullopt to skip it. `activeLinesOf` returns the lines that have code. Files of the same
/// name in different folders share their coverage.
CoverageStatistics accumulateStatistics(
    const FileCoverage& coverage, Progress& progress, const std::vector<std::string>& paths,
    const std::function<std::optional<CoveredFile>(const std::string& path)>& partition,
    const std::function<std::set<int>(const std::string& path, const std::string& name)>&
        activeLinesOf);

}  // namespace RollupCoverage

}  // namespace talvo
