#pragma once

// Counts covered lines by file, by subsystem and in all, and writes that down for programs.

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
    int missed = 0;  ///< lines that ran although nothing is known to be there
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
  FileCoverage rawinput;              ///< what was counted

  void addChunk(const std::string& subsystem, Chunk chunk);

  /// The script of a treemap: a call of `loadTreemap`, where an area is a file's size.
  std::string toJSON() const;
  /// A report. `idOf` gives what it calls a path.
  std::string toJSON_Tanbury(const std::function<std::string(const std::string& path)>& idOf) const;
};

namespace RollupCoverage {

/// For those who wait.
class Progress {
 public:
  virtual ~Progress() = default;
  virtual void setCaption(std::string_view) {}
  virtual void setPortionComplete(size_t /*done*/, size_t /*total*/) {}
  /// Before each file: who shows the progress may take that long to draw.
  virtual void pause(double /*seconds*/) {}
  /// Ends the count after the current file.
  virtual bool isCanceled() { return false; }
};

/// Files of one name, in different folders, share their coverage.
CoverageStatistics accumulateStatistics(
    const FileCoverage& coverage, Progress& progress, const std::vector<std::string>& paths,
    const std::function<std::optional<CoveredFile>(const std::string& path)>& partition,
    const std::function<std::set<int>(const std::string& path, const std::string& name)>&
        activeLinesOf);

}  // namespace RollupCoverage

}  // namespace talvo
